// MapRuns for one input and a formula that depends on nothing but a value and its band. Whole numbers of up to 16 bits
// have so few values that the formula is computed once for each, and pixels only look their result up.
#pragma once

#include "platform/pelmora/loops/Maps.h"

namespace tovi {

using BandFormula =
    FunctionRef<void(std::int32_t band, const double* values, double* results, std::int64_t count)>;  // of the block

HRESULT MapTabulated(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                     BandFormula formula);

}  // namespace tovi
