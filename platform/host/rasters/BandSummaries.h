// Statistics and histograms computed from pixels.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct BandSummary {
  BandStatistics statistics;  // invalid if the band has no valid pixel
  BandHistogram histogram;    // empty if it would have needed a second pass
};

// Counts values in the equal bins of a histogram. Each bin includes its lower edge, and the last one both edges.
class HistogramBins {
 public:
  explicit HistogramBins(BandHistogram& histogram);  // needs at least one bin
  void Add(const double* values, std::int64_t count);

 private:
  double Edge(std::size_t bin) const { return m_histogram.low + static_cast<double>(bin) * m_step; }
  std::size_t Find(double value) const;

  BandHistogram& m_histogram;
  const std::size_t m_last;
  const double m_step;
};

// Computes the statistics and histograms of all bands in the raster's current view, over all slices that it selects.
// Ignores pixels that are invalid, not finite or equal to one of `ignored`.
// An integer band has one bin [v, v + 1) for each value, over the whole range of types up to 8 bits. Other types, and
// ranges of more than 2048 values, have 2048 equal bins from the minimum to the maximum. Types of more than 8 bits need
// a second pass for their histograms; E_HISTOGRAMS if that fails.
HRESULT ComputeSummaries(const Raster& raster, std::span<const double> ignored, bool secondPass,
                         std::vector<BandSummary>& out);
// The same for a block of real (not complex) pixels.
std::vector<BandSummary> ComputeSummaries(const PixelBlock& block, bool secondPass);
// The same for a sample of a dataset's stored pixels.
HRESULT ComputeSummaries(const Raster& raster, const Sampling& sampling, std::vector<BandSummary>& out);

// Returns the histogram of one band without the given percentages of pixels at both ends. Pixels outside its range
// count in the first or last bin.
BandHistogram ComputeInnerHistogram(const PixelBlock& block, std::int32_t band, double lowPercent, double highPercent);

}  // namespace tovi
