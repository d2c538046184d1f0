// Methods that remove haze from red, green and blue pixels. They assume that the darkest pixels nearby would be black
// without haze.
#pragma once

#include <array>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// `colours` is a block with three bands of F64 that have the same mask. The functions change it in place: they remove
// the haze or, with `returnsHaze`, replace the colours by the haze.

// Finds the darkest colour in each of `tiles` × `tiles` square tiles. To save memory, it keeps only the darkest pixels
// of a tile.
class DarkestOfTiles {
 public:
  DarkestOfTiles(std::int32_t tiles, std::int32_t tileSide);
  // Adds the next rows of pixels, which cross all columns of tiles.
  void AddRows(const PixelBlock& colours);
  // Returns the darkest colours row by row; NaN for a tile without valid pixels. Ignores one pixel in a thousand,
  // because it may be faulty.
  std::vector<double> Find();

 private:
  struct Tile {
    std::int64_t pixels = 0;                                 // valid ones
    std::vector<double> lowestValues;                        // of the darkest pixels, in no order
    double limit = std::numeric_limits<double>::infinity();  // only lower values are added
  };
  void Add(Tile& tile, double value);

  const std::int32_t m_tiles, m_tileSide;
  const std::size_t m_keptPixelsOfTile;  // those that may be faulty, and the next one
  std::int32_t m_nextRow = 0;
  std::vector<Tile> m_results;
};
// The darkest colour of a tile is the haze at its centre. Between the centres, the haze is interpolated.
struct TiledHaze {
  std::int32_t tileSide = 1, columns = 0;
  std::vector<double> darkest;
};
// The first tile begins `left` pixels to the left of the block, and `above` pixels above it.
void SubtractTiledHaze(PixelBlock& colours, const TiledHaze& haze, std::int64_t left, std::int64_t above,
                       bool returnsHaze);

// The dark channel of a block: the darkest colour in a window around each pixel, with each colour multiplied by its
// factor. Pixels are added in strips, so that windows can have any size.
class DarkChannel {
 public:
  // For large images, the dark channel is computed on cells of `cellSide` × `cellSide` pixels, which are aligned to the
  // image's corner. The first strip begins at the corner of a cell, `left` pixels to the left of the block and `above`
  // pixels above it, at least half a window.
  struct Window {
    std::int32_t side = 1, cellSide = 1, left = 0, above = 0;
    std::array<double, 3> factors{1, 1, 1};
  };
  DarkChannel(std::int32_t width, std::int32_t height, const Window& window);
  // Adds the next rows of whole cells. They extend the block by half a window on each side, rounded up to whole cells.
  void AddRows(const PixelBlock& colours);
  // Returns the dark channel at a pixel of the block, without the margin that the strips have around it.
  double At(std::int32_t column, std::int32_t row) const {
    const std::int32_t x = (column + m_window.left) / m_window.cellSide - m_radius;
    const std::int32_t y = (row + m_window.above) / m_window.cellSide - m_radius;
    return m_minima[static_cast<std::size_t>(std::int64_t{y} * m_columns + x)];
  }

 private:
  void AddCellRow(std::vector<double>& cells);

  const Window m_window;
  const std::int32_t m_radius, m_columns, m_rows;  // in cells; columns and rows are those of the block
  std::int32_t m_nextRow = 0;                      // the next one, counted from the first strip
  std::vector<double> m_minima;                    // the minimum around each cell of the block, so far
  std::vector<double> m_minimaSinceBorder;         // minima of the last rows in each column, see AddCellRow
};

// Takes the dark channel at each pixel as its haze.
void SubtractHazeLayer(PixelBlock& colours, const DarkChannel& layer, bool returnsHaze);

// Dark channel prior (He, Sun and Tang 2009), first step: finds the colour of the haze. Empty if there is no haze;
// E_FAIL if the brightest pixels do not show it.
using Airlight = std::optional<std::array<double, 3>>;
HRESULT FindAirlight(const PixelBlock& colours, const DarkChannel& dark, Airlight& out);
// Second step: removes the haze. `hazeShare` is the dark channel of the colours divided by `light`.
void RemoveAirlight(PixelBlock& colours, const std::array<double, 3>& light, const DarkChannel& hazeShare);

}  // namespace tovi
