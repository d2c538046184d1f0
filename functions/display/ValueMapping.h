// Maps pixel values to new values according to the rows of a remap function.
#pragma once

#include "functions/display/RangeIndex.h"
#include "platform/toolkit/binding/PixelPrecision.h"
#include "platform/toolkit/kernels/LookupTable.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {

// A row with this output makes pixels NoData.
inline constexpr double outputForNoData = std::numeric_limits<double>::quiet_NaN();

// Contains `lower`, and the values above it that are below `upper`.
struct RemapRow {
  double lower, upper, output;

  // Both bounds are lowered by the tolerance, so that a rounded value at a bound is treated as equal to it.
  bool Holds(double value, double tolerance) const {
    return value == lower || (value > lower - tolerance && value < upper - tolerance);
  }
};
double ToleranceOf(rstPixelType input);

// Converts an output value to the pixel type of a block: truncated to an integer, of which the low bits are kept. If
// the block's type comes before the input's in rstPixelType, all values are rounded and clamped instead when they are
// stored.
double FitOutput(double output, rstPixelType input, rstPixelType block);

class ValueMapping {
 public:
  struct Rules {
    rstPixelType input, block;
    PixelPrecision precision = {};            // of the input
    std::optional<double> outputIfUnmatched;  // for values outside all rows; empty if these are kept
    // Whether the first of several rows that contain a value always counts. If false, the last one does if all rows are
    // single values, or ranges of not too many integers.
    bool firstRowWins;
  };
  ValueMapping(std::span<const RemapRow> rows, const Rules& rules);

  // Maps the values of a run. To be called by MapRuns, for values of the input's type.
  void Apply(const Run<double>& run) const;

 private:
  struct Outcome {
    double output;
    bool keepsValue;
  };
  const Outcome& OutcomeOf(double value) const {
    return m_outcomes[static_cast<std::size_t>(m_index.Find(value) + std::int64_t{1})];
  }

  void MaskNoData(const Run<double>& run) const;

  PixelPrecision m_precision;
  RangeIndex m_index;
  std::vector<Outcome> m_outcomes;     // the first is for unmatched values, each further one for a row
  std::optional<LookupTable> m_table;  // for all values of a small pixel type
  bool m_makesNoData = false;
};

}  // namespace tovi
