#include "platform/host/multidimensional/Merging.h"

#include <array>
#include <set>

#include "platform/host/geometry/Units.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

// ---- informations

using Dimensions = std::span<const CubeDimension* const>;  // of one name, each from another raster

bool HasSeasons(const CubeDimension& dimension) { return dimension.IsRecurring() || dimension.IsClimatology(); }

bool IsSeries(const CubeDimension& dimension) {
  return dimension.IsTime() && !HasSeasons(dimension) && dimension.values.size() > 1;
}

// The shortest time from one slice to the next in any series, in days. A date that our month lacks stands for its last
// moment, just before the next date.
double ShortestStep(Dimensions dimensions) {
  double shortest = std::numeric_limits<double>::infinity();
  for (const CubeDimension* dimension : dimensions) {
    const std::size_t count = IsSeries(*dimension) ? dimension->values.size() : 0;
    for (std::size_t i = 1; i < count; ++i)
      if (const double step = PositionOf(dimension->values[i]) - PositionOf(dimension->values[i - 1]);
          step > 2 * millisecond)
        shortest = std::min(shortest, step);
  }
  return shortest;
}
double StepOf(const CubeDimension& dimension) { return ShortestStep(std::array{&dimension}); }

// The days, months or years for which single dates may stand: none has several, and all dates lie at one place there.
struct CalendarParts {
  std::vector<DimensionValue> around = {};
  bool areUsual = false;  // whether this is the first day, the middle or the last day, as for means and sums
};
CalendarParts PartsAround(const CubeDimension& dimension, toviTimeUnits unit) {
  constexpr double habit = 0.15, fewDays = 2;  // the 15th, the middle and the last day lie elsewhere in short months
  if (dimension.HasRanges() || StepOf(dimension) < DaysIn(unit) / 4) return {};
  const SourceTime calendar = SourceTime::CalendarOf(dimension);
  CalendarParts parts;
  double least = 1, most = 0;
  for (const DimensionValue& value : dimension.values) {
    const SourceTime steps = calendar.StepsFromBeginning(value.start, unit);
    const double start = steps.ToStdTime(0), end = steps.ToStdTime(1);
    if (!parts.around.empty() && !(parts.around.back().start < start)) return {};
    parts.around.push_back({start, end - millisecond});
    least = std::min(least, (value.start - start) / (end - start));
    most = std::max(most, (value.start - start) / (end - start));
  }
  const double usual = std::round(least + most) / 2;
  parts.areUsual = std::max(usual - least, most - usual) * DaysIn(unit) <= fewDays;
  // Images are those of their days, and those of each July of no year.
  const bool areImages = unit == toviTimeYears ? !parts.areUsual : unit == toviTimeMonths && most - least > habit;
  return areImages ? CalendarParts() : parts;
}

// How many slices of a series lie in the time that all cover.
std::ptrdiff_t CountTogether(const CubeDimension& series, Dimensions all) {
  return std::ranges::count_if(series.values, [&](const DimensionValue& value) {
    return std::ranges::all_of(all, [position = PositionOf(value)](const CubeDimension* each) {
      return PositionOf(each->values.front()) <= position && position <= PositionOf(each->values.back());
    });
  });
}

// Whether there is a date at the end of each range of another series.
bool AreAtEnds(const CubeDimension& dates, const CubeDimension& ranges) {
  const auto isEnd = [](const DimensionValue& date, const DimensionValue& period) {
    return std::abs(date.start - period.end) < 2 * millisecond;
  };
  return IsSeries(dates) && !dates.HasRanges() && IntervalsOf(dates).empty() && ranges.HasRanges() &&
         dates.values.size() == ranges.values.size() && std::ranges::equal(dates.values, ranges.Periods(), isEnd);
}
// Whether such dates close the ranges: these have the same ones themselves, or none begins there.
bool AreEnds(const CubeDimension& dates, const CubeDimension& ranges) {
  return AreAtEnds(dates, ranges) &&
         (dates.values[0].start < ranges.values[1].start ||
          std::ranges::equal(dates.values, ranges.values, {}, &DimensionValue::start, &DimensionValue::centre));
}
// Whether nothing tells if dates close the ranges or open the next ones.
bool MayBeLater(const CubeDimension& dates, const CubeDimension& ranges) {
  return AreAtEnds(dates, ranges) && !AreEnds(dates, ranges);
}

// Whether so few slices have met that it was by chance: less than half of those that the shorter series has in the time
// which all cover, or means or sums of the years, months or days that others divide, or some that may be of other
// times.
bool HaveMetByChance(std::ptrdiff_t met, Dimensions dimensions) {
  constexpr double muchShorter = 0.6, halfDay = 0.5, halfYear = 185;
  const double shortest = ShortestStep(dimensions);
  std::vector<const CubeDimension*> series;
  std::ranges::copy_if(dimensions, std::back_inserter(series), [](const auto* each) { return IsSeries(*each); });
  const auto lastsLonger = [&](const CubeDimension* own) {
    const auto isUsual = [&](toviTimeUnits unit) { return PartsAround(*own, unit).areUsual; };
    const bool areMany = own->values.size() > 2;  // two images may lie a month apart by chance
    return StepOf(*own) * muchShorter > shortest &&
           (isUsual(toviTimeYears) || (areMany && StepOf(*own) < halfYear && isUsual(toviTimeMonths)) ||
            (shortest < halfDay && isUsual(toviTimeDays)));
  };
  const auto hasMore = [&](const CubeDimension* own) { return CountTogether(*own, series) > 2 * met; };
  const auto mayBeLater = [&](const CubeDimension* own) {
    return std::ranges::any_of(series, [&](const CubeDimension* other) { return MayBeLater(*own, *other); });
  };
  return series.size() > 1 && (std::ranges::any_of(series, lastsLonger) || std::ranges::all_of(series, hasMore) ||
                               std::ranges::any_of(series, mayBeLater));
}

