/*
 * Lists, compares, copies and deletes the files behind a raster path. FileCollector follows one
 * path to its files, and AllFilesOf and AreSameDatasets build on its ordered result. Copies are
 * assembled in a StagingFolder and reach the target only with its last call, Deliver. Deletion
 * first decides whether the path means a whole file or one raster among several in a database,
 * which is dropped by SQL instead.
 */
#include "platform/host/gdal/RasterFiles.h"

#include <gdal_priv.h>
#include <ogrsf_frmts.h>

#include <set>

#include "platform/host/gdal/DatasetFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/Items.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

class FileCollector {
 public:
  explicit FileCollector(std::span<const String> wantedNameParts)
      : m_wantedNameParts(ListOf(wantedNameParts, ToFileName)) {}

  std::vector<String> files;

  void Add(const fs::path& path) {
    if (fs::is_directory(path)) return AddFolder(path);
    // Stops at a file that was added before, so that VRTs that name each other do not recurse
    // forever.
    if (!AddFile(path)) return;
    if (path.extension() == ".py") return AddModules(path.parent_path());
    // A VRT lists its sources, but not their side files.
    const GDALDriverH driver = GDALIdentifyDriver(path.c_str(), nullptr);
    const bool isVirtual = driver && EQUAL(GDALGetDriverShortName(driver), "VRT");
    for (const fs::path& file : driver ? FilesOfDataset(path) : std::vector<fs::path>()) {
      // An unwanted source is still listed, but not opened to look for its own files.
      if (isVirtual && IsWanted(file)) Add(file);
      else AddFile(file);
    }
  }

 private:
  bool IsWanted(const fs::path& file) const {
    // Folders pass whatever their name, as the parts are only compared with the names of files.
    return m_wantedNameParts.empty() || fs::is_directory(file) ||
           std::ranges::any_of(m_wantedNameParts, [name = file.filename().string()](const std::string& part) {
             return name.find(part) != std::string::npos;
           });
  }

  bool AddFile(const fs::path& path) {
    std::error_code none;
    // Normal paths make "a/./b.tif" and "a/b.tif" one entry. False means not a regular file, or
    // seen already.
    if (!fs::is_regular_file(path, none) || !m_seen.insert(path.lexically_normal()).second) return false;
    files.push_back(FromFileName(path.string()));
    return true;
  }

  // A Python module may import modules and packages from its folder.
  void AddModules(const fs::path& folder) {
    std::error_code none;
    // The set sorts the entries, because a folder is iterated in no fixed order. An unreadable
    // folder counts as empty here.
    const std::set<fs::path> sorted(fs::directory_iterator(folder.empty() ? "." : folder, none),
                                    fs::directory_iterator{});
    for (const fs::path& path : sorted)
      if (path.extension() == ".py") AddFile(path);
      else if (fs::exists(path / "__init__.py", none)) AddModules(path);
  }

  void AddFolder(const fs::path& folder) {
    // Sorted, since AreSameDatasets compares two lists position by position. Unlike in AddModules,
    // an unreadable folder throws.
    const std::set<fs::path> sorted(fs::recursive_directory_iterator(folder), fs::recursive_directory_iterator{});
    for (const fs::path& path : sorted) AddFile(path);
  }

  std::vector<std::string> m_wantedNameParts;
  std::set<fs::path> m_seen;
};

// Deletes one raster from a database, and keeps the rest.
HRESULT DropRaster(GDALDataset& database, TextView path) {
  // Without an item, the path means the only raster.
  const TextView file = ContainerOf(path);
  // Stays empty unless exactly one raster is meant, and then nothing is dropped.
  std::string table;
  // One separator stands between the file and the item, hence the + 1.
  if (file.size() < path.size()) {
    const std::optional<Subdataset> found = FindSubdataset(file, path.substr(file.size() + 1));
    if (found) table = ToUtf8(found->item);
  } else if (OGRLayer* const tables = database.ExecuteSQL(
                 "SELECT table_name FROM gpkg_contents WHERE data_type IN ('tiles', '2d-gridded-coverage')", nullptr,
                 nullptr)) {
    // The second row is only fetched to learn whether the first is the only one.
    const OGRFeatureUniquePtr first(tables->GetNextFeature()), second(tables->GetNextFeature());
    if (first && !second) table = first->GetFieldAsString(0);
    database.ReleaseResultSet(tables);
  }
  if (table.empty())
    return ChainError(E_DELETE_DATASET, path, {}, u"It is not clear which raster of the file to delete.");
  // SQL doubles the quotes within a quoted name.
  for (std::size_t at = 0; (at = table.find('"', at)) != std::string::npos; at += 2) table.insert(at, 1, '"');
  database.ReleaseResultSet(database.ExecuteSQL(("DROP TABLE \"" + table + "\"").c_str(), nullptr, nullptr));
  // The statement returns no status, so GDAL's error state decides. DeleteRasterFiles has reset it
  // beforehand.
  return HasGdalError() ? ChainGdalError(path, E_DELETE_DATASET) : S_OK;
}

}  // namespace

