#include "functions/display/ValueMapping.h"

namespace tovi {

static double Next(double value) { return std::nextafter(value, Store::infinity); }

// Whether the rows are single values, or ranges of a limited number of integers. They are then applied like a lookup
// table, in which later rows overwrite earlier ones.
static bool IsTableOfValues(std::span<const RemapRow> rows, rstPixelType input) {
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
    const double low = std::min(Next(lower - tolerance), lower), high = upper - tolerance;
    ranges.push_back({low, high, label});
    if (!(lower < high)) ranges.push_back({lower, Next(lower), label});
    ++label;
  }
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
  m_outcomes.push_back({rules.unmatched.value_or(0), !rules.unmatched || rows.empty()});
  for (const RemapRow& row : rows) m_outcomes.push_back({row.output, false});
  for (Outcome& outcome : m_outcomes) {
    outcome.output = outcome.keepsValue ? 0 : FitOutput(outcome.output, rules.input, rules.block);
    m_makesNoData = m_makesNoData || std::isnan(outcome.output);
  }
  const auto isNumber = [](const RemapRow& row) { return !std::isnan(row.output); };
  const auto first = std::ranges::find_if(rows, isNumber);
  const auto isOther = [&](const RemapRow& row) { return isNumber(row) && row.output != first->output; };
  const auto isMark = [&](const RemapRow& row) {
    return !isNumber(row) || (row.output == 1 && !(row.lower <= 1 && row.upper >= 1));
  };
  m_mixesValues = m_outcomes.front().keepsValue && first != rows.end() &&
                  (std::ranges::any_of(rows, isOther) || std::ranges::all_of(rows, isMark));
  if (rules.input > rstS16) return;
  const PixelRange all = QueryMinMax(std::max(rules.input, rstU8));
  m_first = all.low;
  m_table.emplace(all.low, all.high, [&](double value) {
    const Outcome& outcome = OutcomeOf(value);
    m_kept.push_back(outcome.keepsValue);
    return outcome.keepsValue ? value : outcome.output;
  });
  if (std::ranges::find(m_kept, 1) == m_kept.end()) m_kept.clear();
}

// Looks each value up in a short table.
bool ValueMapping::HasKept(const double* values, std::int64_t count) const {
  if (m_kept.empty()) return false;
  const std::uint8_t* const kept = m_kept.data();
  const double first = m_first, last = static_cast<double>(m_kept.size() - 1);
  std::uint8_t hasAny = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    double place = values[i] - first;
    place = place > 0 ? place : 0;  // also for NaN
    place = place < last ? place : last;
    hasAny |= kept[static_cast<std::int32_t>(place)];
  }
  return hasAny != 0;
}

std::optional<double> ValueMapping::FindKept(const Run<double>& run) const {
  const double *const values = run.In(0), *const results = run.Out();
  for (std::int64_t i = 0; i < run.count; ++i)
    if (values[i] == results[i] && run.mask.IsValid(run.first + i) && OutcomeOf(m_precision(values[i])).keepsValue)
      return values[i];
  return std::nullopt;
}

bool ValueMapping::Apply(const Run<double>& run, bool looksForKept) const {
  const double* const values = run.In(0);
  double* const results = run.Out();
  looksForKept = looksForKept && m_mixesValues;
  bool hasKept = false;
  if (m_table) {
    hasKept = looksForKept && HasKept(values, run.count);
    m_table->Apply(values, run.count, results);
  } else {
    for (std::int64_t i = 0; i < run.count; ++i) {
      const Outcome& outcome = OutcomeOf(m_precision(values[i]));
      results[i] = outcome.keepsValue ? values[i] : outcome.output;
      hasKept |= outcome.keepsValue;
    }
  }
  if (m_makesNoData) MaskNoData(run);
  return looksForKept && hasKept;
}

void ValueMapping::MaskNoData(const Run<double>& run) const {
  const double *const values = run.In(0), *const results = run.Out();
  const bool keepsNaN = m_outcomes.front().keepsValue;  // no row contains it
  double isValid[runLength];
  for (std::int64_t i = 0; i < run.count; ++i)
    isValid[i] = results[i] == results[i] || (keepsNaN && values[i] != values[i]) ? 1 : 0;
  detail::MaskZeros(isValid, run.first, run.count, run.mask);
}

}  // namespace tovi
