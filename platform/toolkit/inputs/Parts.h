// Computes blocks part by part, for functions that need much memory for each pixel.
#pragma once

#include "platform/host/rasters/Tiles.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// Returns the size of square parts for which a function needs at most so many bytes, unless they would be tiny. Their
// sides are powers of two, like those of tiles in files, so that few tiles are decompressed for several parts.
TileSize PartSizeWithin(std::int64_t mostBytes, std::int64_t bytesOfPixel);

// Reads the parts row by row, from the upper left. A block that is no larger than a part is computed in place.
HRESULT ReadInParts(const Request& request, PixelBlock& out, TileSize size,
                    FunctionRef<HRESULT(const Request&, PixelBlock&)> read);

}  // namespace tovi
