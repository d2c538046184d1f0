/*
 * Finds, lists, compares, copies and deletes the files behind a raster, mostly by asking GDAL
 * which driver or files belong to a path. FileCollector follows virtual rasters, folders and
 * Python modules down to their files, and HaveSameBytes compares two such lists pair by pair.
 * Copying fills a staging folder first and delivers it as the last step.
 */
#include "platform/host/stored/RasterFiles.h"

#include <fnmatch.h>
#include <gdal_priv.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

class FileCollector {
 public:
  // In the order of discovery, with the contents of folders sorted, so that two equal folders give
  // lists that can be compared by position.
  std::vector<String> files;

  void Add(const fs::path& path) {
    if (fs::is_directory(path)) return AddFolder(path);
    // A path that was seen before ends here, which also stops virtual rasters that refer to each
    // other in a circle.
    if (!AddFile(path)) return;
    if (path.extension() == ".py") return AddModules(path.parent_path());
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_VECTOR));
    if (!dataset) return;
    // A virtual raster lists its sources, but not what belongs to them.
    const bool isVirtual = EQUAL(dataset->GetDriverName(), "VRT");
    const CPLStringList list(dataset->GetFileList(), TRUE);
    for (int i = 0; i < list.size(); ++i) {
      // The list of a virtual raster can name the raster itself; that call returns at once,
      // because the path is already in `m_seen`.
      if (isVirtual) Add(list[i]);
      else AddFile(list[i]);
    }
  }

 private:
  bool AddFile(const fs::path& path) {
    std::error_code none;
    // Normalizing is purely textual: "a/../b.tif" and "b.tif" count as one file, but a link and
    // its target as two.
    if (!fs::is_regular_file(path, none) || !m_seen.insert(path.lexically_normal()).second) return false;
    files.push_back(FromFileName(path.string()));
    return true;
  }

  // A module of Python may import those beside it, and packages.
  void AddModules(const fs::path& folder) {
    std::error_code none;
    // The set sorts the entries, whose order in a directory is unspecified. With an error code, an
    // unreadable folder counts as empty instead of throwing.
    const std::set<fs::path> sorted(fs::directory_iterator(folder.empty() ? "." : folder, none),
                                    fs::directory_iterator{});
    for (const fs::path& path : sorted)
      if (path.extension() == ".py") AddFile(path);
      else if (fs::exists(path / "__init__.py", none)) AddModules(path);
  }

  void AddFolder(const fs::path& folder) {
    // Without an error code this throws for an unreadable folder, which HaveSameBytes turns into
    // false.
    const std::set<fs::path> sorted(fs::recursive_directory_iterator(folder), fs::recursive_directory_iterator{});
    for (const fs::path& path : sorted) AddFile(path);
  }

  std::set<fs::path> m_seen;
};

}  // namespace

std::vector<String> FindRasters(TextView pattern) {
  const bool isAddress = pattern.find(u"://") != TextView::npos || pattern.starts_with(u"/vsi");
  // A name without wildcards is returned even if nothing exists there, so the caller gets the
  // error on opening. An existing file whose name contains "*" or "?" is taken literally.
  if (isAddress || FileOf(pattern).find_first_of(u"*?") == TextView::npos || FileExists(pattern))
    return {String(pattern)};
  SetUpGdal();
  const std::string wanted = ToFileName(FileOf(pattern));
  const String folder(FolderOf(pattern));
  std::error_code none;
  std::set<fs::path> found;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder.empty() ? "." : ToNative(folder), none))
    if (const std::string name = entry.path().filename().string();
        fnmatch(wanted.c_str(), name.c_str(), FNM_NOESCAPE | FNM_PERIOD) == 0 &&
        GDALIdentifyDriverEx(entry.path().c_str(), GDAL_OF_RASTER, nullptr, nullptr))
      found.insert(entry.path().filename());
  std::vector<String> paths;
  for (const fs::path& name : found) paths.push_back(JoinPath(folder, FromFileName(name.string())));
  return paths;
}

std::vector<String> AllFilesOf(TextView path) {
  SetUpGdal();
  FileCollector collector;
  collector.Add(ToNative(path));
  // A member of a local object is not moved implicitly, so without std::move the list would be
  // copied.
  return std::move(collector.files);
}

bool IsSameContent(TextView file, TextView other) {
  constexpr std::streamsize chunk = 1 << 20;
  std::ifstream first(ToNative(file), std::ios::binary), second(ToNative(other), std::ios::binary);
  std::vector<char> these(chunk), those(chunk);
  while (first.good() && second.good()) {
    first.read(these.data(), chunk);
    second.read(those.data(), chunk);
    // Comparing whole buffers is right for a short last chunk too: behind the bytes just read,
    // both still hold the zeros or the equal bytes of the previous chunk.
    if (first.gcount() != second.gcount() || these != those) return false;
  }
  // A file that could not be opened or read has not reached its end, so it equals nothing. Two
  // empty files are equal.
  return first.eof() && second.eof();
}

bool HaveSameBytes(TextView path, TextView other) {
  try {
    // Lists of different length are unequal before any file is read. Names are not compared, since
    // a copy may have another one.
    return std::ranges::equal(AllFilesOf(path), AllFilesOf(other), IsSameContent);
  } catch (const fs::filesystem_error&) {
    return false;  // what cannot be read is not known to be the same
  }
}

std::vector<String> QueryFileList(TextView path) {
  SetUpGdal();
  std::vector<String> files;
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToFileName(path).c_str(), GDAL_OF_RASTER));
  if (!dataset && FileExists(path)) files.push_back(String(path));  // a chain of functions
  if (!dataset) return files;
  char** const list = dataset->GetFileList();
  for (char** file = list; file && *file; ++file) files.push_back(FromFileName(*file));
  CSLDestroy(list);
  return files;
}

HRESULT CopyRasterFiles(TextView path, TextView target) {
  SetUpGdal();
  ForgetGdalError();
  return Guard([&]() -> HRESULT {
    const std::string from = ToNative(path);
    const GDALDriverH driver = GDALIdentifyDriver(from.c_str(), nullptr);
    StagingFolder staging(ToNative(target));
    // GDAL's copy renames side files along with the raster. Folders, and files that no driver
    // recognizes, are copied as they are.
    if (!driver || fs::is_directory(from)) fs::copy(from, staging.File(), fs::copy_options::recursive);
    else if (GDALCopyDatasetFiles(driver, staging.File().c_str(), from.c_str()) != CE_None) return ChainGdalError(path);
    staging.Deliver();
    return S_OK;
  });
}

HRESULT DeleteRasterFiles(TextView path) {
  SetUpGdal();
  ForgetGdalError();
  const std::string file = ToNative(path);
  const GDALDriverH driver = GDALIdentifyDriver(file.c_str(), nullptr);
  if (driver && EQUAL(GDALGetDriverShortName(driver), "Zarr")) {  // a folder, which GDAL takes for a file
    std::error_code failure;
    std::filesystem::remove_all(file, failure);
    return failure ? ChainError(E_DELETE_DATASET, path, {}, FromUtf8(failure.message())) : S_OK;
  }
  return driver && GDALDeleteDataset(driver, file.c_str()) == CE_None ? S_OK : ChainGdalError(path, E_DELETE_DATASET);
}

}  // namespace tovi
