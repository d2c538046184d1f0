#include "platform/pelmora/kernels/ModelBytes.h"

#include <array>

namespace tovi {
namespace {

constexpr std::int8_t noDigit = -1;

// The digits of base64 in the alphabet for addresses and file names.
constexpr std::array<std::int8_t, 256> digits = [] {
  std::array<std::int8_t, 256> table{};
  table.fill(noDigit);
  std::int8_t next = 0;
  for (const char c : std::string_view("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"))
    table[static_cast<std::uint8_t>(c)] = next++;
  return table;
}();

// Appends the bytes of the text's whole groups; those beyond `size` are filler. False for a character that is no digit.
bool AppendBytes(TextView text, std::size_t size, std::vector<std::uint8_t>& bytes) {
  for (; text.size() >= 4; text.remove_prefix(4)) {
    std::uint32_t group = 0;
    for (const char16_t c : text.substr(0, 4)) {
      const std::int8_t digit = c < digits.size() ? digits[c] : noDigit;
      if (digit == noDigit) return false;
      group = group << 6 | static_cast<std::uint32_t>(digit);
    }
    for (const int shift : {16, 8, 0})
      if (bytes.size() < size) bytes.push_back(static_cast<std::uint8_t>(group >> shift));
  }
  return true;
}

}  // namespace

HRESULT ReadByteArrayAsStrings(IJSONObject* definition, std::vector<std::uint8_t>& out) {
  out.clear();
  if (!definition) return E_POINTER;
  std::int32_t size = 0;
  if (!TryGet(definition, u"SizeOfByteArray", size) || size < 0) return E_INVALIDARG;
  ComPtr<IJSONArray> texts;
  if (!TryGet(definition, u"ByteArrayAsArrayOfStrings", texts)) return E_FAIL;
  return Guard([&]() -> HRESULT {
    std::vector<std::uint8_t> bytes;
    const auto wanted = static_cast<std::size_t>(size);
    for (const Variant& element : ElementsOf(texts))
      if (element.vt != VT_BSTR || !AppendBytes(View(element.bstrVal), wanted, bytes)) return E_FAIL;
    if (bytes.size() < wanted) return E_FAIL;  // it says more than it holds
    out = std::move(bytes);
    return S_OK;
  });
}

}  // namespace tovi
