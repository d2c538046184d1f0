// Arguments of the composite band function.
#pragma once

#include "platform/pelmora/arguments/CommonChoices.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ICompositeBandFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2CD983A7-649D-4AA5-A732-C8212EFC5B80"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster[]",
           .help = u"The rasters whose bands follow each other in the output, in this order.")
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
};

}  // namespace tovi
