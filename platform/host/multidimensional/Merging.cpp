#include "platform/host/multidimensional/Merging.h"

#include <set>

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/host/multidimensional/SourceTime.h"
#include "platform/names/Names.h"

namespace tovi {
namespace {

// ---- descriptions of rasters

using Dimensions = std::span<const CubeDimension* const>;  // dimensions with the same name, each from another raster

bool HasSeasons(const CubeDimension& dimension) { return dimension.IsRecurring() || dimension.IsClimatology(); }

std::vector<DimensionValue> UniteValues(std::span<const CubeDimension> dimensions) {
  std::vector<DimensionValue> all;
  for (const CubeDimension& dimension : dimensions)
    for (const DimensionValue& value : dimension.values)
      if (&dimension == &dimensions.front() || !dimensions.front().Holds(value)) all.push_back(value);
  SortValues(all);
  return all;
}

bool IsSeries(const CubeDimension& dimension) {
  return dimension.IsTime() && !HasSeasons(dimension) && dimension.values.size() > 1;
}

// Returns the period of each slice.
std::vector<DimensionValue> PeriodsOf(const CubeDimension& dimension) {
  if (!dimension.IsTime() || HasSeasons(dimension)) return dimension.values;
  const SourceTime calendar = SourceTime::CalendarOf(dimension);
  std::vector<DimensionValue> periods = IntervalsOf(dimension);
  if (periods.empty()) periods = dimension.values;
  for (DimensionValue& period : periods) {
    // 28 February lasts one day, although 1 March follows it in calendars without leap years.
    if (const double length = period.end - period.start; 1 < length && length <= 2)
      period.end = calendar.StepsFrom(period.end - millisecond, toviTimeDays).ToStdTime(0) + millisecond;
  }
  return periods;
}

bool IsFirstOfMonth(double time) {
  const TimePoint moment = ToTimePoint(time);
  const auto day = std::chrono::floor<std::chrono::days>(moment);
  return moment == day && std::chrono::year_month_day(day).day() == std::chrono::day(1);
}

// Moves the ends that belong to their range, because the search excludes ends: ranges of several dates, like 1 to 10
// May, include the last date, and hours that are dated by their ends include these ends. 1 July to 1 August is all of
// July, and includes 1 August only if `includesMonths`, because months can be dated by their first day.
void IncludeEnds(std::vector<DimensionValue>& ranges, bool includesMonths) {
  const auto areTogether = [](const auto& one, const auto& next) { return one.end == next.start; };
  const bool isWithoutGaps = std::ranges::adjacent_find(ranges, areTogether) != ranges.end();
  for (DimensionValue& range : ranges) {
    const double length = range.end - range.start;
    const bool isWholeMonths = !includesMonths && IsFirstOfMonth(range.start) && IsFirstOfMonth(range.end);
    if (length >= 1 && !isWithoutGaps && !isWholeMonths) range = {std::floor(range.start), std::floor(range.end) + 1};
    else if (0 < length && length < 1 && isWithoutGaps && range.centre == range.end)
      range = {range.start + millisecond / 2, range.end + millisecond / 2};
  }
}

// Returns the day or month in the middle of each slice's period, as a number that does not depend on the calendar.
std::vector<double> DaysOrMonthsOf(const CubeDimension& dimension, toviTimeUnits unit) {
  return ListOf(PeriodsOf(dimension), [&, calendar = SourceTime::CalendarOf(dimension)](const DimensionValue& period) {
    return calendar.DayOrMonthAt(PositionOf(period), unit);
  });
}

// Whether each slice is alone in its month or on its day. Two days in different months are no months.
bool HasOneSliceEach(toviTimeUnits unit, const CubeDimension& dimension) {
  if (!dimension.IsTime() || HasSeasons(dimension)) return false;
  const bool isDay = unit == toviTimeDays;
  const double longest = (isDay ? 1 : 31) + millisecond, shortestStep = isDay ? 0 : 28;
  const std::vector<DimensionValue> own = PeriodsOf(dimension);
  const std::vector<double> whole = DaysOrMonthsOf(dimension, unit);
  const auto isLonger = [&](const DimensionValue& period) { return period.end - period.start > longest; };
  const auto areClose = [&](const auto& one, const auto& next) { return next.start - one.start < shortestStep; };
  return std::ranges::none_of(own, isLonger) && std::ranges::adjacent_find(own, areClose) == own.end() &&
         std::ranges::adjacent_find(whole) == whole.end();
}

constexpr std::size_t noSlice = SIZE_MAX;

// Returns the position of the slice of `other` that is combined with each slice of `own`: the one at the same value, or
// the one whose season or period contains it. With `usesSingle`, a single slice is combined with all others.
std::vector<std::size_t> FindCounterparts(const CubeDimension& own, const CubeDimension& other, bool usesSingle) {
  toviTimeUnits unit = toviTimeUnknown;
  for (const toviTimeUnits each : {toviTimeDays, toviTimeMonths})
    if (HasOneSliceEach(each, own) && HasOneSliceEach(each, other)) unit = each;
  std::vector<std::size_t> positions(own.values.size(), noSlice);
  if (unit != toviTimeUnknown) {
    const std::vector<double> ownDates = DaysOrMonthsOf(own, unit), otherDates = DaysOrMonthsOf(other, unit);
    for (std::size_t i = 0; i < positions.size(); ++i) {
      const auto next = std::ranges::lower_bound(otherDates, ownDates[i]);
      if (next != otherDates.end() && *next == ownDates[i])
        positions[i] = static_cast<std::size_t>(next - otherDates.begin());
      else if (usesSingle && otherDates.size() == 1) positions[i] = 0;
    }
    return positions;
  }
  const std::vector<DimensionValue> periods = PeriodsOf(own);
  std::vector<DimensionValue> others = PeriodsOf(other);
  if (IntervalsOf(other).empty()) IncludeEnds(others, HasOneSliceEach(toviTimeMonths, own));
  for (std::size_t i = 0; i < periods.size(); ++i) {
    const DimensionValue& period = periods[i];
    const double length = period.end - period.start, middle = PositionOf(period);
    if (const auto same = other.FindSame(own.values[i]); !same.empty()) {
      positions[i] = same[0];
    } else if (usesSingle && others.size() == 1) {
      positions[i] = 0;
    } else if (!own.IsTime() || !other.IsTime()) {
      continue;
    } else if (HasSeasons(other)) {
      const bool mayLieInSeason = HasSeasons(own) || length <= longestYear;  // a mean of many years matches no month
      const auto season = mayLieInSeason ? other.SeasonsWith(period) : std::vector<std::size_t>();
      if (!season.empty()) positions[i] = season[0];
    } else if (!HasSeasons(own)) {
      const auto next = std::ranges::upper_bound(others, middle, {}, &DimensionValue::start);
      const auto isWithin = [&](std::ptrdiff_t back) {
        return next - others.begin() >= back && middle < next[-back].end &&
               next[-back].start <= period.start + millisecond && period.end <= next[-back].end + millisecond;
      };
      // The last range that begins before the middle counts, unless the one before it contains the period, too.
      if (isWithin(1) && !isWithin(2)) positions[i] = static_cast<std::size_t>(next - others.begin()) - 1;
    }
  }
  return positions;
}

CubeDimension MergeDimensions(Dimensions given, bool isUnion) {
  std::vector<CubeDimension> comparable;
  const bool hasTimes = std::ranges::any_of(given, &CubeDimension::IsTime);
  for (const CubeDimension* dimension : given) comparable.push_back(hasTimes ? AsSeasons(*dimension) : *dimension);
  CubeDimension merged = comparable.front();
  const auto isSame = [&](const CubeDimension* dimension) { return dimension->values == merged.values; };
  if (std::ranges::all_of(given, isSame)) return merged;
  if (isUnion) {
    merged.PutValues(UniteValues(comparable));
    return merged;
  }
  // The output has times with bounds, or else those of a series, or else the single time of a raster, or else the
  // seasons.
  std::vector<const CubeDimension*> order;
  for (const CubeDimension& dimension : comparable) order.push_back(&dimension);
  std::ranges::stable_sort(order, {}, [](const CubeDimension* dimension) {
    return HasSeasons(*dimension) ? 3 : dimension->HasRanges() ? 0 : dimension->values.size() == 1 ? 2 : 1;
  });
  std::vector<DimensionValue> combined;
  for (const bool usesSingles : {false, true})  // any single slice matches all others, if nothing else does
    for (const CubeDimension* own : order) {
      if (!combined.empty()) break;
      const auto usesSingle = [&](const CubeDimension& other) {
        // A single date says nothing about the time that its slice describes, which may be a mean of many years.
        return usesSingles || (IsSeries(*own) && other.IsTime() && !HasSeasons(other) && !other.HasRanges());
      };
      const auto positions = ListOf(
          comparable, [&](const CubeDimension& other) { return FindCounterparts(*own, other, usesSingle(other)); });
      for (std::size_t i = 0; i < own->values.size(); ++i) {
        DimensionValue value = own->values[i];
        if (std::ranges::any_of(positions, [&](const auto& found) { return found[i] == noSlice; })) continue;
        for (std::size_t k = 0; k < given.size(); ++k)
          if (!given[k]->Holds(value)) value.counterparts.push_back(given[k]->values[positions[k][i]]);
        combined.push_back(std::move(value));
      }
      merged = *own;
    }
  if (merged.IsTime() == comparable.front().IsTime()) merged.name = comparable.front().name;
  merged.PutValues(std::move(combined));
  return merged;
}

// Finds a variable's dimension by the name or the alias of another one. Dates are renamed to "StdTime" and have the
// name in their file as alias; times without a date keep that name.
const CubeDimension* FindSame(const CubeVariable& variable, const CubeDimension& dimension) {
  const CubeDimension* const found = variable.Find(dimension.name);
  return found ? found : variable.Find(dimension.properties.Text(c_name_MdInfo_Dimension_Alias));
}
std::vector<const CubeDimension*> SharedDimensions(std::span<const CubeVariable* const> variables,
                                                   const CubeDimension& dimension) {
  std::vector<const CubeDimension*> shared;
  for (const CubeVariable* variable : variables)
    if (const CubeDimension* same = FindSame(*variable, dimension)) shared.push_back(same);
  return shared;
}

// Merges one variable of each raster. The result may have no slices.
CubeVariable MergeVariables(std::span<const CubeVariable* const> variables, bool isUnion) {
  CubeVariable merged = *variables.front();
  for (const CubeVariable* variable : variables)
    merged.slicesInBlock = std::max(merged.slicesInBlock, variable->slicesInBlock);
  for (const CubeVariable* variable : variables.subspan(1))
    for (const CubeDimension& dimension : variable->dimensions)
      if (!FindSame(merged, dimension)) merged.Add(dimension);
  for (CubeDimension& dimension : merged.dimensions) {
    const auto shared = SharedDimensions(variables, dimension);
    if (shared.size() > 1) dimension = MergeDimensions(shared, isUnion);
  }
  return merged;
}

// Returns each variable that all rasters have, once for each raster.
std::vector<std::vector<const CubeVariable*>> PairVariables(std::span<const CubeInfo* const> cubes,
                                                            const MergeRules& rules) {
  const bool usesPositions = PairsByPosition(cubes, rules);
  std::vector<std::vector<const CubeVariable*>> pairs;
  for (std::size_t i = 0; i < cubes.front()->variables.size(); ++i) {
    std::vector<const CubeVariable*> paired;
    for (const CubeInfo* cube : cubes) {
      const bool hasPosition = i < cube->variables.size();
      const CubeVariable* variable =
          usesPositions ? (hasPosition ? &cube->variables[i] : nullptr) : cube->Find(cubes.front()->variables[i].name);
      if (variable) paired.push_back(variable);
    }
    if (paired.size() == cubes.size()) pairs.push_back(std::move(paired));
  }
  return pairs;
}

std::vector<const CubeInfo*> WithSlices(std::span<const CubeInfo* const> cubes) {
  std::vector<const CubeInfo*> withSlices;
  std::ranges::copy_if(cubes, std::back_inserter(withSlices), [](const CubeInfo* cube) { return cube != nullptr; });
  return withSlices;
}

// Returns a text like "2014-01-01, 2014-02-01 … 2014-12-01".
String DatingOf(const CubeDimension& dimension) {
  const auto text = [&](const DimensionValue& value) {
    if (RECURRING(value.start) || !dimension.IsTime())
      return NumberToText(PositionOf(PlaceFunctionOf(dimension)(value)));
    return DateToText(dimension, value.start);
  };
  const std::vector<DimensionValue>& values = dimension.values;
  return text(values[0]) + (values.size() > 1 ? u", " + text(values[1]) : String()) +
         (values.size() > 2 ? u" … " + text(values.back()) : String());
}

// Advice on how to match two series that have no slice in common.
constexpr const char16_t* howToMatch =
    u"RasterCollection computes months or years that match, with AggregationDefinition='{\"dimension\": \"StdTime\", "
    u"\"intervalUnits\": \"months\", \"intervalValue\": 1}'. A raster with a single date matches all times.";

// ---- definitions of slices

bool IsWithin(const DimensionValue& inner, const DimensionValue& outer) {
  return outer.start <= inner.start && inner.end <= outer.end;
}

// Computes the common part of two values. False if there is none. A season has its kind as start, like months, and its
// number as end.
bool Intersect(const DimensionValue& a, const DimensionValue& b, DimensionValue& out) {
  if (RECURRING(a.start) != RECURRING(b.start)) {
    const DimensionValue &season = RECURRING(a.start) ? a : b, &time = RECURRING(a.start) ? b : a;
    out = time;
    return SeasonOf(time, season.start) == season.end;
  }
  if (a.IsAt(b)) {
    // Slices at the same position ("twins") are numbered. A definition without a number selects all of them.
    out = a.twin != 0 ? a : b;
    return a.twin == b.twin || a.twin == 0 || b.twin == 0;
  }
  if (RECURRING(a.start)) return false;
  if (IsWithin(a, b)) {
    out = a;
    return true;
  }
  if (IsWithin(b, a)) {
    out = b;
    return true;
  }
  out = {std::max(a.start, b.start), std::min(a.end, b.end)};
  return out.start < out.end;
}

// The values that a definition selects for one variable: alternatives on each dimension.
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

// Returns the constraints of each named variable. Those for any variable apply to the named ones too.
std::vector<Constraints> ConstraintsOf(const SliceDefinition& definition) {
  std::vector<Constraints> all;
  const auto addOnce = [&](const String& variable) {
    const String name = IsAnyVariable(variable) ? u"*" : variable;
    if (std::ranges::find(all, name, &Constraints::variable) == all.end()) all.push_back({name});
  };
  for (const SliceDefinition::Entry& entry : definition.entries) addOnce(entry.variable);
  for (Constraints& constraints : all)
    for (const SliceDefinition::Entry& entry : definition.entries)
      if (IsAnyVariable(entry.variable) || entry.variable == constraints.variable) constraints.Add(entry);
  return all;
}

// Computes the values that satisfy both. False if there are none.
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
    // A value that both list only matches itself, although others may overlap it.
    const auto isIn = [](const std::vector<DimensionValue>& values, const DimensionValue& value) {
      return std::ranges::any_of(values, [&](const DimensionValue& other) { return other.IsAt(value); });
    };
    std::vector<DimensionValue> others = entry.values;
    std::erase_if(others, [&](const DimensionValue& value) { return isIn(shared->values, value); });
    std::vector<DimensionValue> common;
    for (const DimensionValue& value1 : shared->values) {
      const bool isListed = isIn(entry.values, value1);
      for (const DimensionValue& value2 : isListed ? entry.values : others)
        if (DimensionValue value{}; (!isListed || value1.IsAt(value2)) && Intersect(value1, value2, value) &&
                                    std::ranges::find(common, value) == common.end())
          common.push_back(value);
    }
    if (common.empty()) return false;
    shared->values = std::move(common);
  }
  return true;
}

}  // namespace

