// Arguments of the temperature function.
#pragma once

#include "functions/radiometry/RadiometricModels.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IRJPEGFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7F4031BA-CA75-41C5-9337-273D90FD9474"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(TemperatureUnit, OutputUnit, .fallback = toviFahrenheit, .choices = temperatureUnits, .acceptsNames = true,
           .resolves = false, .inJson = true, .whenAbsent = S_OK, .help = u"Unit of the temperatures in the output.")
};

class RJPEGFunctionArguments final : public FunctionArguments<IRJPEGFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Also of a unit's name, which must be exact: E_FAIL for any other text.
  HRESULT get_OutputUnit(TemperatureUnit* out) override {
    if (!out) return E_POINTER;
    const Variant value = OutputUnit.Value(*this);
    if (value.vt != VT_BSTR) return FunctionArguments::get_OutputUnit(out);
    for (const Choice& unit : temperatureUnits) {
      if (View(value.bstrVal) != unit.name) continue;
      *out = static_cast<TemperatureUnit>(unit.value);
      return S_OK;
    }
    return E_FAIL;
  }
};

}  // namespace tovi
