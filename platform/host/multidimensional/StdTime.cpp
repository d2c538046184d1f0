#include "platform/host/multidimensional/StdTime.h"

#include "platform/runtime/NamedTime.h"

namespace tovi {

using std::chrono::days;
using std::chrono::milliseconds;
using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr sys_days epoch = std::chrono::year(1899) / 12 / 30;
constexpr double millisecondsOfDay = 86400000;

TimePoint ToTimePoint(double time) {
  // No calendar needs more than ten thousand years on each side; numbers beyond that could overflow.
  const double clamped = std::clamp(std::isnan(time) ? 0 : time, -4e6, 4e6);
  return epoch + milliseconds(std::llround(clamped * millisecondsOfDay));
}
double FromTimePoint(TimePoint time) { return static_cast<double>((time - epoch).count()) / millisecondsOfDay; }

HRESULT StringToTime(TextView text, double& out) {
  NamedTime time;
  if (!ReadNamedTime(text, time)) return E_INVALIDARG;
  const year_month_day date(std::chrono::year(time.year), std::chrono::month(time.month), std::chrono::day(time.day));
  if (!date.ok()) return E_INVALIDARG;
  out = FromTimePoint(sys_days(date) + time.clock);
  return S_OK;
}

String TimeToString(double time) {
  const TimePoint point = ToTimePoint(time);
  const sys_days day = std::chrono::floor<days>(point);
  const year_month_day date(day);
  return ToText({static_cast<int>(date.year()), static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                 point - day});
}

double TimeToDate(double time) {
  const double day = std::floor(time);
  return time < 0 && time != day ? day - (time - day) : time;
}
double DateToTime(double date) {
  const double day = std::trunc(date);
  return date < 0 ? day + (day - date) : date;
}

toviTimeUnits StringToTimeUnits(TextView text) {
  static constexpr TextView names[] = {u"MILLISECOND", u"SECOND", u"MINUTE", u"HOUR",   u"DAY",
                                       u"WEEK",        u"MONTH",  u"YEAR",   u"DECADE", u"CENTURY"};
  for (std::size_t i = 0; i < std::size(names); ++i)
    if (EqualNoCase(text, names[i]) || EqualNoCase(text, String(names[i]) + u"S"))
      return static_cast<toviTimeUnits>(i + 1);  // 0 is an unknown unit
  return EqualNoCase(text, u"CENTURIES") ? toviTimeCenturies : toviTimeUnknown;
}

String NoSuchTimeUnits(TextView text) {
  return FormatString(
      u"\"%s\" is no unit of time. There are milliseconds, seconds, minutes, hours, days, weeks, months, years, "
      u"decades and centuries.",
      text);
}

String ValidateTimeValue(TextView text) { return String(Trim(text)); }

String GetTimeValueFormat(TextView text) {
  static constexpr TextView longest = u"YYYYMMDDhhmmss";
  const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
  if ((text.size() != 8 && text.size() != 12 && text.size() != 14) || !std::ranges::all_of(text, isDigit)) return {};
  const auto number = [&](std::size_t from, std::size_t count) {
    return from < text.size() ? static_cast<unsigned>(ToLong(text.substr(from, count))) : 0U;
  };
  const year_month_day date(std::chrono::year(static_cast<int>(number(0, 4))), std::chrono::month(number(4, 2)),
                            std::chrono::day(number(6, 2)));
  const bool fits = number(0, 4) > 0 && date.ok() && number(8, 2) < 24 && number(10, 2) < 60 && number(12, 2) < 60;
  return fits ? String(longest.substr(0, text.size())) : String();
}

}  // namespace tovi
