/*
 * Divides the power of each pixel by the area of terrain that the radar sees in it. Create
 * prepares the geometry and the elevation raster, and has to succeed before ProcessBlock runs.
 * ProcessBlock cuts a block into tiles, and FindAreas handles these in parallel: it finds the
 * elevation cells of a tile, turns their centres into vertices with radar time and column, and
 * adds the triangles between them to the pixels. Tiles share one array of areas but write separate
 * parts of it. An area that stays 0 or becomes NaN ends as an invalid pixel.
 */
#include "platform/radar/RadiometricTerrainFlatteningOperator.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/parallel/Threads.h"
#include "platform/radar/RadarPower.h"
#include "platform/radar/SARUtilCoordSys.h"

namespace tovi {

static ISpatialReference* Wgs84() {
  static const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference("EPSG:4326");
  return wgs84;
}

static Vector3 Normalised(const Vector3& a) { return 1 / Length(a) * a; }

// Returns the mean, between two positions, of a ramp that is 0 below 0, x from 0 to 1, and 1 above.
static double MeanOfRamp(double from, double to) {
  constexpr double narrow = 1e-6;
  // The antiderivative of the ramp. Its growth divided by the distance is the mean: from 0 to 2 it
  // grows by 1.5, so the mean is 0.75.
  const auto integral = [](double x) { return x <= 0 ? 0 : x < 1 ? x * x / 2 : x - 0.5; };
  // For nearly equal positions the quotient below would be 0 / 0 or mostly rounding error, so the
  // ramp's value in the middle is taken.
  if (std::fabs(to - from) < narrow) return std::clamp((from + to) / 2, 0.0, 1.0);
  return (integral(to) - integral(from)) / (to - from);
}

// A part of the image inside one burst, and the areas of ground in its pixels.
struct RadiometricTerrainFlatteningOperator::Tile {
  std::int64_t column, row;  // in the image
  std::int32_t columns, rows;
  double firstTime;     // of its first row
  double* areas;        // relative to the area of a level pixel
  std::int64_t stride;  // from one row to the next

  void AddTriangle(const WKSPoint (&corners)[3], double area) const;
};

// Neighbouring cells of the elevation raster. Their centres are the corners of the terrain's triangles.
struct RadiometricTerrainFlatteningOperator::Cells {
  std::int64_t column, row;
  std::int32_t columns, rows;

