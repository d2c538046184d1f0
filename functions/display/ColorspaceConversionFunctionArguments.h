// Arguments of the colour model conversion function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviConversionType : std::int32_t { toviRGBToHSV = 0, toviHSVToRGB = 1 };
inline constexpr Choice conversionTypes[] = {{u"RGBToHSV", toviRGBToHSV}, {u"HSVToRGB", toviHSVToRGB}};

struct IColorspaceConversionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "30A52A27-CC15-4185-BFF7-58C7B3C99195"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviConversionType, ConversionType, .choices = conversionTypes, .whenAbsent = S_OK)
};

}  // namespace tovi
