/*
 * Interpolates scattered points, or a triangulated surface, into the pixels of a block. PointIndex
 * sorts the points into square bins once, and afterwards the gridding only reads it, so that
 * threads can share it. ForEachTile clears the block and splits it into small tiles, and for each
 * one GridPoints creates a TileGridding, runs one method on it and stores the result. GridSurface
 * uses the same tiles but asks the triangulation for each pixel. Candidates come from the index in
 * the order of the points, which settles ties and keeps sums independent of the tiles.
 */
#include "platform/toolkit/kernels/PointGridding.h"

#include <tuple>

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

constexpr std::int32_t tileColumns = 256, tileRows = 64;  // sums for this many pixels stay in the cache

// A part of a block, with the map coordinates of its pixels' centres. They are computed from the whole grid, so that
// they are the same in every block.
struct Tile {
  // Keeps a reference to the place, which must outlive the tile.
  Tile(const BlockPlace& at, std::int32_t firstColumn, std::int32_t firstRow, std::int32_t endColumn,
       std::int32_t endRow)
      : place(at), left(firstColumn), top(firstRow), width(endColumn - firstColumn), height(endRow - firstRow) {
    for (std::int32_t i = 0; i < width; ++i) x.push_back(XOf(i + 0.5));
    for (std::int32_t i = 0; i < height; ++i) y.push_back(YOf(i + 0.5));
  }
  double XOf(double column) const {
    return place.grid.extent.xmin + (static_cast<double>(place.column + left) + column) * place.grid.CellWidth();
  }
  // Rows count downwards from the top of the grid, so y falls as the row grows. This is why Grown
  // takes its lower edge from YOf(height).
  double YOf(double row) const {
    return place.grid.extent.ymax - (static_cast<double>(place.row + top) + row) * place.grid.CellHeight();
  }
  WKSEnvelope Grown(double margin) const {
    return {XOf(0) - margin, YOf(height) - margin, XOf(width) + margin, YOf(0) + margin};
  }
  std::int64_t Count() const { return std::int64_t{width} * height; }
  // Returns the pixel that contains a point; -1 if it is not in the tile.
  std::int64_t CellOf(const ScatteredPoint& point) const {
    BlockPlace::Cell cell = place.CellOf(point);
    cell.column -= left;
    cell.row -= top;
    // The index returns whole bins, so points outside the tile are normal here.
    if (!cell.IsIn(width, height)) return -1;
    return static_cast<std::int64_t>(cell.row) * width + static_cast<std::int64_t>(cell.column);
  }

  const BlockPlace& place;
  std::int32_t left, top, width, height;
  std::vector<double> x, y;
};

// ---- one row of pixels and one point

struct RowOfPixels {
  const double* x;
  double *values, *weights;
  std::int32_t count;
};

// The weight is the squared distance of the nearest point so far.
ALSO_FOR_AVX2 void KeepNearest(const RowOfPixels& row, const ScatteredPoint& point, double dy,
                               double /*squaredRadius*/) {
  const double *const x = row.x, px = point.x, value = point.z, square = dy * dy;
  double* const __restrict values = row.values, * const __restrict weights = row.weights;
  for (std::int32_t i = 0; i < row.count; ++i) {
    const double dx = px - x[i], squaredDistance = dx * dx + square;
    // The comparison is strict, so of two points at the same distance the first one stays. It also
    // means that a point exactly on the search radius, with which the weights start, is not taken.
    const bool isNearer = squaredDistance < weights[i];
    values[i] = isNearer ? value : values[i];
    weights[i] = isNearer ? squaredDistance : weights[i];
  }
}

ALSO_FOR_AVX2 void AddWeighted(const RowOfPixels& row, const ScatteredPoint& point, double dy, double squaredRadius) {
  const double *const x = row.x, px = point.x, value = point.z, square = dy * dy;
  double* const __restrict values = row.values, * const __restrict weights = row.weights;
  for (std::int32_t i = 0; i < row.count; ++i) {
    const double dx = px - x[i], squaredDistance = dx * dx + square;
    // Points outside the circle add 0 instead of being skipped, which keeps the loop free of
    // branches. A distance of 0 gives an infinite or undefined sum here, which InverseDistance
    // replaces afterwards.
    const bool isNear = squaredDistance < squaredRadius;
    values[i] += isNear ? value / squaredDistance : 0;
    weights[i] += isNear ? 1 / squaredDistance : 0;
  }
}

// ---- one tile

