#include "platform/host/tables/Dates.h"

#include "platform/host/tables/Numbers.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {

constexpr double leastDay = 1e7;  // in digits, with its year and its month

namespace {

bool AreDigits(TextView text) { return !text.empty() && std::ranges::all_of(text, IsDigit); }
bool IsYear(TextView text) { return text.size() == 4 && AreDigits(text); }
bool IsShort(TextView text) { return text.size() <= 2 && AreDigits(text); }

// "11:30 PM" as "23:30", also behind a date.
String WithHoursOfDay(TextView text) {
  const TextView half = text.substr(text.size() - std::min<std::size_t>(text.size(), 2));
  const bool isLate = EqualNoCase(half, u"PM");
  if (!isLate && !EqualNoCase(half, u"AM")) return String(text);
  const TextView clock = text.substr(0, text.find_last_not_of(u' ', text.size() - 3) + 1);
  const std::size_t end = std::min(clock.find(u':'), clock.size());
  const std::size_t start = clock.substr(0, end).find_last_of(u" T") + 1;
  double hour = 0;
  if (!IsShort(clock.substr(start, end - start)) || !ParseNumber(clock.substr(start, end - start), hour) || hour > 12)
    return String(text);
  return String(clock.substr(0, start)) + FormatString(u"%02d", static_cast<int>(hour) % 12 + 12 * isLate) +
         (end < clock.size() ? String(clock.substr(end)) : String(u":00"));
}

// Names of files have dates without signs.
String DateWithoutSigns(TextView text) {
  String digits(text.substr(0, text.find_last_not_of(u'Z') + 1));
  if (digits.size() > 8 && (digits[8] == u'T' || digits[8] == u'_' || digits[8] == u' ')) digits.erase(8, 1);
  const std::size_t size = digits.size();
  if ((size != 6 && size != 8 && size != 12 && size != 14) || !AreDigits(digits)) return {};
  String spaced;
  for (std::size_t i = 0; i < size; ++i) {
    if (i == 4 || i == 6) spaced += u'-';
    if (i == 8) spaced += u'T';
    if (i == 10 || i == 12) spaced += u':';
    spaced += digits[i];
  }
  return spaced;
}

// The number of a month by its name in a common language, or the beginning of it; 0 for all else, like English words.
std::size_t MonthCalled(TextView name) {
  constexpr TextView names =
      u" set out mag | January J\u00E4nner janvier enero gennaio janeiro | February Feber f\u00E9vrier fevrier febrero"
      u" febbraio fevereiro | March M\u00E4rz Maerz mars marzo mar\u00E7o | April aprile avril abril | May mayo Mai"
      u" maio maggio | June Juni junio juin giugno junho | July Juli julio juillet luglio julho | August ao\u00FBt"
      u" aout agosto | September septembre septiembre settembre setembro | October Oktober octobre octubre ottobre"
      u" outubro | November novembre noviembre novembro | December Dezember d\u00E9cembre dezembro decembre diciembre"
      u" dicembre";
  for (std::size_t at = 0; name.size() >= 3 && at != names.npos; at = names.find(u' ', at + 1))
    if (EqualNoCase(names.substr(at + 1, name.size()), name))
      return static_cast<std::size_t>(std::ranges::count(names.substr(0, at), u'|'));
  return 0;
}

// A month that is called by its name, with its year, and perhaps a day.
String DateInWords(TextView text) {
  String year, month, day;
  for (const String& word : Split(text, u" ,.-")) {
    String& part = IsYear(word) ? year : IsShort(word) ? day : month;
    if (!part.empty()) return {};
    part = &part == &month ? NumberToText(static_cast<std::uint64_t>(MonthCalled(word))) : word;
  }
  if (year.empty() || month.empty() || month == u"0") return {};
  return Join({year, month, day}, u"-");
}

// "31.1.2020" and "2020.1.31", also with a time.
String DateWithPoints(TextView text) {
  const std::size_t end = std::min(text.find_first_of(u" T"), text.size());
  std::vector<String> parts = Split(text.substr(0, end), u".");
  if (parts.size() != 3 || !IsShort(parts[1])) return {};
  if (IsYear(parts[2])) std::swap(parts[0], parts[2]);
  return IsYear(parts[0]) && IsShort(parts[2]) ? Join(parts, u"-") + String(text.substr(end)) : String();
}

// "31/12/2020" and "12-31-2020", where only one of the first two numbers can be the month.
String DateWithClearMonth(TextView text) {
  double date = 0;
  const TextView day = text.substr(0, text.find(u' '));
  if (day.size() < 4 || !IsYear(day.substr(day.size() - 4))) return {};  // 13/12/20 may begin with its year
  const String dayFirst = DateWithYearBehind(text, false), monthFirst = DateWithYearBehind(text, true);
  const bool isDayFirst = ParseDate(dayFirst, date), isMonthFirst = ParseDate(monthFirst, date);
  if (isDayFirst && isMonthFirst && dayFirst != monthFirst) return {};
  return isDayFirst ? dayFirst : isMonthFirst ? monthFirst : String();
}

}  // namespace

