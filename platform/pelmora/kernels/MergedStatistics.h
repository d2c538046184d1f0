// Merges statistics of two sets of pixels.
#pragma once

#include "platform/host/rasters/BandSummaries.h"

namespace tovi {

// Returns the statistics as if all pixels had been counted together. The histogram covers the range of both, and each
// old bin is added to the one that contains its centre. If a count or a histogram is missing, returns false and does
// not change `out`.
bool MergeStatistics(const BandSummary& a, const BandSummary& b, BandSummary& out);
// Does the same for all bands, with covariances if both have those of all bands. The result for a band that cannot be
// merged is empty.
std::vector<BandSummary> MergeStatistics(std::span<const BandSummary> a, std::span<const BandSummary> b);

}  // namespace tovi
