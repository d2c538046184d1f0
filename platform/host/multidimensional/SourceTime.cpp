/*
 * Converts between the numbers of a file's time axis, like 31 in "days since 1850-01-01", and the
 * times of this program. Parse reads the unit and the calendar into a scale. ToStdTime then goes
 * from a number through After to a moment and through TimeAt to a time; FromStdTime returns
 * through MomentOf and NumberOf. A moment is in milliseconds on the day numbers of its own
 * calendar, so moments of different calendars can't be compared. Between calendars, the written
 * date is kept, not the elapsed time.
 */
#include "platform/host/multidimensional/SourceTime.h"

#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/host/tables/Dates.h"
#include "platform/names/Names.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {
namespace {

using std::chrono::sys_days;

constexpr std::int64_t dayLength = 86400000, minuteLength = 60000;
// In calendars with months of 30 days, 29 and 30 February can be missing in the Gregorian month. These two days become
// the last minute of its last day, so that distinct times stay distinct.
constexpr std::int64_t shorteningOfMissingDays = 2 * dayLength / minuteLength;

// Rounds down also for negative numbers, for a positive `b`. One millisecond before day 0 is thus
// on day -1, where plain division would give day 0.
std::int64_t FloorDivide(std::int64_t a, std::int64_t b) { return a / b - (a % b < 0 ? 1 : 0); }

struct UnitName {
  TextView name;
  toviTimeUnits unit;
};
// As written in files. StringToTimeUnits knows the full names.
constexpr UnitName abbreviations[] = {
    {u"ms", toviTimeMilliseconds}, {u"msec", toviTimeMilliseconds}, {u"msecs", toviTimeMilliseconds},
    {u"s", toviTimeSeconds},       {u"sec", toviTimeSeconds},       {u"secs", toviTimeSeconds},
    {u"min", toviTimeMinutes},     {u"mins", toviTimeMinutes},      {u"h", toviTimeHours},
    {u"hr", toviTimeHours},        {u"hrs", toviTimeHours},         {u"d", toviTimeDays},
    {u"yr", toviTimeYears},        {u"yrs", toviTimeYears},
};

// These units are shorter than those of toviTimeUnits, so Parse counts them in milliseconds and
// keeps the length as a factor.
struct PartOfMillisecond {
  TextView name;
  double length;  // in milliseconds
};
constexpr PartOfMillisecond partsOfMillisecond[] = {
    {u"us", 1e-3}, {u"microsec", 1e-3}, {u"microsecs", 1e-3}, {u"microsecond", 1e-3}, {u"microseconds", 1e-3},
    {u"ns", 1e-6}, {u"nanosec", 1e-6},  {u"nanosecs", 1e-6},  {u"nanosecond", 1e-6},  {u"nanoseconds", 1e-6},
};

// Units of numbers that are written dates, and the units of the same times as steps.
constexpr std::pair<TextView, TextView> writtenDates[] = {
    {u"day as %Y%m%d.%f", u"days since 1970-01-01"}, {u"month as %Y%m.%f", u"months since 1970-01-01"},
    {u"year as %Y.%f", u"years since 1970-01-01"},   {u"YYYYMMDD", u"days since 1970-01-01"},
    {u"YYYYMM", u"months since 1970-01-01"},         {u"YYYY", u"years since 1970-01-01"},
};

// Reads hours, minutes and seconds, like "1:30" or "0130".
bool ParseLength(TextView text, std::int64_t& milliseconds) {
  // The first field is in hours, and the unit shrinks by 60 with each further one: "1:30" is
  // 3600000 + 30 × 60000 = 5400000.
  std::int64_t unit = 3600000;
  milliseconds = 0;
  std::vector<String> fields = Split(text, u":");
  // Without a colon, the last two digits are minutes, so "0130" equals "01:30". Up to two digits,
  // like "12", remain hours.
  if (fields.size() == 1 && text.size() > 2 && text.find(u'.') == TextView::npos)
    fields = {String(text.substr(0, text.size() - 2)), String(text.substr(text.size() - 2))};
  for (const String& field : fields) {
    double number = 0;
    // One limit serves all fields. It admits 60, as in a leap second.
    if (!ParseNumber(field, number) || number < 0 || number >= 61) return false;
    milliseconds += std::llround(number * static_cast<double>(unit));
    unit /= 60;
  }
  return !fields.empty() && fields.size() <= 3;
}

// Parses what follows the date in "1800-1-1 00:00:0.0 +1:00" or "… UTC". Returns the time in UTC, in milliseconds, so a
// zone of +1:00 is subtracted.
bool ParseClock(TextView text, std::int64_t& out) {
  // The clock ends at the first character that can't belong to it. For "00:00:0.0 +1:00", the rest
  // is the zone "+1:00", and the result is -3600000. If there is no such character, the minimum
  // turns npos into the length.
  const std::size_t end = std::min(text.find_first_not_of(u"0123456789.:"), text.size());
  TextView zone = Trim(text.substr(end));
  out = 0;
  // A text that begins with the zone has no clock and means midnight.
  if (end > 0 && !ParseLength(text.substr(0, end), out)) return false;
  if (zone.empty() || EqualNoCase(zone, u"UTC") || EqualNoCase(zone, u"GMT") || EqualNoCase(zone, u"Z")) return true;
  // A zone without a sign counts as east, like one with "+".
  const bool isWest = zone.front() == u'-';
  if (isWest || zone.front() == u'+') zone.remove_prefix(1);
  std::int64_t length = 0;
  if (!ParseLength(zone, length)) return false;
  out += isWest ? length : -length;
  return true;
}

// Returns the day number of a date in the Julian calendar, on the scale of sys_days. Richards, "Calendars", in the
// Explanatory Supplement to the Astronomical Almanac (2013), chapter 15.
std::int64_t DaysFromJulian(std::int64_t year, unsigned month, unsigned day) {
  // `a` is 1 for January and February, which thereby count as months 10 and 11 of the year before.
  // The leap day is then the last day of a year and moves no other month.
  const std::int64_t a = (14 - static_cast<std::int64_t>(month)) / 12;
  const std::int64_t y = year + 4800 - a, m = static_cast<std::int64_t>(month) + 12 * a - 3;
  // The leap years are rounded down for negative `y` too. 19 December 1969 gives 0, as the
  // Gregorian calendar calls this day 1 January 1970.
  return day + (153 * m + 2) / 5 + 365 * y + (y >= 0 ? y / 4 : (y - 3) / 4) - 32083 - 2440588;
}

std::int64_t DaysFromGregorian(std::int64_t year, unsigned month, unsigned day) {
  const std::chrono::year_month_day date(std::chrono::year(static_cast<int>(year)), std::chrono::month(month),
                                         std::chrono::day(day));
  return sys_days(date).time_since_epoch().count();
}

// The first day of the Gregorian calendar; the day before is 4 October in the Julian one.
// DayNumber and DateOf must use the same limit to remain inverse to each other.
const std::int64_t gregorianReform = DaysFromGregorian(1582, 10, 15);

// In milliseconds, in the order of toviTimeUnits. Approximate for calendar units; an unknown unit counts as days.
double LengthOf(toviTimeUnits unit) {
  // Indexed by the unit. For months and longer units, the lengths serve only as an estimate, as in
  // ToStdTime's limit and NumberOf's first guess; exact steps come from AfterMonths.
  constexpr double lengths[] = {dayLength,
                                1,
                                1e3,
                                6e4,
                                3.6e6,
                                dayLength,
                                7.0 * dayLength,
                                30.0 * dayLength,
                                365.0 * dayLength,
                                3653.0 * dayLength,
                                36525.0 * dayLength};
  return lengths[unit];
}

// For years without a leap day; SourceTime::LengthOf decides about February itself.
constexpr unsigned monthLengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};

