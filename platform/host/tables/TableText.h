// Texts as the files of tables hold them.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Few files state an encoding. What is no UTF-8 is Windows-1252, in which offices save their tables.
String FromTableText(std::string_view text);

}  // namespace tovi
