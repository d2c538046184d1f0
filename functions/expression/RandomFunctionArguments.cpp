/*
 * Implements access to the raster description and the distribution's parameters, both of which are
 * kept as argument values.
 */
#include "functions/expression/RandomFunctionArguments.h"

#include "platform/pelmora/arguments/RasterInfoValues.h"

namespace tovi {

HRESULT RandomFunctionArguments::get_RasterInfo(IRasterInfo** out) {
  return HandOut(ObjectOf<IRasterInfo>(RasterInfo.Value(*this)), out);
}

HRESULT RandomFunctionArguments::SetRasterInfoFromRaster(IRaster* raster) {
  return Guard([&]() -> HRESULT {
    ComPtr<IRasterInfo> info;
    RETURN_IF_FAILED(DescribeCells(raster, info));
    return put_RasterInfo(info);
  });
}

HRESULT RandomFunctionArguments::GetDistributionParameter(std::int32_t index, const char16_t* name, double* out) {
  if (!out) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const std::vector<double> listed = DistributionArgs(*this);
    // For the list "0 5", index 1 returns 5, and index 2 goes on to the name.
    if (index >= 0 && static_cast<std::size_t>(index) < listed.size())
      return Answer(listed[static_cast<std::size_t>(index)], out);
    const Variant value = Value(View(name));
    // An absent argument counts as 0, not as an error, so callers have to check whether 0 is
    // allowed.
    if (IsEmpty(value)) return Answer(0.0, out);
    return To(value, *out) ? S_OK : DISP_E_TYPEMISMATCH;
  });
}

}  // namespace tovi