std::int64_t LengthOfGregorianMonth(std::int64_t year, unsigned month) {
  // For December, 12 % 12 + 1 is January, which belongs to the next year.
  return DaysFromGregorian(month == 12 ? year + 1 : year, month % 12 + 1, 1) - DaysFromGregorian(year, month, 1);
}

}  // namespace

// The abbreviations go first, and what they lack is left to StringToTimeUnits.
toviTimeUnits SourceTimeUnit(TextView text) {
  for (const UnitName& known : abbreviations)
    if (EqualNoCase(known.name, text)) return known.unit;
  return StringToTimeUnits(text);
}

// Returns the number of months in a calendar unit; 0 for units of constant length.
static std::int64_t MonthsIn(toviTimeUnits unit) {
  constexpr std::int64_t months[] = {0, 0, 0, 0, 0, 0, 0, 1, 12, 120, 1200};
  return months[unit];
}

double DaysIn(toviTimeUnits unit) {
  // The mean month of 30.4375 days makes a year 365.25 days, unlike the 365 in LengthOf.
  constexpr double monthLength = 365.25 / 12;
  const std::int64_t months = MonthsIn(unit);
  return months > 0 ? static_cast<double>(months) * monthLength : LengthOf(unit) / dayLength;
}

// The comparison with UnitOfSteps works because that function returns its argument unchanged
// unless the unit stands for written dates.
bool SourceTime::LooksLikeTime(TextView unit) {
  return FindNoCase(unit, u" since ") >= 0 || FindNoCase(unit, u" as %Y") >= 0 || UnitOfSteps(unit) != unit ||
         EqualNoCase(Trim(unit), unitOfGrib);
}

