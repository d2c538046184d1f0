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

// Sentinel-1 has each image as it was delivered, which goes by the name of its swath and polarisation, and as GDAL
// calibrates it: "IW1_VV" of SENTINEL1_CALIB:UNCALIB:/data/manifest.safe:IW1_VV:COMPLEX, and "SIGMA0:IW1_VV".
static String RadarItemOf(TextView name) {
  const std::vector<String> parts = Split(name, u":");
  if (parts.size() < 5) return String(name);
  const String &calibration = parts[1], &image = parts[parts.size() - 2], &unit = parts.back();
  if (calibration != u"UNCALIB") return calibration + u":" + image;
  return unit == u"INTENSITY" ? unit + u":" + image : image;
}

// "wind" of NETCDF:"/data/scene.nc":wind, "2" of GTIFF_DIR:2:/data/pages.tif.
static String ItemOf(TextView name, TextView file) {
  if (name.starts_with(u"SENTINEL1_CALIB:")) return RadarItemOf(name);
  String item(name.substr(name.find(u':') + 1));
  if (const std::size_t at = item.find(file); at != String::npos) item.erase(at, file.size());
  const auto isMark = [](char16_t c) { return c == u':' || c == u'"'; };
  item.erase(item.begin(), std::find_if_not(item.begin(), item.end(), isMark));
  item.erase(std::find_if_not(item.rbegin(), item.rend(), isMark).base(), item.end());
  return item;
}

// Images as they were delivered come first, so that a part of a name finds them. Complex ones have no others: GDAL
// lists them as calibrated, too, but calibrates only the powers of detected images.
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

// Of products, GDAL opens the folders of Sentinel-1 and the archives of other satellites itself. Any other file stays
// as it is.
static String FileOfProduct(const String& file) {
  if (EqualNoCase(ExtensionOf(file), u"SAFE") && IsFolder(file))
    if (String document = FindProductFile(file); !document.empty()) return document;
  if (!EqualNoCase(ExtensionOf(file), u"zip") || !FileExists(file)) return file;
  const std::string archive = "/vsizip/" + ToFileName(file) + "/";
  const CPLStringList entries(VSIReadDir(archive.c_str()));
  for (int i = 0; i < entries.Count(); ++i) {
    const std::string index = archive + entries[i] + "/manifest.safe";
    VSIStatBufL found;
    if (std::string_view(entries[i]).starts_with("S1") && VSIStatL(index.c_str(), &found) == 0)
      return FromFileName(index);
  }
  return file;
}

// A product of Sentinel-1 has its polarisations as bands, and one of Sentinel-2 only a list of images.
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
  // GDAL loads a bare address into memory, where the names of its items lead nowhere later.
  const bool isInStorage = given.starts_with(u"http") && WithSignature(given) != given;
  const String file = isInStorage ? u"/vsicurl/" + String(given) : FileOfProduct(String(given));
  std::vector<Subdataset> found;
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToFileName(WithSignature(file)).c_str(), GDAL_OF_RASTER));
  char** const list = dataset ? dataset->GetMetadata("SUBDATASETS") : nullptr;
  // A product that lacks some of its files lacks their numbers too.
  int last = 0;
  for (char** item = list; item && *item; ++item)
    if (int number = 0; std::sscanf(*item, "SUBDATASET_%d_NAME", &number) == 1) last = std::max(last, number);
  for (int i = 1; i <= last; ++i) {
    const char* name = CSLFetchNameValue(list, CPLSPrintf("SUBDATASET_%d_NAME", i));
    if (!name) continue;
    const char* description = CSLFetchNameValue(list, CPLSPrintf("SUBDATASET_%d_DESC", i));
    const String path = GrantCloudAccess(FromFileName(name));
    found.push_back({ItemOf(path, file), path, FromUtf8(description ? description : "")});
  }
  ArrangeRadarImages(found);
  return found;
}

std::optional<Subdataset> FindSubdataset(TextView file, TextView item) {
  const std::vector<Subdataset> all = QuerySubdatasets(file);
  for (const Subdataset& one : all)
    if (EqualNoCase(one.item, item)) return one;
  for (const Subdataset& one : all)
    if (FindNoCase(one.item, item) >= 0 || FindNoCase(one.description, item) >= 0) return one;
  return std::nullopt;
}

String ResolveItem(const String& path) {
  const TextView file = ContainerOf(path);
  if (file.size() == path.size()) {
    const String list = JoinPath(path, FromUtf8(bandListName));
    if (FileExists(JoinPath(path, u".zgroup")) && FileExists(list)) return list;
    if (!FileExists(path)) return path;
    const String product = FileOfProduct(FromFileName(ToNative(path)));  // tables keep paths with "\\"
    if (product == path || !IsFolder(path) || HasBands(product)) return product;
    const std::vector<Subdataset> images = QuerySubdatasets(product);
    return images.empty() ? product : images.front().path;  // the finest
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
