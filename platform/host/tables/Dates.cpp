/*
 * Turns texts and numbers from tables into dates. Digits first get separators, the result has to
 * be readable as a named time, and that time becomes a date value. Numbers take this path only
 * within a range of years, year-months or full dates.
 */
#include "platform/host/tables/Dates.h"

#include "platform/host/tables/Numbers.h"
#include "platform/names/Names.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {

String WithDateSeparators(TextView text) {
  text = Trim(text);
  String digits(text.substr(0, text.find_last_not_of(u'Z') + 1));
  if (digits.size() > 8 && (digits[8] == u'T' || digits[8] == u'_' || digits[8] == u' ')) digits.erase(8, 1);
  const std::size_t size = digits.size();
  const bool hasDate = size == 6 || size == 8 || size == 12 || size == 14;
  if (!hasDate || !std::ranges::all_of(digits, IsDigit)) return String(text);
  String spaced;
  for (std::size_t i = 0; i < size; ++i) {
    // Separators go before digits 4, 6, 8, 10 and 12, counted from 0: 20200131123045 becomes
    // 2020-01-31T12:30:45.
    if (i >= 4 && i % 2 == 0) spaced += i == 8 ? u'T' : i < 8 ? u'-' : u':';
    spaced += digits[i];
  }
  return spaced;
}

String DateInDigits(double number) {
  constexpr double first = 1700, end = 2101;  // years
  // Covers the years 1700 to 2100 in three forms: 201807 lies between 170000 and 210100, and
  // becomes 2018-07.
  const bool isDate = (number >= first && number < end) || (number >= 100 * first && number < 100 * end) ||
                      (number >= 1e4 * first && number < 1e4 * end);
  const String text = isDate ? WithDateSeparators(NumberToText(number)) : String();
  NamedTime time;
  return ReadNamedTime(text, time) ? text : String();
}

std::optional<double> DateIn(const VARIANT& value) {
  if (value.vt == VT_DATE) return value.date;
  const String text = value.vt == VT_BSTR ? WithDateSeparators(View(value.bstrVal))
                      : IsNumeric(value)  ? DateInDigits(To<double>(value))
                                          : String();
  NamedTime time;
  double date = 0;
  return ReadNamedTime(text, time) && ParseDate(ToText(time), date) ? std::optional(date) : std::nullopt;
}

toviFieldType TypeOfTimeField(TextView name, toviFieldType type) {
  const bool isOfTimes = EqualNoCase(name, c_name_StdTime) || EqualNoCase(name, u"StdTime_Max");
  return isOfTimes && (type == toviFieldText || type == toviFieldInteger) ? toviFieldDate : type;
}

Variant DateOrDaysIn(const String& text) {
  if (double days = 0; ParseDate(text, days)) return Variant::Date(days);
  // A date goes before a count of days, so 20180715 is 2018-07-15 and not a number of days.
  const std::optional<double> date = DateIn(Variant(text)), days = date ? date : NumberIn(Variant(text));
  return days ? Variant::Date(*days) : Variant();
}

}  // namespace tovi
