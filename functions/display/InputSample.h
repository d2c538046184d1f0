// The part of an input from which statistics are estimated when nobody has stored any.
#pragma once

#include "platform/host/rasters/BandSummaries.h"
#include "platform/pelmora/function/Binding.h"

namespace tovi {

// About 1000 × 1000 cells that are cheap to read: the whole extent in coarser cells when the input has pyramids,
// otherwise a window in its middle, unless that holds no data. A smaller raster counts whole.
class InputSample {
 public:
  enum class Reach { Cheapest, WholeExtent };  // the latter also without pyramids

  InputSample() = default;
  // After the input has described the output.
  explicit InputSample(const Binding& binding, Reach reach = Reach::Cheapest);

  // Those that the dataset has stored if it has them for all bands, else those of the sample.
  HRESULT Histograms(const Input& slice, std::vector<BandHistogram>& out) const;
  // These read the pixels of one slice.
  HRESULT Summarize(const Input& slice, std::vector<BandSummary>& out) const;
  // With histograms that are fine enough between these percentiles, however far off a few pixels are.
  HRESULT SummarizeForClip(const Input& slice, double lowPercent, double highPercent,
                           std::vector<BandSummary>& out) const;

 private:
  Grid FirstChoice(const Raster& slice) const;
  HRESULT Take(const Raster& slice, ComPtr<Raster>& sample, std::vector<BandSummary>& out) const;

  bool m_coversExtent = false;
};

}  // namespace tovi
