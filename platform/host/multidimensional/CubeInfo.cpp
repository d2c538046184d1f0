/*
 * Describes variables, their dimensions and values, and finds the slices that a definition means.
 * MatchSlices is the centre: it asks each addressed variable's dimensions for the positions of the
 * wanted values, and Match tries the same value first, then looser meanings such as a season or
 * the range around a date. The resulting selection is listed as slices, cut out as a smaller cube,
 * or written back as a definition with the stored values. Positions are indices into a dimension's
 * list of values, so a selection fits only the cube it was made from, and only while those lists
 * are unchanged.
 */
#include "platform/host/multidimensional/CubeInfo.h"

#include <tuple>

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/names/Names.h"

namespace tovi {
namespace {

// In days. Times are whole milliseconds, so less than half of one is no difference.
constexpr double timeTolerance = 4e-9;

// Zero also serves as the sign of a dimension that is not a time: it enables the comparison of
// rounded floats and of levels below.
double Tolerance(const CubeDimension& dimension) { return dimension.IsTime() ? timeTolerance : 0; }

// Files often store depths in single precision: 5.078 becomes 5.078000068664551.
bool IsSameNumber(double a, double b, double tolerance) {
  // The first test also accepts equal infinities, whose difference is NaN.
  if (a == b || std::abs(a - b) <= tolerance) return true;
  constexpr double mostWithFraction = 1 << 23;  // larger floats are whole numbers
  const auto isRoundedToFloat = [](double stored, double exact) {
    // The stored number must have a fraction, so whole numbers have to be equal. The cast is made
    // after the check of the size.
    return stored != std::trunc(stored) && std::abs(exact) < mostWithFraction && stored == static_cast<float>(exact);
  };
  // Rounding is not accepted for times: near day 40000, neighbouring floats are 1/256 of a day
  // apart, more than five minutes, so different times would become the same.
  return tolerance == 0 && (isRoundedToFloat(a, b) || isRoundedToFloat(b, a));
}

// Returns the depth or height that a source states, if any.
double LevelOf(const DimensionValue& value) { return value.start == value.end ? value.start : value.centre; }

// Whether two values mean the same slice. Slices at the same position have twin numbers; a value without one matches
// them all. A level is the same whether or not its source states the thickness of the layer.
bool IsSameValue(const DimensionValue& a, const DimensionValue& b, double tolerance) {
  if (a.twin != b.twin && a.twin != 0 && b.twin != 0) return false;
  // A layer from 0 to 10 with the stated depth 5 thus equals the point 5. If a range states no
  // depth, its level is NaN, which equals nothing.
  const bool areLevels = tolerance == 0;
  return (IsSameNumber(a.start, b.start, tolerance) && IsSameNumber(a.end, b.end, tolerance)) ||
         (areLevels && IsSameNumber(LevelOf(a), LevelOf(b), tolerance));
}

// Compares the exact name, including case, unlike the search for dimensions. The pointer is valid
// until the list changes.
template <class List>
auto* FindByName(List& list, TextView name) {
  const auto found = std::find_if(list.begin(), list.end(), [&](const auto& item) { return item.name == name; });
  return found == list.end() ? nullptr : std::addressof(*found);
}
template <class List>
auto* FindDimension(List& list, TextView name) {
  // A name takes precedence over another dimension's alias.
  for (auto& dimension : list)
    if (EqualNoCase(dimension.name, name)) return std::addressof(dimension);
  for (auto& dimension : list)
    if (dimension.IsCalled(name)) return std::addressof(dimension);
  // The cast gives this return the same type as the others, constant or not, as the deduced return
  // type requires.
  return static_cast<decltype(list.data())>(nullptr);
}

// The positions are ascending, which lets MatchSlices skip its sort.
template <class Condition>
std::vector<std::size_t> PositionsWhere(const std::vector<DimensionValue>& values, const Condition& isWanted) {
  std::vector<std::size_t> positions;
  for (std::size_t i = 0; i < values.size(); ++i)
    if (isWanted(values[i])) positions.push_back(i);
  return positions;
}

// Returns the last moment of a range, which ends where the next one begins.
double LastMomentOf(const DimensionValue& range) {
  // January ends at midnight on 1 February, so its last moment is a millisecond earlier, still in
  // January. A point is its own last moment.
  return range.end > range.start ? range.end - millisecond : range.start;
}

// Orders days and hours as in a year whose months all have 31 days.
constexpr double daysOfMonth = 31, daysOfYear = 12 * daysOfMonth;
// The same date has the same number in leap years and other years, and dates keep their order.
// First days of neighbouring months differ by 31.
double DayInYear(const SourceTime::Place& place) { return place.month * daysOfMonth + place.day; }

// In a climatology, a range of several years means a season in each year, like spring, or a part of each day, like the
// first hours of all days in April.
class Season {
 public:
  // `next` is the season that follows it.
  Season(const DimensionValue& range, const DimensionValue& next, const SourceTime& calendar) {
    // PlaceOf expects a period, so a moment is passed as one without length.
    const auto placeOf = [&](double time) { return calendar.PlaceOf({time, time}); };
    const SourceTime::Place first = placeOf(range.start), end = placeOf(range.end);
    m_firstDay = DayInYear(first);
    m_endDay = DayInYear(end);
    m_firstHour = first.hour;
    m_endHour = end.hour;
    // The last day belongs to the season here, so the bound is the day after it. For the hours 0
    // to 6 of all days in April, the last moment is on 30 April, and the season ends before the
    // day that follows. A point covers its own date.
    if (IsPartOfDay() || range.start == range.end) m_endDay = DayInYear(placeOf(LastMomentOf(range))) + 1;
    // In some files, the last year's season ends where it begins.
    else if (m_firstDay == m_endDay) m_endDay = DayInYear(placeOf(next.start));
  }
  // For a part of the day, both the date and the hour must fit, so the first hours of April do not
  // hold a morning in May.
  bool Holds(const SourceTime::Place& place) const {
    return IsWithin(DayInYear(place), m_firstDay, m_endDay) &&
           (!IsPartOfDay() || IsWithin(place.hour, m_firstHour, m_endHour));
  }
  double Length() const {  // in days, approximately
    // Hours may pass midnight: from 21 to 3 gives -18 / 24 + 1, a quarter of a day.
    if (IsPartOfDay()) return (m_endHour - m_firstHour) / 24 + (m_endHour < m_firstHour ? 1 : 0);
    // A season may pass the end of the year: from 1 December to 1 March gives -279 + 372 = 93
    // days, slightly too long because of the equal months.
    return m_endDay - m_firstDay + (m_endDay <= m_firstDay ? daysOfYear : 0);
  }

