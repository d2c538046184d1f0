#include "platform/toolkit/kernels/CommonGrid.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/SensorTransform.h"

namespace tovi {

static WKSEnvelope CombineExtents(const WKSEnvelope& soFar, const WKSEnvelope& next, std::int32_t extentType) {
  switch (extentType) {
    case toviExtentIntersection: return Intersection(soFar, next);
    case toviExtentUnion: return Union(soFar, next);
    default: return soFar;
  }
}

// Shifts longitudes by full turns so that the extents match: 190 degrees in one raster are -170 in another, and a
// raster around the whole world contains every longitude.
static void AlignLongitudes(WKSEnvelope& a, WKSEnvelope& b, std::int32_t extentType) {
  constexpr double fullTurn = 360, almost = 1 - 1e-9;
  if (std::max(a.Width(), b.Width()) >= fullTurn * almost) {
    const bool usesRangeOfA = extentType == toviExtentIntersection ? a.Width() <= b.Width() : a.Width() >= b.Width();
    (usesRangeOfA ? b : a).xmin = (usesRangeOfA ? a : b).xmin;
    (usesRangeOfA ? b : a).xmax = (usesRangeOfA ? a : b).xmax;
  } else {
    const double distance = (a.xmin + a.xmax - b.xmin - b.xmax) / 2;
    const double shift = fullTurn * std::round(distance / fullTurn * almost);
    // Rasters that only touch at the 180° meridian keep their longitudes.
    if (std::fabs(distance - shift) >= (a.Width() + b.Width()) / 2 * almost) return;
    b.xmin += shift;
    b.xmax += shift;
  }
}

// Combines the cell size so far with that of the next raster, which is number `count`.
static NumberPair CombineCells(NumberPair soFar, NumberPair next, std::int32_t cellsizeType, double count) {
  switch (cellsizeType) {
    case toviCellsizeSmallest: return {std::min(soFar.x, next.x), std::min(soFar.y, next.y)};
    case toviCellsizeLargest: return {std::max(soFar.x, next.x), std::max(soFar.y, next.y)};
    case toviCellsizeMean: return {soFar.x + (next.x - soFar.x) / count, soFar.y + (next.y - soFar.y) / count};
    default: return soFar;
  }
}

// Cells of the same size differ by some percent after projection, and cells in degrees become narrower towards the
// poles. Rounded sizes differ as much: 0.0001 degrees are used for 10 m, but are 11 m.
static bool HaveSameNominalSize(const NumberPair& cell, const NumberPair& other) {
  constexpr double largestRatio = 1.15;
  const auto agree = [](double a, double b) { return std::max(a, b) < largestRatio * std::min(a, b); };
  return agree(cell.x, other.x) || agree(cell.y, other.y);
}

static NumberPair CellOf(const Grid& grid) { return {grid.CellWidth(), grid.CellHeight()}; }

// Returns the raster's cell size on the common map. If another raster is already on this map, and its cell size only
// differs because of the projection, returns that size, so that the other raster is not resampled unnecessarily.
static HRESULT CellOnMap(const Grid& grid, std::span<const Grid* const> onMap, ISpatialReference* reference,
                         NumberPair& out) {
  out = CellOf(grid);
  if (!NeedProjecting(grid.reference, reference)) return S_OK;
  RETURN_IF_FAILED(ProjectCellSize(grid.extent, grid.reference, reference, out));
  for (const Grid* other : onMap) {
    if (!HaveSameNominalSize(out, CellOf(*other))) continue;
    out = CellOf(*other);
    return S_OK;
  }
  return FitCells(grid, reference, out);
}

// Moves the upper left corner of an extent to the nearest corner of a raster's cells.
static void SnapCornerTo(const Grid& cells, WKSEnvelope& extent) {
  const auto nearest = [](double place, double start, double cell) {
    return start + std::round((place - start) / cell) * cell;
  };
  extent.xmin = nearest(extent.xmin, cells.extent.xmin, cells.CellWidth());
  extent.ymax = nearest(extent.ymax, cells.extent.ymax, cells.CellHeight());
}

// Returns the coordinates of an image's control points, in the image and on the map; empty if it has none.
static std::vector<double> ControlPointsOf(const Raster& raster) {
  std::vector<WKSPoint> native, map;
  std::int32_t order = 0;
  const auto fitted = WithoutTolerance(raster.view.transform).Query<IControlPointXform>();
  if (!fitted || Failed(fitted->GetControlPoints(native, map, order))) return {};
  std::vector<double> coordinates;
  for (const auto* points : {&native, &map})
    for (const WKSPoint& point : *points) coordinates.insert(coordinates.end(), {point.x, point.y});
  return coordinates;
}

// Returns null if the raster is not an image with a sensor model.
static ComPtr<IGround> GroundOf(const Raster& raster) {
  return raster.view.Dataset() ? ElevationSettingsOf(raster.view.transform).Query<IGround>() : nullptr;
}

// Assigns terrain heights to an image. Adjusts the extent of a view that shows the whole image, except for mosaics.
static HRESULT PutOnGround(const Terrain& ground, RasterView& view) {
  const BasicRasterDataset::Description& image = view.Dataset()->About();
  const bool isWhole = image.cells != Cells::OfReaderOnAnyMap && view.grid.extent == image.extent;
  const ComPtr<IGeodataXform> shared = view.transform;
  RETURN_IF_FAILED(CopyTransform(shared, view.transform));
  ElevationSettingsOf(view.transform).Query<IGround>()->Ground() = ground;
  if (!isWhole) return S_OK;
  const ComPtr<IEnvelope> extent = MakeEnvelope(image.native.extent, image.native.reference);
  RETURN_IF_FAILED(view.transform->TransformExtent(toviNativeToMap, extent));
  view.grid.extent = CoordsOf(extent);
  return S_OK;
}

bool LieOnOneImage(std::span<const ComPtr<Raster>> rasters) {
  if (rasters.empty()) return false;
  const std::vector<double> points = ControlPointsOf(*rasters.front());
  const RasterView& first = rasters.front()->view;
  return !points.empty() && std::ranges::all_of(rasters, [&](const ComPtr<Raster>& raster) {
    const RasterView& view = raster->view;
    const BasicRasterDataset::Description& about = view.Dataset()->About();
    return about.cells != Cells::OfReaderOnAnyMap && view.grid.HasCellsOf(first.grid) &&
           about.native.HasCellsOf(first.Dataset()->About().native) &&
           !NeedProjecting(view.grid.reference, first.grid.reference) &&
           (view.transform == first.transform || ControlPointsOf(*raster) == points);
  });
}

HRESULT ShareTerrain(std::span<const ComPtr<Raster>> rasters, bool showOnePlace) {
  std::vector<Raster*> images;
  for (const ComPtr<Raster>& raster : rasters)
    if (GroundOf(*raster)) images.push_back(raster);
  if (images.size() < 2) return S_OK;
  const auto withHeights = std::ranges::find_if(images, [](const Raster* image) {
    const Terrain& ground = GroundOf(*image)->Ground();
    return ground.RasterInUse() || !std::isnan(ground.constantZ);
  });
  const Raster& chosen = withHeights == images.end() ? *images.front() : **withHeights;
  const ComPtr<IGround> ofChosen = GroundOf(chosen);
  Terrain shared = ofChosen->Ground();
  RETURN_IF_FAILED(ofChosen.Query<IElevationSettings>()->get_ConstantZ(&shared.constantZ));
  for (Raster* const image : images) {
    const ComPtr<IGround> ground = GroundOf(*image);
    const bool keepsHeights =
        ground->Ground().RasterInUse() || (!showOnePlace && !std::isnan(ground->Ground().constantZ));
    if (ground != ofChosen && !keepsHeights) RETURN_IF_FAILED(PutOnGround(shared, image->view));
  }
  return S_OK;
}

ComPtr<ISpatialReference> ComputeSpatialReference(std::span<const ComPtr<Raster>> rasters) {
  for (const ComPtr<Raster>& raster : rasters)
    if (IsValidSpatialReference(raster->view.grid.reference)) return raster->view.grid.reference;
  return nullptr;
}

HRESULT ComputeCommonGrid(std::span<const ComPtr<Raster>> rasters, std::int32_t extentType, std::int32_t cellsizeType,
                          double rounding, Grid& out) {
  if (rasters.empty() || extentType < -1 || extentType > toviExtentUnion || cellsizeType < -1 ||
      cellsizeType > toviCellsizeMean)
    return E_INVALIDARG;
  const ComPtr<ISpatialReference> reference = ComputeSpatialReference(rasters);
  std::vector<const Grid*> onMap;
  for (const ComPtr<Raster>& raster : rasters)
    if (const Grid& grid = raster->view.grid; !NeedProjecting(grid.reference, reference)) onMap.push_back(&grid);
  NumberPair cell{};
  for (std::size_t i = 0; i < rasters.size(); ++i) {
    NumberPair ownCell;
    RETURN_IF_FAILED(CellOnMap(rasters[i]->view.grid, onMap, reference, ownCell));
    cell = i == 0 ? ownCell : CombineCells(cell, ownCell, cellsizeType, static_cast<double>(i + 1));
  }
  if (!(cell.x > 0 && cell.y > 0)) return E_CELL_SIZE;
  const auto withSameCells = std::ranges::find_if(
      onMap, [&](const Grid* grid) { return grid->CellWidth() == cell.x && grid->CellHeight() == cell.y; });
  WKSEnvelope extent;
  for (std::size_t i = 0; i < rasters.size(); ++i) {
    const Grid& grid = rasters[i]->view.grid;
    WKSEnvelope ownExtent = grid.extent;
    RETURN_IF_FAILED(ProjectRaster(ownExtent, grid.reference, reference));
    if (i > 0 && extentType > toviExtentFirst && IsGeographic(reference))
      AlignLongitudes(extent, ownExtent, extentType);
    if (NeedProjecting(grid.reference, reference) && withSameCells != onMap.end())
      SnapCornerTo(**withSameCells, ownExtent);
    extent = i == 0 ? ownExtent : CombineExtents(extent, ownExtent, extentType);
  }
  if (!(extent.Width() > 0 && extent.Height() > 0)) return E_NO_COMMON_EXTENT;
  out = SnapGrid(extent, cell.x, cell.y, reference, rounding);
  return S_OK;
}

}  // namespace tovi