std::vector<String> AllFilesOf(TextView path, std::span<const String> wantedNameParts) {
  const GdalUse gdal;
  FileCollector collector(wantedNameParts);
  collector.Add(ToNative(path));
  return std::move(collector.files);
}

bool AreSameDatasets(TextView path, TextView other) {
  try {
    // Lists of different lengths are unequal, and files are compared in pairs by their order, not
    // by their names.
    return std::ranges::equal(AllFilesOf(path), AllFilesOf(other), AreSameFiles);
  } catch (const fs::filesystem_error&) {
    return false;  // files that cannot be read may differ
  }
}

std::vector<String> QueryFileList(TextView path) {
  const GdalUse gdal;
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToFileName(path).c_str(), GDAL_OF_RASTER));
  if (dataset) return ListOf(FilesOf(*dataset), FromFileName);
  // The count is 1 or 0, so a missing file gives an empty list.
  return std::vector(FileExists(path) ? 1 : 0, String(path));  // the file of a function chain
}

HRESULT CopyRasterFiles(TextView path, TextView target) {
  const GdalUse gdal;
  ForgetGdalError();
  return Guard([&]() -> HRESULT {
    const fs::path from = fs::absolute(ToNative(path)).lexically_normal(), to = ToNative(target);
    // Checks that the target can be written before anything is copied. On an error or an early
    // return, its destructor removes the partial copy.
    StagingFolder staging(to);
    GDALDriver* const driver = GDALDriver::FromHandle(GDALIdentifyDriver(from.c_str(), nullptr));
    // GDAL can copy files that are not on the disk, and formats whose files contain the names of others.
    if (driver && (!fs::exists(from) || (driver->pfnCopyFiles && !fs::is_directory(from)))) {
      if (driver->CopyFiles(staging.File().c_str(), from.c_str()) != CE_None) return ChainGdalError(path);
    } else {
      fs::copy(from, staging.File(), fs::copy_options::recursive);
      for (const fs::path& file : FilesOfDataset(from)) {
        std::string name = file.filename().string();
        const bool sharesName = SharesNameWith(from, file);
        // Only the stem is exchanged: when old.tif is copied to new.tif, old.tfw becomes new.tfw
        // and old.tif.aux.xml becomes new.tif.aux.xml.
        if (sharesName) name.replace(0, from.stem().string().size(), to.stem().string());
        // A file that belongs to several images, like the description of a product, is only found by its own name.
        const bool isFound =
            sharesName || (from.filename() == to.filename() && file.parent_path() == from.parent_path());
        // The main file is left out, as it was already copied under the target's name.
        if (isFound && file != from) fs::copy(file, staging / name, fs::copy_options::skip_existing);
      }
    }
    staging.Deliver();
    return S_OK;
  });
}

HRESULT DeleteRasterFiles(TextView path) {
  const GdalUse gdal;
  ForgetGdalError();
  return Guard([&]() -> HRESULT {
    const fs::path file = ToNative(ContainerOf(path));
    // Files that are not on the disk, like "/vsimem/a.tif", can only be deleted by GDAL.
    if (const GDALDriverH driver = fs::exists(file) ? nullptr : GDALIdentifyDriver(file.c_str(), nullptr))
      return GDALDeleteDataset(driver, file.c_str()) == CE_None ? S_OK : ChainGdalError(path, E_DELETE_DATASET);
    const DatasetContents contents = ContentsOf(file);
    // With several rasters or tables, removing the file would lose the others, so a GeoPackage is
    // opened for update and only one raster is dropped. Other formats do not open with this driver
    // list and go on below.
    if (contents.rasters + contents.tables > 1) {
      constexpr const char* databases[] = {"GPKG", nullptr};
      const GDALDatasetUniquePtr database(
          GDALDataset::Open(file.c_str(), GDAL_OF_RASTER | GDAL_OF_VECTOR | GDAL_OF_UPDATE, databases));
      if (database) return DropRaster(*database, path);
    }
    // A path with an item never deletes the whole file. Without an item, the file goes with all
    // that it contains.
    if (ContainerOf(path) != path)
      return ChainError(E_DELETE_DATASET, path, {}, u"The file's other rasters would be lost, too.");
    try {
      // Moves the files away by the same steps as a delivery, so that an interrupted removal can
      // be undone.
      StagingFolder::Remove(file);
      return S_OK;
    } catch (const fs::filesystem_error& error) {
      return ChainError(E_DELETE_DATASET, path, {}, FromUtf8(error.code().message()));
    }
  });
}

}  // namespace tovi