CubeInfo MergeCubes(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  const std::vector<const CubeInfo*> withSlices = WithSlices(cubes);
  if (withSlices.empty()) return {};
  if (withSlices.size() == 1) return *withSlices.front();
  CubeInfo merged{.properties = withSlices.front()->properties};
  for (const std::vector<const CubeVariable*>& paired : PairVariables(withSlices, rules)) {
    CubeVariable variable = MergeVariables(paired, rules.unionDimension);
    if (variable.dimensions.empty() || variable.SliceCount() > 0) merged.variables.push_back(std::move(variable));
  }
  return merged;
}

bool AreOneSeries(std::span<const CubeInfo* const> cubes, std::ptrdiff_t maximumShared) {
  std::vector<const CubeDimension*> times;
  for (const CubeInfo* cube : cubes) {
    // only the first variable is compared
    const CubeVariable* const variable = cube->Find(cubes[0]->variables[0].name);
    times.push_back(variable ? variable->Find(c_name_StdTime) : nullptr);
    if (!times.back() || HasSeasons(*times.back()) || times.back()->values.empty()) return false;
  }
  std::ranges::sort(times, {}, [](const CubeDimension* time) { return PositionOf(time->values.front()); });
  const auto overlapTooMuch = [&](const CubeDimension* one, const CubeDimension* next) {
    const std::ptrdiff_t shared = std::ranges::count_if(one->values, [&](const DimensionValue& value) {
      return PositionOf(next->values.front()) <= PositionOf(value);
    });
    return shared > maximumShared || 2 * shared >= std::min(std::ssize(one->values), std::ssize(next->values));
  };
  return std::ranges::adjacent_find(times, overlapTooMuch) == times.end();
}

