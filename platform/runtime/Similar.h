// Which name somebody may have meant who wrote another one.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// The first of the most similar names, whatever the case of letters; empty when none is similar enough to be meant.
String MostSimilar(TextView written, const std::vector<String>& names);

}  // namespace tovi