class TileGridding {
 public:
  // Values and weights start at 0, which the sums of CellMean and InverseDistance need. So an
  // object serves for one method only.
  TileGridding(const Tile& tile, const PointIndex& points)
      : m_tile(tile), m_points(points), m_values(static_cast<std::size_t>(tile.Count())), m_weights(m_values.size()) {}

  // Increases the search radius until each pixel has a point: points beyond the radius cannot be nearer.
  void Nearest(double radius) {
    // Starts with the side of a bin, because a small circle finds few candidates where points are
    // dense. With a side of 10 and a radius of 50, the circles have radii of 10, 20, 40 and 50.
    for (double reach = std::min(m_points.SideOfBin(), radius);; reach = std::min(2 * reach, radius)) {
      const double square = reach * reach;
      // Starts each round afresh with the new limit. Pixels that were found before get the same
      // point again, since its distance is also below the larger limit.
      std::fill(m_weights.begin(), m_weights.end(), square);
      VisitNearPixels(reach, KeepNearest);
      const auto isFound = [square](double distance) { return distance < square; };
      // One pixel without a point is enough for another round over the whole tile. The last round,
      // with the full radius, is accepted as it is, and pixels that are still empty become
      // invalid.
      if (reach < radius && !std::ranges::all_of(m_weights, isFound)) continue;
      MarkValid([&](std::size_t i) { return isFound(m_weights[i]) && !std::isnan(m_values[i]); });
      return;
    }
  }

  void InverseDistance(double radius) {
    VisitNearPixels(radius, [&](const RowOfPixels& row, const ScatteredPoint& point, double dy, double squaredRadius) {
      AddWeighted(row, point, dy, squaredRadius);
      // Only a row at almost the same y can hold a pixel centre that coincides with the point, so
      // few rows need the second loop.
      if (dy * dy < closest) FindHits(row, point, dy);
    });
    // Pixels without a point become 0 / 0 here, but their weight of 0 makes them invalid below.
    for (std::size_t i = 0; i < m_values.size(); ++i) m_values[i] /= m_weights[i];
    for (auto hit = m_hits.rbegin(); hit != m_hits.rend(); ++hit) {  // the first point has priority, so it comes last
      // Overwrites the infinite or undefined quotient with the value of the point itself. The
      // weight of 1 marks the pixel as valid.
      m_values[hit->pixel] = hit->value;
      m_weights[hit->pixel] = 1;
    }
    MarkValid([&](std::size_t i) { return m_weights[i] > 0; });
  }

  void CellMean() {
    ForEachInCell([&](std::size_t pixel, double value) {
      m_values[pixel] += value;
      ++m_weights[pixel];
    });
    for (std::size_t i = 0; i < m_values.size(); ++i) m_values[i] /= m_weights[i];
    MarkValid([&](std::size_t i) { return m_weights[i] > 0; });
  }

  void CellMedian() {
    std::vector<Hit> found;
    ForEachInCell([&](std::size_t pixel, double value) { found.push_back({pixel, value}); });
    // Sorting by pixel and then by value puts the values of each pixel side by side in ascending
    // order, so the median can be read by position.
    std::sort(found.begin(), found.end(),
              [](const Hit& a, const Hit& b) { return a.pixel != b.pixel ? a.pixel < b.pixel : a.value < b.value; });
    for (std::size_t first = 0, end = 0; first < found.size(); first = end) {
      while (end < found.size() && found[end].pixel == found[first].pixel) ++end;
      const std::size_t count = end - first;
      // For the values 1, 3, 5, 9 the positions are 2 and 1, so the median is (3 + 5) / 2 = 4. For
      // an odd count both positions are the same.
      const double upper = found[first + count / 2].value, lower = found[first + (count - 1) / 2].value;
      m_values[found[first].pixel] = count % 2 == 1 ? upper : (lower + upper) / 2;
      m_weights[found[first].pixel] = 1;
    }
    MarkValid([&](std::size_t i) { return m_weights[i] > 0; });
  }

  void Store(PixelBlock& out) const {
    BitMask mask = out.Mask(0);
    for (std::int32_t row = 0; row < m_tile.height; ++row) {
      const std::int64_t first = std::int64_t{m_tile.top + row} * out.Width() + m_tile.left;
      const std::size_t firstInTile = static_cast<std::size_t>(row) * static_cast<std::size_t>(m_tile.width);
      // Bits are only set, none are cleared. The other pixels keep the state in which
      // block.Clear() in ForEachTile left them.
      for (std::int32_t i = 0; i < m_tile.width; ++i)
        if (m_isValid[firstInTile + static_cast<std::size_t>(i)]) mask.SetValid(first + i);
      StorePixels(&m_values[firstInTile], out, /*band=*/0, first, m_tile.width, tovi::Store::RoundClamp);
    }
  }

