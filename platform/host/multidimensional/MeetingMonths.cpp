#include "platform/host/multidimensional/MeetingMonths.h"

#include <algorithm>
#include <cmath>

#include "platform/host/multidimensional/SourceTime.h"

namespace tovi {
namespace {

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
  return Date{(PositionOf(value) - year.periodStart) / (year.periodEnd - year.periodStart),
              text.substr(0, text.find(u'T'))};
}

// Means of years are dated on the first day, in the middle, or on the last day.
bool MayStandForYear(const Date& date) {
  constexpr double fewDays = 0.01;
  return std::abs(date.part - std::round(date.part * 2) / 2) <= fewDays;
}

}  // namespace

String WhatMeetsOtherMonths(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged) {
  constexpr double month = 0.08, leastYear = 300;
  const bool byPosition = PairsByPosition(cubes, rules);
  for (std::size_t i = 0; i < merged.variables.size(); ++i)
    for (const CubeDimension& dimension : merged.variables[i].dimensions) {
      if (!dimension.IsTime() || dimension.values.empty()) continue;
      const DimensionValue& year = dimension.values.front();
      if (!(year.periodEnd - year.periodStart > leastYear)) continue;
      std::vector<Date> dates;
      for (const CubeInfo* cube : cubes) {
        const bool hasPosition = cube && i < cube->variables.size();
        const CubeVariable* const own = !cube        ? nullptr
                                        : byPosition ? (hasPosition ? &cube->variables[i] : nullptr)
                                                     : cube->Find(merged.variables[i].name);
        if (const std::optional<Date> date = own ? DateIn(*own, dimension, year) : std::nullopt) dates.push_back(*date);
      }
      if (std::ranges::all_of(dates, MayStandForYear)) continue;
      const auto [first, last] = std::ranges::minmax(dates, {}, &Date::part);
      if (last.part - first.part > month)
        return u"The rasters' times meet by year, though they lie in different months: " + first.text + u" meets " +
               last.text + u'.';
    }
  return {};
}

}  // namespace tovi
