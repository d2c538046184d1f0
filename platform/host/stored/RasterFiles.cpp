#include "platform/host/stored/RasterFiles.h"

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

// Of rasters and tables alike; those of a folder are all that lie below it.
std::vector<fs::path> AllFilesOf(const std::string& path) {
  std::vector<fs::path> files;
  if (fs::is_directory(path)) {
    for (const auto& entry : fs::recursive_directory_iterator(path))
      if (entry.is_regular_file()) files.push_back(entry.path());
    std::ranges::sort(files);
    return files;
  }
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_VECTOR));
  const CPLStringList list(dataset ? dataset->GetFileList() : nullptr, TRUE);
  for (int i = 0; i < list.size(); ++i) files.emplace_back(list[i]);
  if (files.empty()) files.emplace_back(path);
  return files;
}

bool IsSameContent(const fs::path& one, const fs::path& other) {
  if (fs::file_size(one) != fs::file_size(other)) return false;
  constexpr std::streamsize chunk = 1 << 20;
  std::ifstream first(one, std::ios::binary), second(other, std::ios::binary);
  std::vector<char> these(chunk), those(chunk);
  while (first.good() && second.good()) {
    first.read(these.data(), chunk);
    second.read(those.data(), chunk);
    if (these != those) return false;
  }
  return first.eof() && second.eof();
}

}  // namespace

bool HaveSameBytes(TextView path, TextView other) {
  SetUpGdal();
  try {
    return std::ranges::equal(AllFilesOf(ToNative(path)), AllFilesOf(ToNative(other)), IsSameContent);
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

std::vector<String> QueryFilesBelow(TextView path) {
  std::vector<String> files = QueryFileList(path);
  std::set<String> seen{NormalizePath(path)};
  for (std::size_t i = 0; i < files.size(); ++i)
    if (HasExtension(files[i], u"vrt") && seen.insert(NormalizePath(files[i])).second)
      std::ranges::move(QueryFileList(files[i]), std::back_inserter(files));
  if (IsFolder(path))
    for (const fs::path& file : AllFilesOf(ToNative(path))) files.push_back(FromFileName(file.c_str()));
  return files;
}

HRESULT CopyRasterFiles(TextView path, TextView target) {
  SetUpGdal();
  ForgetGdalError();
  return Guard([&]() -> HRESULT {
    const std::string from = ToNative(path);
    const GDALDriverH driver = GDALIdentifyDriver(from.c_str(), nullptr);
    StagingFolder staging(ToNative(target));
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
