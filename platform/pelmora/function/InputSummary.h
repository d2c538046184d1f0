// What the values of an input are like, for functions that adapt to them.
#pragma once

#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/pelmora/function/Input.h"

namespace tovi {

// Statistics of one input, for each slice that is read: those that its dataset has stored, else those of a sample,
// which is taken once for all bands when the first one is missing. A member beside the Input; serves any number of
// readers.
class InputSummary {
 public:
  // The sample is of single pixels, spread evenly, and no more than this along a side; a smaller raster counts whole.
  static constexpr std::int32_t sampleSide = 1000;

  // `isValid` is false for a band without a valid pixel.
  HRESULT Statistics(const Input& input, const Request& request, std::int32_t band, BandStatistics& out) const;
  // That of the sample, whatever the dataset has stored.
  HRESULT Sample(const Input& input, const Request& request, std::int32_t band, BandStatistics& out) const;

 private:
  HRESULT SampleSlice(const Input& slice, std::int32_t band, BandStatistics& out) const;

  LazyBySlice<std::vector<BandSummary>> m_sample;
};

// What the dataset of a band has stored; false when it has none, or the view shows other values than the dataset. That
// of a variable counts for each of its slices, and for no other variable's.
bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
// The same, but false, and `out` stays, for a possible range that nobody has compared with the pixels.
bool GetCountedStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out);

}  // namespace tovi
