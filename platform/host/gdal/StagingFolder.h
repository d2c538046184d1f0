// Where rasters are written: a hidden folder beside the file to be, for whatever files its format needs.
#pragma once

#include <filesystem>
#include <vector>

namespace tovi {

class StagingFolder {
 public:
  explicit StagingFolder(const std::filesystem::path& target);
  ~StagingFolder();  // removes what was not delivered
  StagingFolder(const StagingFolder&) = delete;
  StagingFolder& operator=(const StagingFolder&) = delete;

  std::filesystem::path File() const { return m_folder / m_target.filename(); }  // the target, while it is made
  std::filesystem::path operator/(const char* name) const { return m_folder / name; }
  // Where the files that have been made so far will go.
  std::vector<std::filesystem::path> Destinations() const;
  // Moves all files into the target's folder, over earlier ones. The target itself comes last: it leads to the others.
  void Deliver();

 private:
  std::filesystem::path m_target, m_folder;
};

}  // namespace tovi
