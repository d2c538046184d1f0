// Ways to take haze out of red, green and blue pixels. What is darkest nearby would be black without it.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// The block has three bands of F64 with one validity. Methods change it in place. With `wantsHaze` its bands become the
// haze itself.

// Tiles of so many columns and rows begin at the upper left; what remains beyond whole tiles stays as it is.
void SubtractTileMinimum(PixelBlock& colours, std::int32_t tileSide, bool wantsHaze);
// The minimum of a window around each pixel. With a large window it is found on cells of two by two pixels.
HRESULT SubtractHazeLayer(PixelBlock& colours, std::int32_t windowSide, bool wantsHaze);
// By the dark channel prior (He, Sun and Tang 2009). S_FALSE when there is no haze; E_FAIL when the brightest pixels do
// not show its colour.
HRESULT RemoveAirlight(PixelBlock& colours, std::int32_t windowSide);

}  // namespace tovi
