// A file's name is bytes, and those of old archives are no UTF-8. In a text each such byte stands as a lone surrogate,
// U+DC80 to U+DCFF (the method of PEP 383), so that the name still leads to its file.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

String FromFileName(std::string_view bytes);
// Whether a file comes before another one: digits count as numbers, so that "a2" comes before "a10".
bool ComesBefore(TextView name, TextView other);

std::string ToFileName(TextView text);  // unlike ToNative it leaves "\" alone, as addresses and GDAL's names need

}  // namespace tovi
