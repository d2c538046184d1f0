// What the values of an input are like, for functions that adapt to them.
#pragma once

#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/kernels/BandSummaries.h"
#include "platform/pelmora/parallel/Lazy.h"

namespace tovi {

// Statistics and histograms of one input: those that its dataset has stored, else those of a sample, which is taken
// once for all bands when the first one is missing. A member beside the Input; serves Bind and any number of readers.
class InputSummary {
 public:
  // The sample is of single pixels, spread evenly, and no more than this along a side; a smaller raster counts whole.
  static constexpr std::int32_t sampleSide = 1000;

  // `isValid` is false for a band without a valid pixel.
  HRESULT Statistics(const Input& input, std::int32_t band, BandStatistics& out) const;
  HRESULT Histogram(const Input& input, std::int32_t band, BandHistogram& out) const;
  // Those of the sample, whatever the dataset has stored. They live as long as this object.
  HRESULT Sample(const Input& input, std::int32_t band, const BandSummary*& out) const;

 private:
  Lazy<std::vector<BandSummary>> m_sample;
};

// What the dataset of a band has stored; false when it has none, or the view shows other values than the dataset.
bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out);
bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out);

// Whether a band of integers may have values on both sides of its number for NoData, so that their mean may be it.
bool MayAverageToNoData(const Raster& raster);

}  // namespace tovi
