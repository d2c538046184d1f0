// Lists of bands among the arguments of functions.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Converts numbers from 1 to indices from 0.
ComPtr<ILongArray> IndicesOfBandNumbers(const std::vector<double>& numbers);

// Returns the band indices in a value; null if there are none. Texts count bands from 1, and all other lists from 0.
ComPtr<ILongArray> BandIndicesOf(const VARIANT& value);

}  // namespace tovi
