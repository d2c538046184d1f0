// Statistics of pixels that were counted in two parts.
#pragma once

#include "platform/host/rasters/BandSummaries.h"

namespace tovi {

// Both together, as if the pixels had been counted at once; the histogram's bins lie over the range of both, and each
// old bin counts where its centre lies. False, and `out` stays, when one lacks a count or a histogram.
bool MergeStatistics(const BandSummary& a, const BandSummary& b, BandSummary& out);
// The same for all bands, with covariances where both have those of all bands. A band that cannot be merged is empty.
std::vector<BandSummary> MergeStatistics(std::span<const BandSummary> a, std::span<const BandSummary> b);

}  // namespace tovi
