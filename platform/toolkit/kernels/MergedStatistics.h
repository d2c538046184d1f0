// Merges statistics of two sets of pixels.
#pragma once

#include "platform/host/rasters/BandSummaries.h"

namespace tovi {

// Returns the statistics as if all pixels had been counted together. The histogram covers the range of both, and each
// old bin is added to the one that contains its centre. If a count or a histogram is missing, returns false and does
// not change `out`.
bool MergeStatistics(const BandSummary& a, const BandSummary& b, BandSummary& out);
// Merges all bands, and their covariances if both sets have all of them. Empty for a band that cannot be merged.
std::vector<BandSummary> MergeStatistics(std::span<const BandSummary> a, std::span<const BandSummary> b);

}  // namespace tovi
