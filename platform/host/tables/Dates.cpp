#include "platform/host/tables/Dates.h"

#include <algorithm>

#include "platform/host/tables/Numbers.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {

constexpr double leastDay = 1e7;  // in digits, with its year and its month

String SpacedDate(TextView text) {
  const std::size_t size = text.size();
  const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
  if ((size != 6 && size != 8 && size != 12 && size != 14) || !std::ranges::all_of(text, isDigit)) return String(text);
  String spaced;
  for (std::size_t i = 0; i < size; ++i) {
    if (i == 4 || i == 6) spaced += u'-';
    if (i == 8) spaced += u'T';
    if (i == 10 || i == 12) spaced += u':';
    spaced += text[i];
  }
  return spaced;
}

String DateInDigits(double number) {
  constexpr double first = 1700, last = 2101;
  const bool isYear = number >= first && number < last, isMonth = number >= 100 * first && number < 100 * last;
  const String text = SpacedDate(NumberToText(number));
  NamedTime time;
  return (isYear || isMonth || number >= leastDay) && ReadNamedTime(text, time) ? text : String();
}

std::optional<double> DateIn(const VARIANT& value) {
  if (value.vt == VT_DATE) return value.date;
  const std::optional<double> number = NumberIn(value);
  if (number ? !(*number >= leastDay) : value.vt != VT_BSTR) return std::nullopt;
  const String text = SpacedDate(Trim(To<String>(value)));
  NamedTime time;
  double date = 0;
  if (!ReadNamedTime(text, time)) return std::nullopt;
  return ParseDate(time.span == NamedTime::Moment ? text : ToText(time), date) ? std::optional(date) : std::nullopt;
}

std::optional<double> TimeInDigits(TextView text) {
  String date(Trim(text));
  double number = 0;
  if (ParseNumber(date, number)) date = DateInDigits(number);
  if (date.size() == 4) date += u"-01";  // a year alone is a number
  return DateIn(Variant(date));
}

}  // namespace tovi
