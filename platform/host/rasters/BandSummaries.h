// Statistics and histograms computed from pixels.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct BandSummary {
  BandStatistics statistics;  // not valid for a band without a valid pixel
  BandHistogram histogram;    // empty when it would have needed a second pass
};

// Counts values into the equal bins of a histogram, between whose edges they lie. The last bin holds the upper edge
// too.
class HistogramBins {
 public:
  explicit HistogramBins(BandHistogram& histogram);  // with one bin at least
  void Add(const double* values, std::int64_t count);

 private:
  double Edge(std::size_t bin) const { return m_histogram.low + static_cast<double>(bin) * m_step; }
  std::size_t Find(double value) const;

  BandHistogram& m_histogram;
  const std::size_t m_last;
  const double m_step;
};

// All bands of the raster as it is set now, over all slices that it selects. Pixels that are invalid, not finite or
// equal to one of `ignored` do not count. Histograms have one bin [v, v + 1) for each value of an integer band, over
// the whole range of types up to 8 bits; where there would be more than 2048, and for other types, 2048 equal bins from
// the minimum to the maximum. Types of more than 8 bits need a second pass for them; E_HISTOGRAMS when that one fails.
HRESULT ComputeSummaries(const Raster& raster, std::span<const double> ignored, bool secondPass,
                         std::vector<BandSummary>& out);
// The same for a block of real pixels.
std::vector<BandSummary> ComputeSummaries(const PixelBlock& block, bool secondPass);
// The same for the pixels that a sampling takes, as a dataset stores them.
HRESULT ComputeSummaries(const Raster& raster, const Sampling& sampling, std::vector<BandSummary>& out);

// A histogram of one band whose bins lie around what remains without so many percent of the pixels at each end. Pixels
// further out count in the end bins.
BandHistogram ComputeInnerHistogram(const PixelBlock& block, std::int32_t band, double lowPercent, double highPercent);

}  // namespace tovi
