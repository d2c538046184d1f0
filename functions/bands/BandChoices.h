// Shared by the arguments of functions that select bands.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

inline constexpr Choice missingBandActions[] = {{u"BestMatch", toviMissingBandBestMatch},
                                                {u"Fail", toviMissingBandFail}};

// Separators in a text that lists bands.
inline constexpr TextView bandDelimiters = u"; ";

}  // namespace tovi
