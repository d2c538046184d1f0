/*
 * Turns an elevation model or a set of polygons into a mask, and tells for any block of the image
 * which pixels stay valid. SARMask::Build has to succeed before Select is called, because it fills
 * the one store that Select reads. For a geocoded image with an elevation model, that store is a
 * grid of land and sea cells, between which Select interpolates. Otherwise it is an area in the
 * image's own coordinates, which Select rasterises, burst by burst if the image has several.
 * MaskBuilder does the work on the map, and its PlaceImage comes first, since the later steps use
 * the transform that it sets.
 */
#include "functions/radar/SARMask.h"

#include <numbers>

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/parallel/Threads.h"
#include "platform/radar/SARUtilCoordSys.h"
#include "platform/radar/SensorModelXform.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/catalogs/TablePoints.h"

namespace tovi {

using SAROceanUtil::MaskCells;

namespace {

// Values of cells. SelectByCells interpolates between them, and explains the 4.
constexpr std::uint8_t land = 0, sea = 1, unknown = 4;

// The static pointer keeps its reference until the program ends, so callers get a borrowed pointer
// and do not release it. C++ makes the first call thread-safe.
ISpatialReference* WorldReference() {
  static const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference("EPSG:4326");
  return wgs84;
}

NumberPair CellOf(const Grid& grid) { return {grid.CellWidth(), grid.CellHeight()}; }
WKSPoint MiddleOf(const WKSEnvelope& box) { return {(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2}; }

SARMask::BurstLines LinesOf(const RadarUtil::S1Bursts& bursts) {
  if (bursts.burstCount <= 1) return {};
  SARMask::BurstLines lines{bursts.linesPerBurst, {}};
  for (const double start : bursts.burstStartTimes) {
    // The number of offsets stored so far is the index of the current burst, so this has to be
    // read before push_back.
    const double stacked = static_cast<double>(lines.offsets.size()) * bursts.linesPerBurst;
    const double line = (start - bursts.burstStartTimes.front()) / bursts.azimuthTimeInterval;
    lines.offsets.push_back(std::llround(line - stacked));
  }
  return lines;
}

// Builds the mask in the spatial reference of the elevation or, for features, in that of the image.
class MaskBuilder {
 public:
  // Keeps only a reference to the sources, which therefore have to outlive the builder. Without
  // features the elevation is dereferenced at once, so Build checks first that one of the two is
  // given.
  explicit MaskBuilder(const SARMaskSources& sources) : m_sources(sources), m_reference(sources.mapReference) {
    if (sources.features) return;
    const ComPtr<ISpatialReference>& own = sources.elevation->view.grid.reference;
    if (IsValidSpatialReference(own)) m_reference = own;
  }

  HRESULT PlaceImage();
  HRESULT FindLand(SARMask::Cells& out) const;
  HRESULT OutlineLand(const SARMask::Cells& cells, ComPtr<IGeometry>& out) const;
  HRESULT CollectFeatures(ComPtr<IGeometry>& out) const;
  HRESULT ToImage(const SARMask::BurstLines& lines, ComPtr<IGeometry>& area) const;

 private:
  const Grid& ImageGrid() const { return m_sources.image->view.grid; }
  HRESULT FindPixelSize(IGeodataXform* transform, NumberPair& out) const;
  HRESULT FindFootprint(ComPtr<IGeometry>& out) const;
  HRESULT ChooseCells(Grid& out) const;
  HRESULT Classify(const Raster& heights, std::int64_t column, std::int64_t row, MaskCells& out) const;
  HRESULT RemoveCellsOutsideImage(SARMask::Cells& cells) const;
  HRESULT FindMinimumPatchSize(const Raster& heights, std::int32_t& out) const;

  const SARMaskSources& m_sources;
  ComPtr<ISpatialReference> m_reference;
  ComPtr<IGeodataXform> m_transform;  // between the image and m_reference; null for a geocoded image
};

// ---- placing the image

HRESULT MaskBuilder::FindPixelSize(IGeodataXform* transform, NumberPair& out) const {
  // The size goes in as that of a pixel in the image's own units and is converted in place. With a
  // transform, the result is in the units of the transform's spatial reference, which has to be
  // set before, and it holds for the middle of the image.
  const Grid& grid = ImageGrid();
  out = CellOf(grid);
  return transform ? TransformCellSize(*transform, toviNativeToMap, MiddleOf(grid.extent), out)
                   : ProjectCellSize(grid.extent, m_sources.mapReference, m_reference, out);
}

// Leaves m_transform null for a geocoded image, and the other methods then project between the two
// map references instead. Otherwise a first transform without elevation serves to estimate the
// pixel size, from which the cells of the elevation for the final one are chosen.
HRESULT MaskBuilder::PlaceImage() {
  constexpr const char16_t* model = SARSysCnst::SAR_SENSOR_MODEL_RGZERO;  // the only sensor model
  constexpr double pixelsOfElevationCell = 3;
  if (m_sources.isGeocoded) return S_OK;
  BasicRasterDataset* const dataset = m_sources.image->view.Dataset();
  ComPtr<Raster> elevation;
  if (m_sources.elevation) {
    // Coarsens elevation cells that are much finer than the image's pixels, because they would not improve the mask.
    elevation = m_sources.elevation->Copy();
    // This is the grid of the copy. ChooseCells still needs the original cells of
    // m_sources.elevation, so those must not be changed here.
    Grid& grid = elevation->view.grid;
    NumberPair pixel, cell = CellOf(grid);
    // The `!` is intended. It only affects this estimate of the pixel size.
    const auto withoutElevation =
        RadarUtil::GetSARXform2(dataset, model, /*elevation=*/nullptr, !m_sources.areHeightsAboveSea, /*constantZ=*/0);
    // If the estimate fails, the elevation keeps its own cells, which is slower at worst and no
    // reason to stop. With pixels of 10 m, cells of 10 m grow to 30 m, while cells of 90 m stay as
    // they are.
    if (withoutElevation && Succeeded(withoutElevation->put_SpatialReference(grid.reference)) &&
        Succeeded(FindPixelSize(withoutElevation, pixel)))
      cell = {std::max(cell.x, pixelsOfElevationCell * pixel.x), std::max(cell.y, pixelsOfElevationCell * pixel.y)};
    RETURN_IF_FAILED(CutIntoCells(grid.extent, cell, grid.reference, /*rounding=*/0.5, grid));
  }
  // Pixels without elevation are sea, so their height is 0. NaN would stand for the height that the product states,
  // that of the ground at the image's centre, which could move a coast below mountains by a kilometre.
  m_transform = RadarUtil::GetSARXform2(dataset, model, static_cast<IRaster*>(elevation), m_sources.areHeightsAboveSea,
                                        /*constantZ=*/0);
  if (!m_transform) return ChainError(E_FAIL, {}, u"Raster", u"The product does not state the position of its image.");
  // From here on, the map side of the transform is in m_reference, like the footprint, the cells
  // and the features.
  return m_transform->put_SpatialReference(m_reference);
}

// Returns the outline of the image on the map, slightly enlarged.
HRESULT MaskBuilder::FindFootprint(ComPtr<IGeometry>& out) const {
  // An enlargement by 1.1 turns an image of 20000 × 10000 units into 22000 × 11000. Its border of
  // 66000 units divided by 400 gives MoveArea a length of 165, because straight edges of the image
  // can be curves on the map.
  constexpr double growth = 1.1, edgesOfBorder = 400;
  const ComPtr<IEnvelope> extent = MakeEnvelope(ImageGrid().extent);
  extent->Expand(growth, growth, /*asRatio=*/VARIANT_TRUE);
  const WKSEnvelope box = CoordsOf(extent);
  const auto toMap = [&](std::span<WKSPoint> points) {
    return m_transform
               ? m_transform->TransformPoints(toviNativeToMap, static_cast<std::int32_t>(points.size()), points.data())
               : Project(points, m_sources.mapReference, m_reference);
  };
  RETURN_IF_FAILED(MoveArea(extent, 2 * (box.Width() + box.Height()) / edgesOfBorder, toMap, m_reference, out));
  // MoveArea can succeed without giving an area. That is reported here, so callers can use the
  // footprint without testing it for null.
  return out ? S_OK : ChainError(E_FAIL, {}, u"Raster", u"The image is not georeferenced.");
}

// Moves an area from the map to the image, or to the lines of a continuous image if there are
// bursts. A geocoded image needs no move: Build only gets here with features then, and for these
// m_reference is already the image's own map reference.
HRESULT MaskBuilder::ToImage(const SARMask::BurstLines& lines, ComPtr<IGeometry>& area) const {
  constexpr std::int64_t minimumPoints = 1 << 16;
  if (!m_transform) return S_OK;
  const auto move = [&](std::span<WKSPoint> points) {
    return ParallelParts(
        static_cast<std::int64_t>(points.size()), /*step=*/1, minimumPoints,
        [&](std::int64_t first, std::int64_t end) -> HRESULT {
          // Each part changes only its own points and merely reads the offsets, so the parts can
          // run at once without a lock.
          const auto part = points.subspan(static_cast<std::size_t>(first), static_cast<std::size_t>(end - first));
          RETURN_IF_FAILED(
              m_transform->TransformPoints(toviMapToNative, static_cast<std::int32_t>(part.size()), part.data()));
          if (lines.offsets.empty()) return S_OK;
          for (WKSPoint& point : part) {
            // A point without coordinates has no row, so no burst could be found for it.
            if (point.IsEmpty()) continue;
            // The centre of row r is at -r in the image, but at -r - 0.5 on the lines of the mask. Columns are not
            // moved.
            const double row = 0.5 - point.y;
            point.y = -row - static_cast<double>(lines.offsets[lines.BurstOf(static_cast<std::int64_t>(row))]);
          }
          return S_OK;
        });
  };
  NumberPair pixel;
  // The length passed to MoveArea is measured on the map, where the area still is, so the pixel
  // size is needed in map units.
  RETURN_IF_FAILED(FindPixelSize(m_transform, pixel));
  ComPtr<IGeometry> moved;
  RETURN_IF_FAILED(MoveArea(area, std::min(pixel.x, pixel.y), move, /*reference=*/nullptr, moved));
  area = moved;
  return S_OK;
}

// ---- land in an elevation model

// Covers the image with cells that are about two pixels wide, but never finer than those of the elevation.
HRESULT MaskBuilder::ChooseCells(Grid& out) const {
  constexpr double pixelsOfCell = 2;
  const Grid& model = m_sources.elevation->view.grid;
  WKSEnvelope image = ImageGrid().extent, box = model.extent;
  NumberPair pixel;
  // Replaces the extent in image coordinates by the one on the map, so that it can be compared
  // with the extent of the elevation.
  RETURN_IF_FAILED(m_transform ? TransformExtent(*m_transform, toviNativeToMap, image)
                               : Project(image, m_sources.mapReference, m_reference));
  RETURN_IF_FAILED(FindPixelSize(m_transform, pixel));
  // Cells are whole multiples of the elevation's cells. For elevation cells of 10 and pixels of
  // 14, two pixels are 28, which rounds to 3 cells or 30. For elevation cells of 30 and pixels of
  // 10, the quotient of 0.67 gives one cell of 30, and the lower limit of 1 prevents a width of
  // zero.
  const auto widen = [](double cell, double pixels) { return cell * std::max(std::round(pixels / cell), 1.0); };
  const double width = widen(model.CellWidth(), pixelsOfCell * pixel.x);
  const double height = widen(model.CellHeight(), pixelsOfCell * pixel.y);

  // Cuts away only whole cells that lie entirely beyond the image, so a cell that is partly in it
  // remains. If the elevation starts at 0, the image at 100, and cells are 30 wide, 90 is cut off.
  // Where the image reaches beyond the elevation, nothing is cut and nothing added.
  const auto wholeCells = [](double beyond, double cell) { return std::trunc(std::max(beyond, 0.0) / cell) * cell; };
  box.xmin += wholeCells(image.xmin - box.xmin, width);
  box.xmax -= wholeCells(box.xmax - image.xmax, width);
  box.ymin += wholeCells(image.ymin - box.ymin, height);
  box.ymax -= wholeCells(box.ymax - image.ymax, height);
  const double columns = std::round((box.xmax - box.xmin) / width), rows = std::round((box.ymax - box.ymin) / height);
  // Written as a negation so that NaN is refused too. Extents that do not overlap give counts
  // below 1.
  if (!(columns >= 1 && rows >= 1))
    return ChainError(E_FAIL, {}, u"DEM", u"The elevation model does not cover the image.");
  // Shrinks the cells if they would reach beyond the elevation, where there is no data.
  box.xmax = std::min(box.xmin + columns * width, model.extent.xmax);
  box.ymax = std::min(box.ymin + rows * height, model.extent.ymax);
  out = {box, static_cast<std::int32_t>(columns), static_cast<std::int32_t>(rows), m_reference};
  return S_OK;
}

// Sets the cells of one block, whose first cell is at column and row. Cells without a height are
// skipped and so keep the value unknown, with which FindLand has filled them.
HRESULT MaskBuilder::Classify(const Raster& heights, std::int64_t column, std::int64_t row, MaskCells& out) const {
  // FindLand advances by the same number. If its steps were longer than this, cells between the
  // blocks would never be classified.
  constexpr std::int64_t blockSize = 1024;
  constexpr double maximumSeaHeight = 0.001;
  const Grid& grid = heights.view.grid;
  const auto block = PixelBlock::Create(static_cast<std::int32_t>(std::min(blockSize, out.width - column)),
                                        static_cast<std::int32_t>(std::min(blockSize, out.height - row)), 1, rstF64);
  RETURN_IF_FAILED(heights.Read(column, row, *block));

  // The three vectors run in parallel and hold only cells with a height, so the geoid is not asked
  // about gaps. The pointers in cells stay usable because out is not resized meanwhile.
  std::vector<WKSPoint> places;
  std::vector<double> cellHeights;
  std::vector<std::uint8_t*> cells;
  const BitMask mask = block->Mask(0);
  for (std::int64_t i = 0; i < block->Count(); ++i) {
    if (!mask.IsValid(i)) continue;
    // Pixels are numbered row by row: in a block 1024 wide, pixel 2050 is at column 2 and row 2 of
    // the block.
    const std::int64_t c = column + i % block->Width(), r = row + i / block->Width();
    places.push_back({grid.extent.xmin + (static_cast<double>(c) + 0.5) * grid.CellWidth(),
                      grid.extent.ymax - (static_cast<double>(r) + 0.5) * grid.CellHeight()});
    cellHeights.push_back(block->Pixels<double>(0)[i]);
    cells.push_back(&out.At(c, r));
  }
  // Heights above the ellipsoid can be many metres from zero at sea, so they are first made
  // heights above the geoid. This needs longitudes and latitudes, whatever the reference of the
  // elevation is.
  if (!m_sources.areHeightsAboveSea && !cellHeights.empty()) {
    RETURN_IF_FAILED(Project(places, m_reference, WorldReference()));
    std::vector<double> x, y;
    for (const WKSPoint& place : places) {
      x.push_back(place.x);
      y.push_back(place.y);
    }
    // Latitudes come first, which are the y of the projected places. The heights are overwritten
    // by the result.
    if (!SARUtilCoordSys::GetOrthometricHeights(y.data(), x.data(), cellHeights.data(),
                                                static_cast<std::int64_t>(cellHeights.size()), cellHeights.data()))
      return ChainError(E_FAIL, {}, u"DEM",
                        u"The heights cannot be compared with the sea level, because the geoid is not available.");
  }
  // Only heights within a millimetre of zero are sea. Land at -2 m stays land, because the
  // absolute value is compared.
  for (std::size_t i = 0; i < cells.size(); ++i) *cells[i] = std::abs(cellHeights[i]) > maximumSeaHeight ? land : sea;
  return S_OK;
}

// Makes cells far from the image unknown. They are not needed, and places that the satellite has not seen have no
// coordinates in the image.
HRESULT MaskBuilder::RemoveCellsOutsideImage(SARMask::Cells& cells) const {
  constexpr double margin = 3;  // cells
  ComPtr<IGeometry> footprint;
  RETURN_IF_FAILED(FindFootprint(footprint));
  const Grid& grid = cells.grid;
  // The margin follows the longer side of a cell, so cells of 30 × 20 give a border of 90 map
  // units. It keeps real values around the footprint's edge, where the coast would otherwise end.
  const PolygonRasterizer surroundings(GrowArea(footprint, margin * std::max(grid.CellWidth(), grid.CellHeight())));
  MaskCells remaining(grid.columns, grid.rows, unknown);
  // Runs exclude their end column. Cells that no run reaches keep the value unknown given above.
  surroundings.ForEachRun(grid, /*column=*/0, /*row=*/0, grid.columns, grid.rows,
                          [&](std::int32_t row, std::int32_t first, std::int32_t end) {
                            for (std::int32_t column = first; column < end; ++column)
                              remaining.At(column, row) = cells.values.At(column, row);
                          });
  cells.values = std::move(remaining);
  return S_OK;
}

// Finds the number of cells in the smallest patches of land or sea that are kept.
HRESULT MaskBuilder::FindMinimumPatchSize(const Raster& heights, std::int32_t& out) const {
  constexpr double minimumPatchArea = 50000;  // square metres
  constexpr double radians = std::numbers::pi / 180;
  const Grid& grid = heights.view.grid;
  // One cell in the middle stands for the whole grid, so a single minimum applies everywhere.
  const std::int32_t column = grid.columns / 2, row = grid.rows / 2;
  const auto middle = PixelBlock::Create(/*width=*/1, /*height=*/1, /*bands=*/1, rstF64);
  RETURN_IF_FAILED(heights.Read(column, row, *middle));
  const double height = middle->Mask(0).IsValid(0) ? *middle->Pixels<double>(0) : 0;  // open sea has no data
  WKSPoint place[] = {
      {grid.extent.xmin + (column + 0.5) * grid.CellWidth(), grid.extent.ymax - (row + 0.5) * grid.CellHeight()}};
  // Starts as the cell's size in m_reference, and ProjectCellSize turns it into degrees in place.
  NumberPair cell = CellOf(grid);
  RETURN_IF_FAILED(Project(place, m_reference, WorldReference()));
  RETURN_IF_FAILED(ProjectCellSize(grid.extent, m_reference, WorldReference(), cell));
  double x = 0, y = 0, z = 0;
  if (!SARUtilCoordSys::FromGeodeticToGeocentric(SARUtilCoordSys::squaredEccentricity,
                                                 SARUtilCoordSys::equatorialRadius, height, place[0].y, place[0].x, x,
                                                 y, z))
    return E_FAIL;
  const double cells = minimumPatchArea / ((x * x + y * y + z * z) * cell.x * cell.y * radians * radians);
  // The limit of 1e9 keeps the conversion to 32 bits from overflowing when cells are tiny.
  out = static_cast<std::int32_t>(std::min(std::round(cells), 1e9));
  return S_OK;
}

// The order matters: cells have to be chosen before they are classified, and small patches are
// removed last, so that cells made unknown by the footprint are already in place when patches are
// measured.
HRESULT MaskBuilder::FindLand(SARMask::Cells& out) const {
  constexpr std::int32_t blockSize = 1024;
  const rstPixelType type = m_sources.elevation->view.pixelType;
  if (type != rstS8 && type != rstS16 && type != rstS32 && type != rstF32 && type != rstF64)
    return ChainError(E_NOTIMPL, {}, u"DEM", u"Heights must be signed integers or floating numbers.");
  RETURN_IF_FAILED(ChooseCells(out.grid));
  const Grid& grid = out.grid;
  const ComPtr<Raster> heights = m_sources.elevation->Copy();
  // Giving the copy the mask's grid makes each pixel read from it the height of one mask cell, so
  // Classify can use the same columns and rows for both.
  heights->view.grid = grid;
  out.values = MaskCells(grid.columns, grid.rows, unknown);
  for (std::int32_t row = 0; row < grid.rows; row += blockSize)
    for (std::int32_t column = 0; column < grid.columns; column += blockSize) {
      // Asked once per block, so a cancelled request ends after at most one more block of heights.
      if (IsCancelled()) return E_CANCELLED;
      RETURN_IF_FAILED(Classify(*heights, column, row, out.values));
    }
  if (m_transform) RETURN_IF_FAILED(RemoveCellsOutsideImage(out));
  std::int32_t minimumCells = 0;
  RETURN_IF_FAILED(FindMinimumPatchSize(*heights, minimumCells));
  return SAROceanUtil::MaskUtilities::EnforceMinPatchSize(out.values, minimumCells);
}

HRESULT MaskBuilder::OutlineLand(const SARMask::Cells& cells, ComPtr<IGeometry>& out) const {
  ComPtr<IGeometry> outlines;
  // Only land is outlined. Sea and unknown cells are both left out of the area, so pixels there
  // become invalid alike.
  RETURN_IF_FAILED(SAROceanUtil::MaskUtilities::buildIndexSpacePolygons(cells.values, land, outlines));
  // The outlines are in columns and rows of cells; the upper left corner and the cell size put
  // them on the map.
  out = ShapeFromPixels(outlines, {cells.grid.extent.xmin, cells.grid.extent.ymax}, CellOf(cells.grid), m_reference);
  return S_OK;
}

// ---- areas of a feature class

HRESULT MaskBuilder::CollectFeatures(ComPtr<IGeometry>& out) const {
  ComPtr<IGeometry> footprint;
  ComPtr<IEnvelope> place;
  RETURN_IF_FAILED(FindFootprint(footprint));
  RETURN_IF_FAILED(footprint->get_Envelope(&place));
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(m_sources.features->get_Fields(&fields));
  const auto known = fields.Query<Fields>();
  const ComPtr<ISpatialReference> own = known ? known->ReferenceOfShapes() : nullptr;
  ShapeProjector placer(CoordsOf(place), m_reference);
  const ComPtr<IGeometry> searched = SearchArea(CoordsOf(place), m_reference, own);
  if (!searched) return E_FAIL;
  // Comparing envelopes is only a coarse choice. Polygons that are near the image but do not touch
  // it are dropped below, when their intersection with the footprint is empty.
  const auto filter = MakeQueryFilter({.geometry = searched, .relation = toviEnvelopesIntersect});

  std::vector<ComPtr<IGeometry>> areas;
  ComPtr<IFeatureCursor> cursor;
  // A recycling cursor may reuse its row object, so nothing of a feature may be kept beyond the
  // next call of Next. Only the intersected areas are collected.
  RETURN_IF_FAILED(m_sources.features->Search(filter, /*recycling=*/VARIANT_TRUE, &cursor));
  for (;;) {
    ComPtr<IFeatureRow> feature;
    const HRESULT result = cursor->Next(&feature);
    if (Failed(result)) return ChainError(result, {}, u"PolygonFeatureClass");
    // The end of the table is a success code other than S_OK, so it has to be told apart from
    // failures, which are tested first.
    if (result != S_OK) break;
    if (IsCancelled()) return E_CANCELLED;
    ComPtr<IGeometry> shape;
    RETURN_IF_FAILED(feature->get_Shape(&shape));
    if (CallGetter(shape, &IGeometry::get_GeometryType) != toviGeometryPolygon) continue;
    // The input is a second pointer to the shape, because the result is written to the variable
    // that held it.
    RETURN_IF_FAILED(placer.Place(ComPtr<IGeometry>(shape), shape));
    if (const auto visible = IntersectAreas(UniteAreas(shape), footprint)) areas.push_back(visible);
  }
  // If no polygon reaches the image, the area is null and the result still S_OK.
  out = areas.empty() ? nullptr : UniteAreas(MakeBag(areas));
  return S_OK;
}

}  // namespace

// ---- the mask

std::size_t SARMask::BurstLines::BurstOf(std::int64_t row) const {
  // Rows outside the image count to the nearest burst: with 9 bursts of 1500 lines, row 3200 is in
  // burst 2, row -5 in burst 0 and row 14000 in burst 8. The offsets must not be empty, since both
  // the division and the clamping rely on them; callers test that.
  return static_cast<std::size_t>(
      std::clamp<std::int64_t>(row / linesPerBurst, 0, static_cast<std::int64_t>(offsets.size()) - 1));
}

// Features take precedence if both sources are given; the elevation then only helps to locate the
// image.
HRESULT SARMask::Build(const SARMaskSources& sources) {
  if (!sources.elevation && !sources.features)
    return ChainError(E_FAIL, {}, u"DEM", u"A mask needs an elevation model or a feature class.");
  m_masksInside = sources.features && sources.masksInside;
  m_mapReference = sources.mapReference;
  m_burstLines = LinesOf(sources.bursts);
  m_cornerOfImage = RadarUtil::CornerInWholeImage(*sources.image->view.Dataset());

  MaskBuilder builder(sources);
  RETURN_IF_FAILED(builder.PlaceImage());
  ComPtr<IGeometry> area;
  if (sources.features) {
    RETURN_IF_FAILED(builder.CollectFeatures(area));
  } else {
    Cells cells;
    RETURN_IF_FAILED(builder.FindLand(cells));
    if (sources.isGeocoded) {
      // Having m_cells is what makes Select interpolate, so it is set only here, and m_area stays
      // empty. Such a mask comes from elevation alone, so m_masksInside is false and SelectByCells
      // need not invert anything.
      m_cells = std::move(cells);
      return S_OK;
    }
    RETURN_IF_FAILED(builder.OutlineLand(cells, area));
  }
  RETURN_IF_FAILED(builder.ToImage(m_burstLines, area));
  m_area.emplace(area);
  return S_OK;
}

HRESULT SARMask::Select(const Request& request, BitMask& validPixels) const {
  if (m_cells) return SelectByCells(request, validPixels);
  // The runs below only add valid pixels, so the block has to start without any. A run from 10 to
  // 14 makes the four pixels 10 to 13 valid. Masking the inside is the same selection, inverted at
  // the end.
  validPixels.SetAllInvalid();
  if (!m_burstLines.offsets.empty()) {
    SelectInBursts(request, validPixels);
  } else {
    m_area->ForEachRun(request.grid, request.column, request.row, validPixels.GetWidth(), validPixels.GetHeight(),
                       [&](std::int32_t row, std::int32_t first, std::int32_t end) {
                         validPixels.SetValid(first, row, end - first, /*height=*/1);
                       });
  }
  if (m_masksInside) validPixels.Invert();
  return S_OK;
}

void SARMask::SelectInBursts(const Request& request, BitMask& validPixels) const {
  // column and row of the block's first pixel in the whole image
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(request, m_cornerOfImage);
  const std::int32_t width = validPixels.GetWidth(), height = validPixels.GetHeight();
  const Grid lines{{0, -1, 1, 0}, 1, 1, nullptr};  // cells of 1 × 1, and rows downwards from 0
  for (std::int32_t row = 0; row < height;) {
    const std::size_t burst = m_burstLines.BurstOf(place.row + row);
    // The offset changes between bursts, so the block is cut there. For a block of 256 rows from
    // row 1400, with 1500 lines per burst, end is 100 in burst 0, which gives 100 rows; the second
    // pass does the other 156 in burst 1.
    const std::int64_t end = static_cast<std::int64_t>(burst + 1) * m_burstLines.linesPerBurst - place.row;
    const bool isLastBurst = burst + 1 == m_burstLines.offsets.size();
    // The last burst takes all remaining rows. BurstOf also assigns it rows below its end, for
    // which the difference could be zero or negative, and the loop would not advance.
    const std::int32_t rows =
        isLastBurst ? height - row : static_cast<std::int32_t>(std::min<std::int64_t>(end, height)) - row;
    m_area->ForEachRun(lines, place.column, place.row + row + m_burstLines.offsets[burst], width, rows,
                       [&](std::int32_t line, std::int32_t first, std::int32_t endColumn) {
                         validPixels.SetValid(first, row + line, endColumn - first, /*height=*/1);
                       });
    row += rows;
  }
}

// Interpolates between the cells, and masks pixels above 0.5. Because the value of an unknown cell is 4, pixels are
// masked as soon as they are an eighth of a cell on the way from land to it. Cells at the border are extended by half a
// cell, because whole cells may end that much before the image does. Pixels beyond them stay valid.
HRESULT SARMask::SelectByCells(const Request& request, BitMask& validPixels) const {
  const Grid& grid = m_cells->grid;
  const MaskCells& values = m_cells->values;
  std::vector<WKSPoint> row(static_cast<std::size_t>(validPixels.GetWidth()));
  validPixels.SetAllValid();
  for (std::int32_t r = 0; r < validPixels.GetHeight(); ++r) {
    for (std::size_t c = 0; c < row.size(); ++c) row[c] = {request.X(static_cast<double>(c) + 0.5), request.Y(r + 0.5)};
    RETURN_IF_FAILED(Project(row, m_mapReference, grid.reference));
    for (std::size_t c = 0; c < row.size(); ++c) {
      // Pixels that cannot be projected onto the cells' map stay valid, like those beyond the
      // cells.
      if (row[c].IsEmpty()) continue;
      // Subtracting 0.5 puts whole numbers at the middles of cells: with cells of 30 from 0, x =
      // 45 gives u = 1, the middle of column 1.
      double u = (row[c].x - grid.extent.xmin) / grid.CellWidth() - 0.5;
      double v = (grid.extent.ymax - row[c].y) / grid.CellHeight() - 0.5;
      // The range reaches half a cell beyond each border, and the negation also skips NaN. The
      // limits below then repeat the outermost cell there, which keeps every index inside the
      // grid.
      if (!(u >= -1 && u < grid.columns && v >= -1 && v < grid.rows)) continue;
      u = std::max(u, 0.0);
      v = std::max(v, 0.0);
      const auto left = static_cast<std::int64_t>(u), top = static_cast<std::int64_t>(v);
      const std::int64_t right = std::min(left + 1, values.width - 1), bottom = std::min(top + 1, values.height - 1);
      const auto between = [](double a, double b, double t) { return a + (b - a) * t; };
      const double x = u - static_cast<double>(left), y = v - static_cast<double>(top);
      // Halfway from land to sea the value is 0.5, and the pixel stays valid; at 0.6 of the way it
      // is masked.
      const double value = between(between(values.At(left, top), values.At(right, top), x),
                                   between(values.At(left, bottom), values.At(right, bottom), x), y);
      if (value > 0.5)
        validPixels.SetInvalid(static_cast<std::int64_t>(r) * validPixels.GetWidth() + static_cast<std::int64_t>(c));
    }
  }
  return S_OK;
}

}  // namespace tovi
