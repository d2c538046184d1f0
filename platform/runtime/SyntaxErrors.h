// For formulas typed by users: error messages that show the position, and typographic signs.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns an error message with the position and the rest of the text:
// "A number is missing, at character 5: * 3". `problem` is a sentence without its full stop.
inline String PointAt(TextView text, std::size_t at, TextView problem) {
  if (at >= text.size()) return FormatString(u"%s at the end.", problem);
  constexpr std::size_t mostShown = 60;
  const TextView rest = text.substr(at);
  return FormatString(u"%s, at character %d: %s%s", problem, at + 1, rest.substr(0, mostShown),
                      rest.size() > mostShown ? u"…" : u"");
}

// Replaces the minus, multiplication and division signs and the non-breaking spaces of books and office programs by
// those of a keyboard. The length stays the same.
inline String WithPlainSigns(String formula) {
  for (char16_t& c : formula) {
    if (c == u'\u2212' || c == u'\u2013') c = u'-';
    if (c == u'\u00D7' || c == u'\u00B7') c = u'*';
    if (c == u'\u00F7') c = u'/';
    if (c == u'\u00A0') c = u' ';
  }
  return formula;
}

}  // namespace tovi
