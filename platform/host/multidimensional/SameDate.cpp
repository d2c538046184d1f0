/*
 * Pairs slices of different series by calendar date instead of exact time. DatesIn turns a time
 * into a number for its day or month, which both functions compare. HaveOneSliceEach tells whether
 * such numbers identify slices, and FindSameDate then looks one up by binary search, so the values
 * of a series must ascend.
 */
#include "platform/host/multidimensional/SameDate.h"

#include "platform/host/multidimensional/Aggregation.h"

namespace tovi {

// Returns a number for the day or the month in the middle of a time. A day before one that its calendar lacks, like 28
// February, lasts two days.
static auto DatesIn(toviTimeUnits dayOrMonth) {
  return [dayOrMonth](const DimensionValue& time) {
    // For a day from 100 to 102, the middle would be 101, the next day. The limit of 100.5 keeps
    // it on day 100.
    if (dayOrMonth == toviTimeDays) return std::floor(std::min(PositionOf(time), time.start + 0.5));
    const double day = std::floor(PositionOf(time));
    const std::chrono::year_month_day date(std::chrono::floor<std::chrono::days>(ToTimePoint(day)));
    // Months are numbered without gaps across years: December 1999 is 24000 and January 2000 is
    // 24001.
    return 12.0 * static_cast<int>(date.year()) + static_cast<unsigned>(date.month());
  };
}

bool HaveOneSliceEach(toviTimeUnits dayOrMonth, std::span<const CubeDimension* const> series) {
  const bool isDay = dayOrMonth == toviTimeDays;
  const double longest = (isDay ? 1 : 31) + millisecond, shortestStep = isDay ? 0.5 : 28;
  return std::ranges::all_of(series, [&](const CubeDimension* each) {
    if (!each->IsTime() || each->IsRecurring() || each->IsClimatology()) return false;
    std::vector<DimensionValue> periods = IntervalsOf(*each);
    if (periods.empty()) periods = each->values;
    // Lengths are measured in the series' own calendar, where 28 February lasts one day even if it
    // covers two of ours.
    const SourceTime days = SourceTime::CalendarOf(*each).StepsFrom(0, toviTimeDays);
    const auto isLonger = [&](const DimensionValue& value) {
      return days.FromStdTime(value.end) - days.FromStdTime(value.start) > longest;
    };
    const auto areClose = [&](const auto& one, const auto& next) { return next.start - one.start < shortestStep; };
    // The last test finds neighbours with the same date, which are far enough apart but would be
    // ambiguous in FindSameDate.
    return std::ranges::none_of(periods, isLonger) && std::ranges::adjacent_find(periods, areClose) == periods.end() &&
           std::ranges::adjacent_find(each->values, std::ranges::equal_to(), DatesIn(dayOrMonth)) == each->values.end();
  });
}

std::vector<std::size_t> FindSameDate(const CubeDimension& series, const DimensionValue& time,
                                      toviTimeUnits dayOrMonth) {
  if (!series.IsTime() || series.IsRecurring() || series.IsClimatology() || RECURRING(time.start)) return {};
  const auto date = DatesIn(dayOrMonth);
  const auto first = std::ranges::lower_bound(series.values, date(time), {}, date);
  const auto end = std::ranges::upper_bound(series.values, date(time), {}, date);
  // No slice or several give no match, because choosing one of several would be arbitrary.
  if (end - first != 1) return {};
  return {static_cast<std::size_t>(first - series.values.begin())};
}

}  // namespace tovi
