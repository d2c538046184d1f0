// Arguments of the coherence.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Declares the inputs of a coherence computation: two complex images, paired pixel by pixel, and a
// window size. The size is a Variant because it may be one number or two: 5 alone means 5 by 5.
struct ICoherenceFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3C8C4017-DCB5-439D-ACDF-3BAAD2C4622A"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The first of two complex images of one place.")
  ARGUMENT(IUnknown*, SecondaryRaster, .help = u"The second complex image, on the pixels of the first.")
  ARGUMENT(Variant, WindowSize, .kind = ArgumentKind::DoubleArray,
           .help = u"Columns and rows of the window around each pixel, or one number for both; missing: 10 and 2.")
};

}  // namespace tovi
