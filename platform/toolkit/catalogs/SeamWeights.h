// Computes the weights of an item's pixels near the edge of its area.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// Returns the weight of each pixel in row-major order: min(1, d / width), where d is the distance in pixels from the
// pixel's centre to the edge of the area; 0 outside the area. The weight does not depend on the grid, as long as its
// cells are the same. Edges along the sides of `outline` are ignored, because there is nothing beyond them.
std::vector<double> SeamWeights(const Grid& grid, IGeometry* area, std::int32_t width, const WKSEnvelope& outline = {});

}  // namespace tovi
