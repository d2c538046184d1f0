/*
 * Recognizes missing values and reads numbers written with units, signs, grouping marks and either
 * decimal mark. ReadWrittenNumber strips what surrounds the number, then copies its digits to a
 * plain buffer while Groups records the marks between them. The sizes of the groups decide whether
 * the last mark is a decimal one; if so, a point is inserted there before from_chars parses the
 * buffer. NumberIn applies this to texts in variants.
 */
#include "platform/host/tables/Numbers.h"

#include <charconv>

namespace tovi {
namespace {

// Blanks and apostrophes between digits are all turned into `group`, so they count as the same
// mark, which is never a decimal one.
constexpr char16_t minus = u'\u2212', group = u'\'';
constexpr TextView blanks = u" \u00A0\u2009\u202F", apostrophes = u"'\u2019",
                   units = u"%\u2030\u00B0$\u20AC\u00A3\u00A5";

bool IsAny(TextView of, char16_t c) { return of.find(c) != TextView::npos; }

// The marks in a number and how many digits stand before, between and behind them.
struct Groups {
  static constexpr std::size_t most = 8;  // marks
  char16_t marks[most];
  std::size_t sizes[most + 1] = {}, count = 0;

  bool Add(char16_t mark) {
    if (count == most) return false;
    marks[count++] = mark;
    return true;
  }
  // Whether the first of the marks stand between thousands: all alike, with three digits behind each. In India, only
  // the last group has three and those before it have two.
  bool AreThousands(std::size_t marked) const {
    const auto isAlike = [&](char16_t mark) { return mark == marks[0]; };
    const auto haveSize = [&](std::size_t size, std::size_t end) {
      return std::all_of(sizes + 1, sizes + end, [&](std::size_t own) { return own == size; });
    };
    // 12,34,567 has the sizes 2, 2 and 3 and passes by the second alternative. With a single mark,
    // haveSize has nothing to compare and returns true.
    return sizes[0] >= 1 && sizes[0] <= 3 && sizes[marked] == 3 && std::all_of(marks, marks + marked, isAlike) &&
           (haveSize(3, marked) || (marks[0] == u',' && sizes[0] <= 2 && haveSize(2, marked)));
  }
};

}  // namespace

bool IsGap(TextView text) noexcept {
  constexpr TextView marks[] = {u"",       u"-",    u"--",   u"---",     u"\u2013",  u"\u2014",  u".",       u"..",
                                u"...",    u"NA",   u"N/A",  u"#N/A",    u"n.a.",    u"nd",      u"n.d.",    u"NaN",
                                u"-NaN",   u"null", u"None", u"<NA>",    u"NoData",  u"no data", u"missing", u":",
                                u"(null)", u"\\N",  u"#NV",  u"#VALUE!", u"#DIV/0!", u"#REF!",   u"#NUM!"};
  const TextView word = Trim(text);
  // None of the marks begins with a digit, so such a word can skip the comparisons.
  const bool startsWithDigit = !word.empty() && word[0] >= u'0' && word[0] <= u'9';  // as most that are asked about
  return !startsWithDigit && std::ranges::any_of(marks, [&](TextView mark) { return EqualNoCase(mark, word); });
}

std::optional<WrittenNumber> ReadWrittenNumber(TextView text, char16_t decimalMark) {
  const auto isAround = [](char16_t c) { return IsAny(blanks, c) || IsAny(units, c); };
  const auto trim = [&] {
    while (!text.empty() && isAround(text.front())) text.remove_prefix(1);
    while (!text.empty() && isAround(text.back())) text.remove_suffix(1);
  };
  trim();
  // Accounts have the sign behind their fractions, and prices may have "12,-".
  const bool endsWithSign = text.size() > 2 && text.back() == u'-' && text.find_first_of(u".,") != text.npos;
  if (endsWithSign) text.remove_suffix(1);
  // In "12.50-" a digit stands before the sign, so the number is negative; in "12,-" a comma does,
  // and the result is 12.
  const bool isNegative = (endsWithSign && IsDigit(text.back())) || text.starts_with(u'-') || text.starts_with(minus);
  if (!endsWithSign && (isNegative || text.starts_with(u'+'))) text.remove_prefix(1);
  trim();

  constexpr std::size_t longest = 400;
  char plain[longest];
  std::size_t length = 0, decimal = 0;  // behind how many digits the last mark stands
  Groups groups;
  std::size_t at = 0;
  for (; at < text.size() && (text[at] | 0x20) != u'e'; ++at) {
    const char16_t c = IsAny(blanks, text[at]) || IsAny(apostrophes, text[at]) ? group : text[at];
    if (length + 2 >= longest) return std::nullopt;
    if (IsDigit(c)) {
      ++groups.sizes[groups.count];
      plain[length++] = static_cast<char>(c);
    } else if ((c != u'.' && c != u',' && c != group) || !groups.Add(c)) {
      return std::nullopt;
    } else {
      decimal = length;
    }
  }
  WrittenNumber out{.isWhole = at == text.size()};
  const std::size_t marked = groups.count;
  // "42E2" is a square of a map: programs write 4.2E3, 42E+2 or 4E2.
  if (!out.isWhole && marked == 0 && length > 1 && at + 1 < text.size() && IsDigit(text[at + 1])) return std::nullopt;
  if (marked > 0) {
    const char16_t last = groups.marks[marked - 1];
    const bool isAlone = marked == 1 || !IsAny({groups.marks, marked - 1}, last);
    const bool mayBeDecimal = last != group && isAlone && (marked == 1 || groups.AreThousands(marked - 1));
    // A leading zero or an exponent rules out thousands: 0,123 is read as 0.123 and 1,234E5 as
    // 1.234E5.
    const bool mayBeThousands = groups.AreThousands(marked) && plain[0] != '0' && out.isWhole;
    if (!mayBeDecimal && !mayBeThousands) return std::nullopt;
    // 1,234 can be either: it gives 1.234 if decimalMark is a comma and 1234 otherwise. openMark
    // then tells the caller which mark was ambiguous.
    const bool isDecimal = mayBeDecimal && (!mayBeThousands || last == decimalMark);
    // A text that settles the question reports its decimal mark, if need be by exclusion: the
    // points in 1.234.567 separate thousands, which leaves the comma.
    if (mayBeDecimal && mayBeThousands) out.openMark = last;
    else if (last != group) out.decimalMark = isDecimal ? last : last == u'.' ? u',' : u'.';
    if (isDecimal) {
      // For 1,234.5 the buffer holds 12345 and `decimal` is 4, so the 5 moves up by one and the
      // point takes its place.
      std::copy_backward(plain + decimal, plain + length, plain + length + 1);
      plain[decimal] = '.';
      ++length;
      out.isWhole = false;
    }
  }
  // Appends the exponent, if there is one. A character beyond ASCII becomes '?', where from_chars
  // stops before the end, so the text is refused.
  for (; at < text.size() && length < longest; ++at)
    plain[length++] = text[at] < 0x80 ? static_cast<char>(text[at]) : '?';
  const auto [end, error] = std::from_chars(plain, plain + length, out.value);
  if (error != std::errc() || end != plain + length || at < text.size() || !std::isfinite(out.value))
    return std::nullopt;
  if (isNegative) out.value = -out.value;
  return out;
}

// NaN counts as no number. Units are dropped without scaling, so the text "12%" gives 12.
std::optional<double> NumberIn(const VARIANT& value) {
  if (IsNumeric(value)) {
    const double number = To<double>(value);
    return std::isnan(number) ? std::nullopt : std::optional(number);
  }
  const std::optional<WrittenNumber> written =
      value.vt == VT_BSTR ? ReadWrittenNumber(View(value.bstrVal)) : std::nullopt;
  return written ? std::optional(written->value) : std::nullopt;
}

}  // namespace tovi