// Gives the values the periods in which their middles lie. False where several share one, or last for another time,
// like a winter from December on beside one from January on.
bool TakePeriods(std::span<const DimensionValue> periods, CubeDimension& dimension) {
  auto last = periods.end();
  const std::vector<DimensionValue> intervals = IntervalsOf(dimension);
  const std::span<const DimensionValue> lasting = intervals.empty() ? dimension.values : intervals;
  const bool hasRanges = !intervals.empty() || dimension.HasRanges();
  for (std::size_t i = 0; i < lasting.size(); ++i) {
    const DimensionValue& range = lasting[i];
    DimensionValue& value = dimension.values[i];
    value.periodStart = value.periodEnd = std::nan("");
    const double position = PositionOf(value), length = range.end - range.start;
    const auto next = std::ranges::upper_bound(periods, position, {}, &DimensionValue::start);
    if (next == periods.begin() || periods.back().end < position) continue;
    const auto period = std::prev(next);
    const double whole = period->end - period->start, leastCommon = whole > 1 ? 0.7 : 0.5;  // days may begin at nine
    const double common = std::min(range.end, period->end) - std::max(range.start, period->start);
    const bool isOther =
        hasRanges && (2 * length < whole || length > whole * longestPeriod || common < leastCommon * length);
    if (period == last || period->end < position || isOther) return false;
    last = period;
    value.periodStart = period->start;
    value.periodEnd = period->end;
  }
  return true;
}

// Gives each value the day of its date. Those of means for each day of the year lie in a year that has all days, long
// before any series. False for dimensions that have no value for each day.
bool TakeDates(CubeDimension& dimension) {
  constexpr double longestStep = 1.5, longestDay = 2;  // 28 February lasts until March, where no 29th follows
  const bool hasSeasons = dimension.HasDaysOfYear();
  if (!hasSeasons && (!IsSeries(dimension) || StepOf(dimension) > longestStep)) return false;
  const SourceTime calendar = SourceTime::CalendarOf(dimension);
  double leapYear = 0;
  StringToTime(u"0004-01-01", leapYear);
  const SourceTime daysOfYear = calendar.StepsFrom(leapYear, toviTimeDays);
  double last = std::nan("");
  for (DimensionValue& value : dimension.values) {
    const double date = hasSeasons ? daysOfYear.ToStdTime(value.end - 1) : 0;
    const auto day = calendar.OurDay(hasSeasons ? DimensionValue{date, date} : value);
    if (!hasSeasons && value.end - value.start > longestDay) return false;
    value.periodStart = day ? day->start : std::nan("");
    value.periodEnd = day ? day->end : std::nan("");
    if (value.periodStart == last) return false;
    last = value.periodStart;
  }
  return true;
}

// Models may have years of 360 or 365 days. What they and others have for each day then meets by its date.
bool MeetByDates(std::vector<CubeDimension>& dimensions) {
  std::vector<CubeDimension> dated = dimensions;
  std::vector<SourceTime> calendars;
  for (CubeDimension& dimension : dated)
    if (TakeDates(dimension)) calendars.push_back(SourceTime::CalendarOf(dimension));
    else if (IsSeries(dimension)) return false;
    else dimension = dimensions[static_cast<std::size_t>(&dimension - dated.data())];
  const auto isOther = [&](const SourceTime& calendar) { return !calendar.HasDatesOf(calendars.front()); };
  if (std::ranges::none_of(calendars, isOther)) return false;
  dimensions = std::move(dated);
  return true;
}

