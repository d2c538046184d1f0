// How large a cell is in another space, where it may be turned and curved.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// `across` and `down` lead from a cell's image to those of its neighbours to the right and below. Each axis of the
// other space counts apart. A turned square has the size of an upright one; its bounds would be up to half larger.
inline PointPair SizeOnAxes(WKSPoint across, WKSPoint down) {
  return {std::sqrt(across.x * across.x + down.x * down.x), std::sqrt(across.y * across.y + down.y * down.y)};
}

}  // namespace tovi
