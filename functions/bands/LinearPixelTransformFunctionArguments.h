// Arguments of the linear pixel transform function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ILinearPixelTransformFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C0AB6E10-55BF-4DDF-BCAA-7B3137FB4CBB"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, MatrixWidth, .low = 1)   // the input's bands
  ARGUMENT(std::int32_t, MatrixHeight, .low = 1)  // the output's
  ARGUMENT(IDoubleArray*, OffsetVector0)          // added to the input's bands
  ARGUMENT(IDoubleArray*, Matrix)                 // row by row
  ARGUMENT(IDoubleArray*, OffsetVector1)          // added to the output's bands
};

}  // namespace tovi
