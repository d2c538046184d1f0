// Arguments of the linear pixel transform function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct ILinearPixelTransformFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C0AB6E10-55BF-4DDF-BCAA-7B3137FB4CBB"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The raster whose bands are combined. NoData in a band counts as 0.")
  ARGUMENT(std::int32_t, MatrixWidth, .low = 1, .need = Need::Always,
           .help = u"The number of bands of the input: the columns of the matrix.")
  ARGUMENT(std::int32_t, MatrixHeight, .low = 1, .need = Need::Always,
           .help = u"The number of bands of the output: the rows of the matrix.")
  ARGUMENT(IDoubleArray*, OffsetVector0, .numbersPerBand = 1,
           .help = u"The offset that is added to each input band before the multiplication.")
  ARGUMENT(IDoubleArray*, Matrix, .need = Need::Always,
           .help = u"The matrix, row by row. Each row has the weights of all input bands for one output band.")
  ARGUMENT(IDoubleArray*, OffsetVector1, .numbersPerBand = 1, .help = u"The offset that is added to each output band.")
};

}  // namespace tovi
