/*
 * Converts file names between the system's bytes and UTF-16 text, and puts names in order for
 * display. FromFileName keeps every byte recoverable by turning undecodable ones into lone
 * surrogates, and ToFileName turns these back into the same bytes. Both directions depend on the
 * same escapeBase.
 */
#include "platform/runtime/FileNames.h"

namespace tovi {

constexpr char16_t escapeBase = 0xDC00;

// Returns the length of the UTF-8 sequence that starts with this byte.
static std::size_t SequenceLength(unsigned char lead) {
  // A continuation byte, 0x80 to 0xBF, also gives 1; FromFileName then finds that it does not
  // convert back and escapes it.
  return lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
}

static bool IsEscapedByte(TextView text, std::size_t at) {
  // A low surrogate after a high one is half of an ordinary character, not an escaped byte, and
  // must stay with its partner.
  const bool endsPair = at > 0 && text[at - 1] >= 0xD800 && text[at - 1] < 0xDC00;
  return text[at] >= escapeBase + 0x80 && text[at] <= escapeBase + 0xFF && !endsPair;
}

String FromFileName(std::string_view bytes) {
  String text = FromUtf8(bytes);
  // A valid name may contain U+FFFD itself. It then takes the slow path too, but passes the round
  // trip there and stays the same.
  if (text.find(u'\xFFFD') == String::npos) return text;
  text.clear();
  while (!bytes.empty()) {
    const auto lead = static_cast<unsigned char>(bytes.front());
    const std::string_view sequence = bytes.substr(0, SequenceLength(lead));
    const String character = FromUtf8(sequence);
    const bool isValid = ToUtf8(character) == sequence;
    text += isValid ? character : String(1, static_cast<char16_t>(escapeBase + lead));
    // Skips only one byte after a failure, so that valid characters behind it survive: in E9 61,
    // E9 becomes U+DCE9 and 61 is read again as "a".
    bytes.remove_prefix(isValid ? sequence.size() : 1);
  }
  return text;
}

bool ComesBefore(TextView name, TextView other) {
  const auto isDigit = [](TextView text, std::size_t at) {
    return at < text.size() && text[at] >= u'0' && text[at] <= u'9';
  };
  // Returns the number at this position, without leading zeros.
  const auto numberAt = [&](TextView text, std::size_t& at) {
    while (isDigit(text, at) && text[at] == u'0') ++at;
    const std::size_t start = at;
    while (isDigit(text, at)) ++at;
    return text.substr(start, at - start);
  };
  std::size_t i = 0, k = 0;
  while (i < name.size() && k < other.size()) {
    if (isDigit(name, i) && isDigit(other, k)) {
      const TextView number = numberAt(name, i), otherNumber = numberAt(other, k);
      // Without leading zeros, the longer number is the larger one, so numbers of any length
      // compare without overflow: "9" comes before "10".
      if (number.size() != otherNumber.size()) return number.size() < otherNumber.size();
      if (number != otherNumber) return number < otherNumber;
    } else if (name[i++] != other[k++]) {
      return name[i - 1] < other[k - 1];
    }
  }
  const std::size_t rest = name.size() - i, otherRest = other.size() - k;
  // Names that differ only in leading zeros, like "a01" and "a1", end here together; comparing the
  // plain text still gives them a fixed order.
  return rest == otherRest ? name < other : rest < otherRest;
}

std::string ToFileName(TextView text) {
  std::string bytes;
  std::size_t done = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (!IsEscapedByte(text, at)) continue;
    bytes += ToUtf8(text.substr(done, at - done));
    bytes += static_cast<char>(text[at] - escapeBase);
    done = at + 1;
  }
  return bytes + ToUtf8(text.substr(done));
}

}  // namespace tovi
