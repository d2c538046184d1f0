// A short text that stands for some bytes: the same on every machine, and a valid name for a file.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

String GetDigest(std::span<const char> bytes);  // SHA-1 as 40 hexadecimal digits
String GetDigest(IStream* memory);              // of the whole content

}  // namespace tovi
