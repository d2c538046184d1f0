#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

constexpr char16_t escapeBase = 0xDC00;

// The bytes of the character that begins with this one, if it is one.
std::size_t SequenceLength(unsigned char lead) { return lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4; }

bool IsEscapedByte(TextView text, std::size_t at) {
  const bool endsPair = at > 0 && text[at - 1] >= 0xD800 && text[at - 1] < 0xDC00;
  return text[at] >= escapeBase + 0x80 && text[at] <= escapeBase + 0xFF && !endsPair;
}

}  // namespace

String FromFileName(std::string_view bytes) {
  String text = FromUtf8(bytes);
  if (text.find(u'\xFFFD') == String::npos) return text;
  text.clear();
  while (!bytes.empty()) {
    const auto lead = static_cast<unsigned char>(bytes.front());
    const std::string_view sequence = bytes.substr(0, SequenceLength(lead));
    const String character = FromUtf8(sequence);
    const bool isValid = ToUtf8(character) == sequence;
    text += isValid ? character : String(1, static_cast<char16_t>(escapeBase + lead));
    bytes.remove_prefix(isValid ? sequence.size() : 1);
  }
  return text;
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