// Slices of several series meet when they describe the same days, whatever day and hour each is dated by. Ranges tell
// these, or the intervals that somebody asked for. Single dates stand for their days where they have no hour, else they
// lie in the ranges of another series, or stand for their years, months or days.
std::vector<CubeDimension> WithPeriods(Dimensions dimensions) {
  const double longest = 1.5 * ShortestStep(dimensions);  // others may hold several slices of the series
  const auto lengthOf = [](const CubeDimension* each) { return each->values[0].end - each->values[0].start; };
  std::vector<CubeDimension> dated;
  for (const CubeDimension* dimension : dimensions) dated.push_back(*dimension);
  std::vector<CubeDimension*> series;
  for (CubeDimension& dimension : dated) {
    TakePeriods({}, dimension);  // without what was noted in rasters that are results themselves
    for (DimensionValue& value : dimension.values) value.isMeeting = false;
  }
  if (MeetByDates(dated)) return dated;
  for (CubeDimension& dimension : dated) {
    if (dimension.IsTime() && !HasSeasons(dimension) && !dimension.values.empty() && lengthOf(&dimension) <= longest)
      series.push_back(&dimension);
  }
  const auto isFirst = [&](const CubeDimension& dimension) { return dimension.values == dated[0].values; };
  if (series.size() < 2 || std::ranges::all_of(dated, isFirst)) return dated;
  std::ranges::stable_sort(series, {}, lengthOf);
  const auto share = [&](std::span<const DimensionValue> periods) {
    return std::ranges::all_of(series, [&](CubeDimension* each) { return TakePeriods(periods, *each); });
  };
  const CubeDimension &dates = *series.front(), &ranges = *series.back();
  const bool haveEnds = std::ranges::any_of(series, [&](const auto* each) { return AreEnds(*each, ranges); });
  const std::vector<DimensionValue> days = PartsAround(dates, toviTimeDays).around;
  if (ranges.HasRanges() && !haveEnds && !days.empty() && days[0].start == dates.values[0].start && share(days))
    return dated;
  for (const CubeDimension* each : series)
    if (const std::vector<DimensionValue> intervals = IntervalsOf(*each); !intervals.empty() && share(intervals))
      return dated;
  if (ranges.HasRanges()) {
    std::vector<DimensionValue> periods = ranges.Periods();
    if (haveEnds)
      for (DimensionValue& period : periods) period = {period.start + millisecond, period.end + millisecond};
    if (share(periods)) return dated;
  }
  for (const toviTimeUnits unit : {toviTimeYears, toviTimeMonths, toviTimeDays}) {
    const auto isOfParts = [&](const CubeDimension* each) {
      return each->HasRanges() || !PartsAround(*each, unit).around.empty();
    };
    if (std::ranges::all_of(series, isOfParts) && share(PartsAround(dates, unit).around)) return dated;
  }
  share({});
  return dated;
}

bool HasPeriod(const DimensionValue& value) { return !std::isnan(value.periodStart); }

// Whether the dimension has the value, or one that describes the same days.
bool Has(const CubeDimension& dimension, const DimensionValue& value) {
  // By their numbers, days of the year would meet those of other calendars.
  const bool haveDates = dimension.HasDaysOfYear() && HasPeriod(dimension.values.front());
  return dimension.PartnerOf(value).has_value() || (!haveDates && dimension.Holds(value));
}

// Tells which values may meet others. Where the rest have periods, one without is a day that only its calendar has.
auto MayMeet(const CubeDimension& dimension) {
  return [havePeriods = std::ranges::any_of(dimension.values, HasPeriod)](const DimensionValue& value) {
    return !havePeriods || HasPeriod(value);
  };
}

// Those of any, or those that each has.
std::vector<DimensionValue> MergeValues(Dimensions dimensions, bool isUnion) {
  const CubeDimension& first = *dimensions.front();
  std::vector<DimensionValue> merged;
  if (!isUnion) {
    const auto isFirst = [&](const CubeDimension* dimension) { return dimension->values == first.values; };
    if (std::ranges::none_of(first.values, HasPeriod) && std::ranges::all_of(dimensions, isFirst)) return first.values;
    std::ranges::copy_if(first.values, std::back_inserter(merged), [&, mayMeet = MayMeet(first)](const auto& value) {
      return mayMeet(value) &&
             std::ranges::all_of(dimensions, [&](const CubeDimension* dimension) { return Has(*dimension, value); });
    });
    return merged;
  }
  std::set<double> periods;
  for (const CubeDimension* dimension : dimensions)
    for (const DimensionValue& value : dimension->values)
      if (HasPeriod(value) ? periods.insert(value.periodStart).second : dimension == &first || !first.Holds(value))
        merged.push_back(value);
  SortValues(merged);
  return merged;
}

// Whether the value is a season itself, or lies within one year: means of many years meet no month.
bool MayLieInSeason(const CubeDimension& dimension, const DimensionValue& value) {
  return HasSeasons(dimension) || value.end - value.start <= longestYear;
}

// One of the dimensions, with the values that all others have, too, or something around them. It may be left empty.
template <class Condition>
CubeDimension MeetWithin(Dimensions dimensions, const Condition& isWithin) {
  CubeDimension met;
  for (const CubeDimension* dimension : dimensions) {
    met = *dimension;
    std::erase_if(met.values, [&, mayMeet = MayMeet(*dimension)](const DimensionValue& value) {
      return !mayMeet(value) || !std::ranges::all_of(dimensions, [&](const CubeDimension* other) {
        return other == dimension || Has(*other, value) || isWithin(*dimension, value, *other);
      });
    });
    if (!met.values.empty()) break;
  }
  return met;
}
CubeDimension MeetInSeasons(Dimensions dimensions) {
  return MeetWithin(dimensions, [](const CubeDimension& own, const DimensionValue& value, const CubeDimension& other) {
    return MayLieInSeason(own, value) && !other.SeasonsWith(value).empty();
  });
}
// A month belongs to the mean of its year, and its middle to the month.
CubeDimension MeetInPeriods(Dimensions dimensions) {
  return MeetWithin(dimensions, [](const CubeDimension&, const DimensionValue& value, const CubeDimension& other) {
    return !other.PeriodWith(value).empty();
  });
}