 private:
  // Seasons of whole days begin and end at the same hour.
  bool IsPartOfDay() const { return m_firstHour != m_endHour; }
  static bool IsWithin(double place, double first, double end) {
    // If the end is not after the first place, the interval wraps around, like December to
    // February. Equal bounds therefore hold the whole year.
    return first < end ? first <= place && place < end : first <= place || place < end;
  }

  double m_firstDay, m_endDay, m_firstHour, m_endHour;
};

}  // namespace

// ---- definitions

String SliceDefinition::VariableName() const {
  // Entries for different variables have no common name. The loop does not run for an empty list,
  // so front() is reached only if there is an entry.
  for (const Entry& entry : entries)
    if (entry.variable != entries.front().variable) return {};
  return entries.empty() || entries.front().variable == u"*" ? String() : entries.front().variable;
}

double SliceDefinition::PositionOn(TextView dimension) const {
  // An entry without values is passed over, and the first value of the next suitable entry counts.
  // NaN if there is none.
  for (const Entry& entry : entries)
    if (EqualNoCase(entry.dimension, dimension) && !entry.values.empty()) return PositionOf(entry.values.front());
  return std::nan("");
}

// ---- information

OwnProperties::OwnProperties(IPropertySet* values) : OwnProperties() {
  for (const auto& [name, value] : ValuesOf(values)) Put(name.c_str(), value);
}

String OwnProperties::Text(const char16_t* name) const {
  String text;
  GetPropertyText(m_set, name, text);
  return text;
}

bool OwnProperties::operator==(const OwnProperties& other) const {
  // A comparison that fails without setting this counts as unequal.
  VARIANT_BOOL isEqual = VARIANT_FALSE;
  m_set->IsEqual(other.m_set, &isEqual);
  return isEqual != VARIANT_FALSE;
}

void OwnProperties::Merge(const OwnProperties& more) {
  // Values that are already present win, so the order in which sources are merged matters.
  for (const auto& [name, value] : ValuesOf(more.m_set))
    if (IsEmpty(Get(name.c_str()))) Put(name.c_str(), value);
}

HRESULT ParseDimensionValue(const CubeDimension& dimension, TextView text, DimensionValue& out) {
  // Groups are selected by name.
  const std::vector<String> labels = ElementsOf(ObjectOf<IStringArray>(dimension.properties.Get(u"Labels")).Get());
  // The lists may differ in length, so labels without a value are ignored.
  for (std::size_t i = 0; i < std::min(labels.size(), dimension.values.size()); ++i)
    if (EqualNoCase(labels[i], text)) {
      // The start alone stands for the group, even if its value is a range.
      out = {dimension.values[i].start, dimension.values[i].start};
      return S_OK;
    }
  // The values give the default, and the property can replace it. A recurring season is selected
  // by its number, not by a date, although its dimension may be a time.
  bool isRecurring = !dimension.values.empty() && RECURRING(dimension.values.front().start);
  GetBoolProperty(dimension.properties.Set(), c_name_MdInfo_Dimension_Recurring, isRecurring);
  if (dimension.IsTime() && !isRecurring) return TimeFromText(dimension, text, out.start, out.end);
  const double number = ToDouble(text);
  if (std::isnan(number)) return E_INVALIDARG;
  out = {number, number};
  return S_OK;
}

// Orders values by position and then by twin, and removes repetitions. The order is what the
// binary search in FindSame and the numbering of twins build on.
void SortValues(std::vector<DimensionValue>& values) {
  std::ranges::sort(values, [](const DimensionValue& a, const DimensionValue& b) {
    return std::tuple(a.start, a.end, a.twin) < std::tuple(b.start, b.end, b.twin);
  });
  // A value without twins in one source is the first of several in another.
  const auto isSame = [](const DimensionValue& a, const DimensionValue& b) {
    return a.IsAt(b) && (a.twin == b.twin || (a.twin == 0 && b.twin == 1));
  };
  // If one source has a value without a twin number and another has twins 1 and 2 there, the
  // sorted numbers are 0, 1, 2. The 0 becomes 1, and the repetition is removed below, leaving 1
  // and 2.
  for (std::size_t i = 1; i < values.size(); ++i)
    if (isSame(values[i - 1], values[i])) values[i - 1].twin = values[i].twin;
  values.erase(std::unique(values.begin(), values.end()), values.end());
}

// Expects values at the same position to be adjacent, as after sorting. Three equal values without
// numbers become 1, 2 and 3; a value that is alone keeps 0.
void NumberEqualValues(std::vector<DimensionValue>& values) {
  for (std::size_t i = 1; i < values.size(); ++i) {
    DimensionValue &before = values[i - 1], &value = values[i];
    if (!before.IsAt(value)) continue;
    before.twin = std::max(before.twin, 1);
    value.twin = before.twin + 1;
  }
}

double PositionOf(const DimensionValue& value) {
  // The start of a recurring season encodes its kind, so a middle would be meaningless, and its
  // number is the position.
  return RECURRING(value.start) ? value.end : (value.start + value.end) * 0.5;
}

bool CubeDimension::IsTime() const { return EqualNoCase(name, c_name_StdTime) || DeclaresStdTime(*this); }

bool CubeDimension::IsCalled(TextView dimension) const {
  // An empty name is rejected first, because it would equal the empty alias of a dimension that
  // has none.
  return !dimension.empty() &&
         (EqualNoCase(name, dimension) || EqualNoCase(properties.Text(c_name_MdInfo_Dimension_Alias), dimension));
}

bool CubeDimension::IsRecurring() const {
  return std::ranges::any_of(values, [](const DimensionValue& value) { return RECURRING(value.start); });
}

bool CubeDimension::HasRanges() const {
  return std::ranges::any_of(values, [](const DimensionValue& value) { return value.start != value.end; });
}

// PutValues removes this property from recurring seasons, so after it a dimension is either
// recurring or a climatology, not both.
bool CubeDimension::IsClimatology() const { return IsTime() && !properties.Text(u"climatology").empty(); }

// Replaces the values together with the properties that depend on them. Assigning the list
// directly would leave the flag for ranges as it was.
void CubeDimension::PutValues(std::vector<DimensionValue> newValues) {
  values = std::move(newValues);
  properties.Put(c_name_MdInfo_Dimension_HasRanges, HasRanges());
  if (!IsRecurring()) return;
  // Recurring seasons are numbers, not times since a date. Days have other numbers in other calendars, but months do
  // not.
  properties.Put(c_name_MdInfo_Dimension_Recurring, true);
  for (const char16_t* ofTimes : {c_name_MdInfo_Dimension_Unit, u"units", u"standard_name", u"axis", u"climatology"})
    properties.Set()->RemoveProperty(ofTimes);
  // The list has a first value here, because a recurring one was found in it.
  if (UnitOfSeason(values.front().start) == toviTimeMonths) properties.Set()->RemoveProperty(u"calendar");
}

// Returns the positions of values that mean the same slice. A binary search answers the frequent
// exact case, and the scan of the whole list handles tolerance, levels and values that select
// several twins.
std::vector<std::size_t> CubeDimension::FindSame(const DimensionValue& value) const {
  // Lists are nearly always ascending, and most callers look for one exact value in a long one. Twins are adjacent.
  const auto found = std::ranges::lower_bound(values, value, [](const auto& a, const auto& b) {
    return std::pair(a.start, a.end) < std::pair(b.start, b.end);
  });
  if (found != values.end() && found->IsAt(value)) {
    const auto place = static_cast<std::size_t>(found - values.begin());
    // Twins are numbered from 1 in adjacent places, so if twin 1 is at place 4, twin 3 is expected
    // at 4 + 3 - 1 = 6. If the first one is not twin 1, the place itself is tried.
    const std::size_t ofTwin = place + static_cast<std::size_t>(found->twin == 1 ? std::max(value.twin, 1) - 1 : 0);
    // A neighbour at the same position would also match a value without a twin number, so only a
    // value without such a neighbour can be returned at once.
    const bool isAlone = found->twin == 0 && (place + 1 == values.size() || !values[place + 1].IsAt(value));
    // The comparison with the wanted value catches gaps in the numbering, like twins 1 and 3, and
    // leaves them to the scan.
    if (isAlone || (value.twin > 0 && ofTwin < values.size() && values[ofTwin] == value)) return {ofTwin};
  }
  return PositionsWhere(values, [&, tolerance = Tolerance(*this)](const DimensionValue& own) {
    return IsSameValue(own, value, tolerance);
  });
}

void CubeDimension::Insert(DimensionValue value) {
  if (std::ranges::find(values, value) != values.end()) return;
  const auto isLarger = [&](const DimensionValue& other) {
    // Not larger if both bounds are equal, so a new twin goes behind those already at its
    // position.
    return other.start != value.start ? other.start > value.start : other.end > value.end;
  };
  values.insert(std::ranges::find_if(values, isLarger), value);
  properties.Put(c_name_MdInfo_Dimension_HasRanges, HasRanges());
}

// Finds the positions that a wanted value selects, from the strictest meaning to the loosest; the
// first that applies decides. A year that is stored as such therefore selects that year, not the
// months inside it. The result is empty if nothing fits.
std::vector<std::size_t> CubeDimension::Match(DimensionValue wanted) const {
  std::vector<std::size_t> positions = FindSame(wanted);
  // The counterparts are tried in order, and the first with a match ends the search.
  for (const DimensionValue& counterpart : wanted.counterparts)
    if (positions.empty()) positions = FindSame(counterpart);
  if (!positions.empty()) return positions;
  const double tolerance = Tolerance(*this);
  const auto select = [&](const auto& isWanted) { return PositionsWhere(values, isWanted); };
  const auto placeOf = PlaceFunctionOf(*this);  // the depth or date that a file states for a range, or else the range
  if (RECURRING(wanted.start)) {
    // The number is limited before the cast, since converting a double outside the range of the
    // integer is undefined. Negative numbers become 0, which the next test rejects; otherwise it
    // would equal the 0 that SeasonOf returns for an unknown kind.
    const auto season = static_cast<std::int32_t>(std::clamp(wanted.end, 0.0, 1e6));
    const SourceTime calendar = SourceTime::CalendarOf(*this);
    return select([&](const auto& v) { return season > 0 && SeasonOf(placeOf(v), wanted.start, calendar) == season; });
  }
  const auto isSame = [&](double a, double b) { return IsSameNumber(a, b, tolerance); };
  // A value is inside if its stated or middle position is, with both bounds included. It need not
  // lie in the range entirely: a layer from 8 to 14 without a stated depth is at 11, so the range
  // from 0 to 10 leaves it out.
  const auto isInside = [&](const DimensionValue& v) {
    const double position = PositionOf(placeOf(v));
    return (wanted.start <= position || isSame(wanted.start, position)) &&
           (position <= wanted.end || isSame(position, wanted.end));
  };
  if (IsClimatology()) {
    positions = select(isInside);
    if (!positions.empty()) return positions;
    // The range may be in any year of the season.
    positions = SeasonsWith(wanted);
    // The wanted time must lie within the years of the season. With seasons from 1991 to 2020,
    // January 2005 keeps the January found, while January 2025 removes it.
    std::erase_if(positions,
                  [&](std::size_t i) { return wanted.start < values[i].start || values[i].end < wanted.end; });
    return positions;
  }
  if (isSame(wanted.start, wanted.end)) {
    positions = select([&](const DimensionValue& v) {
      if (RECURRING(v.start)) return isSame(v.end, wanted.start);  // seasons are selected by number
      // The stated date selects a time only if it lasts a day at most, because months may be dated by their end, the
      // first day of the next month.
      const bool isAtDate = isSame(v.centre, wanted.start) && (!IsTime() || LastMomentOf(v) - v.start < 1);
      // The start belongs to a range and the end does not, so midnight on 1 February selects
      // February and not January. The tolerant comparisons keep this true for bounds that differ
      // by less than half a millisecond.
      return isAtDate || ((v.start <= wanted.start || isSame(v.start, wanted.start)) && wanted.start < v.end &&
                          !isSame(wanted.start, v.end));
    });
    // Ranges may overlap, or be dated by their ends, where the next ones begin. The nearest one counts.
    const auto distance = [&](std::size_t i) {
      const DimensionValue& v = values[i];
      // For ranges from 0 to 10 and from 5 to 15 without stated centres, the wanted 6 is 1 from
      // the first middle and 4 from the second, so the first remains.
      return std::abs((std::isnan(v.centre) ? PositionOf(v) : v.centre) - wanted.start);
    };
    double nearest = std::numeric_limits<double>::infinity();
    for (const std::size_t i : positions) nearest = std::min(nearest, distance(i));
    // Values at equal distance all stay, so a position without a twin number still selects its
    // twins.
    std::erase_if(positions, [&](std::size_t i) { return distance(i) > nearest; });
    return positions;
  }
  return select(isInside);
}

DimensionValue CubeDimension::Within(const DimensionValue& period) const {
  // A dimension may be coarser than the period. For yearly values without stated dates, March 2020
  // selects nothing, because the middle of the year is outside it; its first moment, however, lies
  // in the year 2020 and selects that.
  return Match(period).empty() ? DimensionValue{period.start, period.start} : period;
}

// Returns the position of the season to which a time belongs, at most one. Empty for other
// dimensions, for times without finite bounds, and for a period that is too long for the season.
std::vector<std::size_t> CubeDimension::SeasonsWith(const DimensionValue& time) const {
  if (!IsTime() || RECURRING(time.start) || !std::isfinite(time.start + time.end)) return {};
  if (!IsClimatology() && !IsRecurring()) return {};
  const SourceTime calendar = SourceTime::CalendarOf(*this);
  // The season after the last one is the first, hence the remainder.
  const auto seasonAt = [&](std::size_t i) { return Season(values[i], values[(i + 1) % values.size()], calendar); };
  const auto seasonsAt = [&](const DimensionValue& period) {
    const SourceTime::Place place = calendar.PlaceOf(period);
    std::vector<std::size_t> matches;
    for (std::size_t i = 0; i < values.size(); ++i) {
      const DimensionValue& value = values[i];
      // A recurring value is compared by number, and a season of a climatology by the dates and
      // hours that it covers.
      if (RECURRING(value.start) ? SeasonOf(period, value.start, calendar) == value.end : seasonAt(i).Holds(place))
        matches.push_back(i);
    }
    return matches;
  };
  // A period longer than a year is a season of another climatology.
  const bool isSeason = time.end - time.start > longestYear;
  const double date = std::isnan(time.centre) ? time.start : time.centre;
  // A season of several years is reduced to one date, since its middle could fall into a different
  // part of the year.
  const DimensionValue period = isSeason ? DimensionValue{date, date} : time;
  std::vector<std::size_t> found = seasonsAt(period);
  if (found.empty()) return found;
  // Seasons may overlap or recur in other years, so the nearest one counts.
  const auto distance = [&](std::size_t i) {
    const DimensionValue place = PlaceFunctionOf(*this)(values[i]);
    const double days = std::abs(DayInYear(calendar.PlaceOf(place)) - DayInYear(calendar.PlaceOf(period)));
    // Dates are compared around the turn of the year: 20 December and 5 January differ by 356 in
    // these numbers, which becomes 372 - 356 = 16. The distance in years only decides between
    // equal dates.
    return std::pair(std::min(days, daysOfYear - days), std::abs(PositionOf(place) - PositionOf(period)));
  };
  if (found.size() > 1) found = {std::ranges::min(found, {}, distance)};
  // The mean of a quarter is not that of a month, unless the dimension has no other months.
  const double start = values[found[0]].start;
  // For a season, the length within one year counts, not the span of years.
  const double length = isSeason ? Season(time, time, calendar).Length() : time.end - time.start;
  const double longest = longestPeriod * (RECURRING(start) ? LengthOfSeason(start) : seasonAt(found[0]).Length());
  // Tells whether a moment belongs to a season other than the one found.
  const auto isInOther = [&](double end) {
    const std::vector<std::size_t> matches = seasonsAt({end, end});
    return !matches.empty() && matches != found;
  };
  // Length alone does not exclude a period; one of its ends must also be in another season. The
  // last moment is tested instead of the end, because the end already belongs to what follows.
  if (length > longest && (isInOther(time.start) || isInOther(LastMomentOf(time)))) return {};
  return found;
}

CubeDimension* CubeVariable::Find(TextView dimension) { return FindDimension(dimensions, dimension); }
const CubeDimension* CubeVariable::Find(TextView dimension) const { return FindDimension(dimensions, dimension); }

CubeDimension* CubeVariable::Add(CubeDimension dimension) {
  // Time goes first and other dimensions go last. The order matters beyond display, because the
  // index of a slice is computed from it, with the last dimension varying fastest. The returned
  // pointer is valid until the list changes.
  const auto place = dimension.IsTime() ? dimensions.begin() : dimensions.end();
  return std::addressof(*dimensions.insert(place, std::move(dimension)));
}

bool CubeVariable::Remove(TextView dimension) {
  const CubeDimension* found = Find(dimension);
  // The pointer leads into the vector, so its distance from the data is the index to erase.
  if (found) dimensions.erase(dimensions.begin() + (found - dimensions.data()));
  return found != nullptr;
}

std::int64_t CubeVariable::SliceCount() const {
  // A variable without dimensions has no slices, although a selection counts it as one raster.
  std::int64_t count = dimensions.empty() ? 0 : 1;
  for (const CubeDimension& dimension : dimensions) count *= static_cast<std::int64_t>(dimension.values.size());
  return count;
}

CubeVariable* CubeInfo::Find(TextView variable) { return FindByName(variables, variable); }
const CubeVariable* CubeInfo::Find(TextView variable) const { return FindByName(variables, variable); }

std::int64_t CubeInfo::SliceCount() const {
  std::int64_t count = 0;
  for (const CubeVariable& variable : variables) count += variable.SliceCount();
  return count;
}

void CubeInfo::Add(const CubeInfo& other) {
  properties.Merge(other.properties);
  for (const CubeVariable& theirs : other.variables) {
    CubeVariable* variable = Find(theirs.name);
    if (!variable) {
      variables.push_back(theirs);
      continue;
    }
    variable->properties.Merge(theirs.properties);
    // A source that does not declare flags does not contradict one that does.
    for (std::size_t i = 0; i < std::min(variable->quantities.size(), theirs.quantities.size()); ++i)
      variable->quantities[i].kind = std::max(variable->quantities[i].kind, theirs.quantities[i].kind);
    for (const CubeDimension& added : theirs.dimensions) {
      CubeDimension* dimension = variable->Find(added.name);
      if (!dimension) {
        variable->Add(added);
        continue;
      }
      // The two lists are joined and sorted, which removes values that both sources have.
      // PutValues comes after the merge of properties, so that the flag for ranges describes the
      // joined list.
      std::vector<DimensionValue> values = dimension->values;
      values.insert(values.end(), added.values.begin(), added.values.end());
      SortValues(values);
      dimension->properties.Merge(added.properties);
      dimension->PutValues(std::move(values));
    }
  }
}

SliceDefinition CubeInfo::DefinitionOf(const Slice& slice) const {
  const CubeVariable& variable = variables[slice.variable];
  SliceDefinition definition{.entries = {}, .index = slice.index};
  for (std::size_t i = 0; i < variable.dimensions.size(); ++i) {
    const CubeDimension& dimension = variable.dimensions[i];
    definition.entries.push_back({variable.name, dimension.name, {dimension.values[slice.values[i]]}});
  }
  // Without this entry the definition would be empty, and an empty definition selects every
  // variable.
  if (variable.dimensions.empty()) definition.entries.push_back({variable.name});
  return definition;
}

double CubeInfo::PositionOf(const Slice& slice, TextView dimension) const {
  const CubeVariable& variable = variables[slice.variable];
  const CubeDimension* found = variable.Find(dimension);
  if (!found) return std::nan("");
  const std::size_t place = slice.values[static_cast<std::size_t>(found - variable.dimensions.data())];
  // The qualified name is needed because the member function of the same name hides the free one.
  return tovi::PositionOf(PlaceFunctionOf(*found)(found->values[place]));
}

// ---- selections

std::int64_t SliceSelection::OfVariable::RasterCount() const {
  // Starts at 1, so a variable without dimensions is one raster. One dimension without a selected
  // value makes the product 0.
  std::int64_t count = 1;
  for (const auto& ofDimension : positions) count *= static_cast<std::int64_t>(ofDimension.size());
  return count;
}

std::int64_t SliceSelection::SliceCount() const {
  std::int64_t count = 0;
  // Variables without dimensions are rasters but not slices, as in CubeVariable::SliceCount.
  for (const OfVariable& variable : variables) count += variable.positions.empty() ? 0 : variable.RasterCount();
  return count;
}

std::int64_t SliceSelection::RasterCount() const {
  std::int64_t count = 0;
  for (const OfVariable& variable : variables) count += variable.RasterCount();
  return count;
}

// Lists the combinations of selected values, variable by variable, until the limit for all
// variables together is reached. Every list of positions must have an element, which MatchSlices
// ensures by leaving out variables without a match.
std::vector<Slice> SliceSelection::Slices(std::size_t limit) const {
  std::vector<Slice> slices;
  for (const auto& [variable, positions, dimensionLengths, isRestricted] : variables) {
    std::vector<std::size_t> turn(positions.size());  // for each dimension, the index of the next selected value
    for (bool isDone = false; !isDone && slices.size() < limit;) {
      Slice slice{variable, {}, 0};
      std::size_t index = 0;
      for (std::size_t i = 0; i < positions.size(); ++i) {
        slice.values.push_back(positions[i][turn[i]]);
        // The index counts within the whole variable, not within the selection. With 12 times and
        // 3 depths, time 4 and depth 2 give 4 * 3 + 2 = 14, whatever else is selected.
        index = index * dimensionLengths[i] + slice.values.back();
      }
      slice.index = positions.empty() ? SliceDefinition::noIndex : static_cast<std::int32_t>(index);
      slices.push_back(std::move(slice));
      isDone = true;
      // Advances the last dimension, and carries to the one before when it returns to 0. When all
      // have returned, the variable is done; without dimensions, that is after one slice.
      for (std::size_t i = positions.size(); isDone && i-- > 0;) {
        turn[i] = (turn[i] + 1) % positions[i].size();
        isDone = turn[i] == 0;
      }
    }
  }
  return slices;
}

SliceSelection MatchSlices(const CubeInfo& cube, const SliceDefinition& definition, Matching matching) {
  const auto isNamed = [&](const SliceDefinition::Entry& entry) { return cube.Find(entry.variable) != nullptr; };
  // If there is only one variable, it matches any name in a definition made for another raster.
  const bool takesAnyName = cube.variables.size() == 1 && std::ranges::none_of(definition.entries, isNamed);
  SliceSelection selection;
  for (std::size_t i = 0; i < cube.variables.size(); ++i) {
    const CubeVariable& variable = cube.variables[i];
    SliceSelection::OfVariable chosen{i, {}, {}, {}};
    // A list that is absent differs from one that is present without positions: the latter means
    // that values were requested and none matched, which excludes the variable.
    std::vector<std::optional<std::vector<std::size_t>>> requested(variable.dimensions.size());  // empty: all
    // An empty definition addresses every variable.
    bool isAddressed = definition.entries.empty(), lacksDimension = false;
    for (const SliceDefinition::Entry& entry : definition.entries) {
      if (!takesAnyName && !IsAnyVariable(entry.variable) && entry.variable != variable.name) continue;
      isAddressed = true;
      // Such an entry selects the variable without restricting it.
      if (entry.dimension.empty()) continue;
      const CubeDimension* dimension = variable.Find(entry.dimension);
      lacksDimension |= !dimension;
      if (!dimension || entry.values.empty()) continue;
      auto& positions = requested[static_cast<std::size_t>(dimension - variable.dimensions.data())];
      if (!positions) positions.emplace();
      for (const DimensionValue& value : entry.values) {
        // Positions are added up, so values and entries for the same dimension are alternatives,
        // while different dimensions restrict each other.
        const std::vector<std::size_t> places = dimension->Match(value);
        positions->insert(positions->end(), places.begin(), places.end());
      }
    }
    if (!isAddressed || (lacksDimension && matching == Matching::Strict)) continue;
    for (std::size_t d = 0; d < variable.dimensions.size(); ++d) {
      const std::vector<DimensionValue>& all = variable.dimensions[d].values;
      std::vector<std::size_t> positions =
          requested[d] ? std::move(*requested[d]) : PositionsWhere(all, [](const DimensionValue&) { return true; });
      // With this comparison, only a strictly ascending list counts as sorted. Equal neighbours
      // lead to a sort that changes nothing, and the repetitions are then removed. Slices thus
      // follow the order of the cube, not that of the request.
      if (!std::ranges::is_sorted(positions, std::ranges::less_equal())) std::ranges::sort(positions);
      positions.erase(std::unique(positions.begin(), positions.end()), positions.end());
      chosen.dimensionLengths.push_back(all.size());
      chosen.isRestricted.push_back(requested[d].has_value());
      chosen.positions.push_back(std::move(positions));
    }
    // One dimension without a match is enough to leave the variable out.
    if (chosen.RasterCount() > 0) selection.variables.push_back(std::move(chosen));
  }
  return selection;
}

CubeInfo Subset(const CubeInfo& cube, const SliceSelection& selection) {
  CubeInfo cut{.properties = cube.properties};
  for (const auto& [index, positions, dimensionLengths, isRestricted] : selection.variables) {
    const CubeVariable& source = cube.variables[index];
    CubeVariable variable{source.name, {}, source.properties, source.slicesInBlock, source.quantities};
    for (std::size_t i = 0; i < positions.size(); ++i) {
      const CubeDimension& dimension = source.dimensions[i];
      // Positions are unique, so an equal count means that every value is selected, and the
      // dimension is taken unchanged.
      if (positions[i].size() == dimensionLengths[i]) {
        variable.dimensions.push_back(dimension);
        continue;
      }
      const auto valueAt = [&](std::size_t position) { return dimension.values[position]; };
      variable.dimensions.push_back({dimension.name, {}, dimension.properties});
      // The properties are copied before this call, which adapts them to the remaining values, for
      // example if no range is left.
      variable.dimensions.back().PutValues(ListOf(positions[i], valueAt));
    }
    cut.variables.push_back(std::move(variable));
  }
  return cut;
}

// Returns entries with the selected values, either of all dimensions or of those that the definition names.
static SliceDefinition EntriesOf(const CubeInfo& cube, const SliceSelection& selection, bool ofAllDimensions) {
  SliceDefinition exact;
  for (const auto& [index, positions, dimensionLengths, isRestricted] : selection.variables) {
    const CubeVariable& variable = cube.variables[index];
    const std::size_t before = exact.entries.size();
    for (std::size_t i = 0; i < positions.size(); ++i) {
      if (!ofAllDimensions && !isRestricted[i]) continue;
      const CubeDimension& dimension = variable.dimensions[i];
      SliceDefinition::Entry& entry = exact.entries.emplace_back(SliceDefinition::Entry{variable.name, dimension.name});
      for (const std::size_t position : positions[i]) entry.values.push_back(dimension.values[position]);
    }
    // A variable without entries is still named, or it would be lost from the definition. The
    // result is therefore empty only if the selection is, which ConstructQueryExpression relies
    // on.
    if (exact.entries.size() == before) exact.entries.push_back({variable.name});
  }
  return exact;
}

SliceDefinition Resolve(const CubeInfo& cube, const SliceDefinition& definition) {
  // Replaces the wanted values by the stored ones they match, so that the result can be compared
  // exactly. Dimensions that the definition does not restrict are left out.
  return EntriesOf(cube, MatchSlices(cube, definition), /*ofAllDimensions=*/false);
}

SliceDefinition DefinitionForSources(const CubeInfo& cube, const SliceDefinition& definition, bool wantsSeries) {
  const SliceSelection selection = MatchSlices(cube, definition);
  if (wantsSeries) return EntriesOf(cube, selection, /*ofAllDimensions=*/true);
  // One slice is enough here, so the others are not listed. Its definition also has its index.
  const std::vector<Slice> first = selection.Slices(/*limit=*/1);
  return first.empty() ? SliceDefinition() : cube.DefinitionOf(first.front());
}

}  // namespace tovi
