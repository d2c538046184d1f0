// How functions of trends store their results.
#pragma once

#include "platform/host/pixels/Store.h"

namespace tovi {

// Results end where the pixel type does. Pixels of less than 8 bits lie in whole bytes, and have all of them.
inline Store RoundWithin(rstPixelType type) {
  return Store::RoundClamp.Within(QueryMinMax(type < rstU8 ? rstU8 : type));
}

}  // namespace tovi
