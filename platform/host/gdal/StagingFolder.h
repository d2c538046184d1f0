// Where files are made: a hidden folder beside the file to be, for whatever files its format needs. From there they are
// delivered together.
#pragma once

#include <filesystem>
#include <span>
#include <vector>

#include "platform/runtime/Text.h"

namespace tovi {

class StagingFolder {
 public:
  // What a link leads to is replaced, not the link. The `spared` files, which inputs are read from, are not replaced at
  // all: that is refused as soon as it is known. Clears up after processes that died in this place.
  explicit StagingFolder(const std::filesystem::path& target, std::span<const String> spared = {})
      : StagingFolder(target, spared, Links::Follow) {}
  // Removes what was not delivered, and puts back what a delivery that failed had moved.
  ~StagingFolder();
  StagingFolder(const StagingFolder&) = delete;
  StagingFolder& operator=(const StagingFolder&) = delete;

  std::filesystem::path File() const { return m_files / m_target.filename(); }  // the target, while it is made
  std::filesystem::path operator/(const std::filesystem::path& name) const { return m_files / name; }
  // For GDAL to write beside a raster without touching what is there. The answer is the raster's path in this folder.
  std::filesystem::path Link(const std::filesystem::path& dataset) const;

  // Puts the files that were made in the place of the earlier target and of those side files that were its own. Links
  // stay. Refuses to replace a file of other data.
  void Deliver();

  // Deletes a raster or table with the side files that are its own.
  static void Remove(const std::filesystem::path& target);

 private:
  // Two names that change what they stand for. One of them may stand for nothing.
  struct Exchange {
    std::filesystem::path staged, placed;
  };

  enum class Links { Follow, Replace };
  StagingFolder(const std::filesystem::path& target, std::span<const String> spared, Links links);
  void CheckSpared(const std::filesystem::path& file) const;
  std::vector<Exchange> Plan() const;
  void Carry(const std::vector<Exchange>& exchanges) const;

  std::filesystem::path m_target, m_folder, m_files;
  std::vector<String> m_spared;
  std::vector<std::filesystem::path> m_besideLink;  // what GDAL noted of the earlier target under the link's name
  int m_lock = -1;
};

}  // namespace tovi
