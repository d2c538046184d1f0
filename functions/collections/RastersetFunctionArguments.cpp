/*
 * Turns the value of the processing function argument into a function object, with different
 * results for an empty value and for one that yields no function.
 */
#include "functions/collections/RastersetFunctionArguments.h"

#include "functions/collections/AppliedTemplate.h"

namespace tovi {

HRESULT RastersetFunctionArguments::get_ProcessingFunction(IRasterFunction** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const Variant value = Value(ProcessingFunction);
    ComPtr<IRasterFunction> function;
    if (IsEmpty(value)) return S_FALSE;
    RETURN_IF_FAILED(ReadTemplate(value, function));
    return function ? CopyToOut(function, out) : E_NOINTERFACE;
  });
}

}  // namespace tovi
