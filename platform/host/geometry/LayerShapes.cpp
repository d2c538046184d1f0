#include "platform/host/geometry/LayerShapes.h"

#include <ogrsf_frmts.h>

#include <filesystem>

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/gdal/WritingFormats.h"
#include "platform/host/geometry/Shape.h"
#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

constexpr const char16_t* noShapes = u"It holds no shapes.";

// The layer belongs to the file.
HRESULT OpenLayer(const String& path, GDALDatasetUniquePtr& file, OGRLayer*& layer) {
  RETURN_IF_FAILED(RefusePipe(path));
  SetUpGdal();
  ForgetGdalError();
  const auto open = [](const std::filesystem::path& place) -> GDALDatasetUniquePtr {
    if (!StagingFolder::SettleDelivery(place)) return nullptr;
    const NamedDataset named(place.native());
    constexpr const char* options[] = {writesNothingBeside, nullptr};
    return GDALDatasetUniquePtr(
        GDALDataset::Open(place.c_str(), GDAL_OF_VECTOR | GDAL_OF_VERBOSE_ERROR, nullptr, options));
  };
  const std::filesystem::path whole = ToFileName(WithSignature(GrantCloudAccess(path)));
  file = open(whole);
  layer = file ? file->GetLayer(0) : nullptr;
  if (!file && (file = open(whole.parent_path()))) layer = file->GetLayerByName(whole.filename().c_str());
  if (!layer || layer->GetGeomType() == wkbNone) {
    if (layer) return ChainError(E_FAIL, path, {}, noShapes);
    std::error_code ignored;
    return ChainGdalError(path, std::filesystem::exists(whole, ignored) ? E_FAIL : E_FILE_NOT_FOUND);
  }

  OpenedFileLog::Note(*file);
  return S_OK;
}

}  // namespace

HRESULT ReadShapes(const String& path, std::vector<ComPtr<IGeometry>>& shapes) {
  GDALDatasetUniquePtr file;
  OGRLayer* layer = nullptr;
  RETURN_IF_FAILED(OpenLayer(path, file, layer));
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(layer->GetSpatialRef());
  for (const OGRFeatureUniquePtr& feature : *layer)
    shapes.push_back(MakeGeometry(feature->GetGeometryRef(), reference));
  return S_OK;
}

bool HasShapes(const String& path) {
  GDALDatasetUniquePtr file;
  OGRLayer* layer = nullptr;
  if (Failed(OpenLayer(path, file, layer))) return false;
  for (const OGRFeatureUniquePtr& feature : *layer)
    if (feature->GetGeometryRef()) return true;
  ChainError(E_FAIL, path, {}, noShapes);
  return false;
}

}  // namespace tovi