// For dimensions without a common value. One with a single value takes part in every slice of the others, unless it
// tells which of their seasons is meant.
CubeDimension MeetElsewhere(Dimensions dimensions) {
  CubeDimension met = MeetInSeasons(dimensions);
  if (!met.values.empty()) return met;
  std::vector<const CubeDimension*> series;
  std::ranges::copy_if(dimensions, std::back_inserter(series),
                       [](const CubeDimension* dimension) { return dimension->values.size() != 1; });
  if (series.empty()) return *dimensions.front();
  met = MeetInSeasons(series);
  if (met.values.empty() && std::ranges::any_of(series, &CubeDimension::HasRanges)) met = MeetInPeriods(series);
  for (const CubeDimension* dimension : dimensions) {
    if (!HasSeasons(met)) break;
    series.push_back(dimension);
    if (CubeDimension one = MeetInSeasons(series); !one.values.empty()) met = std::move(one);
    else series.pop_back();
  }
  return met;
}

// A single date says nothing of the time that its slice describes, which may be a mean of many years.
bool IsSingleDate(const CubeDimension& dimension) {
  return dimension.IsTime() && !HasSeasons(dimension) && dimension.values.size() == 1 && !dimension.HasRanges();
}

// The mean of all members of an ensemble belongs to each. A layer between two depths does not belong to others.
bool IsOfAllMembers(const CubeDimension& dimension) {
  const String unit = dimension.properties.Text(c_name_MdInfo_Dimension_Unit);
  return !dimension.IsTime() && dimension.values.size() == 1 && dimension.HasRanges() &&
         (unit == u"1" || !NamesUnit(unit));
}

// What lasts is the same at all times, whatever its date.
CubeDimension MergeDimensions(Dimensions given, bool isUnion, Dimensions lasting = {}) {
  std::vector<CubeDimension> comparable;
  const bool hasTimes = std::ranges::any_of(given, &CubeDimension::IsTime);
  for (const CubeDimension* dimension : given) comparable.push_back(hasTimes ? AsSeasons(*dimension) : *dimension);
  const bool hasSeries = std::ranges::any_of(comparable, IsSeries);
  const bool hasMembers = !std::ranges::all_of(comparable, IsOfAllMembers);
  std::vector<const CubeDimension*> dimensions, singles;
  for (std::size_t i = 0; i < given.size(); ++i) {
    const bool isSingle = (hasSeries && IsSingleDate(comparable[i])) || std::ranges::count(lasting, given[i]) > 0 ||
                          (hasMembers && IsOfAllMembers(comparable[i]));
    (isSingle && !isUnion ? singles : dimensions).push_back(&comparable[i]);
  }
  CubeDimension merged = *dimensions.front();
  const std::vector<CubeDimension> dated = WithPeriods(dimensions);
  std::vector<const CubeDimension*> meeting;
  for (const CubeDimension& dimension : dated) meeting.push_back(&dimension);
  std::vector<DimensionValue> values = MergeValues(meeting, isUnion);
  if (!isUnion) {
    if (HaveMetByChance(std::ssize(values), dimensions)) values.clear();
    if (values.empty()) {
      merged = MeetElsewhere(meeting);
      values = std::move(merged.values);
      for (DimensionValue& value : values) value.isMeeting = true;
    }
    if (HaveMetByChance(std::ssize(values), dimensions)) values.clear();
    for (DimensionValue& value : values)
      value.isMeeting |= std::ranges::any_of(singles, [&](const auto* single) { return !single->Holds(value); });
  }
  if (merged.IsTime() == comparable.front().IsTime()) merged.name = comparable.front().name;
  merged.PutValues(std::move(values));
  return merged;
}

// A variable's dimension that has the name of another one. Times without a date keep the name that dates had in a file.
const CubeDimension* FindSame(const CubeVariable& variable, const CubeDimension& dimension) {
  const CubeDimension* const own = variable.Find(dimension.name);
  return own ? own : variable.Find(dimension.properties.Text(c_name_MdInfo_Dimension_Alias));
}
std::vector<const CubeDimension*> SharedDimensions(std::span<const CubeVariable* const> variables,
                                                   const CubeDimension& dimension) {
  std::vector<const CubeDimension*> shared;
  for (const CubeVariable* variable : variables)
    if (const CubeDimension* own = FindSame(*variable, dimension)) shared.push_back(own);
  return shared;
}

// Temperatures do in any unit, and rain may be that of a month or of each day in it. But metres beside millimetres are
// heights beside rain.
bool MeasureOneThing(TextView unit, TextView other) {
  const std::int32_t a = ReadUnit(unit).code, b = ReadUnit(other).code;
  return AreSameUnits(unit, other) || (IsTemperature(a) && IsTemperature(b)) || (IsLength(a) && a == b);
}

// Heights, slopes and cover have the units of some things that change from month to month, too.
bool MayBeFixed(TextView unit) {
  const std::int32_t code = StringToToviUnits(unit);
  return (IsLength(code) && code != toviMillimeters) || AreSameUnits(unit, u"degree") || AreSameUnits(unit, u"%");
}