bool CombinesDifferentTimes(const CubeInfo& merged) {
  const auto hasCombinedTimes = [](const CubeDimension& dimension) {
    return std::ranges::any_of(dimension.values,
                               [](const DimensionValue& value) { return !value.counterparts.empty(); });
  };
  return std::ranges::any_of(merged.variables, [&](const CubeVariable& variable) {
    return std::ranges::any_of(variable.dimensions, hasCombinedTimes);
  });
}

String DescribeUnmatchedSlices(std::span<const CubeInfo* const> cubes, const MergeRules& rules,
                               const CubeInfo& merged) {
  const std::vector<const CubeInfo*> withSlices = WithSlices(cubes);
  if (withSlices.size() < 2) return {};
  if (rules.unionDimension) return {};
  for (const auto& paired : PairVariables(withSlices, rules)) {
    const CubeVariable* const mergedVariable = merged.Find(paired.front()->name);
    for (const CubeDimension& dimension : mergedVariable ? mergedVariable->dimensions : std::vector<CubeDimension>()) {
      std::vector<String> counts;  // the counts of each raster that loses slices
      bool hasSingle = false;
      for (const CubeDimension* source : SharedDimensions(paired, dimension)) {
        const bool hasSeasons = HasSeasons(dimension.IsTime() ? AsSeasons(*source) : *source);
        hasSingle = hasSingle || (source->values.size() == 1 && !hasSeasons);
        if (source->values.size() == 1 || (hasSeasons && !HasSeasons(dimension))) continue;
        std::set<std::size_t> matched;
        for (const DimensionValue& value : dimension.values)
          for (const std::size_t position : source->Match(value)) matched.insert(position);
        const auto total = static_cast<std::int64_t>(source->values.size()), left = total - std::ssize(matched);
        const String count = NumberToText(left) + u" of " + NumberToText(total);
        if (left > 0 && std::ranges::count(counts, count) == 0) counts.push_back(count);
      }
      if (counts.empty()) continue;
      const String kind = dimension.IsTime() ? u"times" : u"values of " + dimension.name;
      if (hasSingle)
        return JoinNames(counts) + u" " + kind +
               u" are not used. MultidimensionalFilter with Dimensionless=true makes a raster that combines with all "
               u"times.";
      return u"The rasters have " + NumberToText(std::ssize(dimension.values)) + u" " + kind + u" in common; " +
             JoinNames(counts) + u" are not used.";
    }
  }
  return {};
}

