// The georeferencing of a function dataset, and changes to it, which are stored with the properties.
#include "dataset/FunctionRasterDataset.h"
#include "platform/host/rasters/SensorTransform.h"
#include "platform/toolkit/kernels/Footprint.h"

namespace tovi {

// Transforms are stored without datasets. Returns a copy of the stored transform, with the elevation raster of the
// transform that it replaces, and with the dataset whose sensor model it reads.
static ComPtr<IGeodataXform> WithDatasets(IGeodataXform* stored, IRasterInfo3& replaced, IRasterDataset* dataset) {
  ComPtr<IGeodataXform> copy;
  const ComPtr<IRaster> elevation = ElevationRasterOf(CallGetter(&replaced, &IRasterInfo::get_GeodataXform));
  const bool lacksElevation = elevation && ElevationSettingsOf(stored) && !ElevationRasterOf(stored);
  if ((!lacksElevation && !Query<IDatasetTransform>(stored)) || Failed(CopyTransform(stored, copy))) return stored;
  if (lacksElevation) ElevationSettingsOf(copy)->put_ElevationRaster(elevation);
  if (const auto reader = copy.Query<IDatasetTransform>()) reader->put_RasterDataset(dataset);
  return copy;
}

std::optional<Grid> FunctionRasterDataset::NativeCellsOf(IRasterInfo3& info) {
  NumberPair cell;
  const ComPtr<IGeodataXform> transform = CallGetter(&info, &IRasterInfo::get_GeodataXform);
  const ComPtr<IEnvelope> extent = CallGetter(&info, &IRasterInfo::get_NativeExtent);
  if (const auto native = Query<IRasterInfoImpl>(&info)) native->GetNativeCellSize(&cell.x, &cell.y);
  if (!MovesPixels(transform) || CoordsOf(extent).IsEmpty() || !(cell.x > 0 && cell.y > 0)) return std::nullopt;
  return SnapGrid(CoordsOf(extent), cell.x, cell.y, ReferenceOf(extent), /*rounding=*/0.5);
}

// Sets the stored transform in the output. The function still computes on its own cells, never on those of a reader.
void FunctionRasterDataset::ApplyStoredTransform(IRasterInfo3& stored) {
  const ComPtr<IGeodataXform> transform = CallGetter(&stored, &IRasterInfo::get_GeodataXform);
  const ComPtr<ISpatialReference> reference = CallGetter(transform, &IGeodataXform::get_SpatialReference);
  m_hasGeoreferenceOfHost = transform && (MovesPixels(transform) || IsValidSpatialReference(reference));
  if (!m_hasGeoreferenceOfHost) return;
  m_info->get_SpatialReference(&m_functionReference);
  if (const std::optional<Grid> cells = NativeCellsOf(*m_info)) {  // the function's transform is replaced
    m_info->put_Extent(MakeEnvelope(cells->extent, cells->reference));
    m_info->put_CellSize(Make<Pnt>(cells->CellWidth(), cells->CellHeight()));
  }
  m_info->put_GeodataXform(WithDatasets(transform, *m_info, this));
  if (!MovesPixels(transform))  // the coordinates stay the same
    m_info->put_Extent(MakeEnvelope(CoordsOf(CallGetter(m_info, &IRasterInfo::get_Extent)), reference));
}

HRESULT FunctionRasterDataset::AlterGeodataXform(IGeodataXform* transform) {
  if (!m_info) return E_FAIL;
  return Guard([&] {
    InfoInPropertiesOrNew()->put_GeodataXform(transform);
    return RefreshAfterPropertyChange();
  });
}

// Changes a copy, because other datasets may use the same transform.
HRESULT FunctionRasterDataset::AlterSpatialReference(ISpatialReference* reference) {
  if (!m_info) return E_FAIL;
  return Guard([&]() -> HRESULT {
    if (!MovesPixels(m_about.transform)) return AlterGeodataXform(MakeIdentityTransform(reference));
    ComPtr<IGeodataXform> transform;
    RETURN_IF_FAILED(CopyTransform(m_about.transform, transform));
    RETURN_IF_FAILED(transform->put_SpatialReference(reference));
    return AlterGeodataXform(transform);
  });
}

HRESULT FunctionRasterDataset::ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint,
                                                         IMapPoint** center) {
  return tovi::ComputeFootprint(*this, pointsOfSide, footprint, center);
}

bool FunctionRasterDataset::IsOnMap() const {
  return IsValidSpatialReference(m_about.reference) || MovesPixels(m_about.transform);
}

}  // namespace tovi
