// Arguments of the complex function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr const char16_t* complexValueTypes[] = {u"Amplitude", u"Intensity", u"Phase", u"Complex"};

struct IComplexFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0B69EAB6-2F4A-47C0-903C-C2E9A1915C26"_guid;
  ARGUMENT(IUnknown*, Raster)                                // complex pixels, or their real parts
  ARGUMENT(IUnknown*, ImaginaryRaster, .alias = u"Raster2")  // for real parts only
  ARGUMENT(String, ValueType, .text = u"Amplitude", .texts = complexValueTypes)
};

}  // namespace tovi
