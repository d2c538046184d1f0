#include "platform/host/tables/Numbers.h"

#include <algorithm>

namespace tovi {

bool IsGap(TextView text) noexcept {
  constexpr TextView marks[] = {u"",     u"-",    u"--",   u"---",  u"\u2013", u"\u2014",  u".",      u"..",
                                u"...",  u"NA",   u"N/A",  u"#N/A", u"n.a.",   u"nd",      u"n.d.",   u"NaN",
                                u"-NaN", u"null", u"None", u"<NA>", u"NoData", u"no data", u"missing"};
  const TextView word = Trim(text);
  const bool startsWithDigit = !word.empty() && word[0] >= u'0' && word[0] <= u'9';  // as most that are asked about
  return !startsWithDigit && std::ranges::any_of(marks, [&](TextView mark) { return EqualNoCase(mark, word); });
}

std::optional<double> NumberIn(const VARIANT& value) {
  if (IsNumeric(value)) {
    const double number = To<double>(value);
    return std::isnan(number) ? std::nullopt : std::optional(number);
  }
  double number = 0;
  if (value.vt != VT_BSTR || !ParseNumber(View(value.bstrVal), number)) return std::nullopt;
  return number;
}

}  // namespace tovi