// Whether anything tells that two variables are one thing, or that they are two, like a mask of land and temperatures.
enum class Likeness { One, Unknown, Two };
Likeness Compare(const CubeVariable& a, const CubeVariable& b) {
  const auto looksLikeCodes = [](const CubeVariable& variable) {
    return !variable.quantities.empty() && LeastKind(variable.quantities) != NumberKind::Measurements;
  };
  const auto unitOf = [](const CubeVariable& variable) {
    const String unit = variable.properties.Text(c_name_MdInfo_Variable_Unit);
    return unit == u"1" || !NamesUnit(unit) ? String() : unit;
  };
  if (EqualNoCase(a.name, b.name)) return Likeness::One;
  const String unit = unitOf(a), other = unitOf(b);
  if (looksLikeCodes(a) != looksLikeCodes(b) || !MeasureOneThing(unit, other)) return Likeness::Two;
  return unit.empty() || MayBeFixed(unit) ? Likeness::Unknown : Likeness::One;
}

// What a map with a single date is to the means of many years beside it. One month's map belongs to its own mean, while
// the date of a mask says nothing. None where there are no such means.
std::optional<Likeness> CompareWithMeans(const CubeVariable& map, std::span<const CubeVariable* const> variables,
                                         const CubeDimension& dimension) {
  const CubeDimension* const date = FindSame(map, dimension);
  std::optional<Likeness> found;
  if (!date || !IsSingleDate(*date)) return found;
  for (const CubeVariable* other : variables)
    if (const CubeDimension* means = FindSame(*other, dimension); means && HasSeasons(AsSeasons(*means)))
      found = std::min(found.value_or(Likeness::Two), Compare(map, *other));
  return found;
}

// One variable that stands for one of each raster. It may be left without slices.
CubeVariable MergeVariables(std::span<const CubeVariable* const> variables, bool isUnion) {
  CubeVariable merged = *variables.front();
  for (const CubeVariable* variable : variables)
    merged.slicesInBlock = std::max(merged.slicesInBlock, variable->slicesInBlock);
  for (const CubeVariable* variable : variables.subspan(1))
    for (const CubeDimension& dimension : variable->dimensions)
      if (!FindSame(merged, dimension)) merged.Add(dimension);
  for (CubeDimension& dimension : merged.dimensions) {
    const auto shared = SharedDimensions(variables, dimension);
    if (shared.size() < 2) continue;
    std::vector<const CubeDimension*> lasting;
    for (const CubeVariable* variable : variables)
      if (CompareWithMeans(*variable, variables, dimension) == Likeness::Two)
        lasting.push_back(FindSame(*variable, dimension));
    dimension = MergeDimensions(shared, isUnion, lasting);
  }
  return merged;
}

// For each variable that all rasters have, the one of each.
std::vector<std::vector<const CubeVariable*>> PairVariables(std::span<const CubeInfo* const> cubes,
                                                            const MergeRules& rules) {
  const bool byPosition = PairsByPosition(cubes, rules);
  std::vector<std::vector<const CubeVariable*>> pairs;
  for (std::size_t i = 0; i < cubes.front()->variables.size(); ++i) {
    std::vector<const CubeVariable*> paired;
    for (const CubeInfo* cube : cubes) {
      const bool hasPosition = i < cube->variables.size();
      const CubeVariable* own =
          byPosition ? (hasPosition ? &cube->variables[i] : nullptr) : cube->Find(cubes.front()->variables[i].name);
      if (own) paired.push_back(own);
    }
    if (paired.size() == cubes.size()) pairs.push_back(std::move(paired));
  }
  return pairs;
}

std::vector<const CubeInfo*> WithSlices(std::span<const CubeInfo* const> cubes) {
  std::vector<const CubeInfo*> described;
  std::ranges::copy_if(cubes, std::back_inserter(described), [](const CubeInfo* cube) { return cube != nullptr; });
  return described;
}

// Two rasters with a dimension each that the other one lacks: all values of both meet.
String WhatIsCrossed(std::span<const CubeInfo* const> described, const MergeRules& rules) {
  // A series that the other variable lacks.
  const auto findOwn = [](const CubeVariable& variable, const CubeVariable& other) {
    const auto found = std::ranges::find_if(variable.dimensions, [&](const CubeDimension& dimension) {
      return !dimension.IsTime() && dimension.values.size() > 1 && !FindSame(other, dimension);
    });
    return found == variable.dimensions.end() ? nullptr : std::addressof(*found);
  };
  for (const auto& paired : PairVariables(described, rules))
    for (const CubeVariable* const other : paired) {
      const CubeDimension* const one = findOwn(*paired.front(), *other);
      const CubeDimension* const another = findOwn(*other, *paired.front());
      if (!one || !another) continue;
      return u"Each value of " + one->name + u" meets each of " + another->name +
             u". If both are the same, MultidimensionalFilter with RenameDimensionMap='{\"" + one->name + u"\": \"" +
             another->name + u"\"}' gives them one name.";
    }
  return {};
}

// "2014-01-01, 2014-02-01 … 2014-12-01"
String DatingOf(const CubeDimension& dimension) {
  const auto text = [&](const DimensionValue& value) {
    if (RECURRING(value.start) || !dimension.IsTime()) return NumberToText(PositionOf(PlacesOf(dimension)(value)));
    return DateToText(dimension, value.start);
  };
  const std::vector<DimensionValue>& values = dimension.values;
  return text(values[0]) + (values.size() > 1 ? u", " + text(values[1]) : String()) +
         (values.size() > 2 ? u" … " + text(values.back()) : String());
}

