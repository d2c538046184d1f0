/*
 * Lets a file and its companions be written in a new folder beside the target and moved into place
 * by Deliver; without that call, the destructor throws the work away.
 */
#include "platform/host/Workshop.h"

#include "platform/runtime/Files.h"

namespace tovi {

namespace fs = std::filesystem;

Workshop::Workshop(const fs::path& target)
    : m_target(fs::absolute(target)),
      m_folder(ToNative(GenerateFileName(FromUtf8(m_target.parent_path().string()), u".new-", {}))) {
  fs::create_directory(m_folder);
}

Workshop::~Workshop() {
  std::error_code ignored;
  fs::remove_all(m_folder, ignored);
}

void Workshop::Deliver() {
  for (const auto& file : fs::directory_iterator(m_folder))
    if (file.path() != File()) fs::rename(file.path(), m_target.parent_path() / file.path().filename());
  // Last, because the main file leads to the others.
  fs::rename(File(), m_target);
}

}  // namespace tovi
