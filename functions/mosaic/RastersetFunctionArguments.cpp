/*
 * Makes the template and query filter objects from their stored argument values on request. Both
 * getters clear the output first, so a failure leaves null there, and answer S_FALSE if the
 * argument is empty.
 */
#include "functions/mosaic/RastersetFunctionArguments.h"

#include "functions/mosaic/AppliedTemplate.h"
#include "platform/host/documents/JsonConverter.h"

namespace tovi {

HRESULT RastersetFunctionArguments::get_ProcessingFunction(IRasterFunction** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const Variant value = Value(ProcessingFunction);
    ComPtr<IRasterFunction> function;
    if (IsEmpty(value)) return S_FALSE;
    RETURN_IF_FAILED(ReadTemplate(value, function));
    return function ? HandOut(function, out) : E_NOINTERFACE;
  });
}

HRESULT RastersetFunctionArguments::get_QueryFilter(IQueryFilter** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const Variant value = Value(QueryFilter);
    if (IsEmpty(value)) return S_FALSE;
    ComPtr<IUnknown> object = ObjectOf<IUnknown>(value);
    // JSON is itself an object, so its interface tells it apart; the filter made from it takes its
    // place before the query below.
    if (ObjectOf<IJSONObject>(value)) RETURN_IF_FAILED(ObjectFromJSON(value.punkVal, u"QueryFilter", object));
    const auto filter = object.Query<IQueryFilter>();
    return filter ? HandOut(filter, out) : E_NOINTERFACE;
  });
}

}  // namespace tovi
