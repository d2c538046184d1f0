// What the values of an input are like, for functions that adapt to them: as its dataset has stored it, or as a sample
// of its pixels tells.
#pragma once

#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/pelmora/inputs/Input.h"

namespace tovi {

// What the dataset of a band has stored; false when it has none, or the view shows other values than the dataset. That
// of a variable counts for each of its slices, and for no other variable's.
bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
// The same, but false, and `out` stays, for a possible range that nobody has compared with the pixels.
bool GetCountedStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out);

// What somebody wants to see in black and white, whatever the pixels span. That of shades is 0 to 255.
std::optional<PixelRange> StatedScale(const Raster& raster, std::int32_t band);

// Pixels at both ends of a band's range that a function cuts off, in percent.
struct Tails {
  double low = 0, high = 0;
};
// The same, but also false when so few bins lie between the tails that a stretch would be off by more than half a grey
// level, as one pixel far from all others can make them.
bool GetStoredHistogram(const Raster& raster, std::int32_t band, Tails tails, BandHistogram& out);

// A sample has about so many pixels in all slices of a raster together, spread evenly over the whole extent. A raster
// with less than twice as many counts whole.
inline constexpr std::int64_t samplePixels = 1'000'000;
bool CountsWhole(const Raster& raster);

// Of all bands, each with a histogram; those between tails are fine enough for these. `input` shows the slice, or all
// the slices, that are to be learnt from.
HRESULT SummarizeSample(const Input& input, const std::optional<Tails>& tails, std::vector<BandSummary>& out);
// The same for the pixels of a block.
std::vector<BandSummary> SummarizeBlock(const PixelBlock& block, const std::optional<Tails>& tails);

}  // namespace tovi
