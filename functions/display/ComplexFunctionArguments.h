// Arguments of the complex function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr const char16_t* complexValueTypes[] = {u"Amplitude", u"Intensity", u"Phase", u"Complex"};

inline constexpr KindOfInput rastersOfRealParts{u"rasters of real parts",
                                                [](const Raster& input) { return IsReal(input.view.pixelType); }};

struct IComplexFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0B69EAB6-2F4A-47C0-903C-C2E9A1915C26"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of complex pixels, or of their real parts.")
  ARGUMENT(IUnknown*, ImaginaryRaster, .alias = u"Raster2", .need = Need::Depends, .onlyFor = &rastersOfRealParts,
           .help = u"The imaginary parts, when Raster holds real parts.")
  ARGUMENT(String, ValueType, .text = u"Amplitude", .texts = complexValueTypes,
           .help = u"What the output shows of each complex number.")
};

}  // namespace tovi
