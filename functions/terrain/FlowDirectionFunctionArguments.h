// Arguments of the flow direction function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Only the first value is written out; the others count up from it, so Partition is 5, Pattern 6
// and AllPatterns 7. Inserting a type in the middle would change the meaning of numbers that
// callers pass to put_FlowDirectionType.
enum toviFlowDirectionType : std::int32_t {
  // The eight codes are powers of two, so a sum of level directions can be taken apart again: 5
  // can only be 1 + 4, level ground to the east and south.
  toviFlowDirectionD8 = 1,   // the steepest of eight directions
  // ZFactor lists this type and Vector in its `.onlyWith`, because their results contain a descent
  // in percent. Another type with such a descent belongs in that list too.
  toviFlowDirectionDrop,     // the descent along it in percent
  toviFlowDirectionWeights,  // eight weights
  toviFlowDirectionVector,   // azimuth and descent
  toviFlowDirectionPartition,
  toviFlowDirectionPattern,
  toviFlowDirectionAllPatterns,
};
// Pairs the name of each type with its number; a new type needs an entry here as well as in the
// enum.
inline constexpr Choice flowDirectionTypes[] = {
    {u"D8", toviFlowDirectionD8},
    {u"Drop", toviFlowDirectionDrop},
    {u"Weights", toviFlowDirectionWeights},
    {u"Vector", toviFlowDirectionVector},
    {u"Partition", toviFlowDirectionPartition},
    {u"Pattern", toviFlowDirectionPattern},
    {u"AllPatterns", toviFlowDirectionAllPatterns},
};

// As in any COM interface, the order of the methods is part of the contract that the iid stands
// for. Moving or inserting an ARGUMENT line would break callers that were built against the old
// order.
struct IFlowDirectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FD89A54B-05D2-4377-B610-8E2EDDED3E42"_guid;
  ARGUMENT(
      IUnknown*, DEM, .alias = u"Raster",
      .help = u"Heights of the ground; only the first band counts. Pits of a single cell are filled, larger ones stay.")
  ARGUMENT(
      toviFlowDirectionType, FlowDirectionType, .fallback = toviFlowDirectionD8, .choices = flowDirectionTypes,
      .help =
          u"D8 gives the steepest of eight directions: 1 is east, 2 southeast, 4 south and so on to 128 for "
          u"northeast; of equally steep ones the first in this order. Where none leads down, it gives the sum of the "
          u"level ones. Drop gives the descent in percent, Vector both, or 0 where several are equally steep, and the "
          u"others records for all eight.")
  ARGUMENT(
      bool, ForceFlow, .resolves = false,
      .help =
          u"Lets water beside missing cells always flow towards them; otherwise only where no other way leads down.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .onlyWith = {u"FlowDirectionType", {toviFlowDirectionDrop, toviFlowDirectionVector}},
           .help =
               u"Multiplies the descent, to bring heights into the unit of the cells; 1 does so by the unit that the "
               u"file states. Directions do not depend on it.")
};

}  // namespace tovi
