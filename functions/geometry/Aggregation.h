// Coarse pixels from all the fine cells that they cover.
#pragma once

#include "platform/host/rasters/Resample.h"
#include "platform/pelmora/inputs/Input.h"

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

// Fills a block of real pixels from the fine cells, which lie around all of the request's grid. Integers are truncated;
// a pixel without a valid cell is invalid.
HRESULT AggregateCells(Aggregate method, const Input& input, const Grid& cells, const Request& request,
                       PixelBlock& out);

}  // namespace tovi
