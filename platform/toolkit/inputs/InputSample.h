// Statistics of an input, for functions that adapt to its values: stored with its dataset, or computed from a sample.
#pragma once

#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// Returns what the dataset of a band has stored. False if there is nothing, or if the view shows other values than the
// dataset. Statistics of a variable apply to each of its slices, but not to other variables.
bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
// Same, but returns false, and does not change `out`, if only the possible range is known, and no pixel was counted.
bool GetCountedStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out);

// Returns the declared range from black to white, which may differ from the range of the pixels. After a stretch, it is
// usually 0 to 255.
std::optional<PixelRange> DeclaredBlackToWhite(const Raster& raster, std::int32_t band);

// Percentages of pixels that a function cuts off at both ends of a band's range.
struct Tails {
  double low = 0, high = 0;
};
// Like the other GetStoredHistogram, but also returns false if so few bins lie between the tails that a stretch would
// be wrong by more than half a grey level. A single pixel far from all others can cause this.
bool GetStoredHistogram(const Raster& raster, std::int32_t band, Tails tails, BandHistogram& out);

// The approximate number of pixels in a sample, for all slices of a raster together, spread evenly over the whole
// extent. If a raster has less than twice as many, all of them are used, and SamplesAllPixels returns true.
inline constexpr std::int64_t samplePixels = 1'000'000;
bool SamplesAllPixels(const Raster& raster);

// Computes the statistics and a histogram of each band from a sample. With `tails`, the histogram is fine enough
// between them. `input` must show only the slices that are to be analysed.
HRESULT SummarizeSample(const Input& input, const std::optional<Tails>& tails, std::vector<BandSummary>& out);
// Computes statistics and histograms from the pixels of a block.
std::vector<BandSummary> SummarizeBlock(const PixelBlock& block, const std::optional<Tails>& tails);

}  // namespace tovi
