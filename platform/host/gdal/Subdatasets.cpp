#include "platform/host/gdal/Subdatasets.h"

#include <gdal_priv.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {

// Sentinel-1 products list each image in its original form, whose item is its swath and polarisation, and as calibrated
// by GDAL: "IW1_VV" is SENTINEL1_CALIB:UNCALIB:/data/manifest.safe:IW1_VV:COMPLEX, and "SIGMA0:IW1_VV" is calibrated.
static String RadarItemOf(TextView name) {
  const std::vector<String> parts = Split(name, u":");
  if (parts.size() < 5) return String(name);
  const String &calibration = parts[1], &image = parts[parts.size() - 2], &quantity = parts.back();
  if (calibration != u"UNCALIB") return calibration + u":" + image;
  return quantity == u"INTENSITY" ? quantity + u":" + image : image;
}

// Returns "wind" for NETCDF:"/data/scene.nc":wind, and "2" for GTIFF_DIR:2:/data/pages.tif.
static String ItemOf(TextView name, TextView file) {
  if (name.starts_with(u"SENTINEL1_CALIB:")) return RadarItemOf(name);
  String item(name.substr(name.find(u':') + 1));
  if (const std::size_t at = item.find(file); at != String::npos) item.erase(at, file.size());
  const auto isMark = [](char16_t c) { return c == u':' || c == u'"'; };
  item.erase(item.begin(), std::find_if_not(item.begin(), item.end(), isMark));
  item.erase(std::find_if_not(item.rbegin(), item.rend(), isMark).base(), item.end());
  return item;
}

// Puts original images first, so that a part of a name finds them before calibrated ones. If images are complex,
// removes the calibrated ones: GDAL lists them, but can only calibrate the powers of detected images.
static void ArrangeRadarImages(std::vector<Subdataset>& images) {
  const auto isCalibrated = [](const Subdataset& image) {
    return image.path.starts_with(u"SENTINEL1_CALIB:") && !image.path.starts_with(u"SENTINEL1_CALIB:UNCALIB:");
  };
  const auto isComplex = [](const Subdataset& image) {
    return image.path.starts_with(u"SENTINEL1_CALIB:") && image.path.ends_with(u":COMPLEX");
  };
  if (std::ranges::any_of(images, isComplex)) std::erase_if(images, isCalibrated);
  else std::stable_partition(images.begin(), images.end(), std::not_fn(isCalibrated));
}

// Returns the file by which GDAL opens a product: the text file in a .SAFE folder, or the manifest in an archive of
// Sentinel-1. GDAL opens the archives of other satellites itself. Any other file is returned unchanged.
static String FileOfProduct(const String& file) {
  if (EqualNoCase(ExtensionOf(file), u"SAFE") && IsFolder(file))
    if (String document = FindProductFile(file); !document.empty()) return document;
  if (!EqualNoCase(ExtensionOf(file), u"zip") || !FileExists(file)) return file;
  const std::string archive = "/vsizip/" + ToFileName(file) + "/";
  const CPLStringList entries(VSIReadDir(archive.c_str()));
  for (int i = 0; i < entries.Count(); ++i) {
    const std::string manifest = archive + entries[i] + "/manifest.safe";
    VSIStatBufL found;
    if (std::string_view(entries[i]).starts_with("S1") && VSIStatL(manifest.c_str(), &found) == 0)
      return FromFileName(manifest);
  }
  return file;
}

// Returns whether a product can itself be read as a raster. A Sentinel-1 product can, with a band for each
// polarisation, but a Sentinel-2 product only lists images.
static bool HasBands(const String& product) {
  const GdalUse gdal;
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToFileName(product).c_str(), GDAL_OF_RASTER));
  return dataset && dataset->GetRasterCount() > 0;
}

static bool IsText(const std::filesystem::path& file) {
  std::vector<char> bytes(512);
  std::ifstream stream(file, std::ios::binary);
  stream.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  bytes.resize(static_cast<std::size_t>(stream.gcount()));
  return !bytes.empty() && std::find(bytes.begin(), bytes.end(), '\0') == bytes.end();
}

std::vector<Subdataset> QuerySubdatasets(TextView given) {
  const GdalUse gdal;
  // GDAL would download a plain URL into memory, and then the names of its items could not be opened later.
  const bool isInStorage = given.starts_with(u"http") && WithSignature(given) != given;
  const String file = isInStorage ? u"/vsicurl/" + String(given) : FileOfProduct(String(given));
  std::vector<Subdataset> found;
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToFileName(WithSignature(file)).c_str(), GDAL_OF_RASTER));
  char** const list = dataset ? dataset->GetMetadata("SUBDATASETS") : nullptr;
  // If a product lacks some of its files, the list has gaps in its numbers.
  int last = 0;
  for (char** item = list; item && *item; ++item)
    if (int number = 0; std::sscanf(*item, "SUBDATASET_%d_NAME", &number) == 1) last = std::max(last, number);
  for (int i = 1; i <= last; ++i) {
    const char* name = CSLFetchNameValue(list, CPLSPrintf("SUBDATASET_%d_NAME", i));
    if (!name) continue;
    const char* description = CSLFetchNameValue(list, CPLSPrintf("SUBDATASET_%d_DESC", i));
    const String path = StripAndStoreSignature(FromFileName(name));
    found.push_back({ItemOf(path, file), path, FromUtf8(description ? description : "")});
  }
  ArrangeRadarImages(found);
  return found;
}

std::optional<Subdataset> FindSubdataset(TextView file, TextView item) {
  const std::vector<Subdataset> subsets = QuerySubdatasets(file);
  for (const Subdataset& subset : subsets)
    if (EqualNoCase(subset.item, item)) return subset;
  for (const Subdataset& subset : subsets)
    if (FindNoCase(subset.item, item) >= 0 || FindNoCase(subset.description, item) >= 0) return subset;
  return std::nullopt;
}

String FindGdalName(const String& path) {
  const TextView file = ContainerOf(path);
  if (file.size() == path.size()) {
    const String list = JoinPath(path, FromUtf8(bandListName));
    if (FileExists(JoinPath(path, u".zgroup")) && FileExists(list)) return list;
    if (!FileExists(path)) return path;
    const String product = FileOfProduct(FromFileName(ToNative(path)));  // tables contain paths with "\\"
    if (product == path || !IsFolder(path) || HasBands(product)) return product;
    const std::vector<Subdataset> images = QuerySubdatasets(product);
    return images.empty() ? product : images.front().path;  // the one with the finest resolution
  }
  const std::optional<Subdataset> found = FindSubdataset(file, TextView(path).substr(file.size() + 1));
  return found ? found->path : String();
}

String FindProductFile(TextView folder) {
  const GdalUse gdal;
  std::vector<std::filesystem::path> files;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(ToNative(folder), error))
    if (entry.is_regular_file(error)) files.push_back(entry.path());
  std::sort(files.begin(), files.end());
  for (const auto& file : files)
    if (IsText(file) && GDALIdentifyDriverEx(file.c_str(), GDAL_OF_RASTER, nullptr, nullptr))
      return FromFileName(file.string());
  return {};
}

}  // namespace tovi
