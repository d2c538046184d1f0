#include "platform/host/multidimensional/Aggregation.h"

#include "platform/host/documents/Json.h"
#include "platform/names/Names.h"

namespace tovi {

// The start of a recurring season encodes its kind: for 3 months (toviTimeMonths is 7), it is -(7 × 1000000 + 3).
// The difference to the start for 0 months is the interval.
constexpr double unitStep = -recurringLimit;
constexpr double mostValues = 1e7;                       // more are probably a wrong interval
constexpr const char16_t* intervalsName = u"intervals";  // a property, like "1 months since 2020-05-01T00:00:00"
// A property of seasons: the start and the end of the series, like "1991-01-01T00:00:00/2021-01-01T00:00:00".
constexpr const char16_t* combinedYearsName = u"combined_years";

// Returns the smallest start and the largest end.
static DimensionValue Hull(std::span<const DimensionValue> values) {
  DimensionValue hull = values.front();
  for (const DimensionValue& value : values) hull = {std::min(hull.start, value.start), std::max(hull.end, value.end)};
  return hull;
}
// Returns one value that selects the slices of all these values.
static DimensionValue Combine(std::span<const DimensionValue> values, const CubeDimension& dimension) {
  if (values.size() == 1) return values.front();
  if (!dimension.IsClimatology()) return Hull(values);
  std::vector<DimensionValue> dates;
  std::ranges::transform(values, std::back_inserter(dates), PlaceFunctionOf(dimension));
  return Hull(dates);
}

static std::vector<DimensionValue> ExplicitValues(const Aggregation& how) {
  const std::vector<double>& starts = how.starts.empty() ? how.ends : how.starts;
  const std::vector<double>& ends = how.ends.empty() ? how.starts : how.ends;
  std::vector<DimensionValue> values;
  for (std::size_t i = 0; i < starts.size(); ++i) values.push_back({starts[i], ends[i]});
  return values;
}

// Returns the seasons that contain the values, each with its number.
static std::vector<DimensionValue> RecurringValues(const Aggregation& how, CubeDimension& dimension) {
  const auto interval = static_cast<std::int32_t>(std::clamp(how.interval, 1.0, unitStep - 1));
  const double kind = RecurringValue(how.units, interval, /*season=*/0).start;
  const SourceTime calendar = SourceTime::CalendarOf(dimension);
  const auto dateOf = PlaceFunctionOf(dimension);
  std::vector<DimensionValue> seasons;
  for (const DimensionValue& value : dimension.values)
    if (const std::int32_t season = SeasonOf(dateOf(value), kind, calendar); season > 0)
      seasons.push_back(RecurringValue(how.units, interval, season));
  SortValues(seasons);
  if (seasons.empty()) return seasons;
  const DimensionValue all = Hull(dimension.values);  // may begin and end within months, which are completed below
  const double start = calendar.StepsFromBeginning(all.start, how.units).ToStdTime(0);
  const double last = dimension.HasRanges() ? all.end - millisecond : all.end;
  const double end = calendar.StepsFromBeginning(last, how.units).ToStdTime(1);
  dimension.properties.Put(combinedYearsName, Variant(TimeToString(start) + u"/" + TimeToString(end)));
  return seasons;
}

// Returns the start after a number of steps. Always counts from the first start, so that months keep their day.
static double StepFrom(double first, double steps, toviTimeUnits unit) {
  return unit == toviTimeUnknown ? first + steps : AddTime(first, steps, unit);
}

static String TextOfIntervals(const Aggregation& how, const String& start) {
  constexpr const char16_t* units[] = {u"days",  u"milliseconds", u"seconds", u"minutes", u"hours",    u"days",
                                       u"weeks", u"months",       u"years",   u"decades", u"centuries"};
  return NumberToText(how.interval) + u" " + units[how.units] + u" since " + start;  // an unknown unit means days
}

// Returns whether so much is missing in an interval, before the first or after the last value, that its result is
// likely to be wrong. A sum needs nearly all values. Images at irregular times are ignored, because their gaps mean
// nothing.
static bool IsPartial(std::span<const double> places, const DimensionValue& interval, bool isSum) {
  const double leastPart = isSum ? 0.03 : 0.4;  // as a fraction of the interval
  if (places.size() < 2) return false;
  const double mean = (places.back() - places.front()) / static_cast<double>(places.size() - 1);
  double longest = 0;
  for (std::size_t i = 1; i < places.size(); ++i) longest = std::max(longest, places[i] - places[i - 1]);
  const double missing = std::max(places.front() - interval.start, interval.end - places.back()) - longest;
  const bool isRegular = longest <= longestPeriod * mean;
  return isRegular && missing > leastPart * (interval.end - interval.start);
}

// Returns a value for each step (interval) that contains slices. It selects these slices.
static std::vector<DimensionValue> SteppedValues(const Aggregation& how, CubeDimension& dimension, String& warning) {
  std::vector<DimensionValue> values = dimension.values;
  if (values.empty()) return values;
  const auto placeOf = [toPlace = PlaceFunctionOf(dimension)](const DimensionValue& value) {
    return PositionOf(toPlace(value));
  };
  std::ranges::sort(values, {}, placeOf);
  const auto firstFrom = [&](double position) { return std::ranges::lower_bound(values, position, {}, placeOf); };
  const bool isTime = dimension.IsTime(), startsAnywhere = std::isnan(how.minimum);
  const double first = startsAnywhere ? Combine(values, dimension).start : how.minimum;
  const SourceTime calendar = SourceTime::CalendarOf(dimension);
  const SourceTime steps =
      startsAnywhere ? calendar.StepsFromBeginning(first, how.units) : calendar.StepsFrom(first, how.units);
  const auto startOf = [&](double k) { return isTime ? steps.ToStdTime(k * how.interval) : first + k * how.interval; };
  const auto endOf = [&](double start, double next) {
    if (!(how.duration > 0)) return next;
    return isTime ? calendar.StepsFrom(start, how.units).ToStdTime(how.duration) : start + how.duration;
  };
  if (isTime && how.interval * DaysIn(how.units) < millisecond) return {};
  if (isTime && !(how.duration > 0))
    dimension.properties.Put(intervalsName, Variant(TextOfIntervals(how, calendar.ToText(steps.ToStdTime(0)))));
  std::vector<DimensionValue> combined, intervals;
  for (double k = 0; !(startOf(k) > how.maximum); ++k) {
    const double start = startOf(k), next = startOf(k + 1), end = endOf(start, next);
    if (isTime && next == start) continue;  // hours of a date that the Gregorian calendar lacks
    const auto begin = firstFrom(start), afterLast = firstFrom(end);
    if (begin == values.end() || !(next > start)) break;
    if (begin != afterLast) {
      combined.push_back(Combine({begin, afterLast}, dimension));
      intervals.push_back({start, end});
      continue;
    }
    // Skips most of a long gap at once: 0.9 of it, because steps of the calendar differ in length by about a tenth.
    k += std::max(0.0, std::floor((placeOf(*begin) - end) / (next - start) * 0.9) - 2);
  }
  const auto warn = [&](const DimensionValue& interval, const char16_t* end, double limit, const char16_t* name) {
    // In days of the series' own calendar, because dates that only the Gregorian calendar has are no gaps.
    const SourceTime days = calendar.StepsFrom(first, toviTimeDays);
    const auto placeIn = [&, toPlace = PlaceFunctionOf(dimension)](const DimensionValue& value) {
      return days.FromPeriod(toPlace(value));
    };
    const auto daysTo = [&](double time) { return days.FromPeriod({time, time}); };
    if (!IsPartial(ListOf(dimension.values, placeIn), {daysTo(interval.start), daysTo(interval.end)}, how.isSum))
      return;
    if (!warning.empty()) warning += u' ';
    warning += FormatString(u"The %s interval lacks slices. Exclude it with \"%s\": \"%s\" in AggregationDefinition.",
                            end, name, DateToText(dimension, limit));
  };
  if (isTime && intervals.size() > 1) {
    warn(intervals.front(), u"first", intervals[1].start, u"minimum");
    warn(intervals.back(), u"last", intervals[intervals.size() - 2].start, u"maximum");
  }
  return combined;
}

static std::vector<DimensionValue> AggregatedValues(CubeDimension& dimension, const Aggregation& how, String& warning) {
  dimension.properties.Set()->RemoveProperty(intervalsName);
  if (!how.starts.empty() || !how.ends.empty()) return ExplicitValues(how);
  if (MakesSeasons(how)) return RecurringValues(how, dimension);
  if (how.interval > 0) return SteppedValues(how, dimension, warning);
  const auto dateOf = PlaceFunctionOf(dimension);
  std::vector<DimensionValue> within;
  for (const DimensionValue& value : dimension.values)
    if (const double place = PositionOf(dateOf(value)); !(place < how.minimum) && !(place > how.maximum))
      within.push_back(value);
  return within.empty() ? within : std::vector{Combine(within, dimension)};
}

DimensionValue RecurringValue(toviTimeUnits unit, std::int32_t interval, std::int32_t season) {
  return {-(static_cast<std::int32_t>(unit) * unitStep + interval), static_cast<double>(season)};
}

toviTimeUnits UnitOfSeason(double recurringStart) {
  return static_cast<toviTimeUnits>(std::clamp(-recurringStart / unitStep, 0.0, 100.0));
}

double LengthOfSeason(double recurringStart) {
  const toviTimeUnits unit = UnitOfSeason(recurringStart);
  return DaysIn(unit) * (RecurringValue(unit, /*interval=*/0, /*season=*/0).start - recurringStart);
}

std::vector<double> PositionsOf(const CubeDimension& dimension) {
  std::vector<double> positions;
  for (const auto dateOf = PlaceFunctionOf(dimension); const DimensionValue& value : dimension.values)
    positions.push_back(PositionOf(dateOf(value)));
  return positions;
}

CubeDimension AsSeasons(const CubeDimension& dimension) {
  const String unit = dimension.properties.Text(c_name_MdInfo_Dimension_Unit);  // "months" or "month of year"
  const bool isInMonths = unit.empty() ? EqualNoCase(dimension.name, u"month")  // xarray names the dimension like this
                                       : SourceTimeUnit(TextView(unit).substr(0, unit.find(u' '))) == toviTimeMonths;
  const bool isOfYear = std::ranges::all_of(dimension.values, [](const DimensionValue& value) {
    return value.start == value.end && value.start == std::floor(value.start) && 1 <= value.start && value.start <= 12;
  });
  if (dimension.IsTime() || !isInMonths || SourceTime::LooksLikeTime(unit) || !isOfYear) return dimension;
  CubeDimension seasons = dimension;
  for (DimensionValue& value : seasons.values)
    value = RecurringValue(toviTimeMonths, /*interval=*/1, static_cast<std::int32_t>(value.start));
  seasons.name = c_name_StdTime;
  seasons.PutValues(seasons.values);
  return seasons;
}

CubeDimension AsClimatology(const CubeDimension& dimension) {
  const std::vector<String> limits = Split(dimension.properties.Text(combinedYearsName), u"/");
  DimensionValue all{};
  if (!dimension.IsRecurring() || limits.size() != 2 || Failed(StringToTime(limits[0], all.start)) ||
      Failed(StringToTime(limits[1], all.end)))
    return dimension;
  CubeDimension climatology = dimension;
  climatology.properties.Put(u"climatology", Variant(dimension.name));
  climatology.properties.Put(c_name_MdInfo_Dimension_Unit, Variant(u"days since 1970-01-01"));
  const SourceTime calendar = SourceTime::CalendarOf(dimension);
  const double kind = dimension.values.front().start;
  const SourceTime steps =
      calendar.StepsFrom(all.start, UnitOfSeason(kind) == toviTimeHours ? toviTimeHours : toviTimeDays);
  constexpr double mostYears = 8;  // from one 29 February to the next
  const double count = steps.FromPeriod({all.end, all.end});
  double date = 0;  // each season is dated after the one before it, although a series may begin in any month
  for (DimensionValue& value : climatology.values) {
    const auto find = [&, season = value.end](double step, double direction) {  // the next step in this season
      const auto isOutside = [&](double time) { return SeasonOf({time, time}, kind, calendar) != season; };
      while (step >= 0 && step < count + mostYears * longestYear && isOutside(steps.ToStdTime(step))) step += direction;
      return step;
    };
    date = find(date, /*direction=*/1);
    value = {.start = steps.ToStdTime(find(0, /*direction=*/1)),
             .end = steps.ToStdTime(find(count - 1, /*direction=*/-1) + 1),
             .centre = steps.ToStdTime(date)};
  }
  return climatology;
}

std::vector<DimensionValue> IntervalsOf(const CubeDimension& dimension) {
  const String text = dimension.properties.Text(intervalsName);
  const std::size_t end = std::min(text.find(u' '), text.size());
  double count = 0;
  SourceTime steps;
  if (!dimension.IsTime() || dimension.IsRecurring() || !ParseNumber(text.substr(0, end), count) || !(count > 0) ||
      !SourceTime::Parse(text.substr(end), dimension.properties.Text(u"calendar"), steps))
    return {};
  std::vector<DimensionValue> intervals;
  for (const DimensionValue& value : dimension.values) {
    const double number = std::floor(steps.FromStdTime(PositionOf(value)) / count) * count;
    const DimensionValue interval{steps.ToStdTime(number), steps.ToStdTime(number + count)};
    const bool isLonger = value.end - value.start > (interval.end - interval.start) * longestPeriod;
    if (isLonger || (!intervals.empty() && !(intervals.back().start < interval.start))) return {};
    intervals.push_back(interval);
  }
  return intervals;
}

// Definitions request seasons by a maximum of 0 without a minimum.
bool MakesSeasons(const Aggregation& how) {
  return how.starts.empty() && how.ends.empty() && how.interval > 0 && how.maximum == 0.0 && std::isnan(how.minimum);
}

std::int32_t SeasonOf(const DimensionValue& period, double recurringStart, const SourceTime& calendar) {
  const toviTimeUnits unit = UnitOfSeason(recurringStart);
  const auto interval =
      static_cast<std::int32_t>(std::clamp(RecurringValue(unit, 0, 0).start - recurringStart, 0.0, unitStep));
  if (interval < 1 || RECURRING(period.start) || !std::isfinite(period.start + period.end)) return 0;
  const SourceTime::Place place = calendar.PlaceOf(period);
  const auto season = [&](unsigned passed) { return static_cast<std::int32_t>(passed) / interval + 1; };
  switch (unit) {
    case toviTimeHours: return season(static_cast<unsigned>(place.hour));
    case toviTimeDays: return season(place.dayOfYear - 1);
    case toviTimeMonths: return season(place.month - 1);
    default: return 0;
  }
}

void GeneratedValues::TakeBoundsFrom(const CubeDimension& dimension) {
  if (dimension.values.empty()) return;
  const DimensionValue hull = Hull(dimension.values);
  if (std::isnan(minimum)) minimum = hull.start;
  // A step that begins exactly where the last range ends would lie outside.
  if (std::isnan(maximum)) maximum = dimension.HasRanges() ? std::nextafter(hull.end, hull.start) : hull.end;
}

HRESULT GenerateDimensionValues(const GeneratedValues& how, std::vector<DimensionValue>& out) {
  if (!(how.interval > 0) || !std::isfinite(how.minimum) || !std::isfinite(how.maximum)) return E_INVALIDARG;
  const double step = StepFrom(how.minimum, how.interval, how.unit) - how.minimum;
  if (!(step > 0) || (how.maximum - how.minimum) / step > mostValues) return E_INVALIDARG;
  std::vector<DimensionValue> values;
  const auto start = [&](std::size_t k) {
    return StepFrom(how.minimum, static_cast<double>(k) * how.interval, how.unit);
  };
  for (std::size_t k = 0; start(k) <= how.maximum; ++k) {
    DimensionValue value{start(k), start(k)};
    if (how.ranges) value.end = how.duration < 0 ? start(k + 1) : StepFrom(value.start, how.duration, how.unit);
    values.push_back(value);
  }
  out = std::move(values);
  return S_OK;
}

HRESULT Aggregate(const CubeInfo& cube, const Aggregation& how, CubeInfo& out, String* warning) {
  if (!how.starts.empty() && !how.ends.empty() && how.starts.size() != how.ends.size()) return E_INVALIDARG;
  CubeInfo aggregated = cube;
  String foundWarning;
  bool isFound = false;
  for (CubeVariable& variable : aggregated.variables) {
    CubeDimension* dimension = variable.Find(how.dimension);
    if (!dimension) continue;
    isFound = true;
    const bool canRecur = how.units == toviTimeHours || how.units == toviTimeDays || how.units == toviTimeMonths;
    if (MakesSeasons(how) && !(canRecur && dimension->IsTime())) return E_INVALIDARG;
    dimension->PutValues(AggregatedValues(*dimension, how, foundWarning));
  }
  if (!isFound) return E_INVALIDARG;
  if (warning) *warning = std::move(foundWarning);
  out = std::move(aggregated);
  return S_OK;
}

Aggregation ValuesOf(IAggregationDefinition* definition) {
  Aggregation how;
  if (!definition) return how;
  ComPtr<IDoubleArray> starts, ends;
  definition->get_IntervalUnits(&how.units);
  definition->get_IntervalValue(&how.interval);
  definition->get_Minimum(&how.minimum);
  definition->get_Maximum(&how.maximum);
  definition->get_Duration(&how.duration);
  definition->GetMinMaxValues(&starts, &ends);
  how.dimension = CallGetter(definition, &IAggregationDefinition::get_Dimension).Text();
  how.starts = ElementsOf(starts.Get());
  how.ends = ElementsOf(ends.Get());
  how.fault = CallGetter(Query<IDocumentFault>(definition), &IDocumentFault::get_Fault).Text();
  return how;
}

HRESULT ToAggregationDefinition(TextView text, ComPtr<IAggregationDefinition>& out) {
  out = nullptr;
  return Guard([&]() -> HRESULT {
    const ComPtr<IJSONObjectEx> json = ParseJSONObject(text);
    if (!json) return E_INVALIDARG;
    const auto definition = Create<IAggregationDefinition>(CLSID_AggregationDefinition);
    const auto reader = definition.Query<IJSONObjectSerialize>();
    if (!reader) return REGDB_E_CLASSNOTREG;
    RETURN_IF_FAILED(reader->DeserializeJSONObject(/*options=*/nullptr, json));
    out = definition;
    return S_OK;
  });
}

}  // namespace tovi
