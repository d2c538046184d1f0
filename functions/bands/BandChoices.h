// What the arguments of functions that choose bands share.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/kernels/BandMatching.h"

namespace tovi {

inline constexpr Choice missingBandActions[] = {{u"BestMatch", toviMissingBandBestMatch},
                                                {u"Fail", toviMissingBandFail}};

// Between the items of a text that lists bands.
inline constexpr TextView bandDelimiters = u"; ";

}  // namespace tovi
