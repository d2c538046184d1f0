// What users are told when a pixel type has no room for a result.
#pragma once

#include "platform/host/pixels/PixelType.h"

namespace tovi {

class Binding;

// How to ask for another type, as a sentence.
String WiderType(const char16_t* type);

// After Describe. Silent when the output has room for the sum of many numbers of the inputs' type.
void WarnOfLimitedSums(const Binding& binding, rstPixelType ofInputs);

}  // namespace tovi
