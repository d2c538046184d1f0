#include "functions/aggregation/ArgStatisticsFunctionArguments.h"

namespace tovi {

HRESULT ArgStatisticsFunctionArguments::get_ArgStatisticsType(toviArgStatisticsType* out) {
  const Variant value = ArgStatisticsType.Value(*this);
  if (value.vt == VT_BSTR) return Answer(StringToArgStatisticsType(View(value.bstrVal)), out);
  return Answer(ArgStatisticsType(*this), out);
}

}  // namespace tovi