  bool IsEmpty() const { return columns < 2 || rows < 2; }
};

struct RadiometricTerrainFlatteningOperator::Vertex {
  Vector3 point;
  double time = unknownNumber, range = unknownNumber, column = unknownNumber;
  Vector3 toSensor;
  double pixelArea = 0;    // of a pixel there, in the plane of the satellite's path and the line of sight
  bool hasHeight = false;  // otherwise it is estimated from its neighbours
};

HRESULT RadiometricTerrainFlatteningOperator::Create(const SARProperties& keys, Parameters parameters) {
  if (!parameters.elevation) return E_INVALIDARG;
  RETURN_IF_FAILED(ReadSARGeometry(keys, SARRows::OfImage, m_geometry));
  m_parameters = std::move(parameters);
  m_terrain.correctsGeoid = m_parameters.correctsGeoid;
  m_middleTime = m_geometry.LineOfSightTo(/*column=*/0, m_geometry.Image().rows / 2).time;
  RETURN_IF_FAILED(m_terrain.ToEllipsoid(/*places=*/{}, /*heights=*/{}));  // fails if the geoid's grid is not installed
  return CoarsenElevation();
}

// Enlarges cells that are smaller than the image's pixels, because they would only take time.
HRESULT RadiometricTerrainFlatteningOperator::CoarsenElevation() {
  const SARImage& image = m_geometry.Image();
  const double column = std::floor(image.columns / 2.0), row = -std::floor(image.rows / 2.0);
  // ToGround expects x = column and y = -row.
  WKSPoint pixel[] = {{column, row}, {column + 1, row}, {column, row - 1}};
  const double heights[] = {0, 0, 0};
  m_geometry.ToGround(pixel, heights);
  const ComPtr<Raster> elevation = m_parameters.elevation->Copy();
  Grid& grid = elevation->view.grid;
  RETURN_IF_FAILED(Project(pixel, Wgs84(), grid.reference));
  const double width = std::fabs(pixel[1].x - pixel[0].x) + std::fabs(pixel[2].x - pixel[0].x),
               height = std::fabs(pixel[1].y - pixel[0].y) + std::fabs(pixel[2].y - pixel[0].y);
  // The number of whole cells that fit into a pixel in both directions. A pixel of 20 by 14 m and
  // cells of 2 m give 7, and 10000 columns become 1428.
  const double factor = std::floor(std::min(width / grid.CellWidth(), height / grid.CellHeight()));
  // The negated test also stops at a NaN factor. A factor above the smaller side would leave no
  // columns or no rows.
  if (!(factor >= 2) || factor > std::min(grid.columns, grid.rows)) return S_OK;
  // Only the counts change and the extent stays, so the same ground is divided into fewer, larger
  // cells.
  grid.columns = static_cast<std::int32_t>(grid.columns / factor);
  grid.rows = static_cast<std::int32_t>(grid.rows / factor);
  m_parameters.elevation = elevation;
  return S_OK;
}

// ---- the area of the ground in each pixel

// Distributes the area of a triangle over the pixels that it covers. Its corners are columns and rows of the image, and
// y grows downwards. Positions are relative to the triangle, so that the results do not depend on the tile.
void RadiometricTerrainFlatteningOperator::Tile::AddTriangle(const WKSPoint (&corners)[3], double area) const {
  constexpr double minimumSize = 1e-5, minimumPart = 1e-9;
  const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x});
  const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
  // Pixel centres are whole numbers.
  const double firstColumn = std::floor(left + 0.5), firstRow = std::floor(top + 0.5);
  const double tileColumn = firstColumn - static_cast<double>(column), tileRow = firstRow - static_cast<double>(row);
  const double lastColumn = std::floor(right + 0.5) - static_cast<double>(column);
  const double lastRow = std::floor(bottom + 0.5) - static_cast<double>(row);
  if (!(lastColumn >= 0 && lastRow >= 0 && tileColumn < columns && tileRow < rows)) return;

  WKSPoint p[3];  // the corners, relative to the first pixel
  // After this shift, pixel k covers k to k + 1. A left corner at column 10.7 belongs to pixel 11,
  // which begins at 10.5, and gets x = 0.2.
  for (int i = 0; i < 3; ++i) p[i] = {corners[i].x - firstColumn + 0.5, corners[i].y - firstRow + 0.5};
  const double size = ((p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (p[1].y - p[0].y)) / 2;
  const auto beginColumn = static_cast<std::int32_t>(std::max(tileColumn, 0.0)),
             beginRow = static_cast<std::int32_t>(std::max(tileRow, 0.0)),
             endColumn = static_cast<std::int32_t>(std::min(lastColumn + 1, static_cast<double>(columns))),
             endRow = static_cast<std::int32_t>(std::min(lastRow + 1, static_cast<double>(rows)));
  if (std::fabs(size) < minimumSize) {  // a slope whose echoes all arrive at the same moment
    const double middleColumn = std::floor((p[0].x + p[1].x + p[2].x) / 3) + tileColumn;
    const double middleRow = std::floor((p[0].y + p[1].y + p[2].y) / 3) + tileRow;
    if (middleColumn >= 0 && middleRow >= 0 && middleColumn < columns && middleRow < rows)
      areas[static_cast<std::int64_t>(middleRow) * stride + static_cast<std::int64_t>(middleColumn)] += area;
    return;
  }

  for (std::int32_t r = beginRow; r < endRow; ++r) {
    const double y = r - tileRow;
    struct Edge {
      double height, from, to;
    } edges[3];
    for (int i = 0; i < 3; ++i) {
      const WKSPoint &a = p[i], &b = p[(i + 1) % 3];
      const double from = std::clamp(a.y, y, y + 1), to = std::clamp(b.y, y, y + 1);
      const double slope = to == from ? 0 : (b.x - a.x) / (b.y - a.y);
      edges[i] = {to - from, a.x + (from - a.y) * slope, a.x + (to - a.y) * slope};
    }
    // MeanOfRamp gives the mean share of the pixel's width between an edge and the pixel's right
    // border `x`. Times the signed heights, the sum over the closed outline is the covered area,
    // with the sign opposite to `size`. For corners (0, 0), (1, 0) and (0, 1), the slanted edge
    // adds 0.5 and the left one -1, so `covered` is -0.5, `size` is 0.5 and the part is 1.
    for (std::int32_t c = beginColumn; c < endColumn; ++c) {
      const double x = c - tileColumn + 1;
      double covered = 0;
      for (const Edge& edge : edges)
        if (edge.height != 0) covered += edge.height * MeanOfRamp(x - edge.from, x - edge.to);
      const double part = -covered / size;
      // Skips what is only rounding error. This matters when `area` is NaN, as otherwise a pixel
      // that the triangle does not touch could become invalid.
      if (part * std::fabs(size) > minimumPart) areas[r * stride + c] += area * part;
    }
  }
}

