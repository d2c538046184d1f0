#include "functions/local/ClipFunctionArguments.h"

#include "module/ObjectMap.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/pelmora/function/Opening.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"ClippingType", .kind = ArgumentKind::Long, .fallback = toviClippingOutside},
    {.name = u"ClippingGeometry", .kind = ArgumentKind::Geometry},
    {.name = u"Extent", .kind = ArgumentKind::Envelope},
    {.name = u"ClippingRaster", .kind = ArgumentKind::Raster, .resolves = false},
    {.name = u"UseInputFeatureGeometry", .kind = ArgumentKind::Boolean, .resolves = false},
    {.name = u"ComputeExtent", .kind = ArgumentKind::Boolean, .resolves = false},
    {.name = u"KeepStatistics", .kind = ArgumentKind::Boolean, .resolves = false, .inJson = false},
};

constexpr ArgumentsClass about{
    .clsid = "F72BE5E4-FA3F-4626-95CF-4A78102F5F6E"_guid,
    .name = u"ClipFunctionArguments",
    .function = "DFF0D3B8-FD42-4250-BE65-842828DC8E99"_guid,
    .rows = rows,
};

class ClipFunctionArguments final : public Extended<BasicFunctionArguments, IClipFunctionArguments2> {
 public:
  ClipFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_ClippingGeometry(IGeometry** out) override;
  HRESULT put_ClippingGeometry(IGeometry* geometry) override { return Put(u"ClippingGeometry", geometry); }
  HRESULT get_ClippingType(std::int32_t* out) override { return Get(u"ClippingType", out), S_OK; }
  HRESULT put_ClippingType(std::int32_t type) override { return Put(u"ClippingType", type); }
  HRESULT get_Extent(IEnvelope** out) override;
  HRESULT put_Extent(IEnvelope* extent) override { return Put(u"Extent", extent); }
  HRESULT get_ClippingRaster(IUnknown** out) override { return GetObject(u"ClippingRaster", out); }
  HRESULT put_ClippingRaster(IUnknown* raster) override { return Put(u"ClippingRaster", raster); }
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
};

// What had to be read first replaces the value, so that it is read once.
HRESULT ClipFunctionArguments::get_ClippingGeometry(IGeometry** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const Variant value = Value(u"ClippingGeometry");
    ComPtr<IGeometry> geometry = ObjectOf<IGeometry>(value);
    if (geometry) return HandOut(geometry, out);
    if (value.vt == VT_BSTR) RETURN_IF_FAILED(ReadShapes(String(View(value.bstrVal)), geometry));
    else if (ObjectOf<IJSONObject>(value)) geometry = ObjectOf<IGeometry>(GetPlainValue(ArgumentKind::Geometry, value));
    else if (value.vt == VT_UNKNOWN && value.punkVal) return E_NOINTERFACE;
    if (!geometry) return S_FALSE;
    RETURN_IF_FAILED(put_ClippingGeometry(geometry));
    return HandOut(geometry, out);
  });
}

HRESULT ClipFunctionArguments::get_Extent(IEnvelope** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (const auto extent = ObjectOf<IEnvelope>(Value(u"Extent"))) return HandOut(extent, out);
  ComPtr<IGeometry> geometry;
  if (Get<bool>(u"ComputeExtent") || Get<bool>(u"UseInputFeatureGeometry")) get_ClippingGeometry(&geometry);
  return geometry ? geometry->get_Envelope(out) : S_FALSE;
}

// What the row left open comes from the raster: its extent, and the reference of a geometry that has none.
HRESULT ClipFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  RETURN_IF_FAILED(Extended::Resolve(row, properties));
  return Guard([&]() -> HRESULT {
    const Variant value = Value(u"Raster");
    if (IsEmpty(value)) return S_FALSE;
    const auto isPlaced = [](IGeometry* geometry) { return IsValidSpatialReference(ReferenceOf(geometry)); };
    ComPtr<IEnvelope> extent;
    ComPtr<IGeometry> area;
    RETURN_IF_FAILED(get_ClippingGeometry(&area));
    RETURN_IF_FAILED(get_Extent(&extent));
    if (Has(u"ClippingRaster") || (isPlaced(extent) && isPlaced(area))) return S_OK;

    ComPtr<Raster> raster;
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
  RETURN_IF_FAILED(Extended::FromJSON(json, mapper));
  const auto extent = ObjectOf<IEnvelope>(Value(u"Extent"));
  return extent && !Has(u"ClippingGeometry") ? put_ClippingGeometry(extent) : S_OK;
}

const ObjectMapEntry entry(ArgumentsRow<ClipFunctionArguments, about>);

}  // namespace
}  // namespace tovi
