// Grids whose cells lie on each other, and images that do.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// Whether both cut the map into the same cells, wherever they end. Files round the places of these.
bool HaveCommonCells(const Grid& a, const Grid& b);
// And whether all of the first one's cells lie in the second.
bool IsPartOf(const Grid& part, const Grid& whole);
// Whether images of these extents are two of one place, and not neighbours like tiles, which may overlap at their
// edges.
bool ShowSamePlace(const WKSEnvelope& a, const WKSEnvelope& b);

}  // namespace tovi
