// Ways to take haze out of red, green and blue pixels. What is darkest nearby would be black without it.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// The block has three bands of F64 with one validity. Methods change it in place. With `wantsHaze` its bands become the
// haze itself.

// Finds the darkest colour of each of some square tiles, which lie side by side in as many rows as columns.
class DarkestOfTiles {
 public:
  DarkestOfTiles(std::int32_t tiles, std::int32_t tileSide);
  // The next rows of pixels, over all columns of tiles.
  void Take(const PixelBlock& colours);
  // Row by row, but for one pixel in a thousand that may be faulty; NaN for a tile without a valid one.
  std::vector<double> Find();

 private:
  const std::int32_t m_tiles, m_tileSide;
  std::int32_t m_row = 0;
  std::vector<std::vector<double>> m_darkness;  // of the valid pixels of each tile
};
// The darkest colour of a tile is the haze at its centre. Between the centres the haze changes gradually.
struct TiledHaze {
  std::int32_t tileSide = 1, columns = 0;
  std::vector<double> darkest;
};
// The first tile begins so many pixels to the left of the block, and above it.
void SubtractTiledHaze(PixelBlock& colours, const TiledHaze& haze, std::int64_t left, std::int64_t above,
                       bool wantsHaze);
// The minimum of a window around each pixel, found on cells of so many pixels on each side. Half a window beside the
// edges nothing is subtracted.
HRESULT SubtractHazeLayer(PixelBlock& colours, std::int32_t windowSide, std::int32_t cellSide, bool wantsHaze);

// By the dark channel prior (He, Sun and Tang 2009). First the colour of the haze; none when there is no haze, and
// E_FAIL when the brightest pixels do not show it.
using Airlight = std::optional<std::array<double, 3>>;
HRESULT FindAirlight(const PixelBlock& colours, std::int32_t windowSide, Airlight& out);
// Then the pixels without it. Half a window beside the edges they stay as they are.
HRESULT RemoveAirlight(PixelBlock& colours, std::int32_t windowSide, const Airlight& light);

}  // namespace tovi
