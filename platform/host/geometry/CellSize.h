// The size of a cell in another coordinate system, where it may be rotated and distorted.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Returns the size along each axis of the other system. `across` and `down` lead from the cell's transformed centre to
// the transformed centres of its right and lower neighbours. A rotated square keeps its size, while its bounding box
// would be up to 41 % larger.
inline NumberPair SizeOnAxes(WKSPoint across, WKSPoint down) {
  return {std::sqrt(across.x * across.x + down.x * down.x), std::sqrt(across.y * across.y + down.y * down.y)};
}

}  // namespace tovi
