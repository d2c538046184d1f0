// Aggregates fine cells into coarse pixels.
#pragma once

#include "platform/host/rasters/Resample.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

enum Aggregate : std::int32_t {
  aggregateAverage = rstAverage,
  aggregateMinimum = rstMinimum,
  aggregateMaximum = rstMaximum,
  aggregateVectorAverage = 10,  // of two bands: magnitude, and direction in degrees
};
constexpr bool IsAggregate(std::int32_t method) {
  return method >= aggregateAverage && method <= aggregateVectorAverage;
}

// Fills a block, whose type must not be complex, from the cells of a finer grid, `cells`, which covers the request's
// grid. Results are truncated to integers if necessary; a pixel without a valid cell is invalid.
HRESULT AggregateCells(Aggregate method, const Input& input, const Grid& cells, const Request& request,
                       PixelBlock& out);

}  // namespace tovi
