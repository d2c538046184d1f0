// Arguments of the apply mask function.
#pragma once

#include "platform/pelmora/arguments/CommonChoices.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IApplyMaskFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F858A838-1519-4636-A1CF-172C13EA60B0"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The raster whose pixels are kept or dropped.")
  ARGUMENT(IUnknown*, MaskRaster, .getsBehindVariable = true,
           .help = u"A raster that is 0 or NoData where pixels are dropped.")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
};

}  // namespace tovi