String DateWithYearBehind(TextView text, bool isMonthFirst) {
  if (IsYear(text.substr(0, 4))) return {};  // most
  const std::size_t end = std::min(text.find(u' '), text.size());
  std::vector<String> parts = Split(text.substr(0, end), u"/-.");
  if (parts.size() != 3 || !IsShort(parts[0]) || !IsShort(parts[1])) return {};
  if (parts[2].size() == 2 && IsShort(parts[2])) parts[2].insert(0, parts[2] < u"70" ? u"20" : u"19");
  if (!IsYear(parts[2])) return {};
  if (isMonthFirst) std::swap(parts[0], parts[1]);
  return parts[2] + u'-' + parts[1] + u'-' + parts[0] + WithHoursOfDay(text.substr(end));
}

String FormOfDate(TextView date, bool isMonthFirst) {
  date = date.substr(0, date.find_first_of(u" T"));
  if (AreDigits(date) && date.size() <= 8) return String(u"ymd").substr(0, date.size() / 2 - 1);  // "2020", "20200131"
  const std::vector<String> parts = Split(date, u"./-");
  if (parts.size() != 3 || !std::ranges::all_of(parts, AreDigits)) return u"y-m-d";
  const bool hasZeros = std::ranges::none_of(parts, [](const String& part) { return part.size() == 1; });
  String form = IsYear(parts[0]) ? u"y-m-d" : isMonthFirst ? u"m-d-y" : u"d-m-y";
  for (char16_t& c : form) c = c == u'-' ? date[parts[0].size()] : c != u'y' && !hasZeros ? UpperCase(c) : c;
  if (parts[2].size() == 2 && !IsYear(parts[0])) form.back() = u'Y';
  return form;
}

String DateInForm(double date, TextView form) {
  const String text = DateToText(date);
  if (form.empty()) return text;
  String written;
  for (const char16_t c : form) {
    const char16_t part = LowerCase(c);
    const TextView digits = part == u'y'   ? TextView(text).substr(0, 4)
                            : part == u'm' ? TextView(text).substr(5, 2)
                            : part == u'd' ? TextView(text).substr(8, 2)
                                           : TextView(&c, 1);
    written += digits.substr(c != part && digits[0] == u'0');
  }
  return written + text.substr(10);  // the time
}

String SpacedDate(TextView text, TextView form) {
  text = Trim(text);
  double date = 0, hours = 0;
  if (form == clockForm) {
    const String clock = WithHoursOfDay(text), start = clock.substr(0, clock.find(u':'));
    if (!ParseNumber(start, hours)) return {};
    return DateToText(std::floor(hours / 24)) + u' ' + NumberToText(std::fmod(hours, 24)) + clock.substr(start.size());
  }
  if (const char16_t first = form.empty() ? u'y' : LowerCase(form[0]);
      first != u'y' && (text.find(u'.') > 2 || form.find(u'.') != form.npos))  // points have days in front
    if (String spaced = DateWithYearBehind(text, first == u'm'); ParseDate(spaced, date)) return spaced;
  return SpacedDate(text);
}

String SpacedDate(TextView written) {
  const String plain = WithHoursOfDay(Trim(written));
  const TextView text = plain;
  if (text.size() > 4 && IsYear(text.substr(0, 4)) && (text[4] == u'-' || text[4] == u'/'))
    return String(text);  // most
  for (const auto read : {DateWithoutSigns, DateWithPoints, DateInWords, DateWithClearMonth})
    if (String date = read(text); !date.empty()) return date;
  return String(text);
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
