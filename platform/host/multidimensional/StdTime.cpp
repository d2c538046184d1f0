#include "platform/host/multidimensional/StdTime.h"

#include "platform/runtime/NamedTime.h"

namespace tovi {

using std::chrono::days;
using std::chrono::milliseconds;
using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr sys_days epoch = std::chrono::year(1899) / 12 / 30;
constexpr double millisecondsOfDay = 86400000;

// The same day so many months later, or the last one of a shorter month.
static TimePoint AddMonths(TimePoint time, std::int64_t months) {
  const sys_days day = std::chrono::floor<days>(time);
  const year_month_day date(day);
  const auto month = std::chrono::year_month(date.year(), date.month()) + std::chrono::months(months);
  const year_month_day moved = month / date.day();
  return (moved.ok() ? sys_days(moved) : sys_days(month / std::chrono::last)) + (time - day);
}

TimePoint ToTimePoint(double time) {
  // Ten thousand years on each side are more than any calendar here serves; beyond them numbers could overflow.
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
      return static_cast<toviTimeUnits>(i + 1);
  return EqualNoCase(text, u"CENTURIES") ? toviTimeCenturies : toviTimeUnknown;
}

String NoSuchTimeUnits(TextView text) {
  return FormatString(
      u"\"%s\" is no unit of time. There are milliseconds, seconds, minutes, hours, days, weeks, months, years, "
      u"decades and centuries.",
      text);
}

double AddTime(double time, double count, toviTimeUnits unit) {
  const TimePoint start = ToTimePoint(time);
  const auto fixed = [&](double length) {
    return FromTimePoint(ToTimePoint(FromTimePoint(start) + count * length / millisecondsOfDay));
  };
  const auto months = [&](std::int64_t length) {
    const double whole = std::floor(std::clamp(count, -1e6, 1e6));
    const TimePoint from = AddMonths(start, static_cast<std::int64_t>(whole) * length);
    const TimePoint next = AddMonths(start, (static_cast<std::int64_t>(whole) + 1) * length);
    const double part = (std::clamp(count, -1e6, 1e6) - whole) * static_cast<double>((next - from).count());
    return FromTimePoint(from + milliseconds(std::llround(part)));
  };
  switch (unit) {
    case toviTimeMilliseconds: return fixed(1);
    case toviTimeSeconds: return fixed(1000);
    case toviTimeMinutes: return fixed(60000);
    case toviTimeHours: return fixed(3600000);
    case toviTimeWeeks: return fixed(7 * millisecondsOfDay);
    case toviTimeMonths: return months(1);
    case toviTimeYears: return months(12);
    case toviTimeDecades: return months(120);
    case toviTimeCenturies: return months(1200);
    default: return fixed(millisecondsOfDay);
  }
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