// What brings two series together that have no slice in common.
String HowToMeet(const CubeDimension& one, const CubeDimension& other) {
  const auto textOf = [](TextView unit, double interval, TextView more) {
    return FormatString(
        u"AggregationDefinition='{\"dimension\": \"StdTime\", \"intervalUnits\": \"%s\", "
        u"\"intervalValue\": %g%s}'.",
        String(unit), interval, String(more));
  };
  if (MayBeLater(other, one)) return HowToMeet(other, one);
  if (MayBeLater(one, other))
    return u"Dates without bounds may begin or end what they describe. If they begin it, MultidimensionalFilter picks "
           u"the other raster's slices that meet them, with Filter='[{\"dimension\": \"StdTime\", \"values\": [[\"" +
           TimeToText(one, one.values.front().start) + u"\", \"" + TimeToText(one, one.values.back().start) +
           u"\"]]}]'.";
  const double steps[] = {StepOf(one), StepOf(other)};
  const auto [shorter, longer] = std::ranges::minmax(steps);
  const double months = std::round(longer / DaysIn(toviTimeMonths));
  const bool areAtOnce = PositionOf(one.values.front()) <= PositionOf(other.values.back()) &&
                         PositionOf(other.values.front()) <= PositionOf(one.values.back());
  if (IsSeries(one) && IsSeries(other) && areAtOnce && (months == 0 || shorter < 0.9 * longer))
    return u"RasterCollection makes means or sums that meet, with " +
           (months >= 12                 ? textOf(u"years", 1, {})
            : months == 0 && shorter < 1 ? textOf(u"days", 1, {})
                                         : textOf(u"months", std::max(months, 1.0), {}));
  return u"MultidimensionalFilter picks a single time, which meets all of the others. RasterCollection makes months of "
         u"any year, which meet their months, with " +
         textOf(u"months", 1, u", \"maximum\": 0");
}

// ---- definitions

bool IsWithin(const DimensionValue& inner, const DimensionValue& outer) {
  return outer.start <= inner.start && inner.end <= outer.end;
}

// What two pairs have in common; false for nothing.
bool Intersect(const DimensionValue& a, const DimensionValue& b, DimensionValue& out) {
  if (RECURRING(a.start) != RECURRING(b.start)) {
    const DimensionValue &season = RECURRING(a.start) ? a : b, &time = RECURRING(a.start) ? b : a;
    out = time;
    return SeasonOf(time, season.start) == season.end;
  }
  if (a.IsAt(b)) {
    out = a.twin != 0 ? a : b;
    return a.twin == b.twin || a.twin == 0 || b.twin == 0;
  }
  if (IsWithin(a, b)) {
    out = a;
    return true;
  }
  if (IsWithin(b, a)) {
    out = b;
    return true;
  }
  out = {std::max(a.start, b.start), std::min(a.end, b.end)};
  return !RECURRING(a.start) && out.start < out.end;
}

// What a definition asks of one variable: alternatives on each dimension.
struct Constraints {
  String variable;
  std::vector<SliceDefinition::Entry> dimensions = {};

  SliceDefinition::Entry* Find(TextView dimension) {
    const auto found = std::ranges::find_if(
        dimensions, [&](const SliceDefinition::Entry& entry) { return EqualNoCase(entry.dimension, dimension); });
    return found == dimensions.end() ? nullptr : std::addressof(*found);
  }
  void Add(const SliceDefinition::Entry& entry) {
    if (entry.dimension.empty()) return;
    SliceDefinition::Entry* present = Find(entry.dimension);
    if (!present) {
      dimensions.push_back(entry);
      return;
    }
    for (const DimensionValue& value : entry.values)
      if (std::ranges::find(present->values, value) == present->values.end()) present->values.push_back(value);
  }
};

// Those of each variable that is named. What is asked of any variable holds for the named ones too.
std::vector<Constraints> ConstraintsOf(const SliceDefinition& definition) {
  std::vector<Constraints> all;
  const auto of = [&](const String& variable) -> Constraints& {
    const String name = IsAnyVariable(variable) ? u"*" : variable;
    const auto found = std::ranges::find_if(all, [&](const Constraints& c) { return c.variable == name; });
    return found == all.end() ? all.emplace_back(Constraints{name}) : *found;
  };
  for (const SliceDefinition::Entry& entry : definition.entries) of(entry.variable);
  for (Constraints& constraints : all)
    for (const SliceDefinition::Entry& entry : definition.entries)
      if (IsAnyVariable(entry.variable) || entry.variable == constraints.variable) constraints.Add(entry);
  return all;
}

bool Join(const Constraints& a, const Constraints& b, Constraints& out) {
  out = {a.variable == u"*" ? b.variable : a.variable, a.dimensions};
  for (const SliceDefinition::Entry& entry : b.dimensions) {
    SliceDefinition::Entry* shared = out.Find(entry.dimension);
    if (!shared || shared->values.empty()) {
      if (shared) shared->values = entry.values;
      else out.dimensions.push_back(entry);
      continue;
    }
    if (entry.values.empty()) continue;
    std::vector<DimensionValue> common;
    for (const DimensionValue& one : shared->values)
      for (const DimensionValue& other : entry.values)
        if (DimensionValue value{}; Intersect(one, other, value) && std::ranges::find(common, value) == common.end())
          common.push_back(value);
    if (common.empty()) return false;
    shared->values = std::move(common);
  }
  return true;
}

}  // namespace