TextView SourceTime::UnitOfSteps(TextView unit) {
  for (const auto& [written, steps] : writtenDates)
    if (EqualNoCase(Trim(unit), written)) return steps;
  return unit;
}

// Reduces spellings to a common form before looking them up: "365-Days" becomes "365days",
// "365day" and "365". The "s" must be removed before "day", or "days" would remain. An unknown
// name is returned trimmed, for Parse to judge. The result refers to the table or the argument,
// not to the local `written`.
TextView SourceTime::UsualCalendar(TextView calendar) {
  static constexpr std::pair<TextView, TextView> names[] = {
      {u"360", u"360_day"},
      {u"365", u"365_day"},
      {u"366", u"366_day"},
      {u"noleap", u"noleap"},
      {u"allleap", u"all_leap"},
      {u"prolepticgregorian", u"proleptic_gregorian"},
      {u"gregorianproleptic", u"proleptic_gregorian"},
  };
  String written = MakeLower(calendar);
  std::erase_if(written, [](char16_t c) { return c == u'_' || c == u'-' || c == u' '; });
  for (const TextView unit : {u"s", u"day"})
    if (written.ends_with(unit)) written.resize(written.size() - unit.size());
  const auto known = std::ranges::find(names, written, &std::pair<TextView, TextView>::first);
  return known == std::end(names) ? Trim(calendar) : known->second;
}

// ---- the calendars' own day numbers

std::int64_t SourceTime::YearLengthInDays() const {
  // Valid only if HasEqualYears; other calendars would get 360 as well.
  return m_calendar == Calendar::NoLeap ? 365 : m_calendar == Calendar::AllLeap ? 366 : 360;
}

// These calendars count days from 1 January of the year 0, the others from 1 January 1970. A day
// number therefore means something only together with its calendar.
bool SourceTime::HasEqualYears() const {
  return m_calendar == Calendar::NoLeap || m_calendar == Calendar::AllLeap || m_calendar == Calendar::Days360;
}

// The month must be from 1 to 12, as it is an index.
unsigned SourceTime::LengthOf(std::int64_t year, unsigned month) const {
  if (m_calendar == Calendar::Days360) return 30;
  if (month != 2) return monthLengths[month - 1];
  if (m_calendar == Calendar::AllLeap) return 29;
  if (m_calendar == Calendar::NoLeap) return 28;
  // The standard calendar follows the Julian rule up to 1582: February has 29 days in 1500, but 28
  // in 1900.
  const bool isJulian = m_calendar == Calendar::Julian || (m_calendar == Calendar::Standard && year <= 1582);
  return year % 4 == 0 && (isJulian || year % 100 != 0 || year % 400 == 0) ? 29 : 28;
}

// In a calendar of 360 days, 1 March 2000 is 2000 × 360 + 30 + 30 = 720060.
std::int64_t SourceTime::DayNumber(const Date& date) const {
  if (HasEqualYears()) {
    std::int64_t days = date.year * YearLengthInDays() + date.day - 1;
    for (unsigned month = 1; month < date.month; ++month) days += LengthOf(date.year, month);
    return days;
  }
  if (m_calendar == Calendar::Julian) return DaysFromJulian(date.year, date.month, date.day);
  const std::int64_t days = DaysFromGregorian(date.year, date.month, date.day);
  // The ten dates from 5 to 14 October 1582 don't exist in the standard calendar. They get the
  // Julian number, which belongs to a later date, and MomentOf recognizes them by that.
  return m_calendar == Calendar::Standard && days < gregorianReform ? DaysFromJulian(date.year, date.month, date.day)
                                                                    : days;
}

