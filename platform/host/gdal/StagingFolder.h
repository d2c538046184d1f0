// Where rasters are written: a hidden folder beside the file to be, for whatever files its format needs.
#pragma once

#include <filesystem>

namespace tovi {

class StagingFolder {
 public:
  explicit StagingFolder(const std::filesystem::path& target);
  ~StagingFolder();  // removes what was not delivered
  StagingFolder(const StagingFolder&) = delete;
  StagingFolder& operator=(const StagingFolder&) = delete;

  std::filesystem::path File() const { return m_folder / m_target.filename(); }  // the target, while it is made
  std::filesystem::path operator/(const char* name) const { return m_folder / name; }
  // Moves all files into the target's folder, over earlier ones. The target itself comes last: it leads to the others.
  void Deliver();

 private:
  std::filesystem::path m_target, m_folder;
};

}  // namespace tovi
