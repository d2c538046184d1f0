// What the histogram of a band tells about the band after a stretch.
#pragma once

#include "platform/host/rasters/BandSummaries.h"

namespace tovi {

std::vector<double> BinCentres(const BandHistogram& histogram);

// Of pixels of which counts[i] have values[i], ascending or descending: statistics that state `range` as their minimum
// and maximum, and a histogram whose first and last bins are centred on the first and the last value.
BandSummary SummarizeStretched(std::span<const double> values, std::span<const double> counts, PixelRange range,
                               std::size_t bins);

}  // namespace tovi
