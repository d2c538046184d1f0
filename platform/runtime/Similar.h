// Suggests a name for a misspelled one.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns the most similar name, ignoring letter case, and the first of several; empty if none is similar enough.
String MostSimilar(TextView written, const std::vector<String>& names);

}  // namespace tovi