// The inverse of DayNumber. With 360 days, 720060 is the year 2000 with 60 days left; two months
// take them up, which leaves 1 March.
SourceTime::Date SourceTime::DateOf(std::int64_t dayNumber) const {
  if (HasEqualYears()) {
    // Rounding down keeps the rest from being negative for days before the year 0, as the loop
    // needs.
    const std::int64_t year = FloorDivide(dayNumber, YearLengthInDays());
    std::int64_t day = dayNumber - year * YearLengthInDays();
    unsigned month = 1;
    for (; day >= LengthOf(year, month); ++month) day -= LengthOf(year, month);
    return {year, month, static_cast<unsigned>(day) + 1};
  }
  if (m_calendar == Calendar::Julian || (m_calendar == Calendar::Standard && dayNumber < gregorianReform)) {
    // Here, years begin with March, and four of them have 1461 days.
    const std::int64_t marchDay = dayNumber - DaysFromJulian(0, 3, 1), year = FloorDivide(4 * marchDay + 3, 1461);
    // Day 31 after 1 March gives (5 × 31 + 2) / 153 = 1, which is April, and the next line
    // subtracts the 31 days before it.
    const std::int64_t day = marchDay - FloorDivide(1461 * year, 4), month = (5 * day + 2) / 153;  // 0: March
    // Months 10 and 11 are January and February, which belong to the next ordinary year.
    return {month < 10 ? year : year + 1, static_cast<unsigned>(month < 10 ? month + 3 : month - 9),
            static_cast<unsigned>(day - (153 * month + 2) / 5) + 1};
  }
  const std::chrono::year_month_day date{sys_days(std::chrono::days(dayNumber))};
  return {static_cast<int>(date.year()), static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day())};
}

// ---- reading the unit

bool SourceTime::Parse(TextView unit, TextView calendar, SourceTime& out) {
  static constexpr std::pair<TextView, Calendar> calendars[] = {
      {u"standard", Calendar::Standard},
      {u"gregorian", Calendar::Standard},
      {u"proleptic_gregorian", Calendar::Proleptic},
      {u"julian", Calendar::Julian},
      {u"noleap", Calendar::NoLeap},
      {u"365_day", Calendar::NoLeap},
      {u"all_leap", Calendar::AllLeap},
      {u"366_day", Calendar::AllLeap},
      {u"360_day", Calendar::Days360},
      {u"none", Calendar::Standard},
  };
  // A unit of written dates is parsed as the steps it corresponds to. The flag makes ToStdTime
  // convert the date to such steps first. The recursion ends, because the units of steps aren't in
  // the list of written dates.
  if (const TextView steps = UnitOfSteps(unit); steps != unit) {
    const bool isKnown = Parse(steps, calendar, out);
    if (isKnown) out.m_numbersAreDates = true;
    return isKnown;
  }
  SourceTime parsed;
  // This unit has no " since " and would fail below. Its calendar argument is ignored.
  if (EqualNoCase(Trim(unit), unitOfGrib)) {
    parsed.m_unit = toviTimeSeconds;
    out = parsed;
    return true;
  }
  const std::ptrdiff_t since = FindNoCase(unit, u" since ");
  if (since < 0) return false;
  const TextView step = Trim(unit.substr(0, static_cast<std::size_t>(since)));
  parsed.m_unit = SourceTimeUnit(step);
  for (const PartOfMillisecond& known : partsOfMillisecond)
    if (EqualNoCase(known.name, step)) {
      // Numbers are later multiplied by the factor: 1500 microseconds are 1.5 milliseconds.
      parsed.m_unit = toviTimeMilliseconds;
      parsed.m_unitsPerStep = known.length;
    }
  if (parsed.m_unit == toviTimeUnknown) return false;

  parsed.m_calendar = Calendar::Standard;  // the default without a name
  // An unknown calendar fails instead of counting as the standard one, because its dates would be
  // wrong without notice.
  if (const TextView name = UsualCalendar(calendar); !name.empty()) {
    const auto known = std::ranges::find_if(calendars, [&](const auto& c) { return EqualNoCase(c.first, name); });
    if (known == std::end(calendars)) return false;
    parsed.m_calendar = known->second;
  }

  // The day ends at the first blank or "T"; a year may be negative.
  TextView reference = Trim(unit.substr(static_cast<std::size_t>(since) + 7));  // after " since "
  const std::size_t end = reference.find_first_of(u" Tt");
  const TextView day = reference.substr(0, end);
  const std::vector<String> fields = Split(day, u"-/");
  // A reference may lack its month and day: "days since 1900" starts on 1 January.
  double numbers[3] = {0, 1, 1};
  if (fields.empty() || fields.size() > 3) return false;
  for (std::size_t i = 0; i < fields.size(); ++i)
    if (!ParseNumber(fields[i], numbers[i]) || numbers[i] != std::floor(numbers[i])) return false;
  // The sign is taken from the text, since "-" also separates the fields.
  double year = day.front() == u'-' ? -numbers[0] : numbers[0];
  // In these calendars, the year -1 is before the year 1; the others have a year 0, as in astronomy.
  if (year < 0 && (parsed.m_calendar == Calendar::Standard || parsed.m_calendar == Calendar::Julian)) ++year;
  // The month must be checked before LengthOf uses it as an index below.
  if (std::abs(year) > 9999 || numbers[1] < 1 || numbers[1] > 12 || numbers[2] < 1) return false;
  parsed.m_referenceDate = {static_cast<std::int64_t>(year), static_cast<unsigned>(numbers[1]), 1};
  // The day is compared with the month of this calendar, so 30 February is accepted for 360 days
  // and refused elsewhere.
  if (numbers[2] > parsed.LengthOf(parsed.m_referenceDate.year, parsed.m_referenceDate.month)) return false;
  parsed.m_referenceDate.day = static_cast<unsigned>(numbers[2]);
  if (end != TextView::npos && !ParseClock(Trim(reference.substr(end + 1)), parsed.m_referenceMilliseconds))
    return false;
  // `out` is assigned only on success, which lets CalendarOf keep its default after a failure.
  out = parsed;
  return true;
}

