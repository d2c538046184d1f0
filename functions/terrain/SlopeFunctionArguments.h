// Arguments of the slope function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

// Where a host wants blocks to be computed. The CPU computes them in all three cases.
enum toviTargetDevice : std::int32_t { toviTargetAny = 1, toviTargetProcessor = 2, toviTargetComputeDevice = 3 };
inline constexpr Choice targetDevices[] = {
    {u"Any", toviTargetAny}, {u"Processor", toviTargetProcessor}, {u"ComputeDevice", toviTargetComputeDevice}};

struct ISlopeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "AFA7C443-CB8A-4263-8FBF-927B38EDF1B8"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster", .help = helpOfSlopingHeights)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0, .help = helpOfZFactor)
  ARGUMENT(toviTargetDevice, AnalysisTargetDevice, .fallback = toviTargetAny, .choices = targetDevices,
           .acceptsCatalogFields = false, .codeIfAbsent = S_OK, .hasNoEffect = true)
  ARGUMENT(std::int32_t, DeviceId, .fallback = -1, .acceptsCatalogFields = false, .helpOmitsDefault = true,
           .hasNoEffect = true)
};

}  // namespace tovi