 private:
  struct Hit {
    std::size_t pixel;
    double value;
  };
  static constexpr double closest = 0x1p-1020;  // smaller squared distances have an infinite weight

  template <class IsValid>
  void MarkValid(const IsValid& isValid) {
    m_isValid.resize(m_values.size());
    for (std::size_t i = 0; i < m_values.size(); ++i) m_isValid[i] = isValid(i);
  }

  // Calls visit(pixels, point, distance of rows, radius²) for the pixels near each point.
  template <class Visit>
  void VisitNearPixels(double radius, const Visit& visit) {
    const double cellWidth = m_tile.place.grid.CellWidth(), cellHeight = m_tile.place.grid.CellHeight();
    const double squaredRadius = radius * radius;
    m_points.Find(m_tile.Grown(radius), m_found);
    for (const std::uint32_t position : m_found) {
      const ScatteredPoint& point = m_points.Points()[position];
      // Returns the first pixel and the one after the last along one axis, with all arguments in
      // pixels. A centre of 10.3 and a radius of 2 give 7 to 13, while only the centres of pixels
      // 8 to 11 lie in the circle. The limits are clamped as doubles, because a large radius would
      // not fit into 32 bits.
      const auto range = [](double centre, double cells, std::int32_t count) {  // slightly wider than the circle
        const double first = std::max(std::floor(centre - cells - 0.5), 0.0);
        const double end = std::min(std::floor(centre + cells + 1.5), static_cast<double>(count));
        return std::pair(static_cast<std::int32_t>(std::min(first, static_cast<double>(count))),
                         static_cast<std::int32_t>(std::max(end, 0.0)));
      };
      const auto [firstColumn, endColumn] =
          range((point.x - m_tile.XOf(0)) / cellWidth, radius / cellWidth, m_tile.width);
      const auto [firstRow, endRow] = range((m_tile.YOf(0) - point.y) / cellHeight, radius / cellHeight, m_tile.height);
      // For a point too far to the side, the first column can equal the width, and the addresses
      // below would lie outside the arrays.
      if (firstColumn >= endColumn) continue;
      for (std::int32_t row = firstRow; row < endRow; ++row) {
        const double dy = point.y - m_tile.y[static_cast<std::size_t>(row)];
        // The range of rows is slightly too wide, so rows that the circle does not reach are
        // dropped before their pixels are visited.
        if (!(dy * dy < squaredRadius)) continue;
        const std::size_t pixel = static_cast<std::size_t>(row) * static_cast<std::size_t>(m_tile.width) +
                                  static_cast<std::size_t>(firstColumn);
        visit({&m_tile.x[static_cast<std::size_t>(firstColumn)], &m_values[pixel], &m_weights[pixel],
               endColumn - firstColumn},
              point, dy, squaredRadius);
      }
    }
  }

  void FindHits(const RowOfPixels& row, const ScatteredPoint& point, double dy) {
    for (std::int32_t i = 0; i < row.count; ++i) {
      const double dx = point.x - row.x[i];
      // The pixel is recovered from the address of the row's values, which point into m_values.
      if (dx * dx + dy * dy < closest)
        m_hits.push_back({static_cast<std::size_t>(row.values + i - m_values.data()), point.z});
    }
  }

  template <class Visit>
  void ForEachInCell(const Visit& visit) {
    // The margin of one cell only widens the search, so that no point at the edge is lost by
    // rounding. CellOf decides which points belong to the tile.
    const double margin = std::max(m_tile.place.grid.CellWidth(), m_tile.place.grid.CellHeight());
    m_points.Find(m_tile.Grown(margin), m_found);
    for (const std::uint32_t position : m_found) {
      const ScatteredPoint& point = m_points.Points()[position];
      if (const std::int64_t pixel = m_tile.CellOf(point); pixel >= 0) visit(static_cast<std::size_t>(pixel), point.z);
    }
  }

  // Both are only referenced and must outlive this object.
  const Tile& m_tile;
  const PointIndex& m_points;
  // The constructor sizes the weights by the values, so m_values must be declared first.
  std::vector<double> m_values, m_weights;  // of each pixel; each method has other weights
  std::vector<std::uint8_t> m_isValid;
  std::vector<std::uint32_t> m_found;
  std::vector<Hit> m_hits;  // points at the centre of a pixel, which gets their value
};

