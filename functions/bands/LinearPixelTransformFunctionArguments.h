// Arguments of the linear pixel transform function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ILinearPixelTransformFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C0AB6E10-55BF-4DDF-BCAA-7B3137FB4CBB"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help = u"The bands that are mixed. One that is missing in a pixel adds nothing there, as if it were 0.")
  ARGUMENT(std::int32_t, MatrixWidth, .low = 1, .need = Need::Always,
           .help = u"How many bands the input has, which is the number of the matrix's columns.")
  ARGUMENT(std::int32_t, MatrixHeight, .low = 1, .need = Need::Always,
           .help = u"How many bands the output gets, which is the number of the matrix's rows.")
  ARGUMENT(IDoubleArray*, OffsetVector0, .forEachBand = 1,
           .help = u"What is added to each band of the input before the matrix is applied.")
  ARGUMENT(IDoubleArray*, Matrix, .need = Need::Always,
           .help = u"The factors, row by row: each row makes one output band out of all input bands.")
  ARGUMENT(IDoubleArray*, OffsetVector1, .forEachBand = 1, .help = u"What is added to each band of the output.")
};

}  // namespace tovi
