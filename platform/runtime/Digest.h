// Hashes bytes into a short text that is the same on every machine and a valid file name.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

String GetDigest(std::span<const char> bytes);  // SHA-1, as 40 hexadecimal digits
String GetDigest(IStream* memory);              // hashes the whole content

}  // namespace tovi