// Calls body(tile) for all parts of the block. Each thread processes whole rows.
template <class Body>
HRESULT ForEachTile(const BlockPlace& place, PixelBlock& block, const Body& body) {
  // There is one result per pixel, and it is a real number, so other blocks are refused before
  // anything is cleared.
  if (!IsReal(block.Type()) || block.SeriesLength() != 1) return E_NOTIMPL;
  block.Clear();
  return ParallelRows(block, [&](std::int32_t first, std::int32_t end) -> HRESULT {
    // Tiles at the right and lower edges are smaller. For 600 columns and 100 rows in one thread,
    // the columns start at 0, 256 and 512 and the rows at 0 and 64, and the last tile has 88 × 36
    // pixels.
    for (std::int32_t row = first; row < end; row += tileRows)
      for (std::int32_t column = 0; column < block.Width(); column += tileColumns) {
        if (IsCancelled()) return E_CANCELLED;
        body(Tile(place, column, row, std::min(column + tileColumns, block.Width()), std::min(row + tileRows, end)));
      }
    return S_OK;
  });
}

}  // namespace

// ---- the index

PointIndex::PointIndex(std::vector<ScatteredPoint> points) : m_points(std::move(points)) {
  constexpr double pointsOfBin = 4;
  if (m_points.empty()) return;
  m_extent = {m_points[0].x, m_points[0].y, m_points[0].x, m_points[0].y};
  for (const auto& [x, y, z] : m_points)
    m_extent = {std::min(m_extent.xmin, x), std::min(m_extent.ymin, y), std::max(m_extent.xmax, x),
                std::max(m_extent.ymax, y)};
  const double bins = std::ceil(static_cast<double>(m_points.size()) / pointsOfBin);
  const double width = m_extent.Width(), height = m_extent.Height();
  // The first term makes square bins with about four points each: 400 points in 100 × 100 units
  // give 100 bins with a side of 10. If all points lie on a horizontal or vertical line, that term
  // is 0, and the second one limits the number of bins along it. Separate roots avoid the product
  // of width and height, which could overflow.
  m_binSide = std::max(std::sqrt(width / bins) * std::sqrt(height), std::max(width, height) / bins);
  // All points are at one location, and any positive side will do. It must not be 0, because
  // coordinates are divided by it.
  if (!(m_binSide > 0)) m_binSide = 1;
  // The additional column takes the points on the far edge: 100 / 10 is 10, which is the eleventh
  // column.
  m_binColumns = static_cast<std::int64_t>(width / m_binSide) + 1;
  m_binRows = static_cast<std::int64_t>(height / m_binSide) + 1;

  const auto binOf = [&](const ScatteredPoint& point) {
    return static_cast<std::size_t>(RowOf(point.y) * m_binColumns + ColumnOf(point.x));
  };
  m_firstOfBin.resize(static_cast<std::size_t>(m_binColumns * m_binRows) + 1);
  // A counting sort: each bin is counted one entry further on, so that the running sum turns
  // counts into starts. Counts of 2, 0 and 3 become 0, 2, 2, 5, and bin i covers the positions
  // from entry i up to entry i + 1.
  for (const ScatteredPoint& point : m_points) ++m_firstOfBin[binOf(point) + 1];
  for (std::size_t i = 1; i < m_firstOfBin.size(); ++i) m_firstOfBin[i] += m_firstOfBin[i - 1];
  m_pointsByBin.resize(m_points.size());
  // A copy of the starts, which advances as the bins are filled. Within a bin, the points keep
  // their order.
  std::vector<std::uint32_t> next(m_firstOfBin.begin(), m_firstOfBin.end() - 1);
  for (std::uint32_t i = 0; i < m_points.size(); ++i) m_pointsByBin[next[binOf(m_points[i])]++] = i;
}

// Gives all points at the same coordinates their mean value, so 2, 3 and 7 all become 4. No point
// is removed and no coordinate changes, so the bins remain correct. It writes to the points and
// must be finished before threads grid them.
void PointIndex::AverageByLocation() {
  const auto valuesOf = [&](std::uint32_t i) { return std::tie(m_points[i].x, m_points[i].y, m_points[i].z); };
  const auto isElsewhere = [&](std::uint32_t a, std::uint32_t b) {
    return m_points[a].x != m_points[b].x || m_points[a].y != m_points[b].y;
  };
  std::vector<std::uint32_t> bin;
  for (std::size_t i = 0; i + 1 < m_firstOfBin.size(); ++i) {
    // Points with equal coordinates always share a bin, so each bin can be handled alone. The
    // order is changed in a copy, because the index itself must keep its own.
    bin.assign(m_pointsByBin.begin() + m_firstOfBin[i], m_pointsByBin.begin() + m_firstOfBin[i + 1]);
    // Sorting by value too makes the sum, and its rounding, independent of the order of the
    // points.
    std::ranges::sort(bin, {}, valuesOf);
    for (auto first = bin.begin(), end = first; first != bin.end(); first = end) {
      double sum = 0;
      for (end = first; end != bin.end() && !isElsewhere(*first, *end); ++end) sum += m_points[*end].z;
      if (end - first < 2) continue;
      const double mean = sum / static_cast<double>(end - first);
      std::for_each(first, end, [&](std::uint32_t point) { m_points[point].z = mean; });
    }
  }
}

