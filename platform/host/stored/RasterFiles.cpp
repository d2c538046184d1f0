#include "platform/host/stored/RasterFiles.h"

#include <gdal_priv.h>

#include <filesystem>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {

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
    if (!driver) return ChainGdalError(path);
    StagingFolder staging(ToNative(target));
    if (GDALCopyDatasetFiles(driver, staging.File().c_str(), from.c_str()) != CE_None) return ChainGdalError(path);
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
