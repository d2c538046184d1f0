#include "functions/local/ArithmeticFunctionArguments.h"

namespace tovi {

HRESULT ArithmeticFunctionArguments::get_Raster2(IUnknown** out) {
  const Variant value = Raster2(*this);
  if (IsEmpty(value) || value.vt == VT_UNKNOWN) return FunctionArguments::get_Raster2(out);
  return Guard([&] { return HandOut(AsObject(value), out); });
}

// An unknown text gives 0, which Bind refuses.
HRESULT ArithmeticFunctionArguments::get_Operation(toviRasterArithmeticOperation* out) {
  const Variant value = Operation.Value(*this);
  if (value.vt != VT_BSTR) return Answer(Operation(*this), out);
  const TextView text = View(value.bstrVal);
  std::int32_t number = ToLong(text);
  for (const Choice& choice : arithmeticOperations)
    if (EqualNoCase(Trim(text), choice.name)) number = choice.value;
  return Answer(static_cast<toviRasterArithmeticOperation>(number), out);
}

}  // namespace tovi