// Finds the cells that may be visible in the tile, if its ground lies between two heights above the ellipsoid.
HRESULT RadiometricTerrainFlatteningOperator::FindCells(const Tile& tile, double lowest, double highest,
                                                        Cells& out) const {
  constexpr int steps = 4;
  constexpr double margin = 2, fullTurn = 360;
  const SARImage& image = m_geometry.Image();
  std::vector<WKSPoint> places;
  for (int i = 0; i <= steps; ++i)
    for (int k = 0; k <= steps; ++k) {
      // Takes 5 × 5 places, with a margin around the tile: 256 rows give the rows -2, 63, 128, 193
      // and 258. Times continue from the tile's first row, so the margin keeps the timing of this
      // burst.
      const double row = -margin + (tile.rows + 2 * margin) * i / steps;
      const double column = -margin + (tile.columns + 2 * margin) * k / steps + static_cast<double>(tile.column);
      const SARGeometry::LineOfSight sight{tile.firstTime + row * image.lineInterval,
                                           m_geometry.LineOfSightTo(column, static_cast<double>(tile.row)).range};
      for (const double height : {lowest, highest})
        if (Vector3 point; m_geometry.FindGround(sight, height, point)) places.push_back(ToLongitudeLatitude(point));
    }
  out = {};
  if (places.empty()) return S_OK;
  // Joins longitudes across the 180th meridian, so that the box does not span the globe. If the
  // first is 179.9, then -179.8 becomes 180.2.
  for (WKSPoint& place : places) place.x -= fullTurn * std::round((place.x - places.front().x) / fullTurn);

  const Grid& grid = m_parameters.elevation->view.grid;
  RETURN_IF_FAILED(Project(places, Wgs84(), grid.reference));
  WKSEnvelope box = BoundsOf(places);
  if (box.IsEmpty()) return S_OK;
  if (IsGeographic(grid.reference)) {
    // Moves the box by whole turns to the raster's range of longitudes. For a raster from 0 to
    // 360, a box from -80 to -78 has a distance of -259, so `turns` is -360 and the box becomes
    // 280 to 282.
    const double distance = (box.xmin + box.xmax - grid.extent.xmin - grid.extent.xmax) / 2;  // of both centres
    const double turns = fullTurn * std::round(distance / fullTurn);
    box.xmin -= turns;
    box.xmax -= turns;
  }
  // One more cell on each side, even outside the raster, where elevations are missing.
  const auto limit = [](double cell, std::int32_t count) {
    return static_cast<std::int64_t>(std::clamp(std::floor(cell), -1.0, count + 1.0));
  };
  const WKSEnvelope& extent = grid.extent;
  // Centres lie at half cells. Each side gets the centre beyond the box and one more, and `right`
  // and `bottom` are exclusive. For a box from 10.2 to 12.6 cells, left is 8 and right is 15, so
  // the centres run from 8.5 to 14.5.
  const std::int64_t left = limit((box.xmin - extent.xmin) / grid.CellWidth() - 1.5, grid.columns),
                     top = limit((extent.ymax - box.ymax) / grid.CellHeight() - 1.5, grid.rows),
                     right = limit((box.xmax - extent.xmin) / grid.CellWidth() + 2.5, grid.columns),
                     bottom = limit((extent.ymax - box.ymin) / grid.CellHeight() + 2.5, grid.rows);
  out = {left, top, static_cast<std::int32_t>(right - left), static_cast<std::int32_t>(bottom - top)};
  return S_OK;
}

