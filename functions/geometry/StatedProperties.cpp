#include "functions/geometry/StatedProperties.h"

#include "functions/geometry/Georeferencing.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Transforms.h"

namespace tovi {

// Returns an empty box if the envelope has no area.
static WKSEnvelope AreaOf(IEnvelope* envelope) {
  const WKSEnvelope box = CoordsOf(envelope);
  return box.Width() > 0 && box.Height() > 0 ? box : WKSEnvelope();
}

static bool AreEqual(const WKSEnvelope& a, const WKSEnvelope& b) { return a.Contains(b) && b.Contains(a); }

StatedProperties::StatedProperties(IRasterInfo3& info) {
  ComPtr<IEnvelope> onMap, native;
  info.get_SpatialReference(&reference);
  info.get_GeodataXform(&transform);
  info.get_Extent(&onMap);
  info.get_NativeExtent(&native);
  const ComPtr<IPnt> size = CallGetter(&info, &IRasterInfo::get_CellSize);
  info.get_PixelType(&pixelType);
  info.get_BandCount(&bands);
  info.get_NoData(&noData);
  if (!IsValidSpatialReference(reference)) reference = ReferenceOf(onMap);  // JSON states the reference there
  if (!IsValidSpatialReference(reference)) reference = nullptr;
  extent = AreaOf(onMap);
  nativeExtent = AreaOf(native);
  cell = CoordsOf(size);
}

void StatedProperties::FillGaps(const StatedProperties& known) {
  if (!reference) reference = known.reference;
  if (extent.IsEmpty() || nativeExtent.IsEmpty() || !transform) {
    extent = known.extent;
    nativeExtent = known.transform ? known.nativeExtent : known.extent;
    transform = known.transform;
    if (IsValidSpatialReference(MapReferenceOf(transform))) reference = MapReferenceOf(transform);
  }
  if (!HasCell()) cell = known.cell;
  if (pixelType == rstUnknown) pixelType = known.pixelType;
  if (bands < 1) bands = known.bands;
}

HRESULT StatedProperties::MapNativeExtent(const RasterView& view) {
  const WKSEnvelope& imageExtent = NativeGridOf(view).extent;
  if (nativeExtent.IsEmpty() || AreEqual(nativeExtent, imageExtent)) return S_OK;
  if (MovesPixels(transform))
    transform = ChainTransforms(MakeRectangleTransform(imageExtent, nativeExtent, /*reference=*/nullptr), transform);
  else transform = MakeRectangleTransform(imageExtent, nativeExtent, reference ? reference : view.grid.reference);
  nativeExtent = extent = imageExtent;
  RETURN_IF_FAILED(TransformExtent(*transform, toviNativeToMap, extent));
  if (!HasCell()) return S_OK;
  // Stretches the cells slightly to fill the new extent.
  constexpr double rounding = 0.8;  // a remainder of a fifth of a cell adds a column or row
  Grid grid;
  RETURN_IF_FAILED(CutIntoCells(extent, cell, /*reference=*/nullptr, rounding, grid));
  cell = {extent.Width() / grid.columns, extent.Height() / grid.rows};
  return S_OK;
}

// If there is a transform, the stated reference only declares its map coordinates. Otherwise, the raster is reprojected
// to the stated reference or, if it has no reference, gets this one.
HRESULT StatedProperties::PlaceOnMap(RasterView& view, bool mapsToStatedExtent) const {
  if (transform) {
    ComPtr<IGeodataXform> copy;
    RETURN_IF_FAILED(CopyTransform(transform, copy));
    if (reference && !IsValidSpatialReference(MapReferenceOf(copy))) copy->put_SpatialReference(reference);
    PutTransform(view, copy);
    view.grid.extent = NativeGridOf(view).extent;
    return MovesPixels(copy) ? TransformExtent(*copy, toviNativeToMap, view.grid.extent) : S_OK;
  }
  if (!reference || mapsToStatedExtent) return S_OK;
  if (!IsValidSpatialReference(view.grid.reference) && !MovesPixels(view.transform))
    PutTransform(view, MakeIdentityTransform(reference));
  RETURN_IF_FAILED(ProjectRaster(view.grid.extent, view.grid.reference, reference));
  view.grid.reference = reference;
  return S_OK;
}

HRESULT StatedProperties::ApplyTo(RasterView& view, bool mapsToStatedExtent) {
  if (mapsToStatedExtent) RETURN_IF_FAILED(MapNativeExtent(view));
  RETURN_IF_FAILED(PlaceOnMap(view, mapsToStatedExtent));
  if (!extent.IsEmpty()) view.grid.extent = extent;
  constexpr double rounding = 0.6;  // a remainder of two fifths of a cell adds a column or row
  if (HasCell()) RETURN_IF_FAILED(CutIntoCells(view.grid.extent, cell, view.grid.reference, rounding, view.grid));
  if (pixelType != rstUnknown) view.pixelType = pixelType;
  view.noData = noData;  // unlike the other properties, it also applies if it is empty
  return S_OK;
}

}  // namespace tovi
