#include "platform/host/multidimensional/Aggregation.h"

#include <algorithm>
#include <map>

#include "platform/host/documents/Json.h"
#include "platform/runtime/Class.h"

namespace tovi {
namespace {

constexpr double unitStep = -recurringLimit;  // the start of a season of 3 months is -(7 × 1000000 + 3)
constexpr double mostValues = 1e7;            // more are a slip in the interval

// The smallest start and the largest end.
DimensionValue Hull(std::span<const DimensionValue> values) {
  DimensionValue hull = values.front();
  for (const DimensionValue& value : values) hull = {std::min(hull.start, value.start), std::max(hull.end, value.end)};
  return hull;
}

std::vector<DimensionValue> ExplicitValues(const Aggregation& how) {
  const std::vector<double>& starts = how.starts.empty() ? how.ends : how.starts;
  const std::vector<double>& ends = how.ends.empty() ? how.starts : how.ends;
  std::vector<DimensionValue> values;
  for (std::size_t i = 0; i < starts.size(); ++i) values.push_back({starts[i], ends[i]});
  return values;
}

// The seasons in which the values lie, each with its number.
std::vector<DimensionValue> RecurringValues(const Aggregation& how, std::span<const DimensionValue> values) {
  const auto interval = static_cast<std::int32_t>(std::clamp(how.interval, 1.0, unitStep - 1));
  const double kind = RecurringValue(how.units, interval, 0).start;
  std::vector<DimensionValue> seasons;
  for (const DimensionValue& value : values)
    if (const std::int32_t season = SeasonOf(PositionOf(value), kind); season > 0)
      seasons.push_back(RecurringValue(how.units, interval, season));
  SortValues(seasons);
  return seasons;
}

// A time cut down to the unit; on other dimensions the number itself.
double BeginningOf(double start, const Aggregation& how, bool isTime) {
  if (!isTime) return start;
  const std::chrono::sys_days day = std::chrono::floor<std::chrono::days>(ToTimePoint(start));
  const std::chrono::year_month_day date(day);
  switch (how.units) {
    case toviTimeMilliseconds: return start;
    case toviTimeSeconds: return FromTimePoint(std::chrono::floor<std::chrono::seconds>(ToTimePoint(start)));
    case toviTimeMinutes: return FromTimePoint(std::chrono::floor<std::chrono::minutes>(ToTimePoint(start)));
    case toviTimeHours: return FromTimePoint(std::chrono::floor<std::chrono::hours>(ToTimePoint(start)));
    case toviTimeMonths: return FromTimePoint(std::chrono::sys_days(date.year() / date.month() / 1));
    case toviTimeYears:
    case toviTimeDecades:
    case toviTimeCenturies: return FromTimePoint(std::chrono::sys_days(date.year() / std::chrono::January / 1));
    default: return FromTimePoint(day);
  }
}

// Start k, always counted from the first, so that months keep the day of the month.
double StepFrom(double first, double steps, toviTimeUnits unit) {
  return unit == toviTimeUnknown ? first + steps : AddTime(first, steps, unit);
}

// Steps that gather the values lying in them; empty ones are left out.
std::vector<DimensionValue> SteppedValues(const Aggregation& how, std::vector<DimensionValue> values, bool isTime) {
  if (values.empty()) return values;
  std::ranges::sort(values, {}, [](const DimensionValue& value) { return PositionOf(value); });
  const auto firstBehind = [&](double time) {
    return std::ranges::lower_bound(values, time, {}, [](const DimensionValue& value) { return PositionOf(value); });
  };
  const toviTimeUnits unit = isTime ? how.units : toviTimeUnknown;
  const double first = std::isnan(how.minimum) ? BeginningOf(Hull(values).start, how, isTime) : how.minimum;
  const auto startOf = [&](double step) { return StepFrom(first, step * how.interval, unit); };
  std::vector<DimensionValue> steps;
  for (double k = 0; !(startOf(k) > how.maximum); ++k) {
    const double start = startOf(k), next = startOf(k + 1);
    const double end = how.duration > 0 ? StepFrom(start, how.duration, unit) : next;
    const auto begin = firstBehind(start), behind = firstBehind(end);
    if (begin == values.end() || !(next > start)) break;
    if (begin != behind) steps.push_back(Hull({begin, behind}));
    // Pass over most of a long gap at once; steps of the calendar differ in length by less than a tenth.
    else k += std::max(0.0, std::floor((PositionOf(*begin) - end) / (next - start) * 0.9) - 2);
  }
  return steps;
}

std::vector<DimensionValue> AggregatedValues(const CubeDimension& dimension, const Aggregation& how) {
  if (!how.starts.empty() || !how.ends.empty()) return ExplicitValues(how);
  if (how.interval > 0 && how.maximum == 0.0 && std::isnan(how.minimum)) {
    if (how.units == toviTimeDays || how.units == toviTimeMonths) return RecurringValues(how, dimension.values);
    return dimension.values.empty() ? dimension.values : std::vector{Hull(dimension.values)};
  }
  if (how.interval > 0) return SteppedValues(how, dimension.values, dimension.IsTime());
  std::vector<DimensionValue> within;
  for (const DimensionValue& value : dimension.values)
    if (!(PositionOf(value) < how.minimum) && !(PositionOf(value) > how.maximum)) within.push_back(value);
  return within.empty() ? within : std::vector{Hull(within)};
}

}  // namespace

DimensionValue RecurringValue(toviTimeUnits unit, std::int32_t interval, std::int32_t season) {
  return {-(static_cast<std::int32_t>(unit) * unitStep + interval), static_cast<double>(season)};
}

std::int32_t SeasonOf(double time, double recurringStart) {
  const auto unit = static_cast<std::int32_t>(std::clamp(-recurringStart / unitStep, 0.0, 100.0));
  const auto interval = static_cast<std::int32_t>(std::clamp(-recurringStart - unit * unitStep, 0.0, unitStep));
  if (interval < 1 || RECURRING(time) || !std::isfinite(time)) return 0;
  const std::chrono::sys_days day = std::chrono::floor<std::chrono::days>(ToTimePoint(time));
  const std::chrono::year_month_day date(day);
  if (unit == toviTimeMonths) return static_cast<std::int32_t>(static_cast<unsigned>(date.month()) - 1) / interval + 1;
  if (unit != toviTimeDays) return 0;
  const std::chrono::sys_days newYear = date.year() / std::chrono::January / 1;
  return static_cast<std::int32_t>((day - newYear).count()) / interval + 1;
}

void GeneratedValues::TakeBoundsFrom(const CubeDimension& dimension) {
  if (dimension.values.empty()) return;
  const DimensionValue hull = Hull(dimension.values);
  if (std::isnan(minimum)) minimum = hull.start;
  // A step that begins where the last range ends would lie behind it.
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

HRESULT Aggregate(const CubeInfo& cube, const Aggregation& how, CubeInfo& out) {
  if (!how.starts.empty() && !how.ends.empty() && how.starts.size() != how.ends.size()) return E_INVALIDARG;
  CubeInfo aggregated = cube;
  bool isFound = false;
  for (CubeVariable& variable : aggregated.variables) {
    CubeDimension* dimension = variable.Find(how.dimension);
    if (!dimension) continue;
    isFound = true;
    dimension->PutValues(AggregatedValues(*dimension, how));
  }
  if (!isFound) return E_INVALIDARG;
  out = std::move(aggregated);
  return S_OK;
}

Aggregation ValuesOf(IAggregationDefinition* definition) {
  Aggregation how;
  if (!definition) return how;
  BString dimension;
  ComPtr<IDoubleArray> starts, ends;
  definition->get_Dimension(&dimension);
  definition->get_IntervalUnits(&how.units);
  definition->get_IntervalValue(&how.interval);
  definition->get_Minimum(&how.minimum);
  definition->get_Maximum(&how.maximum);
  definition->get_Duration(&how.duration);
  definition->GetMinMaxValues(&starts, &ends);
  how.dimension = dimension.Text();
  how.starts = ElementsOf(starts.Get());
  how.ends = ElementsOf(ends.Get());
  BString fault;
  if (const auto document = Query<IDocumentFault>(definition)) document->get_Fault(&fault);
  how.fault = fault.Text();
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
    RETURN_IF_FAILED(reader->DeserializeJSONObject(nullptr, json));
    out = definition;
    return S_OK;
  });
}

}  // namespace tovi
