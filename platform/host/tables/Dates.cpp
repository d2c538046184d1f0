#include "platform/host/tables/Dates.h"

#include <algorithm>

#include "platform/host/tables/Numbers.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {

String SpacedDate(TextView text) {
  const std::size_t size = text.size();
  const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
  if ((size != 8 && size != 12 && size != 14) || !std::ranges::all_of(text, isDigit)) return String(text);
  String spaced;
  for (std::size_t i = 0; i < size; ++i) {
    if (i == 4 || i == 6) spaced += u'-';
    if (i == 8) spaced += u'T';
    if (i == 10 || i == 12) spaced += u':';
    spaced += text[i];
  }
  return spaced;
}

std::optional<double> DateIn(const VARIANT& value) {
  constexpr double leastDigits = 1e7;  // of a year, a month and a day
  if (value.vt == VT_DATE) return value.date;
  if (value.vt != VT_BSTR && !(NumberIn(value).value_or(0) >= leastDigits)) return std::nullopt;
  const String text = SpacedDate(Trim(To<String>(value)));
  NamedTime time;
  double date = 0;
  if (ParseNumber(text, date) || !ReadNamedTime(text, time)) return std::nullopt;
  return ParseDate(time.span == NamedTime::Moment ? text : ToText(time), date) ? std::optional(date) : std::nullopt;
}

std::optional<double> TimeInDigits(TextView text) {
  double number = 0;
  const bool isYear = ParseNumber(text, number) && IsYear(number);
  return DateIn(Variant(isYear ? NumberToText(number) + u"-01-01" : String(Trim(text))));
}

}  // namespace tovi
