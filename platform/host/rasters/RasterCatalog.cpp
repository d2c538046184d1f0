#include "platform/host/rasters/RasterCatalog.h"

#include <fnmatch.h>
#include <gdal_priv.h>

#include <filesystem>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/rasters/RasterDataset.h"
#include "platform/host/tables/TableFile.h"
#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr const char16_t* locationField = u"location";  // written by gdaltindex
constexpr const char16_t* usualFields[] = {u"URI", u"Path", locationField, u"ImagePath"};

// Implemented by objects that a catalog stores instead of a path.
struct IStoredPath : Interface<> {
  static constexpr GUID iid = "0FC1719B-B1AA-4D23-AF07-932490A18075"_guid;
  virtual HRESULT Reserved() = 0;
  virtual HRESULT get_Path(BSTR* out) = 0;
};

// Returns the nearest parent that is a folder, since the path of a table may be "file/table".
String ExistingFolderOf(TextView path) {
  String folder(FolderOf(path));
  while (!folder.empty() && !IsFolder(folder)) folder = String(FolderOf(folder));
  return folder;
}

// Returns the full path of an item, whose path may be relative to the folder of its table.
String ItemPath(TextView table, TextView path) {
  if (path.empty() || table.empty()) return String(path);
  return ReplaceFilePath(path, [&](const String& file) { return JoinPath(ExistingFolderOf(FullPath(table)), file); });
}

// Recognises images early. For these, GDAL would scan the whole folder before it reports that there is no table.
bool IsImage(TextView path) {
  const GdalUse gdal;
  const GDALDriverH driver = GDALIdentifyDriver(ToFileName(path).c_str(), nullptr);
  return driver && !GDALGetMetadataItem(driver, GDAL_DCAP_VECTOR, nullptr);
}

// Returns the paths that match a pattern, not sorted. An existing path is returned as it is, even if its name looks
// like a pattern.
std::vector<std::filesystem::path> MatchingPaths(const std::filesystem::path& pattern) {
  std::error_code ignored;
  if (pattern.empty() || std::filesystem::exists(pattern, ignored)) return {pattern};
  if (!pattern.has_filename()) return MatchingPaths(pattern.parent_path());  // the pattern ends with "/"
  std::vector<std::filesystem::path> found;
  for (const std::filesystem::path& folder : MatchingPaths(pattern.parent_path()))
    for (const auto& entry : std::filesystem::directory_iterator(folder.empty() ? "." : folder, ignored))
      if (const std::filesystem::path name = entry.path().filename();
          fnmatch(pattern.filename().c_str(), name.c_str(), FNM_NOESCAPE | FNM_PERIOD) == 0)
        found.push_back(folder / name);
  return found;
}

// Whether this is a raster, a function chain or the folder of a product.
bool IsRaster(const std::filesystem::path& path) {
  const String name = FromFileName(path.string());
  if (IsPipe(path) || HasExtension(name, u"ovr")) return false;  // overviews belong to the file beside them
  return IsFunctionDatasetFile(name) || GDALIdentifyDriverEx(path.c_str(), GDAL_OF_RASTER, nullptr, nullptr) ||
         (HasExtension(name, u"SAFE") && IsFolder(name) && !FindProductFile(name).empty());
}

// Returns the rasters that match a pattern. Includes other files with the same extension as a raster, like a failed
// download: opening them fails with a message that names the file.
std::vector<String> MatchingRasters(TextView pattern) {
  std::vector<std::filesystem::path> paths = MatchingPaths(ToNative(pattern));
  std::set<std::filesystem::path> extensions;
  const auto endOfRasters = std::partition(paths.begin(), paths.end(), IsRaster);
  for (auto raster = paths.begin(); raster != endOfRasters; ++raster) extensions.insert(raster->extension());
  // These belong to many files that are no rasters.
  for (const char* const commonExtension : {"", ".csv", ".json", ".txt", ".xml"}) extensions.erase(commonExtension);
  const auto isUnrelated = [&](const auto& path) { return !extensions.contains(path.extension()) || IsPipe(path); };
  if (endOfRasters != paths.begin()) paths.erase(std::remove_if(endOfRasters, paths.end(), isUnrelated), paths.end());
  auto found = ListOf(paths, [](const std::filesystem::path& path) { return FromFileName(path.string()); });
  std::ranges::sort(found, ComesBefore);
  return found;
}

}  // namespace

