// Times as climate and forecast files hold them: numbers with a unit like "days since 1850-01-01" and a calendar, or
// written dates, like 18500131.5 with the unit "day as %Y%m%d.%f".
#pragma once

#include "platform/host/multidimensional/StdTime.h"

namespace tovi {

// GDAL's word for "seconds since 1970-01-01" in GRIB files, which other programs don't know.
inline constexpr TextView unitOfGrib = u"sec UTC";

// The standard name of what tells for how long after its run each forecast is.
inline constexpr const char16_t* nameOfSteps = u"forecast_period";

// The unit of a text in full or as files write it, like "yr" or "hrs".
toviTimeUnits SourceTimeUnit(TextView text);
// The mean length of the unit, where years have 365.25 days.
double DaysIn(toviTimeUnits unit);

struct CubeDimension;
struct DimensionValue;

class SourceTime {
 public:
  // That of a dimension, whose values are times of ours; nothing when its source has none.
  static std::optional<SourceTime> Of(const CubeDimension& dimension);
  // For questions about days and months only: seasons of every year have a calendar, but no unit. Else it is ours.
  static SourceTime CalendarOf(const CubeDimension& dimension);
  // False for a unit that is no time since a date, and for an unknown calendar: then the numbers stay what they are.
  static bool Parse(TextView unit, TextView calendar, SourceTime& out);
  // Whether the unit looks like one of time ("… since …", "… as %Y…"), so that a failure to parse it is worth telling.
  static bool LooksLikeTime(TextView unit);
  // Few programs know units of written dates. That of the steps which say the same; any other as it is.
  static TextView UnitOfSteps(TextView unit);
  // Some libraries write "360" or "365_days". The name that all of them know; any other text as it is.
  static TextView UsualCalendar(TextView calendar);

  // The same date of ours; NaN for what no calendar reaches. A day that our month lacks is its last millisecond, and
  // months that all have 30 days are stretched over ours.
  double ToStdTime(double value) const;
  // The number that means this time, in steps; NaN for a date that the calendar lacks.
  double FromStdTime(double time) const;
  // Where a file puts a period: at the centre that its source gave it, else in its middle.
  double FromPeriod(const DimensionValue& period) const;

  // Where the middle of a period lies. Times on a date that the calendar lacks belong to the day before.
  struct Place {
    unsigned month, day, dayOfYear;  // from 1
    double hour;                     // from 0, with what has passed of it
  };
  Place PlaceOf(const DimensionValue& period) const;
  bool HasDatesOf(const SourceTime& other) const;  // of the last centuries
  // Counts units from a time on, or from the beginning of the unit in which it lies.
  SourceTime StepsFrom(double time, toviTimeUnits unit) const;
  SourceTime StepsFromBeginning(double time, toviTimeUnits unit) const;

  // What the calendar itself calls a time. `end` is the last moment of the day, month or year that a text without a
  // time of day names, else the same as `start`. E_INVALIDARG for dates that the calendar lacks.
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

  bool HasEvenYears() const;
  std::int64_t DayLengthOfYear() const;
  unsigned LengthOf(std::int64_t year, unsigned month) const;
  std::int64_t DayNumber(const Date& date) const;
  Date DateOf(std::int64_t dayNumber) const;
  std::int64_t MonthsOfUnit() const;  // 0 for units of one length
  Moment AfterMonths(std::int64_t months) const;
  Moment After(double value) const;
  double TimeAt(Moment moment) const;
  std::optional<Moment> MomentOf(double time) const;
  Moment LastMomentUpTo(double time) const;
  Moment MiddleOf(const DimensionValue& period) const;
  double NumberOf(Moment moment) const;
  double StepsTo(double writtenDate) const;  // from the reference; NaN for a date that the calendar lacks

  Calendar m_calendar = Calendar::Proleptic;
  toviTimeUnits m_unit = toviTimeDays;
  bool m_isWritten = false;  // numbers are dates, not steps
  double m_parts = 1;        // of the unit that one step is: nanoseconds are parts of a millisecond
  Date m_date{1970, 1, 1};
  std::int64_t m_milliseconds = 0;  // of the reference's day
};

// Dimensions called otherwise than "StdTime" hold times of ours, too, where their unit says so.
void CountDays(CubeDimension& dimension);
bool CountsDays(const CubeDimension& dimension);

// A time on a dimension, as the calendar of its source calls it; dates that only ours has are ours.
HRESULT TimeFromText(const CubeDimension& dimension, TextView text, double& start, double& end);
String TimeToText(const CubeDimension& dimension, double time);
String DateToText(const CubeDimension& dimension, double time);  // the same, without midnight

}  // namespace tovi