CubeInfo MergeCubes(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  const std::vector<const CubeInfo*> described = WithSlices(cubes);
  if (described.empty()) return {};
  if (described.size() == 1) return *described.front();
  CubeInfo merged{.properties = described.front()->properties};
  for (const std::vector<const CubeVariable*>& paired : PairVariables(described, rules)) {
    CubeVariable variable = MergeVariables(paired, rules.unionDimension);
    if (variable.dimensions.empty() || variable.SliceCount() > 0) merged.variables.push_back(std::move(variable));
  }
  return merged;
}

bool AreOneSeries(std::span<const CubeInfo* const> cubes, std::ptrdiff_t mostShared) {
  std::vector<const CubeDimension*> times;
  for (const CubeInfo* cube : cubes) {
    const CubeVariable* const variable = cube->Find(cubes[0]->variables[0].name);  // others go with each of its slices
    times.push_back(variable ? variable->Find(c_name_StdTime) : nullptr);
    if (!times.back() || HasSeasons(*times.back()) || times.back()->values.empty()) return false;
  }
  std::ranges::sort(times, {}, [](const CubeDimension* time) { return PositionOf(time->values.front()); });
  const auto areTogether = [&](const CubeDimension* one, const CubeDimension* next) {
    const CubeDimension* const both[] = {one, next};
    const std::ptrdiff_t shared = std::min(CountTogether(*one, both), CountTogether(*next, both));
    return shared > mostShared || 2 * shared >= std::min(std::ssize(one->values), std::ssize(next->values));
  };
  return std::ranges::adjacent_find(times, areTogether) == times.end();
}

bool MeetsElsewhere(const CubeInfo& merged) {
  const auto isMet = [](const CubeDimension& dimension) {
    return std::ranges::any_of(dimension.values,
                               [](const DimensionValue& value) { return value.isMeeting || HasPeriod(value); });
  };
  return std::ranges::any_of(
      merged.variables, [&](const CubeVariable& variable) { return std::ranges::any_of(variable.dimensions, isMet); });
}

String WhatIsLeftOut(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged) {
  const std::vector<const CubeInfo*> described = WithSlices(cubes);
  if (described.size() < 2) return {};
  if (const String sentence = WhatIsCrossed(described, rules); !sentence.empty()) return sentence;
  if (rules.unionDimension) return {};
  for (const auto& paired : PairVariables(described, rules)) {
    const CubeVariable* const together = merged.Find(paired.front()->name);
    for (const CubeDimension& dimension : together ? together->dimensions : std::vector<CubeDimension>()) {
      std::vector<String> counts;  // of each raster that loses some
      const bool mayBeOfMonth = std::ranges::any_of(paired, [&](const CubeVariable* variable) {
        return CompareWithMeans(*variable, paired, dimension) == Likeness::Unknown;
      });
      bool hasSingle = false;
      for (const CubeDimension* own : SharedDimensions(paired, dimension)) {
        hasSingle = hasSingle || own->values.size() == 1;
        const bool hasSeasons = HasSeasons(dimension.IsTime() ? AsSeasons(*own) : *own);
        if (own->values.size() == 1 || (hasSeasons && !HasSeasons(dimension) && !mayBeOfMonth)) continue;
        std::set<std::size_t> met;
        for (const DimensionValue& value : dimension.values)
          for (const std::size_t position : own->Match(value)) met.insert(position);
        const auto all = static_cast<std::int64_t>(own->values.size()), left = all - std::ssize(met);
        const String count = NumberToText(left) + u" of " + NumberToText(all);
        if (left > 0 && std::ranges::count(counts, count) == 0) counts.push_back(count);
      }
      if (counts.empty()) continue;
      const String kind = dimension.IsTime() ? u"times" : u"values of " + dimension.name;
      if (hasSingle)
        return u"Left out are " + Listed(counts) + u" " + kind +
               u". MultidimensionalFilter with Dimensionless=true makes a raster that goes with all.";
      return u"The rasters have " + NumberToText(std::ssize(dimension.values)) + u" " + kind +
             u" in common. Left out are " + Listed(counts) + u'.';
    }
  }
  return {};
}

// A sum of slices that are told by their starts ends with the last of them, which fills the gap before the next sum.
static double LengthOfFirst(std::span<const DimensionValue> values) {
  const double stated = values[0].end - values[0].start;
  const double whole = values.size() > 1 ? values[1].start - values[0].start : stated;
  return whole > stated && whole <= 2 * stated ? whole : stated;
}

