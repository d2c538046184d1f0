// MapRuns for one input and a formula that depends only on the value and its band. For integers of up to 16 bits, the
// formula is computed once for each possible value, and the results are looked up.
#pragma once

#include "platform/toolkit/loops/Maps.h"

namespace tovi {

// `band` is that of the block.
using BandFormula = FunctionRef<void(std::int32_t band, const double* values, double* results, std::int64_t count)>;

HRESULT MapTabulated(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                     BandFormula formula);

}  // namespace tovi
