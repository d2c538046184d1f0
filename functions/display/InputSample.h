// The part of an input from which statistics are estimated when nobody has stored any.
#pragma once

#include "platform/pelmora/function/Binding.h"
#include "platform/pelmora/kernels/BandSummaries.h"

namespace tovi {

// About 1000 × 1000 cells that are cheap to read: the whole extent in coarser cells when the input has pyramids,
// otherwise a window in its middle. A smaller raster counts whole.
class InputSample {
 public:
  InputSample() = default;
  // After the input has described the output.
  InputSample(const Input& input, const Binding& binding);

  HRESULT Summarize(std::vector<BandSummary>& out) const;  // reads the pixels

 private:
  Input m_input;
  bool m_hasPyramids = false;
};

}  // namespace tovi
