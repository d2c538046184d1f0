#include "functions/local/ArithmeticFunctionArguments.h"

#include "platform/pelmora/arguments/Resolving.h"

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
  return Answer(static_cast<toviRasterArithmeticOperation>(ToLong(View(value.bstrVal))), out);
}

// Either input may be a number, unless the arguments say which one holds the constants.
HRESULT ArithmeticFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  return Guard([&] {
    ResolveArgument(*this, RasterToGenerate, row, properties);
    const std::int32_t generated = RasterToGenerate(*this);
    const ComPtr<IPropertySet> settings = properties ? ComPtr<IPropertySet>(properties) : MakePropertySet();
    const auto resolveInput = [&](const char16_t* name, std::int32_t number) {
      const ArgumentKind kind = number == generated ? ArgumentKind::DoubleArray : ArgumentKind::Raster;
      ResolveArgument(*this, {.name = name, .kind = kind}, row, settings);
    };
    if (generated < 0) settings->SetProperty(acceptsScalarProperty, Variant());
    resolveInput(Raster, 1);
    resolveInput(Raster2, 2);
    if (generated < 0) settings->RemoveProperty(acceptsScalarProperty);
    ResolveArgument(*this, Operation, row, properties);
    ResolveArgument(*this, ExtentType, row, properties);
    ResolveArgument(*this, CellsizeType, row, properties);
    return S_OK;
  });
}

}  // namespace tovi
