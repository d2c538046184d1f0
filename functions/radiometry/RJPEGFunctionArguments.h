// Arguments of the temperature function.
#pragma once

#include "functions/radiometry/RadiometricModels.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// A missing unit is no error, since whenAbsent is S_OK; the fallback is then Fahrenheit.
struct IRJPEGFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7F4031BA-CA75-41C5-9337-273D90FD9474"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"The photograph of a thermal camera: the JPEG file as the camera wrote it. Some need the library of "
               u"the camera's maker, libdirp.so, beside the program.")
  ARGUMENT(TemperatureUnit, OutputUnit, .fallback = toviFahrenheit, .choices = temperatureUnits, .acceptsNames = true,
           .resolves = false, .whenAbsent = S_OK, .help = u"Unit of the temperatures in the output.")
};

class RJPEGFunctionArguments final : public FunctionArguments<IRJPEGFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Also of a unit's name; E_FAIL for any other text.
  HRESULT get_OutputUnit(TemperatureUnit* out) override {
    if (!out) return E_POINTER;
    // The test looks at the value as it is held. If that is still a text, it has not become the
    // number of a unit, so the inherited getter is skipped and *out stays as it was.
    return OutputUnit.Value(*this).vt == VT_BSTR ? E_FAIL : FunctionArguments::get_OutputUnit(out);
  }
};

}  // namespace tovi
