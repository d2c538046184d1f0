// Creates files in a hidden folder next to the target, whatever files the format needs, and then moves them to their
// places together.
#pragma once

#include <array>
#include <filesystem>

#include "platform/runtime/Text.h"
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi {

class StagingFolder {
 public:
  // If the target is a link, the file that it refers to is replaced, not the link. `protectedFiles` are the files of
  // inputs, which must not be replaced: this fails as soon as that is known. Also removes what dead processes have
  // left in the target's folder.
  explicit StagingFolder(const std::filesystem::path& target, std::span<const String> protectedFiles = {})
      : StagingFolder(target, protectedFiles, Links::Follow) {}

  std::filesystem::path File() const { return *this / m_target.filename(); }  // the target's path in this folder
  std::filesystem::path operator/(const std::filesystem::path& name) const { return m_folder->Files() / name; }
  // Links a raster's files into this folder, so that GDAL can write next to them without changing the existing files.
  // Returns the raster's path in this folder.
  std::filesystem::path Link(const std::filesystem::path& dataset) const;

  // Replaces the earlier target and its own side files by the new files. Links are kept. Fails if that would change a
  // file from which other data are read. Afterwards, the folder is deleted.
  void Deliver();
  // Call this before reading a raster or table of several files. Waits for a delivery in progress, and undoes one whose
  // process has died. If that is not permitted, returns false and sets a GDAL error: the files do not belong together.
  static bool AwaitDelivery(const std::string& target);
  static bool IsBeingDelivered(const std::string& target);

  // Deletes a raster or table with its own side files.
  static void Remove(const std::filesystem::path& target);

 private:
  // Locked as long as it exists, which distinguishes it from the folders of dead processes. The destructor deletes what
  // was not delivered, and puts back what a failed delivery had moved.
  class Folder : NotCopied {
   public:
    explicit Folder(const std::filesystem::path& parent);
    ~Folder();

    const std::filesystem::path& Path() const { return m_path; }
    std::filesystem::path Files() const;
    // Renames the folder to the name by which AwaitDelivery finds it. Waits for other deliveries to the same target.
    void RenameForDelivery(const std::filesystem::path& path);

   private:
    void DeleteFolder();

    std::filesystem::path m_path;
    int m_lock = -1;
    // Reserved for deleting the folder, which needs descriptors, and would fail if too many files are open.
    std::array<int, 3> m_reservedDescriptors{-1, -1, -1};
    UnfinishedFiles m_unfinished;
  };
  using Paths = std::vector<std::filesystem::path>;

  enum class Links { Follow, Replace };
  StagingFolder(const std::filesystem::path& target, std::span<const String> protectedFiles, Links links);
  void CheckProtected(const std::filesystem::path& file) const;
  void CheckUsesNoOtherSideFiles(const Paths& names, const Paths& ownFiles) const;
  void CheckIsUnusedByOtherData(const std::filesystem::path& name, const Paths& ownFiles) const;
  Paths FilesToReplace() const;
  void MoveFiles();

  std::filesystem::path m_target;
  std::vector<String> m_protectedFiles;
  std::vector<std::filesystem::path> m_sideFilesOfLink;  // written by GDAL for the earlier target
  std::optional<Folder> m_folder;
};

}  // namespace tovi
