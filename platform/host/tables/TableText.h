// The encoding of texts in table files.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Few files declare an encoding. Texts that are not UTF-8 are read as Windows-1252, in which office programs save
// tables.
String FromTableText(std::string_view text);

}  // namespace tovi