std::int32_t FindRasterField(const Fields& fields, TextView name) {
  if (!name.empty()) return fields.IndexOf(name);
  if (const std::int32_t field = fields.IndexOf(toviFieldRaster); field >= 0) return field;
  const std::int32_t location = fields.IndexOf(locationField);
  const bool isTileIndex = location >= 0 && fields[location].name == locationField;  // case-sensitive
  for (const char16_t* usual : usualFields) {
    const std::int32_t field = fields.IndexOf(usual);
    // Beside a column "Row", "Path" is the number of a satellite's orbit. In a tile index, "location" has the paths.
    const bool isOtherPath = EqualNoCase(usual, u"Path") && (isTileIndex || fields.IndexOf(u"Row") >= 0);
    if (field >= 0 && !IsNumeric(fields[field].type) && !isOtherPath) return field;
  }
  return -1;
}

std::int32_t FindCategoryField(const Fields& fields) {
  const std::int32_t field = fields.IndexOf(u"Category");
  const bool isOfCatalog =
      fields.IndexOf(toviFieldRaster) >= 0 || fields.IndexOf(u"MinPS") >= 0 || fields.IndexOf(u"LowPS") >= 0;
  return field >= 0 && isOfCatalog && IsNumeric(fields[field].type) ? field : -1;
}

Variant ItemSource(const BasicTable& table, Row& row, std::int32_t rasterField) {
  Variant value;
  if (rasterField < 0 || Failed(row.get_Value(rasterField, &value))) return {};
  if (value.vt == VT_BSTR) {
    const String path = ItemPath(table.Path(), View(value.bstrVal));
    return path.empty() ? Variant() : Variant(path);
  }
  const ComPtr<IUnknown> object = ObjectOf<IUnknown>(value);
  if (const auto stored = object.Query<IStoredPath>()) {
    BString path;
    return stored->get_Path(&path) == S_OK ? Variant(ItemPath(table.Path(), path)) : Variant();
  }
  if (const auto field = object.Query<IRasterFieldValue>()) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IName> name;
    if (field->get_RasterDatasetName(&name) == S_OK && name) return Variant(name);
    return field->get_RasterDataset(&dataset) == S_OK ? Variant(dataset) : Variant();
  }
  return value.vt == VT_UNKNOWN ? value : Variant();
}

std::vector<String> PathsOfItems(TextView path, std::span<const String> containing) {
  if (IsPipe(ToFileName(path)) || IsImage(path) || !IsTableFile(path)) return {};
  const auto choose = [](const Fields& fields) { return FindRasterField(fields); };
  std::vector<String> paths = ReadColumn(path, choose, containing);
  for (String& item : paths) item = ItemPath(path, item);
  return paths;
}

std::vector<String> FindRasters(TextView path) {
  const bool isAddress = path.find(u"://") != TextView::npos || path.starts_with(u"/vsi");
  if (isAddress) return {String(path)};
  if (FileExists(path))
    if (std::vector<String> items = PathsOfItems(path); !items.empty()) return items;
  if (FileExists(path) || path.find_first_of(u"*?[") == TextView::npos) return {String(path)};
  const GdalUse gdal;
  std::vector<String> found = MatchingRasters(path);
  if (const std::size_t item = path.rfind(u'\\'); found.empty() && item != TextView::npos) {
    found = MatchingRasters(path.substr(0, item));
    for (String& file : found) file += path.substr(item);
  }
  return found.empty() ? std::vector{String(path)} : found;
}

}  // namespace tovi
