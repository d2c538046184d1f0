#include "platform/host/tables/TableText.h"

#include <cpl_string.h>

namespace tovi {

String FromTableText(std::string_view text) {
  if (CPLIsUTF8(text.data(), static_cast<int>(text.size()))) return FromUtf8(text);
  // Where Windows-1252 differs from Latin-1, whose codes are those of Unicode. Five codes have no character.
  constexpr TextView from80 =
      u"\u20AC\uFFFD\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\uFFFD\u017D\uFFFD"
      u"\uFFFD\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\uFFFD\u017E\u0178";
  String out;
  out.reserve(text.size());
  for (const char c : text) {
    const auto code = static_cast<unsigned char>(c);
    out += code >= 0x80 && code < 0xA0 ? from80[code - 0x80u] : static_cast<char16_t>(code);
  }
  return out;
}

bool IsGarbled(TextView text) {
  std::size_t run = 0;
  return std::ranges::any_of(text, [&](char16_t c) {
    run = c > 0xA0 && c <= 0xFF ? run + 1 : 0;
    return run == 4 || c == u'\uFFFD';
  });
}

}  // namespace tovi
