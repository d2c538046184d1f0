/*
 * Lists, copies and deletes a raster together with the files that GDAL counts as part of it.
 * Copying builds the new set in a temporary folder and renames it into place at the end, so a copy
 * that breaks off leaves no half-written raster under the target name. Failures of copying and
 * deleting come back as an HRESULT, whereas a failed listing only yields fewer names.
 */
#include "platform/host/RasterFiles.h"

#include <gdal_priv.h>

#include <filesystem>

#include "platform/host/GdalSetup.h"
#include "platform/runtime/Files.h"

namespace tovi {

std::vector<String> QueryFileList(TextView path) {
  SetUpGdal();
  std::vector<String> files;
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToUtf8(path).c_str(), GDAL_OF_RASTER));
  if (!dataset && FileExists(path)) files.push_back(String(path));  // a chain of functions
  if (!dataset) return files;
  char** const list = dataset->GetFileList();
  // GetFileList returns a null-terminated array or null, and the caller owns it.
  for (char** file = list; file && *file; ++file) files.push_back(FromUtf8(*file));
  CSLDestroy(list);
  return files;
}

HRESULT CopyRasterFiles(TextView path, TextView target) {
  SetUpGdal();
  ForgetGdalError();
  const std::string from = ToNative(path), to = ToNative(target);
  const GDALDriverH driver = GDALIdentifyDriver(from.c_str(), nullptr);
  if (!driver) return ChainGdalError(path);
  // The folder lies beside the target because a rename cannot cross file systems.
  const String folder = GenerateFileName(FolderOf(target), u".new-", {});
  RETURN_IF_FAILED(MakeFolder(folder));
  const std::string made = ToNative(folder);
  std::error_code error;
  // The copy already bears the target's name, so that companion files get their final names too.
  const std::string copy = made + "/" + ToUtf8(FileOf(target));
  HRESULT result = GDALCopyDatasetFiles(driver, copy.c_str(), from.c_str()) == CE_None ? S_OK : ChainGdalError(path);
  if (Succeeded(result)) {
    // The raster itself comes last: it leads to the others.
    for (const auto& file : std::filesystem::directory_iterator(made, error))
      if (file.path() != copy && Succeeded(result))
        std::filesystem::rename(file.path(), std::filesystem::path(to).parent_path() / file.path().filename(), error);
    if (!error) std::filesystem::rename(copy, to, error);
    if (error) result = ResultFromErrno(error.value());
  }
  // Runs after success and failure alike, and its own error must not replace the result.
  std::error_code ignored;
  std::filesystem::remove_all(made, ignored);
  return result;
}

HRESULT DeleteRasterFiles(TextView path) {
  SetUpGdal();
  ForgetGdalError();
  const std::string file = ToNative(path);
  const GDALDriverH driver = GDALIdentifyDriver(file.c_str(), nullptr);
  return driver && GDALDeleteDataset(driver, file.c_str()) == CE_None ? S_OK : ChainGdalError(path, E_DELETE_DATASET);
}

}  // namespace tovi
