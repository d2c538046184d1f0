#include "platform/host/gdal/StagingFolder.h"

#include <fcntl.h>

#include <cerrno>
#include <cstdio>

#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {

namespace fs = std::filesystem;

StagingFolder::StagingFolder(const fs::path& target)
    : m_target(fs::absolute(target)),
      m_folder(ToNative(GenerateFileName(FromFileName(m_target.parent_path().string()), u".new-", {}))) {
  fs::create_directory(m_folder);
}

StagingFolder::~StagingFolder() {
  std::error_code ignored;
  fs::remove_all(m_folder, ignored);
}

std::vector<fs::path> StagingFolder::Destinations() const {
  std::vector<fs::path> paths;
  for (const auto& file : fs::directory_iterator(m_folder))
    paths.push_back(m_target.parent_path() / file.path().filename());
  return paths;
}

void StagingFolder::Deliver() {
  for (const auto& file : fs::directory_iterator(m_folder))
    if (file.path() != File()) fs::rename(file.path(), m_target.parent_path() / file.path().filename());
  // Some formats make a folder, which cannot go over an earlier one: the two change places.
  if (!fs::is_directory(File()) || !fs::is_directory(m_target)) return fs::rename(File(), m_target);
  if (renameat2(AT_FDCWD, File().c_str(), AT_FDCWD, m_target.c_str(), RENAME_EXCHANGE) != 0)
    throw fs::filesystem_error("rename", File(), m_target, std::error_code(errno, std::generic_category()));
}

}  // namespace tovi
