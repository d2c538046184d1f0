// The rows of a remapping, and what they make of pixels.
#pragma once

#include "functions/display/RangeIndex.h"
#include "platform/pelmora/binding/PixelPrecision.h"
#include "platform/pelmora/kernels/LookupTable.h"
#include "platform/pelmora/loops/Maps.h"

namespace tovi {

inline constexpr double toNoData = std::numeric_limits<double>::quiet_NaN();  // as an output

// Holds `lower`, and the values above it that are below `upper`.
struct RemapRow {
  double lower, upper, output;

  // Both bounds move down by the tolerance, so that a pixel which should be at a bound but is rounded counts as it.
  bool Holds(double value, double tolerance) const {
    return value == lower || (value > lower - tolerance && value < upper - tolerance);
  }
};
double ToleranceOf(rstPixelType input);

// An output as a block of that type takes it: cut to a whole number, of which the low bits stay. A block of a lower
// type than the input's rounds and limits all its values instead.
double FitOutput(double output, rstPixelType input, rstPixelType block);

class ValueMapping {
 public:
  struct Rules {
    rstPixelType input, block;
    PixelPrecision precision = {};    // of the input
    std::optional<double> unmatched;  // the output for what no row holds; none: such a pixel keeps its value
    bool firstRowWins;                // always; otherwise the last one does where the rows are a table of values
  };
  ValueMapping(std::span<const RemapRow> rows, const Rules& rules);

  // The formula of MapRuns, for values of the input's type. When it looks for them, it tells whether some values may
  // stand among the new ones, as no row holds them; never where the rows give one number only, which corrects the
  // others, unless it is a 1 that marks what lies elsewhere.
  bool Apply(const Run<double>& run, bool looksForKept = false) const;
  // After Apply: the first such value of a valid pixel.
  std::optional<double> FindKept(const Run<double>& run) const;

 private:
  struct Outcome {
    double output;
    bool keepsValue;
  };
  const Outcome& OutcomeOf(double value) const {
    return m_outcomes[static_cast<std::size_t>(m_index.Find(value) + std::int64_t{1})];
  }

  bool HasKept(const double* values, std::int64_t count) const;
  void MaskNoData(const Run<double>& run) const;

  PixelPrecision m_precision;
  RangeIndex m_index;
  std::vector<Outcome> m_outcomes;     // of what no row holds, then of each row
  std::optional<LookupTable> m_table;  // of all values of a small type
  std::vector<std::uint8_t> m_kept;    // of the same values, whether no row holds them; empty when all are held
  double m_first = 0;                  // of these values
  bool m_makesNoData = false, m_mixesValues = false;
};

}  // namespace tovi
