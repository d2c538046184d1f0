/*
 * Reads a text that lists bands in two steps. SplitBandList first brings all ranges into one
 * notation and cuts the text into items; ParseBandItem then reads one item as a number or as the
 * two ends of a range. Both report unusable text against the list argument.
 */
#include "functions/bands/BandLists.h"

namespace tovi {

// Replaces "1 - 3", "1:3", "1..3" and "1–3" by "1-3". A "-" with a blank only before it is the sign of the number.
static String WithPlainRanges(TextView written) {
  const String text = ReplaceNoCase(written, u"..", u":");
  const auto isDigit = [](TextView all, std::size_t at) {
    return at != TextView::npos && all[at] >= u'0' && all[at] <= u'9';
  };
  String plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const std::size_t before = plain.find_last_not_of(u' '), after = text.find_first_not_of(u' ', i + 1);
    // In "1 -3" the minus stays a sign, while "1 - 3" and "1-3" become the range "1-3".
    const bool isSign = text[i] == u'-' && plain.ends_with(u' ') && after == i + 1;
    if (!isSign && TextView(u"-:–").find(text[i]) != TextView::npos && isDigit(plain, before) && isDigit(text, after)) {
      plain.resize(before + 1);
      plain += u'-';
      i = after - 1;
    } else {
      plain += text[i];
    }
  }
  return plain;
}

// Reads a number with an optional unit, like "660" and "660nm".
static bool ReadNumber(TextView text, double& out) {
  // For "660nm" this is 3, which leaves "nm" as the unit. Without any digit or point, npos + 1
  // wraps to 0.
  const std::size_t end = text.find_last_of(u"0123456789.") + 1;
  const TextView units[] = {u"", u"nm", u"um", u"µm"};
  return ParseNumber(text.substr(0, end), out) && std::ranges::count(units, text.substr(end)) > 0;
}

HRESULT SplitBandList(const Binding& binding, const Argument<String>& list, std::vector<String>& items) {
  const String text = list(binding);
  if (text.find(u',') != String::npos) return binding.Refuse(list, E_BANDS_COMMA);
  // Ranges must be joined before the split, because a blank also separates items and would cut "1
  // - 3" apart.
  items = Split(WithPlainRanges(text), bandDelimiters);
  return S_OK;
}

HRESULT ParseBandItem(const Binding& binding, const Argument<String>& list, TextView text, BandItem& out) {
  out.isRange = text.find(u'-') != TextView::npos;
  const std::vector<String> ends = Split(text, u"-");
  // A single number is both front and back, so first equals last.
  if (ends.size() == (out.isRange ? 2 : 1) && ReadNumber(ends.front(), out.first) && ReadNumber(ends.back(), out.last))
    return S_OK;
  return binding.Refuse(list, E_INVALIDARG, FormatString(u"%s is neither a number nor a range.", text));
}

}  // namespace tovi
