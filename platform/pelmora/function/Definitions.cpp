#include "platform/pelmora/function/Definitions.h"

#include <array>

#include "platform/pelmora/function/Template.h"
#include "platform/runtime/Files.h"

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

HRESULT CreateSerializerObject(const char16_t* path, IJSONObject** out) {
  if (!out) return E_INVALIDARG;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    std::vector<char> bytes;
    RETURN_IF_FAILED(ReadFile(View(path), bytes));
    const ComPtr<IJSONObject> json = ParseJSONObject(FromUtf8({bytes.data(), bytes.size()}));
    return json ? HandOut(json, out) : E_FAIL;
  });
}

HRESULT GetCachedDefinitionFile(IRasterFunctionArguments* arguments, IJSONObject** out) {
  if (!arguments || !out) return E_INVALIDARG;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    Variant stored;
    RETURN_IF_FAILED(arguments->GetValue(cachedDefinitionName, &stored));
    const Variant value = Dereference(stored);
    if (value.vt != VT_BSTR) return S_FALSE;
    const ComPtr<IJSONObject> json = ParseJSONObject(View(value.bstrVal));
    return json ? HandOut(json, out) : E_FAIL;
  });
}

HRESULT GetDefinition(const VARIANT& value, IJSONObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    if (const auto json = ObjectOf<IJSONObject>(value)) return HandOut(json, out);
    if (value.vt != VT_BSTR || View(value.bstrVal).empty()) return S_FALSE;
    if (const ComPtr<IJSONObject> json = ParseJSONObject(View(value.bstrVal))) return HandOut(json, out);
    return CreateSerializerObject(value.bstrVal, out);
  });
}

ComPtr<IJSONObject> FindDefinition(const BasicFunctionArguments& arguments, const ArgumentRow& file,
                                   const ArgumentRow& definition) {
  ComPtr<IJSONObject> found;
  if (const Variant path = arguments.ValueOf(file); path.vt == VT_BSTR) CreateSerializerObject(path.bstrVal, &found);
  if (!found) GetCachedDefinitionFile(const_cast<BasicFunctionArguments*>(&arguments), &found);
  if (!found) GetDefinition(arguments.ValueOf(definition), &found);
  return found;
}

void RefreshCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& file,
                             const ArgumentRow& definition) {
  Guard([&]() -> HRESULT {
    if (ObjectOf<IJSONObject>(arguments.Value(cachedDefinitionName))) return S_FALSE;  // a caller's own
    ComPtr<IJSONObject> found;
    if (const Variant path = arguments.ValueOf(file); path.vt == VT_BSTR) CreateSerializerObject(path.bstrVal, &found);
    if (!found) GetDefinition(arguments.ValueOf(definition), &found);
    String text;
    if (!found) return S_FALSE;
    RETURN_IF_FAILED(TextOf(found, text));
    return arguments.PutValue(cachedDefinitionName, Variant(text));
  });
}

HRESULT TakeCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& definition) {
  ComPtr<IJSONObject> kept;
  const HRESULT result = GetCachedDefinitionFile(&arguments, &kept);
  if (result != S_OK) return Failed(result) ? E_FAIL : S_OK;
  return Guard([&] { return arguments.PutValue(definition.name, Variant(kept)); });
}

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
