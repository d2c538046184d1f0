// Arguments of the SAR indices.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Each entry pairs the name of an index with its number, and the Index argument below takes its
// choices from here. Being inline, the table is one object however many sources include it.
inline constexpr Choice sarIndices[] = {{u"RadarVegetationIndex", toviRadarVegetationIndex},
                                        {u"RadarForestDegradationIndex", toviRadarForestDegradationIndex},
                                        {u"CopolarisedNormalisedDifference", toviCopolarisedNormalisedDifference}};

// The iid is how COM tells this interface from others, so it has to stay the same for existing
// callers.
struct ISARIndicesFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C8C5F4CE-7852-4FB6-8C76-31F209873E85"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"Image in at least two polarisations, like VV and VH, not in decibels. Amplitudes are squared; "
               u"RadarCalibration gives exact powers.")
  ARGUMENT(toviRasterSARIndex, Index, .choices = sarIndices, .whenAbsent = S_OK,
           .help = u"What is measured: vegetation, the degradation of forests, or the difference between HH and VV.")
};

}  // namespace tovi
