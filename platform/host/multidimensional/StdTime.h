// The time scale of dimensions called "StdTime": days since 1899-12-30T00:00 UTC in the proleptic Gregorian calendar,
// also linear before day 0. All times are whole milliseconds that were divided only once, so equal times are equal
// numbers.
#pragma once

#include <chrono>

#include "platform/runtime/Variant.h"

namespace tovi {

inline constexpr TextView unitOfStdTime = u"days since 1899-12-30 00:00:00";  // as written in files
inline constexpr double millisecond = 1.0 / (24 * 60 * 60 * 1000);

// Reads "2020-01-31", "2020/1/31 12:30", "2020-01-31T12:30:15.250+01:00", "2020-01" or "2020". E_INVALIDARG for
// anything else; `out` is then unchanged.
HRESULT StringToTime(TextView text, double& out);
String TimeToString(double time);  // "2020-01-31T12:30:15", with ".250" if there are milliseconds

// Convert to and from dates of type VT_DATE. Before day 0, their fraction still counts forward: -1.25 is 06:00 on day
// -1.
double TimeToDate(double time);
double DateToTime(double date);

// Whether the start of a dimension value marks a recurring season, like March of every year, instead of a time. No
// calendar reaches that far back.
constexpr double recurringLimit = -1000000;
inline bool RECURRING(double value) { return value <= recurringLimit; }

enum toviTimeUnits : std::int32_t {
  toviTimeUnknown = 0,
  toviTimeMilliseconds = 1,
  toviTimeSeconds = 2,
  toviTimeMinutes = 3,
  toviTimeHours = 4,
  toviTimeDays = 5,
  toviTimeWeeks = 6,
  toviTimeMonths = 7,
  toviTimeYears = 8,
  toviTimeDecades = 9,
  toviTimeCenturies = 10,
};
toviTimeUnits StringToTimeUnits(TextView text);  // singular or plural, any case
String NoSuchTimeUnits(TextView text);           // a message that lists the known units

// Returns the time `count` units later. Months and longer units are steps of the calendar, with the day limited to the
// month's length; a fraction is that part of the next step.
double AddTime(double time, double count, toviTimeUnits unit);

using TimePoint = std::chrono::sys_time<std::chrono::milliseconds>;
TimePoint ToTimePoint(double time);
double FromTimePoint(TimePoint time);

// For forms without separators: "YYYYMMDD", "YYYYMMDDhhmm", "YYYYMMDDhhmmss". The first function trims blanks; the
// second returns the form, or "" if the digits fit none.
String ValidateTimeValue(TextView text);
String GetTimeValueFormat(TextView text);

}  // namespace tovi
