#include "functions/aggregation/ArgStatisticsFunctionArguments.h"

namespace tovi {

HRESULT ArgStatisticsFunctionArguments::get_ArgStatisticsType(toviArgStatisticsType* out) {
  const Variant value = ArgStatisticsType.Value(*this);
  if (value.vt == VT_BSTR) return Answer(StringToArgStatisticsType(View(value.bstrVal)), out);
  return Answer(ArgStatisticsType(*this), out);
}

HRESULT ArgStatisticsFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  for (const char16_t* const name : {IgnoreNoData.name, UseLastOccurrence.name}) {
    bool isSet = false;  // hosts read these two as 16-bit numbers
    if (TryGet(json, name, isSet)) RETURN_IF_FAILED(PutValue(name, Variant(ToVariantBool(isSet))));
  }
  return S_OK;
}

}  // namespace tovi
