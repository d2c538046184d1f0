/*
 * Packs the kind of a recurring season, which is a unit and a number of units, into one negative
 * start, and finds the season of a year in which a time lies.
 */
#include "platform/host/multidimensional/Aggregation.h"

namespace tovi {

constexpr double unitStep = -recurringLimit;  // the start of a season of 3 months is -(7 × 1000000 + 3)

DimensionValue RecurringValue(toviTimeUnits unit, std::int32_t interval, std::int32_t season) {
  return {-(static_cast<std::int32_t>(unit) * unitStep + interval), static_cast<double>(season)};
}

// For -7000003, the unit is 7 (months) and the interval 3, so a day in May is in season (5 - 1) /
// 3 + 1 = 2. Seasons count from 1; 0 means that the time has none.
std::int32_t SeasonOf(double time, double recurringStart) {
  const auto unit = static_cast<std::int32_t>(std::clamp(-recurringStart / unitStep, 0.0, 100.0));
  const auto interval = static_cast<std::int32_t>(std::clamp(-recurringStart - unit * unitStep, 0.0, unitStep));
  // An interval of 0 would be a division by zero below.
  if (interval < 1 || RECURRING(time) || !std::isfinite(time)) return 0;
  const std::chrono::sys_days day = std::chrono::floor<std::chrono::days>(ToTimePoint(time));
  const std::chrono::year_month_day date(day);
  if (unit == toviTimeMonths) return static_cast<std::int32_t>(static_cast<unsigned>(date.month()) - 1) / interval + 1;
  if (unit != toviTimeDays) return 0;
  const std::chrono::sys_days newYear = date.year() / std::chrono::January / 1;
  return static_cast<std::int32_t>((day - newYear).count()) / interval + 1;
}

}  // namespace tovi
