#include "platform/host/geometry/LayerShapes.h"

#include <ogrsf_frmts.h>

#include <filesystem>

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/host/geometry/Shape.h"
#include "platform/runtime/FileNames.h"

namespace tovi {

HRESULT ReadShapes(const String& path, ComPtr<IGeometry>& out) {
  SetUpGdal();
  ForgetGdalError();
  out = nullptr;
  const auto open = [](const std::filesystem::path& file) {
    return GDALDatasetUniquePtr(GDALDataset::Open(file.c_str(), GDAL_OF_VECTOR | GDAL_OF_VERBOSE_ERROR));
  };
  const std::filesystem::path whole = ToFileName(WithSignature(GrantCloudAccess(path)));
  GDALDatasetUniquePtr file = open(whole);
  OGRLayer* layer = file ? file->GetLayer(0) : nullptr;
  if (!file && (file = open(whole.parent_path()))) layer = file->GetLayerByName(whole.filename().c_str());
  if (!layer || layer->GetGeomType() == wkbNone) {
    if (layer) return ChainError(E_FAIL, path, {}, u"It holds no shapes.");
    std::error_code ignored;
    return ChainGdalError(path, std::filesystem::exists(whole, ignored) ? E_FAIL : E_FILE_NOT_FOUND);
  }

  OpenedFileLog::Note(*file);
  OGRGeometryCollection shapes;
  for (const OGRFeatureUniquePtr& feature : *layer)
    if (OGRGeometry* shape = feature->StealGeometry()) shapes.addGeometryDirectly(shape);
  if (shapes.IsEmpty()) return S_FALSE;
  out = MakeGeometry(&shapes, MakeSpatialReference(layer->GetSpatialRef()));
  return S_OK;
}

}  // namespace tovi
