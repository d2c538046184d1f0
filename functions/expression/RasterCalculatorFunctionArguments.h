// Arguments of the raster calculator.
#pragma once

#include "platform/pelmora/function/CommonChoices.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IRasterCalculatorFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "DCA8242D-C214-4571-8D9C-600EFF3D4E82"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .acceptsNumbers = true)
  ARGUMENT(IStringArray*, InputNames)  // what the expression calls the rasters, in their order
  ARGUMENT(String, Expression)         // CalculatorOperators.cpp has the operators and functions
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
};

}  // namespace tovi
