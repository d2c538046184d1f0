// What functions say when numbers are joined in a pixel type that has no room for the result.
#pragma once

#include "platform/pelmora/function/Binding.h"

namespace tovi {

// After Describe. Both are silent when the output has fractions, and the second when it has room for the sum of many
// numbers of the inputs' type.
void WarnOfRoundedMeans(const Binding& binding);
void WarnOfLimitedSums(const Binding& binding, rstPixelType ofInputs);

}  // namespace tovi
