// Identifiers of classes and interfaces (UUIDs).
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>

namespace tovi {

struct GUID {
  std::uint32_t Data1 = 0;
  std::uint16_t Data2 = 0, Data3 = 0;
  std::uint8_t Data4[8] = {};

  bool operator==(const GUID&) const = default;
};
// The hash below copies exactly 16 bytes, so the fields must fill the structure without padding.
static_assert(sizeof(GUID) == 16);

// Reads 32 hexadecimal digits, ignoring "-", "{" and "}"; false for anything else.
template <class Char>
constexpr bool ParseGuid(std::basic_string_view<Char> text, GUID& out) {
  std::uint8_t bytes[16] = {};
  int digits = 0;
  for (const Char c : text) {
    int value = 0;
    if (c >= '0' && c <= '9') value = c - '0';
    else if (c >= 'a' && c <= 'f') value = c - 'a' + 10;
    else if (c >= 'A' && c <= 'F') value = c - 'A' + 10;
    else if (c == '-' || c == '{' || c == '}') continue;
    else return false;
    if (digits == 32) return false;
    // Two digits make a byte: for "E0", the first gives 0x0E, and the second shifts it to 0xE0.
    bytes[digits / 2] = static_cast<std::uint8_t>(bytes[digits / 2] << 4 | value);
    ++digits;
  }
  // The output is written only after this check, so invalid text leaves it unchanged.
  if (digits != 32) return false;
  // Puts the fields together from the highest byte down, so "04E0F604" becomes 0x04E0F604 whatever
  // the machine's byte order.
  out.Data1 = std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
  out.Data2 = static_cast<std::uint16_t>(bytes[4] << 8 | bytes[5]);
  out.Data3 = static_cast<std::uint16_t>(bytes[6] << 8 | bytes[7]);
  for (int i = 0; i < 8; ++i) out.Data4[i] = bytes[8 + i];
  return true;
}

// "04E0F604-76F5-4A7A-A1C4-57F54B9CC4AF"_guid
consteval GUID operator""_guid(const char* text, std::size_t length) {
  GUID guid;
  // This runs during compilation, where reaching `throw` is an error, so a mistyped identifier
  // does not compile.
  if (!ParseGuid(std::string_view(text, length), guid)) throw "not an identifier";
  return guid;
}

// Returns "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}", in upper case.
std::u16string StringFromGUID(const GUID& guid);
inline bool GUIDFromString(std::u16string_view text, GUID& out) { return ParseGuid(text, out); }

// Returns a random identifier (UUID version 4).
GUID CreateGuid();

}  // namespace tovi

template <>
struct std::hash<tovi::GUID> {
  std::size_t operator()(const tovi::GUID& guid) const noexcept {
    std::uint64_t half[2];
    std::memcpy(half, &guid, sizeof half);
    // The multiplication comes first and treats the halves differently, so exchanging them
    // generally changes the hash. A plain XOR would give 0 whenever both are equal.
    return half[0] ^ half[1] * 0x9E3779B97F4A7C15u;
  }
};
