// Arguments of the colour model conversion function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviConversionType : std::int32_t { toviRGBToHSV = 0, toviHSVToRGB = 1 };
inline constexpr Choice conversionTypes[] = {{u"RGBToHSV", toviRGBToHSV}, {u"HSVToRGB", toviHSVToRGB}};

struct IColorspaceConversionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "30A52A27-CC15-4185-BFF7-58C7B3C99195"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"An image of three bands: red, green and blue, or hue, saturation and value. Hues run from 0 to 240 "
               u"around the circle, saturation and value to 255. Red, green and blue that are no bytes count as 12 "
               u"bits, from 0 to 4095.")
  ARGUMENT(toviConversionType, ConversionType, .choices = conversionTypes, .whenAbsent = S_OK,
           .help =
               u"From which model of colours to which the bands are converted. Colours that are no bytes count as 12 "
               u"bits, up to "
               u"4095; Stretch makes bytes of others before.")
};

}  // namespace tovi
