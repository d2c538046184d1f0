/*
 * Turns remap rows into an index of ranges and a list of outcomes, and applies them to runs of
 * pixels. The constructor orders the ranges by precedence, fits the outputs to the block's type
 * and, for small input types, computes all results in advance. Apply takes each result from that
 * table or searches the index, then masks the pixels that became NaN.
 */
#include "functions/display/ValueMapping.h"

namespace tovi {

static double NextAbove(double value) { return std::nextafter(value, Store::infinity); }

// Whether the rows are single values, or ranges of a limited number of integers. They are then applied like a lookup
// table, in which later rows overwrite earlier ones.
static bool IsTableOfValues(std::span<const RemapRow> rows, rstPixelType input) {
  // Also returns true without rows, which the minimum and maximum below could not handle.
  if (std::ranges::none_of(rows, [](const RemapRow& row) { return row.upper > row.lower; })) return true;
  constexpr std::size_t fewRows = 8;
  constexpr double longestOfFewRows = 1 << 16, longest = 1 << 22;
  const double low = std::ranges::min(rows, {}, &RemapRow::lower).lower;
  const double high = std::ranges::max(rows, {}, &RemapRow::upper).upper;
  return IsInteger(input) && std::trunc(high - low + 0.5) <= (rows.size() < fewRows ? longestOfFewRows : longest);
}

// Returns the ranges for which RemapRow::Holds is true, in order of precedence.
static std::vector<RangeIndex::Range> RangesOf(std::span<const RemapRow> rows, const ValueMapping::Rules& rules) {
  const double tolerance = ToleranceOf(rules.input);
  std::vector<RangeIndex::Range> ranges;
  std::int32_t label = 0;
  for (const auto& [lower, upper, output] : rows) {
    // The range includes `low`, so it starts at the next double above the excluded bound. Without
    // a tolerance that would skip `lower` itself, hence the minimum.
    const double low = std::min(NextAbove(lower - tolerance), lower), high = upper - tolerance;
    ranges.push_back({low, high, label});
    // RemapRow::Holds accepts `lower` even if the row is otherwise empty. A row from 5 to 5 gets
    // an extra range that contains just 5, under the same label.
    if (!(lower < high)) ranges.push_back({lower, NextAbove(lower), label});
    ++label;
  }
  // The first matching range counts, so reversing them lets later rows win.
  if (!rules.firstRowWins && IsTableOfValues(rows, rules.input)) std::ranges::reverse(ranges);
  return ranges;
}

double ToleranceOf(rstPixelType input) { return input == rstF64 ? 1e-15 : input == rstF32 ? double{1e-6F} : 0; }

double FitOutput(double output, rstPixelType input, rstPixelType block) {
  if (block >= input && !std::isnan(output))
    VisitPixelType(block, [&]<class T>(T) { output = StoreValue<T>(output, Store::TruncateWrap); });
  return output;
}

ValueMapping::ValueMapping(std::span<const RemapRow> rows, const Rules& rules)
    : m_precision(rules.precision), m_index(RangesOf(rows, rules)) {
  // Without rows, values are kept even if an output for unmatched values is given.
  m_outcomes.push_back({rules.outputIfUnmatched.value_or(0), !rules.outputIfUnmatched || rows.empty()});
  for (const RemapRow& row : rows) m_outcomes.push_back({row.output, /*keepsValue=*/false});
  for (Outcome& outcome : m_outcomes) {
    // The 0 is never written to a pixel. It keeps an unused NaN from switching on the masking.
    outcome.output = outcome.keepsValue ? 0 : FitOutput(outcome.output, rules.input, rules.block);
    m_makesNoData = m_makesNoData || std::isnan(outcome.output);
  }
  if (rules.input > rstS16) return;  // wider types have too many values for a table
  const PixelRange all = QueryMinMax(std::max(rules.input, rstU8));
  m_table.emplace(all.low, all.high, [&](double value) {
    const Outcome& outcome = OutcomeOf(value);
    return outcome.keepsValue ? value : outcome.output;
  });
}

void ValueMapping::Apply(const Run<double>& run) const {
  const double* const values = run.In(0);
  double* const results = run.Out();
  if (m_table) {
    m_table->Apply(values, run.count, results);
  } else {
    for (std::int64_t i = 0; i < run.count; ++i) {
      // The rounded value only selects the outcome; a kept value is passed on unrounded.
      const Outcome& outcome = OutcomeOf(m_precision(values[i]));
      results[i] = outcome.keepsValue ? values[i] : outcome.output;
    }
  }
  if (m_makesNoData) MaskNoData(run);
}

void ValueMapping::MaskNoData(const Run<double>& run) const {
  const double *const values = run.In(0), *const results = run.Out();
  const bool keepsNaN = m_outcomes.front().keepsValue;  // NaN is in no row, so it is unmatched
  double isValid[pixelsPerRun];
  for (std::int64_t i = 0; i < run.count; ++i)
    isValid[i] = results[i] == results[i] || (keepsNaN && values[i] != values[i]) ? 1 : 0;
  detail::MaskZeros(isValid, run.first, run.count, run.mask);
}

}  // namespace tovi
