// Tells whether grids have common cells, and whether images show the same place.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// Whether the cells of both grids coincide, whatever their extents. Allows for the rounded coordinates of files.
bool HaveCommonCells(const Grid& a, const Grid& b);
// Whether the extents overlap by more than half of the smaller one. The images then show the same place, and are not
// neighbouring tiles with overlapping edges.
bool ShowSamePlace(const WKSEnvelope& a, const WKSEnvelope& b);

}  // namespace tovi
