// Texts as the files of tables hold them.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Few files state an encoding. What is no UTF-8 is Windows-1252, in which offices save their tables.
String FromTableText(std::string_view text);
// Whether a text that was read so makes no sense, as Thai or Chinese ones in encodings of their own: it has codes
// without a character, or four letters and signs beyond ASCII on end.
bool IsGarbled(TextView text);

}  // namespace tovi
