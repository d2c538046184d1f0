/*
 * Finds a trained model in a document and turns its fields back into numbers and bytes.
 * FindModelEntry selects an entry, and ReadLearntPacking and ReadByteArrayAsStrings each read
 * their own fields of such an entry, independently of each other. Bad values are reported through
 * Refuse, with the name of the field. The byte array is built in a local vector and handed over
 * only when complete, so a failed call leaves the caller's vector empty.
 */
#include "platform/toolkit/kernels/ModelBytes.h"

#include <array>

namespace tovi {

constexpr std::int8_t noDigit = -1;

// The digits of base64url, the alphabet for URLs and file names.
constexpr std::array<std::int8_t, 256> digits = [] {
  std::array<std::int8_t, 256> table{};
  table.fill(noDigit);
  std::int8_t next = 0;
  for (const char c : std::string_view("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"))
    table[static_cast<std::uint8_t>(c)] = next++;
  return table;
}();

// Appends the bytes of all complete groups of four characters. Returns false for an invalid character.
static bool AppendBytes(TextView text, std::vector<std::uint8_t>& bytes) {
  const std::size_t groups = text.size() / 4;
  // Makes room for all groups at once, so `next` stays valid while it is written. After an invalid
  // character the new bytes are incomplete, and the caller must drop them.
  bytes.resize(bytes.size() + groups * 3);
  std::uint8_t* next = bytes.data() + bytes.size() - groups * 3;
  for (std::size_t i = 0; i < groups; ++i) {
    std::uint32_t group = 0;
    for (const char16_t c : text.substr(4 * i, 4)) {
      // A UTF-16 character can lie beyond the table, so the range is checked first.
      const std::int8_t digit = c < digits.size() ? digits[c] : noDigit;
      if (digit == noDigit) return false;
      // Four digits of 6 bits make 24 bits, which are written as three bytes from the top. "AQID"
      // has the digits 0, 16, 8 and 3, which make 0x010203 and so the bytes 1, 2 and 3.
      group = group << 6 | static_cast<std::uint32_t>(digit);
    }
    for (const int shift : {16, 8, 0}) *next++ = static_cast<std::uint8_t>(group >> shift);
  }
  return true;
}

HRESULT FindModelEntry(const DocumentPart& document, FunctionRef<bool(TextView classifier)> isKnown,
                       std::optional<DocumentPart>& out) {
  constexpr std::int32_t firstVersion = 3;
  std::int32_t version = 0;
  std::vector<DocumentPart> entries;
  RETURN_IF_FAILED(document.Get(u"FileVersion", version));
  if (version < firstVersion) return document.Refuse(u"FileVersion", u"is below 3");
  RETURN_IF_FAILED(document.GetParts(u"Definitions", entries));
  for (const DocumentPart& entry : entries) {
    String name;
    RETURN_IF_FAILED(entry.Get(u"Classifier", name));
    if (!isKnown(name)) continue;
    out = entry;
    return S_OK;
  }
  return document.Refuse(u"Definitions", u"has no entry with a known Classifier");
}

HRESULT ReadLearntPacking(const DocumentPart& entry, std::int32_t bands, LearntPacking& out) {
  // Missing scales are no error, and the offsets are then not read. The second call reads the
  // scales again, this time checked against the number of bands.
  if (!TryGetNumbers(entry.Json(), u"Scales", out.scales)) return S_OK;
  RETURN_IF_FAILED(entry.GetNumbers(u"Scales", bands, out.scales));
  if (std::ranges::find(out.scales, 0.0) != out.scales.end()) return entry.Refuse(u"Scales", u"has a 0");
  return entry.GetNumbers(u"Offsets", bands, out.offsets);
}

HRESULT ReadByteArrayAsStrings(const DocumentPart& entry, std::vector<std::uint8_t>& out) {
  constexpr const char16_t* texts = u"ByteArrayAsArrayOfStrings";
  out.clear();
  std::int32_t size = 0, count = 0;
  RETURN_IF_FAILED(entry.Get(u"SizeOfByteArray", size));
  if (size < 0) return entry.Refuse(u"SizeOfByteArray", u"is below 0");
  ComPtr<IJSONArray> list;
  if (Failed(entry.Get(texts, list))) return E_FAIL;
  return Guard([&]() -> HRESULT {
    std::vector<std::uint8_t> bytes;
    list->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {  // read one by one, because they can be large
      Variant text;
      RETURN_IF_FAILED(list->get_Element(i, &text));
      if (text.vt != VT_BSTR || !AppendBytes(View(text.bstrVal), bytes))
        return entry.Refuse(texts, u"is no text in base64url", E_FAIL);
    }
    // Both sizes are compared before the cut, because resize would otherwise fill missing bytes
    // with zeros.
    if (bytes.size() < static_cast<std::size_t>(size))
      return entry.Refuse(texts, u"holds fewer bytes than SizeOfByteArray says", E_FAIL);
    bytes.resize(static_cast<std::size_t>(size));  // the rest is padding
    out = std::move(bytes);
    return S_OK;
  });
}

}  // namespace tovi
