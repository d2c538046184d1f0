#include "functions/display/ConstantFunctionArguments.h"

namespace tovi {

HRESULT ConstantFunctionArguments::get_RasterInfo(IRasterInfo** out) {
  if (!out) return E_POINTER;
  const auto object = ObjectOf<IUnknown>(RasterInfo.Value(*this));
  RETURN_IF_FAILED(HandOut(object.Query<IRasterInfo>(), out));
  return object && !*out ? E_NOINTERFACE : S_OK;
}

HRESULT ConstantFunctionArguments::get_Constant(VARIANT* out) {
  return Constant.IsGiven(*this) ? FunctionArguments::get_Constant(out) : GetValue(u"Raster", out);
}

HRESULT ConstantFunctionArguments::InitializeFromRaster(IRaster* raster, const VARIANT& constant) {
  const auto model = Query<Raster>(raster);
  if (!model) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const auto info = Create<IRasterInfo>(CLSID_RasterInfo);
    if (!info) return REGDB_E_CLASSNOTREG;
    const Grid& grid = model->view.grid;
    const ComPtr<IEnvelope> extent = MakeEnvelope(grid.extent, grid.reference);
    info->put_GeodataXform(MakeIdentityTransform(grid.reference));
    info->put_Extent(extent);
    info->put_CellSize(Make<Pnt>(grid.CellWidth(), grid.CellHeight()));
    info->put_BandCount(model->BandCount());
    info->put_NativeExtent(extent);
    info->put_NativeSpatialReference(grid.reference);
    RETURN_IF_FAILED(put_RasterInfo(info));
    return put_Constant(constant);
  });
}

// A constant's kind gives the output its type, which should not depend on whether a document says 5 or 5.0.
HRESULT ConstantFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  double number = 0;
  return TryGet(json, Constant, number) ? put_Constant(Variant(number)) : S_OK;
}

}  // namespace tovi
