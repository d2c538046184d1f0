// The value that parts a histogram in two.
#pragma once

#include <limits>

#include "platform/host/rasters/BandSummaries.h"

namespace tovi {

inline constexpr double noThreshold = std::numeric_limits<double>::max();  // no pixel reaches it

// The centre of the last bin of the lower class, where the variance between the two classes is largest: Otsu, "A
// threshold selection method from gray-level histograms" (1979).
double OtsuThreshold(const BandHistogram& histogram);

}  // namespace tovi
