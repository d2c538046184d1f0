// Writes file names into commands that messages suggest.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns the text as one word of a shell command. It is quoted only if it has to be, for example because of a blank.
String QuoteForShell(TextView text);
std::string QuoteForShell(const std::string& text);  // the same for UTF-8

}  // namespace tovi