// ---- numbers to times

SourceTime::Moment SourceTime::AfterMonths(std::int64_t months) const {
  // Months are numbered from January of the year 0.
  const std::int64_t month = m_referenceDate.year * 12 + m_referenceDate.month - 1 + months;
  // Negative months round down: -1 gives the year -1, and the next line makes it December.
  Date date{month >= 0 ? month / 12 : (month - 11) / 12, 0, m_referenceDate.day};
  date.month = static_cast<unsigned>(month - date.year * 12) + 1;
  // One month after 31 January is the last day of February. As each step starts from the reference
  // and not from the step before, two months after it is 31 March again.
  date.day = std::min(date.day, LengthOf(date.year, date.month));
  return DayNumber(date) * dayLength + m_referenceMilliseconds;
}

std::int64_t SourceTime::MonthsOfUnit() const { return MonthsIn(m_unit); }

SourceTime::Moment SourceTime::After(double value) const {
  // Units of constant length are multiplied. For calendar units, a fraction is a share of the
  // particular month or year: 1.5 months since 1 January 2001 are 14 of February's 28 days after 1
  // February, so 15 February.
  const std::int64_t months = MonthsOfUnit();
  if (months == 0)
    return DayNumber(m_referenceDate) * dayLength + m_referenceMilliseconds +
           std::llround(value * tovi::LengthOf(m_unit));
  const double whole = std::floor(value);
  const Moment from = AfterMonths(static_cast<std::int64_t>(whole) * months);
  const Moment next = AfterMonths((static_cast<std::int64_t>(whole) + 1) * months);
  return from + std::llround((value - whole) * static_cast<double>(next - from));
}

double SourceTime::StepsToWrittenDate(double writtenDate) const {
  // A year keeps its fraction, so 2000.5 becomes 30.5 steps from 1970.
  if (m_unit == toviTimeYears) return writtenDate - static_cast<double>(m_referenceDate.year);
  const double whole = std::floor(writtenDate);
  // Written this way, the condition also refuses NaN, and it keeps the conversion to an integer in
  // range.
  if (!(whole > 0 && whole < 1e8)) return std::nan("");
  const bool isMonth = m_unit == toviTimeMonths;
  // like 20200131; a month counts as its first day
  const std::int64_t digits = static_cast<std::int64_t>(whole) * (isMonth ? 100 : 1) + (isMonth ? 1 : 0);
  // 20200131 splits into 2020, 1 and 31. A month like 202003 has become 20200301 before.
  const Date date{digits / 10000, static_cast<unsigned>(digits / 100 % 100), static_cast<unsigned>(digits % 100)};
  if (date.month < 1 || date.month > 12 || date.day < 1 || date.day > LengthOf(date.year, date.month))
    return std::nan("");
  // Months subtract only the year of the reference, because the references in writtenDates are in
  // January.
  const std::int64_t steps =
      isMonth ? (date.year - m_referenceDate.year) * 12 + date.month - 1 : DayNumber(date) - DayNumber(m_referenceDate);
  // The fraction is a part of the day or month: 20200131.5 is noon.
  return static_cast<double>(steps) + (writtenDate - whole);
}

double SourceTime::ToStdTime(double value) const {
  constexpr double furthest = 4e6 * dayLength;  // about 11,000 years from the reference
  // After expects steps of m_unit, so written dates and short units are converted first.
  value = m_numbersAreDates ? StepsToWrittenDate(value) : value * m_unitsPerStep;
  // The negated comparison also catches NaN and infinity. The limit keeps the integer arithmetic
  // in After from overflowing.
  if (!(std::abs(value * tovi::LengthOf(m_unit)) < furthest)) return std::nan("");
  return TimeAt(After(value));
}

