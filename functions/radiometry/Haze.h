// Ways to take haze out of red, green and blue pixels. What is darkest nearby would be black without it.
#pragma once

#include <array>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// The block has three bands of F64 with one validity. Methods change it in place. With `wantsHaze` its bands become the
// haze itself.

// Finds the darkest colour of each of some square tiles, which lie side by side in as many rows as columns. Of large
// tiles it keeps only the darkest pixels.
class DarkestOfTiles {
 public:
  DarkestOfTiles(std::int32_t tiles, std::int32_t tileSide);
  // The next rows of pixels, over all columns of tiles.
  void Take(const PixelBlock& colours);
  // Row by row, but for one pixel in a thousand that may be faulty; NaN for a tile without a valid one.
  std::vector<double> Find();

 private:
  struct Tile {
    std::int64_t pixels = 0;       // valid ones
    std::vector<double> darkness;  // of the darkest, in no order
    double limit = std::numeric_limits<double>::infinity();
  };
  void Add(Tile& tile, double darkness);

  const std::int32_t m_tiles, m_tileSide;
  const std::size_t m_kept;  // of each tile
  std::int32_t m_row = 0;
  std::vector<Tile> m_found;
};
// The darkest colour of a tile is the haze at its centre. Between the centres the haze changes gradually.
struct TiledHaze {
  std::int32_t tileSide = 1, columns = 0;
  std::vector<double> darkest;
};
// The first tile begins so many pixels to the left of the block, and above it.
void SubtractTiledHaze(PixelBlock& colours, const TiledHaze& haze, std::int64_t left, std::int64_t above,
                       bool wantsHaze);

// The dark channel of a block: the darkest colour in a window around each pixel, where each colour counts by its
// factor. The pixels around the block are looked at in strips, so windows can be as large as one likes.
class DarkChannel {
 public:
  // In large images it is found on cells of so many pixels on each side, which are counted from the image's corner. The
  // first strip begins at the corner of one, half a window and perhaps some pixels above the block and to its left.
  struct Window {
    std::int32_t side = 1, cellSide = 1, left = 0, above = 0;
    std::array<double, 3> factors{1, 1, 1};
  };
  DarkChannel(std::int32_t width, std::int32_t height, const Window& window);
  // The next rows of whole cells. They are half a window wider than the block, and up to whole cells.
  void Take(const PixelBlock& colours);
  double At(std::int32_t column, std::int32_t row) const {
    const std::int32_t x = (column + m_window.left) / m_window.cellSide - m_radius;
    const std::int32_t y = (row + m_window.above) / m_window.cellSide - m_radius;
    return m_least[static_cast<std::size_t>(std::int64_t{y} * m_columns + x)];
  }

 private:
  void TakeCells(std::vector<double>& cells);

  const Window m_window;
  const std::int32_t m_radius, m_columns, m_rows;  // all in cells; the latter two are the block's
  std::int32_t m_row = 0;                          // the next one, from the first strip on
  std::vector<double> m_least;                     // around each of the block's cells, as far as is known
  std::vector<double> m_sinceBorder;               // in each column
};

void SubtractHazeLayer(PixelBlock& colours, const DarkChannel& layer, bool wantsHaze);

// By the dark channel prior (He, Sun and Tang 2009). First the colour of the haze; none when there is no haze, and
// E_FAIL when the brightest pixels do not show it.
using Airlight = std::optional<std::array<double, 3>>;
HRESULT FindAirlight(const PixelBlock& colours, const DarkChannel& dark, Airlight& out);
// Then the pixels without it. `hidden` is the dark channel of colours that are 1 where they are the light's.
void RemoveAirlight(PixelBlock& colours, const std::array<double, 3>& light, const DarkChannel& hidden);

}  // namespace tovi
