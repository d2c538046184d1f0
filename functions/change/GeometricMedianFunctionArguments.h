// Arguments of the geometric median function.
#pragma once

#include "platform/pelmora/function/CommonChoices.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

// The grid's rules may be left open (-1). Then the first raster counts, or the mosaic that stands for its items.
struct IGeometricMedianFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B4803290-E619-4775-9212-8A601EA39F56"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster")
  ARGUMENT(toviExtentType, ExtentType, .fallback = -1, .choices = extentTypes, .putsAny = true, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = -1, .choices = cellsizeTypes, .putsAny = true,
           .whenAbsent = S_OK)
  ARGUMENT(std::int32_t, MaxIteration, .fallback = 10)
  ARGUMENT(double, Epsilon, .fallback = 0.001)  // in units of the pixels
};

}  // namespace tovi