// Carries the date over by its year and month, and adds the time passed since the month began to
// the first of the same Gregorian month.
double SourceTime::TimeAt(Moment moment) const {
  const std::int64_t day = FloorDivide(moment, dayLength);
  const Date date = DateOf(day);
  const std::int64_t length = LengthOfGregorianMonth(date.year, date.month) * dayLength;
  std::int64_t passed = (static_cast<std::int64_t>(date.day) - 1) * dayLength + moment - day * dayLength;
  // 30 February 2001 begins 29 days into a month of 28. The one day beyond its end shrinks by 2880
  // to 30 seconds, so the result is 28 February, 23:59:30.
  if (m_calendar == Calendar::Days360 && passed >= length)
    passed = length - minuteLength + (passed - length) / shorteningOfMissingDays;
  // The minimum puts other missing days, like 29 February 2001 with leap days in all years, on the
  // last millisecond of the month.
  return FromTimePoint(sys_days(std::chrono::days(DaysFromGregorian(date.year, date.month, 1))) +
                       std::chrono::milliseconds(std::min(passed, length - 1)));
}

// The inverse of TimeAt; empty if the calendar lacks the date. It must undo the two special cases
// at the end of February before it can treat a time as an ordinary date.
std::optional<SourceTime::Moment> SourceTime::MomentOf(double time) const {
  const TimePoint point = ToTimePoint(time);
  const auto day = std::chrono::floor<std::chrono::days>(point);
  const std::chrono::year_month_day ours(day);
  const Date date{static_cast<int>(ours.year()), static_cast<unsigned>(ours.month()),
                  static_cast<unsigned>(ours.day())};
  const std::int64_t length = LengthOfGregorianMonth(date.year, date.month), clock = (point - day).count();
  // `rest` is the time since 23:59. Only in the last minute of a shorter February does it stand
  // for the missing days.
  if (const std::int64_t rest = clock - (dayLength - minuteLength);
      m_calendar == Calendar::Days360 && length < 30 && date.day == length && rest >= 0) {
    // For 23:59:30 on 28 February 2001, 30 seconds × 2880 are one day after the 29th, which is 30
    // February. In a leap year just one day is missing, so half of the minute suffices and the
    // minimum limits the rest.
    const Moment missingDay = DayNumber({date.year, date.month, date.day + 1});
    const Moment moment = std::min(missingDay * dayLength + rest * shorteningOfMissingDays,
                                   DayNumber({date.year, date.month, 30}) * dayLength + dayLength - 1);
    // Several moments share a millisecond. If one of them is a whole minute, that one is meant.
    const Moment minute = FloorDivide(moment + minuteLength / 2, minuteLength) * minuteLength;
    return TimeAt(minute) == time ? minute : moment;
  }
  // TimeAt returns the last millisecond of a month for a leap day that the Gregorian month lacks.
  const bool isAtEndOfMonth = date.day == length && clock == dayLength - 1;
  if (isAtEndOfMonth && LengthOf(date.year, date.month) > date.day)
    return DayNumber({date.year, date.month, date.day + 1}) * dayLength;
  const std::int64_t number = DayNumber(date);
  // A date that the calendar lacks comes back as another one: with 360 days, 31 January has the
  // number of 1 February.
  return DateOf(number) == date ? std::optional(number * dayLength + clock) : std::nullopt;
}

// Replaces a missing date by the end of the closest earlier day that exists. With 360 days, 31
// January becomes the last millisecond of 30 January. Periods need this, because their limits may
// fall on such a date.
SourceTime::Moment SourceTime::LastMomentUpTo(double time) const {
  for (double day = std::floor(time);; --day) {
    if (const std::optional<Moment> moment = MomentOf(time)) return *moment;
    time = FromTimePoint(ToTimePoint(day) - std::chrono::milliseconds(1));
  }
}

SourceTime::Moment SourceTime::MiddleOf(const DimensionValue& period) const {
  const Moment start = LastMomentUpTo(period.start);
  // The half is taken in the calendar's own days. From 1 January to 1 March are 60 days in a
  // calendar of 360, so the middle is 1 February.
  return period.end == period.start ? start : start + (LastMomentUpTo(period.end) - start) / 2;
}

// Gives NaN for a date that the calendar lacks, where the functions for periods move to an earlier
// day.
double SourceTime::FromStdTime(double time) const {
  const std::optional<Moment> moment = MomentOf(time);
  return moment ? NumberOf(*moment) : std::nan("");
}