// Coordinates outside the extent are clamped to the border bins, so a search box may be larger
// than the extent.
std::int64_t PointIndex::ColumnOf(double x) const {
  return static_cast<std::int64_t>(
      std::clamp((x - m_extent.xmin) / m_binSide, 0.0, static_cast<double>(m_binColumns - 1)));
}
std::int64_t PointIndex::RowOf(double y) const {
  return static_cast<std::int64_t>(
      std::clamp((y - m_extent.ymin) / m_binSide, 0.0, static_cast<double>(m_binRows - 1)));
}

void PointIndex::Find(const WKSEnvelope& box, std::vector<std::uint32_t>& out) const {
  out.clear();
  Collect(box, out);
  // The bins deliver the points row by row. Ascending positions restore the original order, on
  // which the priority of the first point and equal rounding in all tiles depend.
  std::sort(out.begin(), out.end());
}

void PointIndex::Collect(const WKSEnvelope& box, std::vector<std::uint32_t>& out) const {
  // A box beside the extent must be caught here, since clamping would otherwise select the border
  // bins.
  if (m_points.empty() || m_extent.Disjoint(box)) return;
  const std::int64_t firstColumn = ColumnOf(box.xmin), lastColumn = ColumnOf(box.xmax);
  for (std::int64_t row = RowOf(box.ymin); row <= RowOf(box.ymax); ++row) {
    // The bins of a row are adjacent, so one copy takes them all. Their points can lie outside the
    // box, and callers must check the distance or the cell themselves. The entry after the last
    // bin makes `end` valid for the last row too.
    const auto first = static_cast<std::size_t>(row * m_binColumns + firstColumn),
               end = static_cast<std::size_t>(row * m_binColumns + lastColumn + 1);
    out.insert(out.end(), m_pointsByBin.begin() + m_firstOfBin[first], m_pointsByBin.begin() + m_firstOfBin[end]);
  }
}

// ---- blocks

HRESULT GridPoints(const PointIndex& points, toviInterpolationMethod method, double radius, const BlockPlace& place,
                   PixelBlock& block) {
  return ForEachTile(place, block, [&](const Tile& tile) {
    TileGridding gridding(tile, points);
    // The radius has no meaning for the two cell methods. Every method not named here is treated
    // as inverse distance.
    if (method == toviInterpolateCellMean) gridding.CellMean();
    else if (method == toviInterpolateCellMedian) gridding.CellMedian();
    else if (method == toviInterpolateNearest) gridding.Nearest(radius);
    else gridding.InverseDistance(radius);
    gridding.Store(block);
  });
}

HRESULT GridSurface(const Triangulation& surface, toviInterpolationMethod method, const BlockPlace& place,
                    PixelBlock& block, const ToPlane& toPlane) {
  return ForEachTile(place, block, [&](const Tile& tile) {
    std::vector<double> values(tile.x.size());
    // Passed on from one query to the next within the tile. Each tile has its own, so threads do
    // not share it.
    Triangulation::Facet near = 0;
    BitMask mask = block.Mask(0);
    for (std::size_t row = 0; row < tile.y.size(); ++row) {
      const std::int64_t first = (tile.top + static_cast<std::int64_t>(row)) * block.Width() + tile.left;
      for (std::size_t i = 0; i < values.size(); ++i) {
        const bool isLinear = method == toviInterpolateLinear;
        // The map coordinates are converted if a function is given. It is called for every pixel
        // and from several threads at once, so it must allow that.
        const WKSPoint onMap{tile.x[i], tile.y[row]}, at = toPlane ? toPlane(onMap) : onMap;
        values[i] = isLinear ? surface.Linear(at.x, at.y, near) : surface.NaturalNeighbor(at.x, at.y, near);
        // NaN means that the surface has no value here. It is still passed to StorePixels with the
        // row, but its mask bit is not set.
        if (!std::isnan(values[i])) mask.SetValid(first + static_cast<std::int64_t>(i));
      }
      StorePixels(values.data(), block, /*band=*/0, first, tile.width, Store::RoundClamp);
    }
  });
}

}  // namespace tovi
