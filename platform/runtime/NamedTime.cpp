#include "platform/runtime/NamedTime.h"

namespace tovi {
namespace {

using std::chrono::milliseconds;

// Parses a text of numbers and separators.
class Scanner {
 public:
  explicit Scanner(TextView text) : m_rest(text) {}
  bool IsAtEnd() const { return m_rest.empty(); }
  // Skips the next character if it is one of these. Returns whether it did.
  bool Skip(TextView anyOf) {
    if (m_rest.empty() || anyOf.find(m_rest.front()) == TextView::npos) return false;
    m_rest.remove_prefix(1);
    return true;
  }
  // Reads a number with `fewest` to `most` digits; false if there are fewer or more.
  bool Number(std::size_t fewest, std::size_t most, int& out) {
    std::size_t count = 0;
    int value = 0;
    for (; count < m_rest.size() && m_rest[count] >= u'0' && m_rest[count] <= u'9'; ++count) {
      if (count == most) return false;
      value = value * 10 + (m_rest[count] - u'0');
    }
    if (count < fewest) return false;
    m_rest.remove_prefix(count);
    out = value;
    return true;
  }
  // Reads the digits after a decimal point, truncated to milliseconds.
  bool Milliseconds(int& out) {
    int value = 0;
    std::size_t count = 0;
    for (; count < m_rest.size() && m_rest[count] >= u'0' && m_rest[count] <= u'9'; ++count)
      if (count < 3) value = value * 10 + (m_rest[count] - u'0');
    for (std::size_t i = count; i < 3; ++i) value *= 10;
    m_rest.remove_prefix(count);
    out = value;
    return count > 0;
  }

 private:
  TextView m_rest;
};

// Reads "T12:30:15.5+01:00" or "T12" after a date; an empty text means midnight.
bool ScanClock(Scanner& text, milliseconds& out) {
  out = {};
  if (text.IsAtEnd()) return true;
  int hour = 0, minute = 0, second = 0, fraction = 0;
  const bool mayEndWithHour = text.Skip(u"T");
  if ((!mayEndWithHour && !text.Skip(u" ")) || !text.Number(1, 2, hour)) return false;
  if (text.Skip(u":") ? !text.Number(1, 2, minute) : !mayEndWithHour) return false;
  if (text.Skip(u":") && !text.Number(1, 2, second)) return false;
  if (text.Skip(u".") && !text.Milliseconds(fraction)) return false;
  const bool isEndOfDay = hour == 24 && minute == 0 && second == 0 && fraction == 0;
  if ((hour > 23 && !isEndOfDay) || minute > 59 || second > 59) return false;
  out = std::chrono::hours(hour) + std::chrono::minutes(minute) + std::chrono::seconds(second) + milliseconds(fraction);
  if (text.Skip(u"Z")) return text.IsAtEnd();
  const bool isEast = text.Skip(u"+");
  if (isEast || text.Skip(u"-")) {
    int hours = 0, minutes = 0;
    if (!text.Number(2, 2, hours) || !text.Skip(u":") || !text.Number(2, 2, minutes)) return false;
    if (hours > 23 || minutes > 59) return false;
    const milliseconds zone = std::chrono::hours(hours) + std::chrono::minutes(minutes);
    out += isEast ? -zone : zone;
  }
  return text.IsAtEnd();
}

}  // namespace

bool ReadNamedTime(TextView text, NamedTime& out) {
  Scanner scanner(text);
  int year = 0, month = 1, day = 1;
  NamedTime time{.span = NamedTime::Year};
  if (!scanner.Number(1, 4, year) || year < 1) return false;
  if (scanner.IsAtEnd() && text.size() != 4) return false;  // a number with fewer digits is not a year
  if (!scanner.IsAtEnd()) {
    if (!scanner.Skip(u"-/") || !scanner.Number(1, 2, month)) return false;
    time.span = NamedTime::Month;
  }
  if (!scanner.IsAtEnd()) {
    if (!scanner.Skip(u"-/") || !scanner.Number(1, 2, day)) return false;
    time.span = scanner.IsAtEnd() ? NamedTime::Day : NamedTime::Moment;
    if (!ScanClock(scanner, time.clock)) return false;
  }
  if (month < 1 || month > 12 || day < 1) return false;
  time.year = year;
  time.month = static_cast<unsigned>(month);
  time.day = static_cast<unsigned>(day);
  out = time;
  return true;
}

String ToText(const NamedTime& time) {
  std::chrono::year_month_day date(std::chrono::year(time.year), std::chrono::month(time.month),
                                   std::chrono::day(time.day));
  std::chrono::hh_mm_ss clock(time.clock);
  if (date.ok()) {  // a time zone can move the clock to the day before or after
    const auto moment = std::chrono::sys_days(date) + time.clock;
    const auto day = std::chrono::floor<std::chrono::days>(moment);
    date = day;
    clock = std::chrono::hh_mm_ss(moment - day);
  }
  String text = FormatString(u"%04d-%02d-%02dT%02d:%02d:%02d", static_cast<int>(date.year()),
                             static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                             clock.hours().count(), clock.minutes().count(), clock.seconds().count());
  if (clock.subseconds().count() != 0) text += FormatString(u".%03d", clock.subseconds().count());
  return text;
}

}  // namespace tovi
