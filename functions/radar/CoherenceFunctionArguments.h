// Arguments of the coherence.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct ICoherenceFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3C8C4017-DCB5-439D-ACDF-3BAAD2C4622A"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, SecondaryRaster)  // on the pixels of the first
  // Columns and rows, or one number for both; absent, 10 and 2.
  ARGUMENT(Variant, WindowSize, .kind = ArgumentKind::DoubleArray)
};

}  // namespace tovi
