#include "functions/geometry/RasterInfoFunctionArguments.h"

#include "platform/pelmora/arguments/RasterInfoValues.h"

namespace tovi {

HRESULT RasterInfoFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
  return Guard([&]() -> HRESULT {
    const Variant raster = Raster.Value(*this), given = RasterInfo.Value(*this);
    if (IsEmpty(raster)) return S_FALSE;
    if (ObjectOf<IRasterInfo>(given)) return S_OK;
    ComPtr<IRasterInfo3> info;
    RETURN_IF_FAILED(CopyOfRasterInfo(IsEmpty(given) ? raster : given, info));
    return put_RasterInfo(info);
  });
}

HRESULT RasterInfoFunctionArguments::ConvertValues(bool inDocument, NamedValues& out) const {
  RETURN_IF_FAILED(FunctionArguments::ConvertValues(inDocument, out));
  out.Remove(allowQuickOpen);
  return S_OK;
}

}  // namespace tovi
