#include "functions/display/ConstantFunctionArguments.h"

#include "platform/pelmora/arguments/RasterInfoValues.h"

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
  return Guard([&]() -> HRESULT {
    ComPtr<IRasterInfo> info;
    RETURN_IF_FAILED(DescribeCells(raster, info));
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