// In an image in ground range, columns jump a little from one conversion of ranges to the next. This would tear or fold
// the terrain, so the conversions are interpolated.
double RadiometricTerrainFlatteningOperator::ColumnOf(const SARGeometry::LineOfSight& sight) const {
  const std::vector<SARImage::RangeConversion>& conversions = m_geometry.Image().conversions;
  // Needs conversions in ascending order of time. Outside their times there is nothing to
  // interpolate between. With conversions at 10 s and 20 s, a time of 13 s takes 70 % of the first
  // column and 30 % of the second.
  const auto after = std::ranges::lower_bound(conversions, sight.time, {}, &SARImage::RangeConversion::time);
  if (after == conversions.begin() || after == conversions.end()) return m_geometry.PixelOf(sight).x;
  const double from = std::prev(after)->time, to = after->time, part = (sight.time - from) / (to - from);
  return (1 - part) * m_geometry.PixelOf({from, sight.range}).x + part * m_geometry.PixelOf({to, sight.range}).x;
}

// Expects `point`, `time` and `range` to be set. Resets the time to NaN where the orbit has no
// state at this time or one second before or after, so that FindAreas drops the vertex.
void RadiometricTerrainFlatteningOperator::ComputeView(Vertex& vertex) const {
  const Orbit& path = m_geometry.Path();
  StateVector state, before, after;
  if (!path.At(vertex.time, state) || !path.At(vertex.time - 1, before) || !path.At(vertex.time + 1, after)) {
    vertex.time = unknownNumber;
    return;
  }
  const Vector3 acceleration = 0.5 * (after.velocity - before.velocity), &p = vertex.point;
  vertex.toSensor = 1 / vertex.range * (state.position - p);
  const Vector3 up = Normalised({p.x, p.y, p.z / (1 - SARUtilCoordSys::squaredEccentricity)});
  const Vector3 along = Normalised(Cross(up, vertex.toSensor));
  // The line of sight stays perpendicular to the velocity. The derivative of this condition gives
  // velocity · footprint velocity = velocity² + range × (toSensor · acceleration), and the
  // footprint moves parallel to `along`. The sign of `along` depends on the side of looking, which
  // fabs removes below.
  const double speed =  // of the radar's footprint, over level ground
      (Dot(state.velocity, state.velocity) + vertex.range * Dot(vertex.toSensor, acceleration)) /
      Dot(state.velocity, along);

  const double half = m_geometry.Image().columnSpacing / 2, time = vertex.time, range = vertex.range;
  vertex.column = ColumnOf({time, range});
  // Metres of range per column. If ranges 10 m apart are 1.5 columns apart, as can happen in
  // ground range, a column is 6.67 m.
  const double step = 2 * half / (ColumnOf({time, range + half}) - ColumnOf({time, range - half}));
  vertex.pixelArea = std::fabs(step * speed * m_geometry.Image().lineInterval);
  // The factor is the cosine of the incidence angle. On level ground at 45 degrees the relative
  // area is 1 for gamma nought, and 1 / 0.707 = 1.41 for sigma nought.
  if (m_parameters.product == toviSigmaNought) vertex.pixelArea *= Dot(up, vertex.toSensor);
}

// Missing `heights` are NaN, and become the mean of their neighbours.
HRESULT RadiometricTerrainFlatteningOperator::FindVertices(const Cells& cells, std::vector<double> heights,
                                                           std::vector<Vertex>& out) const {
  const Grid& grid = m_parameters.elevation->view.grid;
  const std::size_t count = heights.size();
  out.assign(count, {});
  std::vector<WKSPoint> places(count);
  // Means are taken from this copy, so that no estimate feeds the next one. Neighbours of 100, 110
  // and 120 m give 110 m; without any, the height stays NaN. Estimates only place triangles whose
  // pixels FindAreas makes invalid.
  const std::vector<double> originalHeights = heights;
  for (std::int32_t r = 0, i = 0; r < cells.rows; ++r)
    for (std::int32_t c = 0; c < cells.columns; ++c, ++i) {
      const auto index = static_cast<std::size_t>(i);
      places[index] = {grid.extent.xmin + (static_cast<double>(cells.column + c) + 0.5) * grid.CellWidth(),
                       grid.extent.ymax - (static_cast<double>(cells.row + r) + 0.5) * grid.CellHeight()};
      out[index].hasHeight = !std::isnan(originalHeights[index]);
      if (out[index].hasHeight) continue;
      double sum = 0;
      int neighbours = 0;
      for (std::int32_t y = std::max(r - 1, 0); y <= std::min(r + 1, cells.rows - 1); ++y)
        for (std::int32_t x = std::max(c - 1, 0); x <= std::min(c + 1, cells.columns - 1); ++x)
          if (const double height = originalHeights[static_cast<std::size_t>(y * cells.columns + x)];
              !std::isnan(height)) {
            sum += height;
            ++neighbours;
          }
      if (neighbours > 0) heights[index] = sum / neighbours;
    }
  RETURN_IF_FAILED(Project(places, grid.reference, Wgs84()));
  RETURN_IF_FAILED(m_terrain.ToEllipsoid(places, heights));

  Orbit::Group group;
  for (std::size_t begin = 0; begin < count; begin += Orbit::groupSize) {
    const std::size_t size = std::min(Orbit::groupSize, count - begin);
    for (std::size_t i = 0; i < Orbit::groupSize; ++i) {
      // The search handles whole groups. In the last one, free slots repeat the last vertex: 3
      // vertices fill it as 0, 1, 2, 2 and so on. Only the first `size` results are read.
      const std::size_t index = begin + std::min(i, size - 1);
      const Vector3 point = ToEarthFixed(places[index].x, places[index].y, heights[index]);
      out[index].point = point;
      group.x[i] = point.x;
      group.y[i] = point.y;
      group.z[i] = point.z;
    }
    m_geometry.Path().FindClosestApproaches(group, m_middleTime);
    for (std::size_t i = 0; i < size; ++i) {
      Vertex& vertex = out[begin + i];
      // Skips ground on the side of the path that the radar does not look at, and leaves its time
      // NaN.
      if (!(m_geometry.Image().looksLeft ? group.sideways[i] < 0 : group.sideways[i] > 0)) continue;
      vertex.time = group.time[i];
      vertex.range = group.range[i];
      ComputeView(vertex);
    }
  }
  return S_OK;
}

