// Where files are made: a hidden folder beside the file to be, for whatever files its format needs. From there they are
// delivered together.
#pragma once

#include <array>
#include <filesystem>

#include "platform/runtime/Text.h"
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi {

class StagingFolder {
 public:
  // What a link leads to is replaced, not the link. The `spared` files, which inputs are read from, are not replaced at
  // all: that is refused as soon as it is known. Clears up after processes that died in this place.
  explicit StagingFolder(const std::filesystem::path& target, std::span<const String> spared = {})
      : StagingFolder(target, spared, Links::Follow) {}

  std::filesystem::path File() const { return *this / m_target.filename(); }  // the target, while it is made
  std::filesystem::path operator/(const std::filesystem::path& name) const { return m_folder->Files() / name; }
  // For GDAL to write beside a raster without touching what is there. The answer is the raster's path in this folder.
  std::filesystem::path Link(const std::filesystem::path& dataset) const;

  // Puts the files that were made in the place of the earlier target and of those side files that were its own. Links
  // stay. Refuses to change what other data are read from. Nothing is left of the folder then.
  void Deliver();
  // A raster or table of several files is read between two deliveries: this waits for one that goes on, and undoes one
  // whose process died. False, with an error of GDAL's, where it may not do that: the files do not belong together.
  static bool SettleDelivery(const std::string& target);
  static bool IsBeingDelivered(const std::string& target);

  // Deletes a raster or table with the side files that are its own.
  static void Remove(const std::filesystem::path& target);

 private:
  // Locked while it exists, which tells it from those of processes that died. What is not delivered goes with it, and
  // what a delivery that failed had moved is put back.
  class Folder : NotCopied {
   public:
    explicit Folder(const std::filesystem::path& parent);
    ~Folder();

    const std::filesystem::path& Path() const { return m_path; }
    std::filesystem::path Files() const;
    // Readers of the target look for the folder under this name. Waits for another delivery to the same target.
    void TakeName(const std::filesystem::path& path);

   private:
    void GiveUp();

    std::filesystem::path m_path;
    int m_lock = -1;
    // Descriptors that removing the folder takes: who has too many files open would leave it.
    std::array<int, 3> m_spares{-1, -1, -1};
    UnfinishedFiles m_unfinished;
  };
  using Names = std::vector<std::filesystem::path>;

  enum class Links { Follow, Replace };
  StagingFolder(const std::filesystem::path& target, std::span<const String> spared, Links links);
  void CheckSpared(const std::filesystem::path& file) const;
  void CheckSideFiles(const Names& names, const Names& own) const;
  void CheckOthers(const std::filesystem::path& name, const Names& own) const;
  Names Plan() const;
  void Carry();

  std::filesystem::path m_target;
  std::vector<String> m_spared;
  std::vector<std::filesystem::path> m_besideLink;  // what GDAL noted of the earlier target under the link's name
  std::optional<Folder> m_folder;
};

}  // namespace tovi
