/*
 * Fills blocks of pixels from whole tiles, which are kept in a cache so that overlapping blocks
 * can share them. Read and ReadSlices differ in the form of the tiles, plain pixels or a
 * compressed series, and hand that difference to ReadTiles as two callbacks. ReadTiles clips the
 * block to the grid, finds the cache for its contents, and copies the part of each tile that the
 * block needs. Tiles are numbered from the corner of the grid, so callers first get a common grid,
 * and their position on it, from ReaderGridOver.
 */
#include "dataset/ComputedTiles.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/SeriesBlocks.h"

namespace tovi {

template <class Tile>
HRESULT ComputedTiles::ReadTiles(const Raster& reader, const CellOffset& first, TileSize size,
                                 std::int32_t seriesLength, PixelBlock& out, Compute compute,
                                 FunctionRef<std::size_t(ComPtr<PixelBlock>, Tile&)> makeTile,
                                 FunctionRef<void(const Tile&, const CellOffset&)> copyOut) const {
  const Grid& grid = reader.view.grid;
  // Clips the block to the grid. A block of 100 columns that begins at column -20 of a grid with
  // 50 columns gets left = 0 and right = 50.
  const std::int64_t left = std::max<std::int64_t>(first.column, 0), top = std::max<std::int64_t>(first.row, 0);
  const std::int64_t right = std::min<std::int64_t>(first.column + out.Width(), grid.columns);
  const std::int64_t bottom = std::min<std::int64_t>(first.row + out.Height(), grid.rows);
  // If the block lies within the grid, the tiles overwrite it completely, and clearing it would be
  // wasted work. This must precede the return below, because a block wholly outside the grid has
  // to be cleared, too.
  if (left > first.column || top > first.row || right < first.column + out.Width() || bottom < first.row + out.Height())
    out.Clear();
  if (left >= right || top >= bottom) return S_OK;

  // The tile size is not part of this key, but the tile numbers depend on it. Calls for the same
  // contents must therefore use the same size.
  const std::shared_ptr<const PartCache> tiles =
      m_tiles.Find({out.Type(), out.Bands(), seriesLength, PixelKey(reader.view)});
  // Rounds up, so a partial tile at the right edge has its own number. With 1000 columns and tiles
  // of 256 by 256, there are 1255 / 256 = 4 tiles per row, and the corner (512, 256) has the
  // number 1 * 4 + 2 = 6.
  const std::int64_t tilesPerRow = (std::int64_t{grid.columns} + size.width - 1) / size.width;
  const auto tileIndex = [&](const CellOffset& corner) {
    return static_cast<std::size_t>(corner.row / size.height * tilesPerRow + corner.column / size.width);
  };
  const auto copyTile = [&](const CellOffset& corner) -> HRESULT {
    std::shared_ptr<const Tile> tile;
    const auto build = [&](Tile& newTile, std::size_t& bytes) -> HRESULT {
      // Tiles at the right and lower edges are cut off at the grid: with 1000 columns, the tile
      // that begins at 768 is 232 wide, not 256.
      const auto width = static_cast<std::int32_t>(std::min<std::int64_t>(size.width, grid.columns - corner.column));
      const auto height = static_cast<std::int32_t>(std::min<std::int64_t>(size.height, grid.rows - corner.row));
      const auto computed = PixelBlock::Create(width, height, out.Bands(), out.Type(), seriesLength);
      // The position is that of the tile, not of the requested block, so the result does not
      // depend on who asks first.
      RETURN_IF_FAILED(compute(corner.column, corner.row, *computed));
      bytes = makeTile(computed, newTile);
      return S_OK;
    };
    RETURN_IF_FAILED(tiles->Get<Tile>(tileIndex(corner), tile, build));
    copyOut(*tile, {corner.column - first.column, corner.row - first.row});
    return S_OK;
  };
  std::vector<CellOffset> tilesOfOtherThreads;  // being computed now, so these are copied last
  // Starts at the corner of the tile that contains the first pixel: column 300 gives 256. Division
  // rounds down here only because clipping has made left and top nonnegative.
  for (std::int64_t y = top / size.height * size.height; y < bottom; y += size.height)
    for (std::int64_t x = left / size.width * size.width; x < right; x += size.width)
      if (const CellOffset corner{x, y}; !tiles->Claim(tileIndex(corner))) tilesOfOtherThreads.push_back(corner);
      else RETURN_IF_FAILED(copyTile(corner));
  // While this thread computed its own tiles, the others could finish these. They take the same
  // path through copyTile, which also passes on a failure.
  for (const CellOffset& corner : tilesOfOtherThreads) RETURN_IF_FAILED(copyTile(corner));
  return S_OK;
}

HRESULT ComputedTiles::Read(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size, PixelBlock& out,
                            Compute compute) const {
  using Tile = ComPtr<PixelBlock>;
  const auto makeTile = [](const Tile& computed, Tile& tile) {
    tile = computed;
    return computed->Bytes();
  };
  // For a block that begins at column 300, the tile at 256 has the position -44, so copying starts
  // at column 44 of the tile and 0 of the block. The tile at 512 has the position 212, and starts
  // at 0 and 212.
  const auto copyOut = [&](const Tile& tile, const CellOffset& tilePosition) {
    const auto positivePart = [](std::int64_t distance) {
      return static_cast<std::int32_t>(std::max<std::int64_t>(distance, 0));
    };
    CopyWindow(*tile, positivePart(-tilePosition.column), positivePart(-tilePosition.row), out,
               positivePart(tilePosition.column), positivePart(tilePosition.row), out.Width(), out.Height());
  };
  return ReadTiles<Tile>(reader, {column, row}, size, out.SeriesLength(), out, compute, makeTile, copyOut);
}

// The length of the series is a parameter because `out` has only the requested slices, while a
// tile is computed with the whole series.
HRESULT ComputedTiles::ReadSlices(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size,
                                  std::int32_t seriesLength, std::span<const Slice> slices, const RasterView& requested,
                                  PixelBlock& out, Compute compute) const {
  const auto makeTile = [](const ComPtr<PixelBlock>& computed, CompressedSeries& series) {
    series = CompressedSeries(*computed);
    return series.Bytes();
  };
  const auto copyOut = [&](const CompressedSeries& series, const CellOffset& tilePosition) {
    series.Pick(tilePosition, slices, requested, out);
  };
  return ReadTiles<CompressedSeries>(reader, {column, row}, size, seriesLength, out, compute, makeTile, copyOut);
}

Grid ReaderGridOver(WKSEnvelope extent, ISpatialReference* reference, const Grid& reader, CellOffset& offset) {
  // Set first, so that it suits the reader's own grid, which the early returns give back.
  offset = {0, 0};
  const double width = reader.CellWidth(), height = reader.CellHeight();
  // Projects the local copy of the extent. The negated condition also refuses cell sizes that are
  // NaN.
  if (Failed(Project(extent, reference, reader.reference)) || !(width > 0 && height > 0)) return reader;
  constexpr double tolerance = 0.01;  // in cells: edges that should be the same differ by rounding
  // Edges are counted in cells from the reader's corner and rounded outwards. If the reader begins
  // at 100 with cells of 10, an extent from 0 to 205 gives left = -10 and right = 11. Without the
  // tolerance, a left edge at -10.000001 would add a column, -11.
  const double left = std::floor((extent.xmin - reader.extent.xmin) / width + tolerance);
  const double right = std::ceil((extent.xmax - reader.extent.xmin) / width - tolerance);
  const double top = std::floor((reader.extent.ymax - extent.ymax) / height + tolerance);
  const double bottom = std::ceil((reader.extent.ymax - extent.ymin) / height - tolerance);
  constexpr double maximumCount = std::numeric_limits<std::int32_t>::max(), maximumOffset = 1e15;  // in cells
  // Must be tested before the conversions below, because converting a double that is out of range
  // to an integer is undefined. Comparisons with NaN are false, so such extents are refused as
  // well.
  const bool isCountable = right > left && bottom > top && right - left <= maximumCount &&
                           bottom - top <= maximumCount && std::fabs(left) < maximumOffset &&
                           std::fabs(top) < maximumOffset;
  if (!isCountable) return reader;
  // The sign changes because left is where the new grid begins, seen from the reader. With left =
  // -10, the reader's first cell is in column 10 of the new grid.
  offset = {static_cast<std::int64_t>(-left), static_cast<std::int64_t>(-top)};
  const double xmin = reader.extent.xmin + left * width, ymax = reader.extent.ymax - top * height;
  return {{xmin, ymax - (bottom - top) * height, xmin + (right - left) * width, ymax},
          static_cast<std::int32_t>(right - left),
          static_cast<std::int32_t>(bottom - top),
          reader.reference};
}

}  // namespace tovi
