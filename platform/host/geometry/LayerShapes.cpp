#include "platform/host/geometry/LayerShapes.h"

#include <ogrsf_frmts.h>

#include <algorithm>
#include <filesystem>
#include <string_view>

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

bool HasFalseDegrees(OGRLayer& layer) {
  constexpr double most = 1000;  // more than a full turn in any unit of angles
  const OGRSpatialReference* const reference = layer.GetSpatialRef();
  if (!reference || !reference->IsGeographic()) return false;
  OGREnvelope box;
  for (const OGRFeatureUniquePtr& feature : layer)
    if (const OGRGeometry* const shape = feature->GetGeometryRef(); shape && !shape->IsEmpty()) {
      shape->getEnvelope(&box);
      break;
    }
  layer.ResetReading();
  return box.IsInit() && std::max({-box.MinX, box.MaxX, -box.MinY, box.MaxY}) > most;
}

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

  ForgetFalseDegrees(*file, path);
  OpenedFileLog::Note(*file);
  return S_OK;
}

}  // namespace

std::vector<String>& FilesWithFalseDegrees() {
  static thread_local std::vector<String> files;
  return files;
}

void ForgetFalseDegrees(GDALDataset& file, TextView path) {
  if (!std::string_view(file.GetDriverName()).starts_with("GeoJSON")) return;
  for (OGRLayer* const layer : file.GetLayers()) {
    if (!HasFalseDegrees(*layer)) continue;
    layer->GetLayerDefn()->GetGeomFieldDefn(0)->SetSpatialRef(nullptr);
    FilesWithFalseDegrees().emplace_back(path);
  }
}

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
