/*
 * Quotes text for a POSIX shell. Text made only of plain characters is returned as it is; other
 * text is put in single quotes, where the shell takes each character literally.
 */
#include "platform/runtime/ShellText.h"

#include <algorithm>

namespace tovi {

String QuoteForShell(TextView text) {
  const auto isPlain = [](char16_t c) {
    constexpr TextView plainSigns = u"_-./:=,+@%";
    return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c >= 0x80 ||
           plainSigns.find(c) != TextView::npos;
  };
  // An empty text needs quotes too, or the word would vanish from the command.
  if (!text.empty() && std::ranges::all_of(text, isPlain)) return String(text);
  String quoted = u"'";
  for (const char16_t c : text)
    if (c == u'\'') quoted += uR"('\'')";
    else quoted += c;
  return quoted + u"'";
}

std::string QuoteForShell(const std::string& text) { return ToUtf8(QuoteForShell(FromUtf8(text))); }

}  // namespace tovi