HRESULT RadiometricTerrainFlatteningOperator::FindAreas(const Tile& tile) const {
  // Heights of all ground on earth, and the largest distance between geoid and ellipsoid, in metres.
  constexpr double lowestGround = -500, highestGround = 9000, geoid = 110;
  // Searches twice. The first range of heights fits all ground and gives many cells; the
  // elevations found there narrow the second search, which decides the triangles.
  Cells searchedCells, cells;
  RETURN_IF_FAILED(FindCells(tile, lowestGround - geoid, highestGround + geoid, searchedCells));
  if (searchedCells.IsEmpty()) return S_OK;
  const auto block = PixelBlock::Create(searchedCells.columns, searchedCells.rows, /*bands=*/1, rstF64);
  RETURN_IF_FAILED(m_parameters.elevation->Read(searchedCells.column, searchedCells.row, *block));
  std::vector<double> found(static_cast<std::size_t>(block->Count()));
  LoadPixelsOrNaN(*block, /*band=*/0, /*first=*/0, block->Count(), found.data());
  double lowest = INFINITY, highest = -INFINITY;
  // Comparisons with NaN are false, so missing elevations do not count. If all are missing, lowest
  // stays above highest, and the areas of the tile stay 0.
  for (const double height : found) {
    lowest = height < lowest ? height : lowest;
    highest = height > highest ? height : highest;
  }
  if (!(lowest <= highest)) return S_OK;
  const double uncertainty = m_parameters.correctsGeoid ? geoid : 0;  // heights are not yet above the ellipsoid
  RETURN_IF_FAILED(FindCells(tile, std::max(lowest, lowestGround) - uncertainty,
                             std::min(highest, highestGround) + uncertainty, cells));
  if (cells.IsEmpty()) return S_OK;

  std::vector<double> heights;
  for (std::int64_t row = cells.row; row < cells.row + cells.rows; ++row)
    for (std::int64_t column = cells.column; column < cells.column + cells.columns; ++column) {
      const std::int64_t x = column - searchedCells.column, y = row - searchedCells.row;
      const bool isRead = x >= 0 && y >= 0 && x < searchedCells.columns && y < searchedCells.rows;
      heights.push_back(isRead ? found[static_cast<std::size_t>(y * searchedCells.columns + x)] : unknownNumber);
    }
  std::vector<Vertex> vertices;
  RETURN_IF_FAILED(FindVertices(cells, std::move(heights), vertices));

  const auto addTriangle = [&](const Vertex& a, const Vertex& b, const Vertex& c) {
    // A vector as long as the triangle's area. Its product with the direction to the sensor is the
    // area seen by the radar. The quotient of the two sums over the corners is the mean seen area
    // over the mean pixel area, as the factor 3 cancels.
    const Vector3 normal = 0.5 * Cross(b.point - a.point, c.point - a.point);
    const double area = Dot(normal, a.toSensor + b.toSensor + c.toSensor) / (a.pixelArea + b.pixelArea + c.pixelArea);
    const bool isKnown = a.hasHeight && b.hasHeight && c.hasHeight;
    // Known ground that faces away from the radar sends no echo and is left out. Triangles with an
    // estimated corner are kept whichever way they face, since they have to mark their pixels.
    if (std::isnan(a.time + b.time + c.time) || (isKnown && !(area > 0))) return;
    const auto place = [&](const Vertex& vertex) {
      const double row = (vertex.time - tile.firstTime) / m_geometry.Image().lineInterval;
      return WKSPoint{vertex.column, row + static_cast<double>(tile.row)};
    };
    tile.AddTriangle({place(a), place(b), place(c)}, isKnown ? area : unknownNumber);  // NaN makes the pixels invalid
  };
  const auto width = static_cast<std::size_t>(cells.columns);
  for (std::size_t row = 0; row + 1 < static_cast<std::size_t>(cells.rows); ++row) {
    if (IsCancelled()) return E_CANCELLED;
    for (std::size_t column = 0; column + 1 < width; ++column) {
      const Vertex* const first = &vertices[row * width + column];
      // Four centres give two triangles with a common diagonal. Both run in the same sense, so
      // that normals point up; the reverse order would turn the sign of the area and drop visible
      // ground.
      addTriangle(first[0], first[width], first[1]);
      addTriangle(first[width + 1], first[1], first[width]);
    }
  }
  return S_OK;
}

