// How much each pixel of an item counts near the edge of the item's area.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// For each pixel of the grid, row by row: min(1, d / width), with the distance d in pixels from the pixel's centre to
// the edge of the area; 0 outside the area. A pixel gets the same weight whatever grid with these cells it lies in.
// Edges along the sides of `outline` do not count: nothing lies beyond them.
std::vector<double> SeamWeights(const Grid& grid, IGeometry* area, std::int32_t width, const WKSEnvelope& outline = {});

}  // namespace tovi
