#include "functions/local/ClipFunctionArguments.h"

#include "platform/host/geometry/Shape.h"
#include "platform/pelmora/arguments/Opening.h"

namespace tovi {

// What had to be read first replaces the value, so that it is read once. The name of a large layer stays: most of its
// shapes are never needed, and would go along wherever the arguments are saved.
HRESULT ClipFunctionArguments::get_ClippingGeometry(IGeometry** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const Variant value = ClippingGeometry.Value(*this);
    ComPtr<IGeometry> geometry;
    RETURN_IF_FAILED(ReadGeometryOf(value, geometry));
    if (!geometry) return S_FALSE;
    if (!ObjectOf<IGeometry>(value) && !IsReadInParts(geometry)) RETURN_IF_FAILED(put_ClippingGeometry(geometry));
    return HandOut(geometry, out);
  });
}

HRESULT ClipFunctionArguments::get_Extent(IEnvelope** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (const auto extent = Extent(*this)) return HandOut(extent, out);
  ComPtr<IGeometry> geometry;
  if (ComputeExtent(*this) || UseInputFeatureGeometry(*this)) get_ClippingGeometry(&geometry);
  return geometry ? geometry->get_Envelope(out) : S_FALSE;
}

// What the row left open comes from the raster: its extent, and the reference of a geometry that has none.
HRESULT ClipFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
  return Guard([&]() -> HRESULT {
    const Variant value = Raster.Value(*this);
    if (IsEmpty(value)) return S_FALSE;
    const auto isPlaced = [](IGeometry* geometry) { return IsValidSpatialReference(ReferenceOf(geometry)); };
    ComPtr<IEnvelope> extent;
    ComPtr<IGeometry> area;
    RETURN_IF_FAILED(get_ClippingGeometry(&area));
    RETURN_IF_FAILED(get_Extent(&extent));
    if (ClippingRaster.IsGiven(*this) || (isPlaced(extent) && isPlaced(area))) return S_OK;

    ComPtr<tovi::Raster> raster;
    RETURN_IF_FAILED(OpenRaster(value, raster));
    const Grid& grid = raster->view.grid;
    if (!extent) extent = MakeEnvelope(grid.extent, grid.reference);
    if (!area) area = extent;
    const auto place = [&]<class T>(ComPtr<T>& geometry) {
      const ComPtr<T> given = geometry;
      if (isPlaced(given)) return S_OK;
      RETURN_IF_FAILED(CloneAs<T>(given.Get(), &geometry));
      return geometry->putref_SpatialReference(grid.reference);
    };
    RETURN_IF_FAILED(place(extent));
    RETURN_IF_FAILED(place(area));
    RETURN_IF_FAILED(put_Extent(extent));
    return put_ClippingGeometry(area);
  });
}

// An extent without an area is the area too.
HRESULT ClipFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  for (const char16_t* name : {UseInputFeatureGeometry.name, ComputeExtent.name}) {
    bool isSet = false;  // hosts read these two as 16-bit numbers
    if (TryGet(json, name, isSet)) RETURN_IF_FAILED(PutValue(name, Variant(ToVariantBool(isSet))));
  }
  const auto extent = Extent(*this);
  return extent && !ClippingGeometry.IsGiven(*this) ? put_ClippingGeometry(extent) : S_OK;
}

}  // namespace tovi
