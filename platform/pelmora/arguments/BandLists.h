// Lists of bands among the arguments of functions.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

ComPtr<ILongArray> IndicesOfBandNumbers(const std::vector<double>& numbers);  // from 0, of numbers from 1

// The indices of the bands that a value lists; null when there are none. A text has numbers from 1, as people count,
// and any other list has the indices themselves.
ComPtr<ILongArray> BandIndicesOf(const VARIANT& value);

}  // namespace tovi
