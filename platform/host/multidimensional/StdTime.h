// The time scale of dimensions called "StdTime": days since 1899-12-30T00:00 UTC in the proleptic Gregorian calendar,
// linear also before day 0. All times are whole milliseconds, divided once, so that equal times are equal numbers.
#pragma once

#include <chrono>

#include "platform/runtime/Variant.h"

namespace tovi {

inline constexpr TextView unitOfStdTime = u"days since 1899-12-30 00:00:00";  // as files state it
inline constexpr double millisecond = 1.0 / (24 * 60 * 60 * 1000);

// "2020-01-31", "2020/1/31 12:30", "2020-01-31T12:30:15.250+01:00", "2020-01", "2020". E_INVALIDARG for anything else,
// and `out` stays.
HRESULT StringToTime(TextView text, double& out);
String TimeToString(double time);  // "2020-01-31T12:30:15", with ".250" when there are milliseconds

// Dates of the host count the time of day away from zero before day 0.
double TimeToDate(double time);
double DateToTime(double date);

// A dimension value that stands for a season of every year. No calendar time lies there.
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
String NoSuchTimeUnits(TextView text);           // a sentence that says which there are

// The time so many units later. Months and longer are steps of the calendar, the day cut to the month's length; a
// fraction is that part of the next step.
double AddTime(double time, double count, toviTimeUnits unit);

using TimePoint = std::chrono::sys_time<std::chrono::milliseconds>;
TimePoint ToTimePoint(double time);
double FromTimePoint(TimePoint time);

// Forms without separators: "YYYYMMDD", "YYYYMMDDhhmm", "YYYYMMDDhhmmss". The first trims blanks, the second names the
// form, "" when the digits do not fit.
String ValidateTimeValue(TextView text);
String GetTimeValueFormat(TextView text);

}  // namespace tovi
