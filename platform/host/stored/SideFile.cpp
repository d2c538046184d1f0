#include "platform/host/stored/SideFile.h"

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/Items.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/stored/HandlePool.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

// Returns the file on disk that GDAL's name of a raster contains; empty if there is none.
std::string FileInName(GDALDataset& dataset) {
  std::error_code ignored;
  for (const std::string& file : FilesOf(dataset))
    if (std::string_view(dataset.GetDescription()).find(file) != file.npos && fs::exists(file, ignored)) return file;
  return {};
}

// Virtual rasters have all metadata in their own text, which GDAL would overwrite in place when the raster is closed.
HRESULT ChangeVirtualRaster(Handle raster, const std::function<HRESULT(GDALDataset&)>& change) {
  const String path = FromFileName(raster->GetDescription());
  const HRESULT result = change(*raster);
  const std::string text = raster->GetMetadata("xml:VRT")[0];
  raster->SetDescription("");  // GDAL does not write a virtual raster without a name
  raster.reset();
  RETURN_IF_FAILED(result);
  return WriteFile(path, text);
}

// A database stores the metadata in tables, and changes them in one transaction.
HRESULT ChangeDatabase(const std::string& name, const std::function<HRESULT(GDALDataset&)>& change) {
  Handle raster(GDALDataset::Open(name.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
  if (!raster) return ChainGdalError(FromFileName(name));
  RETURN_IF_FAILED(change(*raster));
  raster.reset();
  return HasGdalError() ? ChainGdalError(FromFileName(name)) : S_OK;
}

HRESULT ChangeBeside(const std::string& name, const std::string& file,
                     const std::function<HRESULT(GDALDataset&)>& change) {
  const fs::path sideFile = file + ".aux.xml";
  StagingFolder staging(sideFile);
  // GDAL writes beside the file that it opened, so it opens a link in a temporary folder.
  const std::string link = staging.Link(file);
  std::string linked = name;
  linked.replace(name.find(file), file.size(), link);
  Handle raster = OpenHandle(linked);
  if (!raster) return ChainGdalError(FromFileName(name));
  RETURN_IF_FAILED(change(*raster));
  raster.reset();
  if (!fs::exists(staging.File())) {
    if (fs::exists(sideFile)) StagingFolder::Remove(sideFile);
    return S_OK;
  }
  if (!IsSideFileComplete(link)) return ChainGdalError(FromFileName(file));
  staging.Deliver();
  return S_OK;
}

}  // namespace

HRESULT ChangeSideFile(const HandlePool& handles, const std::function<HRESULT(GDALDataset&)>& change) {
  ForgetGdalError();
  handles.CloseIdle();  // an older handle would write back the side file as it was then
  const HRESULT result = Guard([&]() -> HRESULT {
    const GdalUse gdal;
    Handle raster = handles.Borrow();
    if (!raster) return ChainGdalError({});
    const std::string name = raster->GetDescription(), file = FileInName(*raster), format = raster->GetDriverName();
    if (file.empty()) return change(*raster);
    if (format == "VRT") return ChangeVirtualRaster(std::move(raster), change);
    raster.reset();
    return format == "GPKG" ? ChangeDatabase(name, change) : ChangeBeside(name, file, change);
  });
  handles.CloseIdle();
  return result;
}

}  // namespace tovi
