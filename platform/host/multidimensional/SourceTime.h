// Times in climate and forecast files: numbers with a unit like "days since 1850-01-01" and a calendar, or written
// dates, like 18500131.5 with the unit "day as %Y%m%d.%f".
#pragma once

#include "platform/host/multidimensional/StdTime.h"

namespace tovi {

// GDAL's name for "seconds since 1970-01-01" in GRIB files, which other programs do not know.
inline constexpr TextView unitOfGrib = u"sec UTC";

// The standard name of the dimension that tells how long after the start of its run a forecast is valid.
inline constexpr const char16_t* forecastPeriodName = u"forecast_period";

// Reads the name of a time unit, in full or as files abbreviate it, like "yr" or "hrs".
toviTimeUnits SourceTimeUnit(TextView text);
// Returns the mean length of the unit in days; years have 365.25 days.
double DaysIn(toviTimeUnits unit);

struct CubeDimension;
struct DimensionValue;

class SourceTime {
 public:
  // Returns the time scale of a dimension's source, which its unit and calendar describe; empty if there is none. The
  // dimension's values are already converted to the scale of StdTime.
  static std::optional<SourceTime> Of(const CubeDimension& dimension);
  // Returns a scale with the dimension's calendar, or the Gregorian one if none is stated. Its unit is arbitrary,
  // because recurring seasons have a calendar, but no unit.
  static SourceTime CalendarOf(const CubeDimension& dimension);
  // False for a unit that is no time since a date, and for an unknown calendar. The numbers then stay as they are.
  static bool Parse(TextView unit, TextView calendar, SourceTime& out);
  // Whether the unit looks like one of time ("… since …", "… as %Y…"), so that a failure to parse it deserves a
  // warning.
  static bool LooksLikeTime(TextView unit);
  // Converts a unit of written dates, which few programs know, to the unit of the same times as steps. Returns any
  // other text unchanged.
  static TextView UnitOfSteps(TextView unit);
  // Converts spellings like "360" or "365_days" to the name that all libraries know. Returns any other text unchanged.
  static TextView UsualCalendar(TextView calendar);

  // Returns the same date on the scale of StdTime; NaN if it is out of range. A day that the Gregorian month lacks
  // becomes a time in its last minute.
  double ToStdTime(double value) const;
  // Returns the number for a time; NaN for a date that the calendar lacks.
  double FromStdTime(double time) const;
  // Returns the number for a period: that of the position stated by its source, else of its middle.
  double FromPeriod(const DimensionValue& period) const;

  // The position in a year: the date and hour in the middle of a period. Times on a date that the calendar lacks belong
  // to the day before.
  struct Place {
    unsigned month, day, dayOfYear;  // from 1
    double hour;                     // from 0, with its fraction
  };
  Place PlaceOf(const DimensionValue& period) const;
  // Numbers the days or months of this calendar. Equal dates of different calendars have the same number.
  double DayOrMonthAt(double time, toviTimeUnits unit) const;
  bool HasSameDatesAs(const SourceTime& other) const;  // whether the calendars agree, at least in the last centuries
  // Returns a scale that counts units from a time on, or from the beginning of the unit that contains it.
  SourceTime StepsFrom(double time, toviTimeUnits unit) const;
  SourceTime StepsFromBeginning(double time, toviTimeUnits unit) const;

  // Converts texts in this calendar. `end` is the last moment of the day, month or year that a text without a time of
  // day names, else the same as `start`. E_INVALIDARG for dates that the calendar lacks.
  HRESULT FromText(TextView text, double& start, double& end) const;
  String ToText(double time) const;

 private:
  enum class Calendar { Standard, Proleptic, Julian, NoLeap, AllLeap, Days360 };
  struct Date {
    std::int64_t year;
    unsigned month, day;
    bool operator==(const Date&) const = default;
  };
  using Moment = std::int64_t;  // milliseconds from day 0 of the calendar's own count

  bool HasEqualYears() const;
  std::int64_t YearLengthInDays() const;
  unsigned LengthOf(std::int64_t year, unsigned month) const;
  std::int64_t DayNumber(const Date& date) const;
  Date DateOf(std::int64_t dayNumber) const;
  std::int64_t MonthsOfUnit() const;  // 0 for units of constant length
  Moment AfterMonths(std::int64_t months) const;
  Moment After(double value) const;
  double TimeAt(Moment moment) const;
  std::optional<Moment> MomentOf(double time) const;  // empty for a date that the calendar lacks
  Moment LastMomentUpTo(double time) const;
  Moment MiddleOf(const DimensionValue& period) const;
  double NumberOf(Moment moment) const;
  double StepsToWrittenDate(double writtenDate) const;  // from the reference; NaN for a date that the calendar lacks

  Calendar m_calendar = Calendar::Proleptic;
  toviTimeUnits m_unit = toviTimeDays;
  bool m_numbersAreDates = false;  // not steps
  double m_unitsPerStep = 1;       // nanoseconds are steps of 1e-6 milliseconds
  Date m_referenceDate{1970, 1, 1};
  std::int64_t m_referenceMilliseconds = 0;  // the time of day
};

// A dimension whose name is not StdTime declares by its unit that its values are on the scale of StdTime. These set and
// detect this unit.
void DeclareStdTime(CubeDimension& dimension);
bool DeclaresStdTime(const CubeDimension& dimension);

// Convert a dimension's times and texts in the calendar of its source. Dates that only the Gregorian calendar has are
// read in that one.
HRESULT TimeFromText(const CubeDimension& dimension, TextView text, double& start, double& end);
String TimeToText(const CubeDimension& dimension, double time);
String DateToText(const CubeDimension& dimension, double time);  // the same, without midnight

}  // namespace tovi
