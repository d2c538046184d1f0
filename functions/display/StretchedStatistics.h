// Derives the statistics and the histogram of a stretched band from the histogram of the input band.
#pragma once

#include "platform/host/rasters/BandSummaries.h"

namespace tovi {

std::vector<double> BinCentres(const BandHistogram& histogram);

// The input has counts[i] pixels of values[i], in ascending or descending order. The statistics have `range` as minimum
// and maximum. The first and the last bin of the histogram are centred on the first and the last value.
BandSummary SummarizeStretched(std::span<const double> values, std::span<const double> counts, PixelRange range,
                               std::size_t bins);

}  // namespace tovi
