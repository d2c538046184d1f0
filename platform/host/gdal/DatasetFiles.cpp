#include "platform/host/gdal/DatasetFiles.h"

#include <ogrsf_frmts.h>
#include <sys/stat.h>

#include <unordered_set>

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/FileBytes.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/Items.h"
#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

using Paths = std::vector<fs::path>;

GDALDatasetUniquePtr Open(const fs::path& path) {
  if (FindWriteError(path)) return nullptr;  // opening a pipe would block
  const GdalUse gdal;
  constexpr const char* options[] = {writesNoGfsFile, nullptr};
  GDALDatasetUniquePtr dataset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_VECTOR, nullptr, options));
  ForgetGdalError();
  return dataset;
}

bool Contains(const Paths& files, const fs::path& file) { return std::ranges::find(files, file) != files.end(); }

// A list of existing files without duplicates. It must be fast, because a VRT may have very many files.
class FileList {
 public:
  void Add(const fs::path& file) {
    if (EntryExists(file) && m_known.insert(file.native()).second) m_files.push_back(file);
  }
  // GDAL finds side files by adding an ending to the whole file name.
  void AddSideFiles(const fs::path& path) {
    for (const char* ending : {".aux.xml", ".ovr", ".msk", ".msk.ovr", "-wal", "-shm", "-journal"})
      Add(fs::path(path) += ending);
  }
  Paths Release() { return std::move(m_files); }

 private:
  Paths m_files;
  std::unordered_set<std::string> m_known;
};

// Detects tiled maps for a globe, which GDAL writes but does not read: a KML document that refers to tiles, in a folder
// next to it or in the same KMZ archive.
bool IsTiledKml(const fs::path& path) {
  const bool isArchive = EQUAL(path.extension().c_str(), ".kmz");
  if ((!isArchive && !EQUAL(path.extension().c_str(), ".kml")) || FindWriteError(path)) return false;
  const std::string document = isArchive ? "/vsizip/{" + path.string() + "}/doc.kml" : path.string();
  return FileBytes(document).First(4096).find("<href>0/0/0.kml</href>") != std::string::npos;
}

// GDAL lists only the header of an MRF, but not its index and its data file, whose extension depends on the
// compression.
Paths UnlistedParts(const fs::path& path) {
  FileList parts;
  if (EQUAL(path.extension().c_str(), ".kml") && IsTiledKml(path)) parts.Add(fs::path(path).replace_filename("0"));
  if (EQUAL(path.extension().c_str(), ".mrf"))
    for (const char* ending : {".idx", ".ppg", ".pjg", ".pjp", ".pzp", ".pzs", ".ptf", ".til", ".lrc"})
      parts.Add(fs::path(path).replace_extension(ending));
  return parts.Release();
}

// Returns nothing if GDAL cannot read the file.
Paths ListedFiles(const fs::path& path) {
  FileList files;
  const GDALDatasetUniquePtr dataset = Open(path);
  if (!dataset) return {};
  for (const std::string& file : FilesOf(*dataset)) files.Add(fs::absolute(file).lexically_normal());
  // Shapes in text files have their spatial reference in a .prj file, which GDAL does not list.
  if (EQUAL(dataset->GetDriverName(), "CSV"))
    for (OGRLayer* const layer : dataset->GetLayers())
      if (layer->GetLayerDefn()->GetGeomFieldCount() > 0) files.Add(fs::path(path).replace_extension(".prj"));
  return files.Release();
}

// Returns whether other data with the same name are read from the file too, like two images with one header. Data that
// are also read from `path`, or are a part of it, are only another way to open the same data.
bool BelongsToOtherData(const fs::path& file, const fs::path& path, const Paths& parts) {
  std::error_code none;
  return std::any_of(fs::directory_iterator(file.parent_path(), none), fs::directory_iterator(),
                     [&](const fs::directory_entry& other) {
                       if (Contains(parts, other.path()) || other.path().stem() != file.stem()) return false;
                       const Paths used = ListedFiles(other.path());
                       return Contains(used, file) && !Contains(used, path);
                     });
}

}  // namespace

bool SharesNameWith(const fs::path& dataset, const fs::path& file) {
  return file.parent_path() == dataset.parent_path() && file.filename().string().starts_with(dataset.stem().string());
}

Paths FilesOfDataset(const fs::path& given) {
  const fs::path path = fs::absolute(given).lexically_normal();
  FileList files;
  files.Add(path);
  if (EntryExists(path))
    for (const fs::path& file : ListedFiles(path)) files.Add(file);
  for (const fs::path& part : UnlistedParts(path)) files.Add(part);
  files.AddSideFiles(path);
  return files.Release();
}

Paths OwnFilesOfDataset(const fs::path& given) {
  const fs::path path = fs::absolute(given).lexically_normal();
  const Paths parts = UnlistedParts(path);
  const Paths allFiles = FilesOfDataset(path);
  Paths ownFiles = allFiles;
  std::erase_if(ownFiles, [&](const fs::path& file) {
    const bool hasWholeName = path.has_extension() && file.string().starts_with(path.string());
    if (file == path || hasWholeName || Contains(parts, file)) return false;
    return !SharesNameWith(path, file) || BelongsToOtherData(file, path, allFiles);
  });
  return ownFiles;
}

bool HasUnlistedParts(const fs::path& path) { return !UnlistedParts(path).empty(); }

fs::path MainFileOf(const fs::path& given) {
  const fs::path path = fs::absolute(given).lexically_normal();
  const Paths listed = ListedFiles(path);
  return !listed.empty() && Contains(listed, path) && SharesNameWith(path, listed.front()) ? listed.front() : path;
}

DatasetContents ContentsOf(const fs::path& path) {
  DatasetContents contents;
  if (IsTiledKml(path)) return {.rasters = 1};  // GDAL would find only tables
  const GDALDatasetUniquePtr dataset = EntryExists(path) ? Open(path) : nullptr;
  if (!dataset) return contents;
  contents.tables = dataset->GetLayerCount();
  for (OGRLayer* const table : dataset->GetLayers())
    contents.hasRows = contents.hasRows || std::unique_ptr<OGRFeature>(table->GetNextFeature());
  // each raster has two items: a name and a description
  contents.rasters = CSLCount(dataset->GetMetadata("SUBDATASETS")) / 2;
  if (contents.rasters == 0 && dataset->GetRasterCount() > 0) contents.rasters = 1;
  return contents;
}

const String* FindSameFile(const fs::path& file, std::span<const String> files) {
  if (IsInMemory(file)) {
    const auto found = std::ranges::find(files, file, [](const String& each) { return fs::path(ToFileName(each)); });
    return found == files.end() ? nullptr : &*found;
  }
  struct stat wanted {
  }, other{};
  if (stat(file.c_str(), &wanted) != 0) return nullptr;
  const auto found = std::ranges::find_if(files, [&](const String& each) {
    return stat(ToFileName(each).c_str(), &other) == 0 && other.st_dev == wanted.st_dev &&
           other.st_ino == wanted.st_ino;
  });
  return found == files.end() ? nullptr : &*found;
}

}  // namespace tovi