double SourceTime::FromPeriod(const DimensionValue& period) const {
  const Moment middle = MiddleOf(period);
  // A stated centre goes first, unless it is the middle anyway. Then the moment is used directly,
  // since a time may stand for several moments and converting it back could lose precision.
  return std::isnan(period.centre) || period.centre == TimeAt(middle) ? NumberOf(middle) : FromStdTime(period.centre);
}

// The inverse of After, without the conversion of written dates.
double SourceTime::NumberOf(Moment moment) const {
  const std::int64_t months = MonthsOfUnit();
  if (months == 0)
    return static_cast<double>(moment - DayNumber(m_referenceDate) * dayLength - m_referenceMilliseconds) /
           tovi::LengthOf(m_unit) / m_unitsPerStep;
  const auto after = [&](double steps) { return AfterMonths(static_cast<std::int64_t>(steps) * months); };
  // The estimate may be off, as months differ in length. The two loops move it until `moment` lies
  // from the beginning of step `whole` up to, but not including, that of the next.
  double whole = std::floor(static_cast<double>(moment - after(0)) / tovi::LengthOf(m_unit));  // approximately
  while (after(whole) > moment) --whole;
  while (after(whole + 1) <= moment) ++whole;
  // 15 February 2001 is 14 of 28 days into step 1 from 1 January, which gives 1.5, as in After.
  return whole + static_cast<double>(moment - after(whole)) / static_cast<double>(after(whole + 1) - after(whole));
}

// ---- periods

SourceTime::Place SourceTime::PlaceOf(const DimensionValue& period) const {
  constexpr double hourLength = 3600000;
  // The middle decides, because a mean over a month often ends at the first moment of the next
  // one.
  const Moment moment = MiddleOf(period);
  const std::int64_t day = FloorDivide(moment, dayLength);
  const Date date = DateOf(day);
  constexpr std::int64_t leapYear = 2000;  // a leap year, so that a date has the same number in all years
  // 1 March has the number 61 also in years without a leap day, except in the calendar that has no
  // leap days, where it is 60.
  const std::int64_t dayOfYear = DayNumber({leapYear, date.month, date.day}) - DayNumber({leapYear, 1, 1}) + 1;
  return {date.month, date.day, static_cast<unsigned>(dayOfYear),
          static_cast<double>(moment - day * dayLength) / hourLength};
}

double SourceTime::DayOrMonthAt(double time, toviTimeUnits unit) const {
  const Date date = DateOf(FloorDivide(LastMomentUpTo(time), dayLength));
  // Multiplying by 31 leaves room for the longest month, so numbers ascend with the date and
  // differ between days. They are for comparison, and their differences are no numbers of days.
  const std::int64_t month = date.year * 12 + date.month;
  return static_cast<double>(unit == toviTimeMonths ? month : month * 31 + date.day);
}

bool SourceTime::HasSameDatesAs(const SourceTime& other) const {
  // The standard, proleptic and Julian calendars count as having the same dates, although their
  // leap years differ in some centuries.
  return m_calendar == other.m_calendar || !(HasEqualYears() || other.HasEqualYears());
}

// The time itself becomes the number 0 of the new scale, with the clock kept. If the calendar
// lacks its date, the scale starts at the last moment before it.
SourceTime SourceTime::StepsFrom(double time, toviTimeUnits unit) const {
  const Moment moment = LastMomentUpTo(time);
  const std::int64_t day = FloorDivide(moment, dayLength);
  SourceTime steps;
  steps.m_calendar = m_calendar;
  steps.m_unit = unit;
  steps.m_referenceDate = DateOf(day);
  steps.m_referenceMilliseconds = moment - day * dayLength;
  return steps;
}

// Rounds the start down to a whole unit: 10:45 becomes 10:00 for hours and midnight for days or
// longer units.
SourceTime SourceTime::StepsFromBeginning(double time, toviTimeUnits unit) const {
  SourceTime steps = StepsFrom(time, unit);
  // Relies on the order of toviTimeUnits, in which the units shorter than a day precede days.
  const bool isPartOfDay = unit != toviTimeUnknown && unit < toviTimeDays;
  steps.m_referenceMilliseconds -=
      steps.m_referenceMilliseconds % (isPartOfDay ? std::llround(tovi::LengthOf(unit)) : dayLength);
  if (steps.MonthsOfUnit() > 0) steps.m_referenceDate.day = 1;
  // Units longer than a month start on 1 January of the same year, even decades and centuries.
  if (steps.MonthsOfUnit() > 1) steps.m_referenceDate.month = 1;
  return steps;
}

