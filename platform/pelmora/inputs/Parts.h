// Blocks computed part by part, by functions that hold much for each pixel.
#pragma once

#include "platform/host/rasters/Tiles.h"
#include "platform/pelmora/inputs/Input.h"

namespace tovi {

// Square parts for which a function holds at most so many bytes, unless that leaves them tiny. Their sides are powers
// of two, like those of the tiles in files, so that few tiles are unpacked for several parts.
TileSize PartWithin(std::int64_t mostBytes, std::int64_t bytesOfPixel);

// From the top, row by row of parts, each from the left. A block that is no larger than a part is computed in place.
HRESULT ReadInParts(const Request& request, PixelBlock& out, TileSize size,
                    FunctionRef<HRESULT(const Request&, PixelBlock&)> read);

}  // namespace tovi