MissingVariables FindMissingVariables(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  MissingVariables missing;
  if (PairsByPosition(cubes, rules)) return missing;
  for (const CubeInfo* cube : cubes)
    for (const CubeVariable& variable : cube->variables) {
      const auto lacking =
          std::ranges::find_if(cubes, [&](const CubeInfo* other) { return !other->Find(variable.name); });
      if (lacking == cubes.end() || std::ranges::count(missing.names, variable.name) > 0) continue;
      if (missing.names.empty()) missing.raster = static_cast<std::size_t>(lacking - cubes.begin());
      missing.names.push_back(variable.name);
    }
  return missing;
}

String WhyNothingMatches(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  const std::vector<const CubeInfo*> withSlices = WithSlices(cubes);
  if (withSlices.size() < 2) return {};
  const auto pairs = PairVariables(withSlices, rules);
  if (pairs.empty())
    return u"The rasters have no variable of the same name. Pair variables by their order with MatchVariable=false. Or "
           u"remove the dimensions of a mask by MultidimensionalFilter with Dimensionless=true.";
  for (const CubeDimension& dimension : pairs.front().front()->dimensions) {
    const auto shared = SharedDimensions(pairs.front(), dimension);
    for (const CubeDimension* one : shared)
      for (const CubeDimension* other : shared) {
        const CubeDimension* const both[] = {one, other};
        if (one->values.empty() || other->values.empty() || !MergeDimensions(both, /*isUnion=*/false).values.empty())
          continue;
        const String ranges = u"The rasters share no " + dimension.name + u": one has " + DatingOf(*one) +
                              u", another " + DatingOf(*other) + u". ";
        if (one->IsTime() != other->IsTime())
          return ranges +
                 u"Only one has dates. Numbers from 1 to 12 are months of any year if their unit is \"months\".";
        return ranges + (dimension.IsTime()
                             ? howToMatch
                             : u"Select a single slice with MultidimensionalFilter, which combines with all others.");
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
      // A wildcard does not apply to variables that the same definition names.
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
