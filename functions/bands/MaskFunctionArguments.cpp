#include "functions/bands/MaskFunctionArguments.h"

#include "platform/host/documents/JsonTexts.h"

namespace tovi {

// An empty text keeps the place of a band without NoData values. Some writers wrap the list: {"value": […]}.
HRESULT MaskFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  const Variant before = NoDataValues.Value(*this);
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  return Guard([&] {
    ComPtr<IJSONArray> list;
    ComPtr<IJSONObject> wrapper;
    if (TryGet(json, NoDataValues, wrapper) && !TryGet(wrapper.Get(), u"value", list))
      return PutValue(NoDataValues, before);
    if (!list && !TryGet(json, NoDataValues, list)) return S_OK;
    const ComPtr<IStringArray> texts = ToStringArrayWithEmptyValues(list);
    return texts ? put_NoDataValues(texts) : E_INVALIDARG;
  });
}

}  // namespace tovi
