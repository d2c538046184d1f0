// Arguments of the raster calculator.
#pragma once

#include "platform/pelmora/arguments/CommonChoices.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IRasterCalculatorFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "DCA8242D-C214-4571-8D9C-600EFF3D4E82"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .acceptsNumbers = true,
           .help = u"The rasters and numbers that the expression names.")
  ARGUMENT(IStringArray*, InputNames, .need = Need::Always,
           .help = u"What the expression calls the rasters, in their order.")
  // CalculatorOperators.cpp has the operators and functions.
  ARGUMENT(String, Expression, .need = Need::Always, .help = u"What is computed for each pixel, like \"(A - B) / 2\".")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
};

}  // namespace tovi