String WhatMeetsOtherSums(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  const auto textOf = [](double days) {
    return FormatString(days < 1 ? u"%g-hour" : u"%g-day", std::round(days * (days < 1 ? 2400 : 100)) / 100);
  };
  for (const auto& paired : PairVariables(WithSlices(cubes), rules)) {
    std::vector<double> lengths;
    for (const CubeVariable* own : paired) {
      const CubeDimension* const time = own->Find(c_name_StdTime);
      const String methods = own->properties.Text(u"cell_methods");
      if (time && time->HasRanges() && !HasSeasons(*time) && methods.find(u"time: sum") != String::npos)
        lengths.push_back(LengthOfFirst(time->values));
    }
    if (lengths.empty()) continue;
    const auto [shortest, longest] = std::ranges::minmax(lengths);
    if (longest > shortest * longestPeriod)
      return textOf(longest) + u" sums meet " + textOf(shortest) +
             u" sums. To compare them, first sum the shorter ones with RasterCollection.";
  }
  return {};
}

String WhatMeetsRuns(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  const auto stepsOf = [](const CubeVariable* own) {
    const auto isOfSteps = [](const CubeDimension& each) {
      return each.properties.Text(u"standard_name") == nameOfSteps;
    };
    const auto steps = std::ranges::find_if(own->dimensions, isOfSteps);
    return steps == own->dimensions.end() ? nullptr : std::addressof(*steps);
  };
  const auto isOther = [&](const CubeVariable* own) { return !stepsOf(own) && own->Find(c_name_StdTime); };
  for (const auto& paired : PairVariables(WithSlices(cubes), rules))
    for (const CubeVariable* own : paired)
      if (const CubeDimension* steps = stepsOf(own);
          steps && own->Find(c_name_StdTime) && std::ranges::any_of(paired, isOther))
        return FormatString(
            u"%s is dated by when its runs began. Identity with --slice %s=%s -o one.nc dates a step by its own times.",
            own->name, steps->name, NumberToText(PositionOf(steps->values.back())));
  return {};
}

LackedVariables FindLackedVariables(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  LackedVariables lacked;
  if (PairsByPosition(cubes, rules)) return lacked;
  for (const CubeInfo* cube : cubes)
    for (const CubeVariable& variable : cube->variables) {
      const auto lacking =
          std::ranges::find_if(cubes, [&](const CubeInfo* other) { return !other->Find(variable.name); });
      if (lacking == cubes.end() || std::ranges::count(lacked.names, variable.name) > 0) continue;
      if (lacked.names.empty()) lacked.raster = static_cast<std::size_t>(lacking - cubes.begin());
      lacked.names.push_back(variable.name);
    }
  return lacked;
}

String WhyNothingMeets(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  const std::vector<const CubeInfo*> described = WithSlices(cubes);
  if (described.size() < 2) return {};
  const auto pairs = PairVariables(described, rules);
  if (pairs.empty())
    return u"The rasters have no variable of the same name. MatchVariable=false pairs the variables by their order. "
           u"MultidimensionalFilter with Dimensionless=true makes a mask of one, which goes with all of the others.";
  for (const CubeDimension& dimension : pairs.front().front()->dimensions) {
    const auto shared = SharedDimensions(pairs.front(), dimension);
    for (const CubeDimension* one : shared)
      for (const CubeDimension* other : shared) {
        const CubeDimension* const both[] = {one, other};
        if (one->values.empty() || other->values.empty() || !MergeDimensions(both, false).values.empty()) continue;
        const String ranges = u"The rasters share no " + dimension.name + u": one has " + DatingOf(*one) +
                              u", another " + DatingOf(*other) + u". ";
        if (one->IsTime() != other->IsTime())
          return ranges +
                 u"Only one has dates. Numbers from 1 to 12 are months of any year when their unit is \"months\".";
        return ranges + (dimension.IsTime() ? HowToMeet(*one, *other)
                                            : u"MultidimensionalFilter picks a single one, which meets all others.");
      }
  }
  return {};
}

bool PairsByPosition(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  return !rules.matchVariable ||
         std::ranges::all_of(cubes, [](const CubeInfo* cube) { return !cube || cube->variables.size() == 1; });
}

bool Intersect(const SliceDefinition& a, const SliceDefinition& b, SliceDefinition& out) {
  if (a.entries.empty() || b.entries.empty()) {
    out = a.entries.empty() ? b : a;
    return true;
  }
  SliceDefinition common;
  const std::vector<Constraints> ofA = ConstraintsOf(a), ofB = ConstraintsOf(b);
  for (const Constraints& one : ofA)
    for (const Constraints& other : ofB) {
      // A wildcard meets a name that the other side knows too only through that name.
      const auto isNamed = [](const std::vector<Constraints>& all, const String& name) {
        return std::ranges::any_of(all, [&](const Constraints& c) { return c.variable == name; });
      };
      const bool isAny = one.variable == u"*", isOtherAny = other.variable == u"*";
      if (!isAny && !isOtherAny && one.variable != other.variable) continue;
      if (isAny != isOtherAny && isNamed(isAny ? ofA : ofB, isAny ? other.variable : one.variable)) continue;
      Constraints joined;
      if (!Join(one, other, joined)) continue;
      for (SliceDefinition::Entry& entry : joined.dimensions) {
        entry.variable = joined.variable;
        common.entries.push_back(std::move(entry));
      }
      if (joined.dimensions.empty()) common.entries.push_back({joined.variable});
    }
  out = std::move(common);
  return !out.entries.empty();
}

}  // namespace tovi
