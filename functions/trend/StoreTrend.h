// Rule by which trend functions store their results.
#pragma once

#include "platform/host/pixels/Store.h"

namespace tovi {

// Clamps results to the pixel type. Types of less than 8 bits are stored in whole bytes, and get the range of these.
inline Store RoundWithin(rstPixelType type) {
  return Store::RoundClamp.Within(QueryMinMax(type < rstU8 ? rstU8 : type));
}

}  // namespace tovi
