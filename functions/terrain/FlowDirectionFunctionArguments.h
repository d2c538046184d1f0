// Arguments of the flow direction function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviFlowDirectionType : std::int32_t {
  toviFlowDirectionD8 = 1,   // the steepest of eight directions
  toviFlowDirectionDrop,     // the descent along it in percent
  toviFlowDirectionWeights,  // eight weights
  toviFlowDirectionVector,   // azimuth and descent
  toviFlowDirectionPartition,
  toviFlowDirectionPattern,
  toviFlowDirectionAllPatterns,
};
inline constexpr Choice flowDirectionTypes[] = {
    {u"D8", toviFlowDirectionD8},
    {u"Drop", toviFlowDirectionDrop},
    {u"Weights", toviFlowDirectionWeights},
    {u"Vector", toviFlowDirectionVector},
    {u"Partition", toviFlowDirectionPartition},
    {u"Pattern", toviFlowDirectionPattern},
    {u"AllPatterns", toviFlowDirectionAllPatterns},
};

struct IFlowDirectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FD89A54B-05D2-4377-B610-8E2EDDED3E42"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster")
  ARGUMENT(toviFlowDirectionType, FlowDirectionType, .fallback = toviFlowDirectionD8, .choices = flowDirectionTypes)
  ARGUMENT(bool, ForceFlow, .resolves = false)  // towards missing cells before all others
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0)
};

}  // namespace tovi
