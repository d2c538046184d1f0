// File names are bytes, and those from old archives may not be valid UTF-8. Each invalid byte becomes a lone surrogate,
// U+DC80 to U+DCFF (PEP 383, like Python's "surrogateescape"), so that the name can be converted back.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

String FromFileName(std::string_view bytes);
// Compares file names in natural order: digits count as numbers, so that "a2" comes before "a10".
bool ComesBefore(TextView name, TextView other);

std::string ToFileName(TextView text);  // unlike ToNative, keeps "\", which URLs and GDAL's names need

}  // namespace tovi
