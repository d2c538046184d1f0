// Where a function dataset lies on the map, and the changes of it that are kept with the properties.
#include "dataset/FunctionRasterDataset.h"
#include "dataset/NativeCells.h"
#include "platform/pelmora/kernels/Footprint.h"

namespace tovi {

// The function goes on computing where it did: readers then ask for its own cells, never for another grid.
void FunctionRasterDataset::TakeStoredTransform(IRasterInfo3& stored) {
  ComPtr<IGeodataXform> transform;
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  stored.get_GeodataXform(&transform);
  if (transform) transform->get_SpatialReference(&reference);
  m_isMoved = transform && (IsRealTransform(transform) || IsValidSpatialReference(reference));
  if (!m_isMoved) return;
  m_info->get_SpatialReference(&m_ownReference);
  if (const std::optional<Grid> cells =
          NativeCellsOf(*m_info)) {  // where the function's own transform put them is void
    m_info->put_Extent(MakeEnvelope(cells->extent, cells->reference));
    m_info->put_CellSize(Make<Pnt>(cells->CellWidth(), cells->CellHeight()));
  }
  m_info->put_GeodataXform(transform);
  m_info->get_Extent(&extent);
  if (!IsRealTransform(transform)) m_info->put_Extent(MakeEnvelope(CoordsOf(extent), reference));
}

HRESULT FunctionRasterDataset::AlterGeodataXform(IGeodataXform* transform) {
  if (!m_info) return E_FAIL;
  return Guard([&] {
    StoredInfo(true)->put_GeodataXform(transform);
    return RefreshEdited();
  });
}

// Others may place their pixels by the same transform: it is a copy that gets the new reference.
HRESULT FunctionRasterDataset::AlterSpatialReference(ISpatialReference* reference) {
  if (!m_info) return E_FAIL;
  return Guard([&]() -> HRESULT {
    if (!IsRealTransform(m_about.transform)) return AlterGeodataXform(MakeIdentityTransform(reference));
    ComPtr<IUnknown> copy;
    RETURN_IF_FAILED(CloneThroughStream(m_about.transform, copy));
    const auto transform = copy.Query<IGeodataXform>();
    RETURN_IF_FAILED(transform->put_SpatialReference(reference));
    return AlterGeodataXform(transform);
  });
}

HRESULT FunctionRasterDataset::ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint,
                                                         IMapPoint** center) {
  return ComputeFootprint(*this, pointsOfSide, footprint, center);
}

// The range is a single cell size: the functions compute the same pixels at every scale.
HRESULT FunctionRasterDataset::GetCellSizeRange(double* smallest, double* largest) {
  if (!smallest || !largest) return E_POINTER;
  const Grid grid{m_about.extent, m_about.native.columns, m_about.native.rows, nullptr};
  *smallest = *largest = (grid.CellWidth() + grid.CellHeight()) / 2;
  return S_OK;
}

}  // namespace tovi