// ---- pixels

HRESULT RadiometricTerrainFlatteningOperator::ProcessBlock(RadarUtil::ImagePlace place, const PixelBlock& samples,
                                                           bool arePowers, PixelBlock& out) const {
  constexpr std::int32_t tileColumns = 512, tileRows = 256;
  constexpr double minimumArea = 0.05;  // ground at less than 3 degrees to the line of sight counts as hidden
  const SARImage& image = m_geometry.Image();
  // Starts at 0. Pixels that no triangle reaches, and rows outside the image, which get no tile,
  // stay below minimumArea.
  std::vector<double> areas(static_cast<std::size_t>(out.Count()));
  std::vector<Tile> tiles;
  const std::int64_t endRow = std::min<std::int64_t>(place.row + out.Height(), image.rows);
  for (std::int64_t row = std::max<std::int64_t>(place.row, 0), next = 0; row < endRow; row = next) {
    next = std::min(row + tileRows, endRow);
    // Ends tiles where a burst ends, because time jumps there. With 1500 lines per burst, a tile
    // from row 1400 ends at 1500 instead of 1656.
    if (!image.bursts.empty()) next = std::min(next, (row / image.linesPerBurst + 1) * image.linesPerBurst);
    for (std::int32_t column = 0; column < out.Width(); column += tileColumns)
      tiles.push_back({place.column + column, row, std::min(tileColumns, out.Width() - column),
                       static_cast<std::int32_t>(next - row),
                       m_geometry.LineOfSightTo(/*column=*/0, static_cast<double>(row)).time,
                       &areas[static_cast<std::size_t>((row - place.row) * out.Width() + column)], out.Width()});
  }
  RETURN_IF_FAILED(ParallelWork(std::ssize(tiles), [&](std::int64_t first, std::int64_t end) -> HRESULT {
    for (std::int64_t i = first; i < end; ++i) RETURN_IF_FAILED(FindAreas(tiles[static_cast<std::size_t>(i)]));
    return S_OK;
  }));

  RETURN_IF_FAILED(MapPower(samples, arePowers, out, Store::RoundClamp, [&](const PowerRun& run) {
    const std::int64_t first = std::int64_t{run.row} * out.Width() + run.column;
    BitMask mask = run.mask;
    for (std::size_t i = 0; i < run.power.size(); ++i) {
      const std::int64_t pixel = first + static_cast<std::int64_t>(i);
      const double area = areas[static_cast<std::size_t>(pixel)];
      // Power 0.2 on an area of 2 becomes 0.1. NaN fails the comparison, so unknown ground becomes
      // invalid like hidden ground.
      if (area > minimumArea) run.power[i] /= area;
      else mask.SetInvalid(pixel);
    }
    return S_OK;
  }));
  WriteRadarNoData(out);
  return S_OK;
}

}  // namespace tovi
