// The part of an input from which statistics are estimated when nobody has stored any.
#pragma once

#include "platform/pelmora/function/Binding.h"
#include "platform/pelmora/kernels/BandSummaries.h"

namespace tovi {

// About 1000 × 1000 cells that are cheap to read: the whole extent in coarser cells when the input has pyramids,
// otherwise a window in its middle, unless that holds no data. A smaller raster counts whole.
class InputSample {
 public:
  enum class Reach { Cheapest, WholeExtent };  // the latter also without pyramids

  InputSample() = default;
  // After the input has described the output.
  InputSample(const Input& input, const Binding& binding, Reach reach = Reach::Cheapest);

  // These read the pixels.
  HRESULT Summarize(std::vector<BandSummary>& out) const;
  // With histograms that are fine enough between these percentiles, however far off a few pixels are.
  HRESULT SummarizeForClip(double lowPercent, double highPercent, std::vector<BandSummary>& out) const;

 private:
  Grid FirstChoice() const;
  HRESULT Take(ComPtr<Raster>& sample, std::vector<BandSummary>& out) const;
  HRESULT Explained(HRESULT result) const;

  Input m_input;
  bool m_coversExtent = false;
};

}  // namespace tovi
