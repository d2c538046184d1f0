// Arguments of the geometric median function.
#pragma once

#include "platform/pelmora/arguments/CommonChoices.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// The grid's rules may be left open (-1). Then the first raster counts, or the mosaic that stands for its items.
struct IGeometricMedianFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B4803290-E619-4775-9212-8A601EA39F56"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster")
  ARGUMENT(
      toviExtentType, ExtentType, .fallback = -1, .choices = extentTypes, .putsAny = true, .whenAbsent = S_OK,
      .isUnset = true,
      .help = u"Which area the output covers where the rasters' areas differ; without it that of the first raster.")
  ARGUMENT(
      toviCellsizeType, CellsizeType, .fallback = -1, .choices = cellsizeTypes, .putsAny = true, .whenAbsent = S_OK,
      .isUnset = true,
      .help =
          u"Which cells the output gets where the rasters' cells differ in size; without it those of the first raster.")
  ARGUMENT(std::int32_t, MaxIteration, .fallback = 10,
           .help = u"After how many steps the search for the median ends at the latest.")
  ARGUMENT(double, Epsilon, .fallback = 0.001,
           .help = u"The search for the median ends when a step moves it by less, in units of the pixels.")
};

}  // namespace tovi
