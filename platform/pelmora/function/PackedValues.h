// For functions whose formula is true of what was measured, but not of the numbers that stand for it in a file.
#pragma once

#include "platform/pelmora/function/Binding.h"

namespace tovi {

// Replaces an input by the values that its bands' scale and offset lead to or, for numbers as the sensor gave them, by
// their reflectances. The output's bands then state that they are no packed numbers. Quotients of sums are the same for
// packed values that have no offset.
enum class Formula { OfValues, OfQuotients };
HRESULT Unpack(Binding& binding, Formula formula, std::int32_t outputBands, Input& input);

// For users' own formulas, which get the numbers as they are.
void WarnOfStoredNumbers(const Binding& binding, const Raster& raster);
// For images that have left behind what their product says about their numbers.
void WarnOfUnknownOffset(const Binding& binding, const Raster& raster);

}  // namespace tovi
