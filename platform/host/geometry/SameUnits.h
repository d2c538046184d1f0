// Whether two units that files state are one, in whatever spelling.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// False for nothing, and for words like "none".
bool NamesUnit(TextView text);
// Of the same kind and size: "m s**-1" and "m/s", "hPa" and "mbar", "mg/l" and "g m-3", "kg m-2" and "mm" of water.
// Unknown words are units of their own.
bool AreSameUnits(TextView a, TextView b);

}  // namespace tovi