// ---- texts

HRESULT SourceTime::FromText(TextView text, double& start, double& end) const {
  NamedTime named;
  // The date must exist in this calendar: 30 February is valid with 360 days, but 31 January is
  // not.
  if (!ReadNamedTime(WithDateSeparators(text), named) || named.day > LengthOf(named.year, named.month))
    return E_INVALIDARG;
  const Date date{named.year, named.month, named.day};
  const Moment moment = DayNumber(date) * dayLength + named.clock.count();
  // A December also ends with the year, as there is no month 13 to ask for.
  const bool isYear = named.span == NamedTime::Year || (named.span == NamedTime::Month && date.month == 12);
  const Moment next = dayLength * (isYear                           ? DayNumber({date.year + 1, 1, 1})
                                   : named.span == NamedTime::Month ? DayNumber({date.year, date.month + 1, 1})
                                                                    : DayNumber(date) + 1);
  start = TimeAt(moment);
  // The day, month or year lasts until the next one begins, so it includes days that only the Gregorian calendar has.
  end =
      named.span == NamedTime::Moment ? start : FromTimePoint(ToTimePoint(TimeAt(next)) - std::chrono::milliseconds(1));
  return S_OK;
}

String SourceTime::ToText(double time) const {
  const std::optional<Moment> moment = MomentOf(time);
  // A time that the calendar can't express is still written, as an ordinary date.
  if (!moment) return TimeToString(time);
  const std::int64_t day = FloorDivide(*moment, dayLength);
  const Date date = DateOf(day);
  return tovi::ToText(
      {static_cast<int>(date.year), date.month, date.day, std::chrono::milliseconds(*moment - day * dayLength)});
}

// Empty if the unit can't be read or the calendar is unknown.
std::optional<SourceTime> SourceTime::Of(const CubeDimension& dimension) {
  SourceTime scale;
  const bool isKnown =
      Parse(dimension.properties.Text(c_name_MdInfo_Dimension_Unit), dimension.properties.Text(u"calendar"), scale);
  return isKnown ? std::optional(scale) : std::nullopt;
}

SourceTime SourceTime::CalendarOf(const CubeDimension& dimension) {
  // The stated scale goes first. Otherwise the calendar alone is combined with our own unit, so
  // that dates are still counted by its rules.
  if (const std::optional<SourceTime> stated = Of(dimension)) return *stated;
  const String calendar = dimension.properties.Text(u"calendar");
  SourceTime scale;
  // If this fails, `scale` keeps its default, because Parse leaves its output alone.
  if (!calendar.empty()) Parse(unitOfStdTime, calendar, scale);
  return scale;
}

constexpr const char16_t* ourCalendar = u"proleptic_gregorian";

void DeclareStdTime(CubeDimension& dimension) {
  dimension.properties.Put(c_name_MdInfo_Dimension_Unit, Variant(unitOfStdTime));
  dimension.properties.Put(u"calendar", Variant(ourCalendar));
}

// The texts must match exactly those of DeclareStdTime, so another spelling of the same calendar
// doesn't count.
bool DeclaresStdTime(const CubeDimension& dimension) {
  return dimension.properties.Text(c_name_MdInfo_Dimension_Unit) == unitOfStdTime &&
         dimension.properties.Text(u"calendar") == ourCalendar;
}

// The dimension's calendar goes first. A date it lacks, like 31 January with 360 days, is then
// read with the default calendar.
HRESULT TimeFromText(const CubeDimension& dimension, TextView text, double& start, double& end) {
  const SourceTime standard, ofDimension = SourceTime::Of(dimension).value_or(standard);
  return Succeeded(ofDimension.FromText(text, start, end)) ? S_OK : standard.FromText(text, start, end);
}

String TimeToText(const CubeDimension& dimension, double time) {
  return SourceTime::Of(dimension).value_or(SourceTime()).ToText(time);
}

String DateToText(const CubeDimension& dimension, double time) {
  const String text = TimeToText(dimension, time);
  // Midnight is cut off, so a whole day appears as a date. For other times, nothing is found and
  // the text stays complete.
  return text.substr(0, text.find(u"T00:00:00"));
}

// Starts a scale at `time` and reads `count` as a number on it, so months follow the calendar: one
// month after 31 January is the end of February. A result too far away is NaN, as in ToStdTime.
double AddTime(double time, double count, toviTimeUnits unit) {
  return SourceTime().StepsFrom(time, unit).ToStdTime(count);
}

}  // namespace tovi
