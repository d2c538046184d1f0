// For functions whose formula is true of what was measured, but not of the numbers that stand for it in a file.
#pragma once

#include "platform/pelmora/function/Binding.h"

namespace tovi {

// Replaces an input whose bands state scale and offset by the values that these lead to. The output's bands then state
// that they are no packed numbers. Quotients of sums are the same for packed values that have no offset.
enum class Formula { OfValues, OfQuotients };
HRESULT Unpack(Binding& binding, Formula formula, std::int32_t outputBands, Input& input);

}  // namespace tovi
