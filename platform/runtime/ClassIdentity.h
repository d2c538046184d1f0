// Derives class identifiers from names, and checks that each identifier and each name belongs to one class.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

// Returns the 128-bit FNV-1a hash of the name as a version 8 UUID. Used for classes and interfaces that have no given
// identifier.
constexpr GUID GuidOfName(TextView name) {
  constexpr auto prime = static_cast<unsigned __int128>(0x1000000) << 64 | 0x13B;
  auto hash = static_cast<unsigned __int128>(0x6C62272E07BB0142) << 64 | 0x62B821756295C58D;
  for (const char16_t c : name)
    for (const int byte : {c & 0xFF, c >> 8}) hash = (hash ^ static_cast<unsigned>(byte)) * prime;
  GUID guid;
  guid.Data1 = static_cast<std::uint32_t>(hash >> 96);
  guid.Data2 = static_cast<std::uint16_t>(hash >> 80);
  guid.Data3 = static_cast<std::uint16_t>((hash >> 64 & 0x0FFF) | 0x8000);
  for (int i = 0; i < 8; ++i) guid.Data4[i] = static_cast<std::uint8_t>(hash >> (56 - 8 * i));
  guid.Data4[0] = static_cast<std::uint8_t>((guid.Data4[0] & 0x3F) | 0x80);
  return guid;
}

// Returns the platform layer's class with the same identifier or the same name; null if there is none.
const Class* FindSameClass(const Class& wanted);
// Fails with a message that names both classes: with the same identifier or name, only one of them could be created.
HRESULT RefuseDuplicateClass(const Class& first, const GUID& clsidOfOther, TextView nameOfOther);

}  // namespace tovi
