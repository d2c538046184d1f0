// Messages that show where a text is wrong that people write, like a formula.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// "A number is missing, at character 5: * 3", with what stands from there on. `what` is a sentence without its full
// stop.
inline String PointAt(TextView text, std::size_t at, TextView what) {
  if (at >= text.size()) return FormatString(u"%s at the end.", what);
  constexpr std::size_t mostShown = 60;
  const TextView rest = text.substr(at);
  return FormatString(u"%s, at character %d: %s%s", what, at + 1, rest.substr(0, mostShown),
                      rest.size() > mostShown ? u"…" : u"");
}

}  // namespace tovi
