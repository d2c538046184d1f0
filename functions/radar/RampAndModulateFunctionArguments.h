// Arguments of the function that turns the phase of bursts.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

inline constexpr const char16_t* rampOperations[] = {u"DERAMPING", u"RERAMPING/REMODULATION"};

struct IRampAndModulateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A6BA4B14-4EA9-4FD7-B67A-FC7285DCEFA8"_guid;
  ARGUMENT(IUnknown*, Raster)
  // Only to restore the phase: the image in whose bursts the samples were, and where in it they were.
  ARGUMENT(IUnknown*, SecondaryRaster)
  ARGUMENT(IUnknown*, MappingRaster)
  ARGUMENT(String, Operation, .texts = rampOperations)
};

}  // namespace tovi
