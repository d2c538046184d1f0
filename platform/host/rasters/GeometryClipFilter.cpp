/*
 * Turns an area into a mask of the pixels inside it and intersects the masks of a block with that.
 * Transform calls Select, which calls MarkArea and inverts the result if the inside is to be
 * dropped. MarkArea rasterizes an ordinary area as a whole, prepared once per spatial reference.
 * An area that is read in parts goes through MarkByTiles and FillTile instead, whose masks and
 * large shapes are cached per grid.
 */
#include "platform/host/rasters/GeometryClipFilter.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/PixelKey.h"

namespace tovi {

GeometryClipFilter::GeometryClipFilter(ComPtr<IGeometry> area, std::int32_t type)
    : m_area(std::move(area)), m_type(type) {}

// The returned reference outlives the lock because list elements do not move and none is removed.
// A failed projection is kept too, as an empty area, so it is not tried again.
const std::optional<PolygonRasterizer>& GeometryClipFilter::AreaIn(ISpatialReference* reference) const {
  const std::lock_guard lock(m_mutex);
  for (const Prepared& prepared : m_preparedAreas)
    if (IsSameSpatialReference(prepared.reference, reference)) return prepared.area;
  Prepared& added = m_preparedAreas.emplace_back(Prepared{reference, {}});
  if (ComPtr<IGeometry> projected; Succeeded(ProjectShape(m_area, reference, projected))) added.area.emplace(projected);
  return added.area;
}

static void MarkCells(const PolygonRasterizer& area, const PixelFilter::Place& place, BitMask& inside) {
  area.ForEachRun(
      place.grid, place.column, place.row, inside.GetWidth(), inside.GetHeight(),
      [&](std::int32_t row, std::int32_t first, std::int32_t end) { inside.SetValid(first, row, end - first, 1); });
}

// Marks the cells of one tile, whose size is that of `inside`. Rows count downwards from ymax:
// with ymax 5000 and cells of 10, row 100 starts at 4000.
HRESULT GeometryClipFilter::FillTile(const Place& corner, BitMask& inside) const {
  constexpr double growth = 1.02;  // straight edges bulge between their vertices when they are projected
  const Grid& grid = corner.grid;
  const double left = grid.extent.xmin + static_cast<double>(corner.column) * grid.CellWidth();
  const double top = grid.extent.ymax - static_cast<double>(corner.row) * grid.CellHeight();
  const WKSEnvelope tile{left, top - inside.GetHeight() * grid.CellHeight(),
                         left + inside.GetWidth() * grid.CellWidth(), top};
  const ComPtr<ISpatialReference> areaReference = ReferenceOf(m_area);
  // Only selects the shapes to read; they are placed with the exact tile or grid extent.
  const ComPtr<IEnvelope> near = MakeEnvelope(tile, grid.reference);
  if (NeedProjecting(grid.reference, areaReference)) {
    if (!ThreadTransformation(grid.reference, areaReference)) return E_FAIL;
    if (Failed(near->Project(areaReference))) return S_OK;  // the tile is outside the range of the shapes' projection
    near->Expand(growth, growth, /*asRatio=*/VARIANT_TRUE);
  }
  // After success `out` holds a rasterizer even if the bag has no areas, so the callers may
  // dereference it.
  const auto prepare = [&](IGeometry* bag, const WKSEnvelope& around,
                           std::optional<PolygonRasterizer>& out) -> HRESULT {
    ComPtr<IGeometry> placed;
    const ComPtr<IGeometry> areas = CollectAreas(bag);
    if (areas) RETURN_IF_FAILED(ShapeProjector(around, grid.reference).Place(areas, placed));
    out.emplace(placed);
    return S_OK;
  };
  const std::shared_ptr<const PartCache> largeShapes = m_largeShapes.Find({grid});
  return ReadParts(m_area, CoordsOf(near), [&](IGeometry* bag, std::int64_t number) -> HRESULT {
    using Area = std::optional<PolygonRasterizer>;
    if (number < 0) {  // small shapes, which few tiles share
      Area area;
      RETURN_IF_FAILED(prepare(bag, tile, area));
      MarkCells(*area, corner, inside);
      return S_OK;
    }
    std::shared_ptr<const Area> area;
    RETURN_IF_FAILED(largeShapes->Get<Area>(static_cast<std::size_t>(number), area,
                                            [&](Area& newArea, std::size_t& bytes) -> HRESULT {
                                              constexpr std::size_t bytesPerWkbByte = 5;  // memory of a prepared shape
                                              bytes = bytesPerWkbByte * OgrGeometry(bag)->WkbSize();
                                              // Prepared around the whole grid, not this tile,
                                              // because other tiles reuse the entry.
                                              return prepare(bag, grid.extent, newArea);
                                            }));
    MarkCells(**area, corner, inside);
    return S_OK;
  });
}

HRESULT GeometryClipFilter::MarkByTiles(const Place& place, BitMask& inside) const {
  constexpr std::int32_t height = 1024;
  // A wider tile than the map would cover longitudes more than a full turn away.
  const std::int32_t width = std::clamp(place.grid.columns, 1, height);
  using Tile = std::optional<OwnMask>;
  // Rounds down, also for negative cells, where plain division would round towards zero. With side
  // 1024, cell -1 gives (-1 - 1023) / 1024 = -1, not tile 0.
  const auto tileOf = [](std::int64_t cell, std::int32_t side) { return (cell >= 0 ? cell : cell - side + 1) / side; };
  const std::shared_ptr<const PartCache> tiles = m_areaInTiles.Find({place.grid});
  OwnMask found(inside.GetWidth(), inside.GetHeight());
  const auto numberOf = [](const CellOffset& tile) {
    // The row takes the upper 32 bits. Without the cast to 32 bits, the sign of a negative column
    // would overwrite them.
    return static_cast<std::size_t>(tile.row) << 32 | static_cast<std::uint32_t>(tile.column);
  };
  const auto copyTile = [&](const CellOffset& tile) -> HRESULT {
    const std::int64_t column = tile.column * width, row = tile.row * height;
    std::shared_ptr<const Tile> mask;
    RETURN_IF_FAILED(tiles->Get<Tile>(numberOf(tile), mask, [&](Tile& newMask, std::size_t& bytes) {
      bytes = MaskBytes(std::int64_t{width} * height);
      return FillTile({place.grid, column, row}, newMask.emplace(width, height));
    }));
    // The offset is negative if the tile starts before the block: with a width of 1024 and
    // place.column 1500, tile 1 starts at 1024 and goes to -476.
    found.Copy(**mask, static_cast<std::int32_t>(column - place.column), static_cast<std::int32_t>(row - place.row), 0,
               0, width, height);
    return S_OK;
  };
  std::vector<CellOffset> busyTiles;  // tiles that other threads are filling
  const std::int64_t endColumn = place.column + inside.GetWidth(), endRow = place.row + inside.GetHeight();
  // Fills the unclaimed tiles first and returns to the busy ones afterwards, so that this thread
  // does useful work while others finish theirs.
  for (std::int64_t row = tileOf(place.row, height); row * height < endRow; ++row)
    for (std::int64_t column = tileOf(place.column, width); column * width < endColumn; ++column)
      if (const CellOffset tile{column, row}; !tiles->Claim(numberOf(tile))) busyTiles.push_back(tile);
      else RETURN_IF_FAILED(copyTile(tile));
  for (const CellOffset& tile : busyTiles) RETURN_IF_FAILED(copyTile(tile));
  // Merged only at the end: pixels that the caller had already marked stay valid, and a failure
  // above leaves `inside` unchanged.
  inside.Union(found);
  return S_OK;
}

HRESULT GeometryClipFilter::MarkArea(const Place& place, BitMask& inside) const {
  if (IsReadInParts(m_area)) return MarkByTiles(place, inside);
  const std::optional<PolygonRasterizer>& area = AreaIn(place.grid.reference);
  if (!area) return E_FAIL;
  MarkCells(*area, place, inside);
  return S_OK;
}

HRESULT GeometryClipFilter::Select(const Place& place, BitMask& remaining) const {
  // MarkArea only adds pixels, so the mask must start empty.
  remaining.SetAllInvalid();
  const HRESULT result = MarkArea(place, remaining);
  // A failure keeps all pixels for both types; inverting here would drop them all.
  if (Failed(result)) remaining.SetAllValid();
  else if (m_type == toviClippingInside) remaining.Invert();
  return result;
}

HRESULT GeometryClipFilter::Transform(PixelBlock& block, const Place& place) const {
  OwnMask remaining(block.Width(), block.Height());
  // Runs before any mask is touched, so a failure leaves the block as it was. Pixel values are not
  // changed, only their validity.
  RETURN_IF_FAILED(Select(place, remaining));
  for (std::int32_t band = 0; band < block.Bands(); ++band) block.Mask(band).Intersect(remaining);
  return S_OK;
}

}  // namespace tovi
