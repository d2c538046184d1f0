#include "platform/host/multidimensional/MeetingMonths.h"

#include <algorithm>
#include <cmath>

#include "platform/host/multidimensional/SourceTime.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

constexpr double leastYear = 300;  // in days

struct Date {
  double part;  // of its year that has passed
  String text;
};

// The day that a raster has for a year of the merged slices.
std::optional<Date> DateIn(const CubeVariable& variable, const CubeDimension& dimension, const DimensionValue& year) {
  const CubeDimension* const own = variable.Find(dimension.name);
  const std::vector<std::size_t> met = own ? own->Match(year) : std::vector<std::size_t>();
  if (met.empty()) return std::nullopt;
  const DimensionValue& value = own->values[met.front()];
  const String text = TimeToText(*own, PositionOf(value));
  // A sum of months reaches from the date of the first to that of the last.
  const bool isOfWholeYear =
      value.end - value.start > leastYear && value.start >= year.periodStart && value.end <= year.periodEnd;
  const double middle = (year.periodStart + year.periodEnd) / 2, position = isOfWholeYear ? middle : PositionOf(value);
  return Date{(position - year.periodStart) / (year.periodEnd - year.periodStart), text.substr(0, text.find(u'T'))};
}

// Means of years are dated on the first day, in the middle, or on the last day.
bool MayStandForYear(const Date& date) {
  constexpr double fewDays = 0.01;
  return std::abs(date.part - std::round(date.part * 2) / 2) <= fewDays;
}

// Those that a merged variable stands for.
std::vector<const CubeVariable*> VariablesBehind(std::span<const CubeInfo* const> cubes, const MergeRules& rules,
                                                 const CubeInfo& merged, std::size_t position) {
  const bool byPosition = PairsByPosition(cubes, rules);
  std::vector<const CubeVariable*> found;
  for (const CubeInfo* cube : cubes) {
    if (!cube || (byPosition && position >= cube->variables.size())) continue;
    const CubeVariable* const own =
        byPosition ? &cube->variables[position] : cube->Find(merged.variables[position].name);
    if (own) found.push_back(own);
  }
  return found;
}

// For how many days the first slice is a sum, as "time: sum" in the attribute cell_methods says; 0 for all else.
double DaysOfSum(const CubeVariable& variable, TextView dimension) {
  const CubeDimension* const times = variable.Find(dimension);
  if (!times || times->values.empty() || times->IsRecurring()) return 0;
  const String methods = variable.properties.Text(u"cell_methods");
  const String name = times->properties.Text(c_name_MdInfo_Dimension_Alias);
  const bool isSum =
      methods.find(u"time: sum") != String::npos || (!name.empty() && methods.find(name + u": sum") != String::npos);
  return isSum ? times->values.front().end - times->values.front().start : 0;
}

String TextOfDays(double days) {
  const bool isInHours = days < 1;
  return FormatString(isInHours ? u"%g-hour" : u"%g-day", std::round(days * (isInHours ? 2400 : 100)) / 100);
}

}  // namespace

String WhatMeetsOtherSums(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged) {
  for (std::size_t i = 0; i < merged.variables.size(); ++i)
    for (const CubeDimension& dimension : merged.variables[i].dimensions) {
      if (!dimension.IsTime()) continue;
      std::vector<double> lengths;
      for (const CubeVariable* own : VariablesBehind(cubes, rules, merged, i))
        if (const double days = DaysOfSum(*own, dimension.name); days > 0) lengths.push_back(days);
      if (lengths.empty()) continue;
      const auto [shortest, longest] = std::ranges::minmax(lengths);
      if (longest > shortest * longestPeriod)
        return u"The rasters are sums over different times: " + TextOfDays(longest) + u" sums meet " +
               TextOfDays(shortest) +
               u" ones. To compare them, first sum the shorter ones over the longer times, with RasterCollection.";
    }
  return {};
}

String WhatMeetsOtherMonths(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged) {
  constexpr double month = 0.08;
  for (std::size_t i = 0; i < merged.variables.size(); ++i)
    for (const CubeDimension& dimension : merged.variables[i].dimensions) {
      if (!dimension.IsTime() || dimension.values.empty()) continue;
      const DimensionValue& year = dimension.values.front();
      if (!(year.periodEnd - year.periodStart > leastYear)) continue;
      std::vector<Date> dates;
      for (const CubeVariable* own : VariablesBehind(cubes, rules, merged, i))
        if (const std::optional<Date> date = DateIn(*own, dimension, year)) dates.push_back(*date);
      if (std::ranges::all_of(dates, MayStandForYear)) continue;
      const auto [first, last] = std::ranges::minmax(dates, {}, &Date::part);
      if (last.part - first.part > month)
        return u"The rasters' times meet by year, though they lie in different months: " + first.text + u" meets " +
               last.text + u'.';
    }
  return {};
}

}  // namespace tovi
