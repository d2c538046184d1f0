#include "platform/host/rasters/Placement.h"

#include "platform/host/geometry/CellSize.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/Resample.h"
#include "platform/host/rasters/SensorTransform.h"

namespace tovi {

static WKSPoint Between(WKSPoint a, WKSPoint b, double fraction) {
  return {a.x + fraction * (b.x - a.x), a.y + fraction * (b.y - a.y)};
}

bool NeedsLongitudeShift(const Grid& grid, const Grid& native) {
  const double tolerance = cellTolerance * native.CellWidth(), fullTurn = WidthOfGlobe(native.reference);
  // A dataset that is wider than a full turn has pixels of its own everywhere in its extent.
  const double west = std::min(native.extent.xmin, native.extent.xmax - fullTurn);
  const double east = std::max(native.extent.xmax, native.extent.xmin + fullTurn);
  return fullTurn > 0 && (grid.extent.xmin < west - tolerance || grid.extent.xmax > east + tolerance);
}

Placement::Placement(const RasterView& view, const Grid& native) : m_grid(view.grid), m_native(native) {
  if (MovesPixels(view.transform)) m_transform = view.transform;
  m_expectedReference = m_transform ? MapReferenceOf(m_transform) : native.reference;
  m_needsProjecting = NeedProjecting(m_grid.reference, m_expectedReference);
  m_isAxisAligned = !m_needsProjecting && (!m_transform || Query<IAxisAlignedTransform>(m_transform));
  FindDatasetLongitudes();
  // A few exact points say nothing about the hills between them, so positions on terrain are interpolated only on
  // request.
  if (ElevationRasterOf(m_transform)) {
    m_interpolationTolerance = 0;
    m_largestPatch = 16;
  }
  if (const auto wrapper = Query<IToleranceTransform>(m_transform)) wrapper->get_Tolerance(&m_interpolationTolerance);
}

void Placement::FindDatasetLongitudes() {
  m_fullTurn = WidthOfGlobe(m_expectedReference);
  if (!(m_fullTurn > 0)) return;
  const WKSEnvelope& box = m_native.extent;
  if (!m_transform && (m_needsProjecting || NeedsLongitudeShift(m_grid, m_native))) {
    m_datasetWest = box.xmin;
    m_datasetEast = box.xmax;
  } else if (m_transform && m_needsProjecting) {
    WKSPoint middle = Between({box.xmin, box.ymin}, {box.xmax, box.ymax}, 0.5);
    if (Succeeded(m_transform->TransformPoints(toviNativeToMap, 1, &middle))) m_datasetWest = m_datasetEast = middle.x;
  }
}

HRESULT Placement::TransformExactly(std::span<WKSPoint> points) const {
  const double cellWidth = m_grid.CellWidth(), cellHeight = m_grid.CellHeight();
  for (WKSPoint& point : points)
    point = {m_grid.extent.xmin + (point.x + 0.5) * cellWidth, m_grid.extent.ymax - (point.y + 0.5) * cellHeight};
  if (m_needsProjecting) RETURN_IF_FAILED(Project(points, m_grid.reference, m_expectedReference));
  const double nativeWidth = m_native.CellWidth(), nativeHeight = m_native.CellHeight();
  // A meridian has several numbers: 190 in one file is -170 in another. Use the one nearest to the dataset.
  if (!std::isnan(m_datasetWest)) {
    const double westLimit = (m_datasetWest + m_datasetEast - m_fullTurn) / 2,
                 nudge = m_transform ? 0 : cellTolerance * nativeWidth;
    for (WKSPoint& point : points)
      if (const double x = point.x + nudge; x < m_datasetWest || x >= m_datasetEast)
        point.x -= m_fullTurn * std::floor((x - westLimit) / m_fullTurn);
  }
  if (m_transform)
    RETURN_IF_FAILED(
        m_transform->TransformPoints(toviMapToNative, static_cast<std::int32_t>(points.size()), points.data()));
  for (WKSPoint& point : points)
    point = {(point.x - m_native.extent.xmin) / nativeWidth, (m_native.extent.ymax - point.y) / nativeHeight};
  return S_OK;
}

NumberPair Placement::CellSize(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height) const {
  if (!m_needsProjecting && !m_transform)
    return {m_grid.CellWidth() / m_native.CellWidth(), m_grid.CellHeight() / m_native.CellHeight()};
  // The centre alone is not enough: it may be a pole, where a cell covers all longitudes.
  constexpr NumberPair places[] = {{0.5, 0.5}, {0.25, 0.25}, {0.75, 0.25}, {0.25, 0.75}, {0.75, 0.75}};
  const auto cut = [](std::int64_t& first, std::int32_t& count, std::int32_t cells) {
    const std::int64_t end = std::min<std::int64_t>(first + count, cells), start = std::max<std::int64_t>(first, 0);
    if (start >= end) return;  // readers may request pixels around the raster
    first = start;
    count = static_cast<std::int32_t>(end - start);
  };
  cut(column, width, m_grid.columns);
  cut(row, height, m_grid.rows);
  std::vector<WKSPoint> points;  // for each place: its position, and those of the next cells to the right and below
  for (const NumberPair& place : std::span(places).first(m_isAxisAligned ? 1 : std::size(places))) {
    const double x = static_cast<double>(column) + std::floor(place.x * width);
    const double y = static_cast<double>(row) + std::floor(place.y * height);
    points.insert(points.end(), {{x, y}, {x + 1, y}, {x, y + 1}});
  }
  constexpr double unknown = std::numeric_limits<double>::infinity();
  NumberPair fewest{unknown, unknown};
  if (Failed(TransformExactly(points))) return {1, 1};
  for (std::size_t i = 0; i < points.size(); i += 3) {
    const WKSPoint place = points[i], right = points[i + 1], below = points[i + 2];
    const NumberPair size = SizeOnAxes({right.x - place.x, right.y - place.y}, {below.x - place.x, below.y - place.y});
    if (std::isfinite(size.x + size.y)) fewest = {std::min(fewest.x, size.x), std::min(fewest.y, size.y)};
  }
  return std::isfinite(fewest.x) ? fewest : NumberPair{1, 1};
}

double Placement::CellsPerPixel() const {
  const NumberPair cell = CellSize(/*column=*/0, /*row=*/0, m_grid.columns, m_grid.rows);
  return std::min(cell.x, cell.y);
}

// An exact position costs as much as a hundred resampled pixels. So the grid is divided into square patches with 3 × 3
// exact points. If these are nearly flat, the pixels between are interpolated linearly; other patches are quartered,
// and the smallest are computed pixel by pixel. Testing only the point in the middle is not enough, since a conformal
// projection bends only the edges. Patches are aligned to the raster's grid, so that results do not depend on the
// window.
class Placement::CurvedWindow {
 public:
  CurvedWindow(const Placement& placement, std::int64_t column, std::int64_t row, std::int32_t height, Places& out)
      : m_placement(placement), m_window{column, row, column + out.width, row + height}, m_out(out) {}

  HRESULT Fill() {
    std::int64_t size = m_placement.m_largestPatch;
    std::vector<Box> patches;
    const auto begin = [&](std::int64_t pixel) { return pixel - (pixel % size + size) % size; };
    for (std::int64_t top = begin(m_window.top); top < m_window.bottom; top += size)
      for (std::int64_t left = begin(m_window.left); left < m_window.right; left += size)
        patches.push_back({left, top, left + size, top + size});
    for (; size >= smallestPatch && m_placement.m_interpolationTolerance > 0 && !patches.empty(); size /= 2)
      RETURN_IF_FAILED(FillFlat(patches));
    return FillExactly(patches);
  }

 private:
  static constexpr std::int64_t smallestPatch = 8;
  static constexpr std::size_t nodesOfPatch = 9;

  struct Box {
    std::int64_t left, top, right, bottom;  // the last two are exclusive
    bool IsEmpty() const { return left >= right || top >= bottom; }
    Box Quarter(int across, int down) const {
      const std::int64_t half = (right - left) / 2, x = left + across * half, y = top + down * half;
      return {x, y, x + half, y + half};
    }
  };

  Box Visible(const Box& box) const {
    return {std::max(box.left, m_window.left), std::max(box.top, m_window.top), std::min(box.right, m_window.right),
            std::min(box.bottom, m_window.bottom)};
  }
  std::size_t At(std::int64_t column, std::int64_t row) const {
    return static_cast<std::size_t>((row - m_window.top) * m_out.width + column - m_window.left);
  }

  // Nodes are listed row by row. Returns false if one has no position. Large patches have a stricter tolerance, since
  // quartering them costs next to nothing.
  bool IsFlat(const Box& patch, const WKSPoint* nodes) const {
    const double tolerance =
        m_placement.m_interpolationTolerance * smallestPatch / static_cast<double>(patch.right - patch.left);
    const WKSPoint top = Between(nodes[0], nodes[2], 0.5), bottom = Between(nodes[6], nodes[8], 0.5);
    const auto isNear = [&](WKSPoint node, WKSPoint guess) {
      return std::fabs(node.x - guess.x) < tolerance && std::fabs(node.y - guess.y) < tolerance;
    };
    return isNear(nodes[1], top) && isNear(nodes[7], bottom) && isNear(nodes[4], Between(top, bottom, 0.5)) &&
           isNear(nodes[3], Between(nodes[0], nodes[6], 0.5)) && isNear(nodes[5], Between(nodes[2], nodes[8], 0.5));
  }

  // Interpolates a quarter of a patch, from the node at its upper left corner, and those to the right and below.
  void FillLinearly(const Box& quarter, const WKSPoint* node) {
    const Box part = Visible(quarter);
    const double perPixel = 1 / static_cast<double>(quarter.right - quarter.left);
    const auto skipped = static_cast<std::int32_t>(part.left - quarter.left);
    const auto count = static_cast<std::int32_t>(part.right - part.left);
    for (std::int64_t row = part.top; row < part.bottom; ++row) {
      const double fraction = static_cast<double>(row - quarter.top) * perPixel;
      const WKSPoint left = Between(node[0], node[3], fraction), right = Between(node[1], node[4], fraction);
      const double dx = (right.x - left.x) * perPixel, dy = (right.y - left.y) * perPixel;
      double *x = &m_out.x[At(part.left, row)], *y = &m_out.y[At(part.left, row)];
      for (std::int32_t i = 0; i < count; ++i) x[i] = left.x + (skipped + i) * dx;
      for (std::int32_t i = 0; i < count; ++i) y[i] = left.y + (skipped + i) * dy;
    }
  }

  // Fills the flat patches, and replaces the list by the visible quarters of the others.
  HRESULT FillFlat(std::vector<Box>& patches) {
    std::vector<WKSPoint> nodes;
    for (const Box& patch : patches)
      for (const std::int64_t row : {patch.top, (patch.top + patch.bottom) / 2, patch.bottom})
        for (const std::int64_t column : {patch.left, (patch.left + patch.right) / 2, patch.right})
          nodes.push_back({static_cast<double>(column), static_cast<double>(row)});
    RETURN_IF_FAILED(m_placement.TransformExactly(nodes));
    std::vector<Box> curved;
    for (std::size_t i = 0; i < patches.size(); ++i) {
      const WKSPoint* patchNodes = &nodes[i * nodesOfPatch];
      const bool isFlat = IsFlat(patches[i], patchNodes);
      for (const int down : {0, 1})
        for (const int across : {0, 1}) {
          const Box quarter = patches[i].Quarter(across, down);
          if (Visible(quarter).IsEmpty()) continue;
          if (isFlat) FillLinearly(quarter, &patchNodes[3 * down + across]);
          else curved.push_back(quarter);
        }
    }
    patches = std::move(curved);
    return S_OK;
  }

  HRESULT FillExactly(const std::vector<Box>& patches) {
    if (patches.empty()) return S_OK;
    std::vector<WKSPoint> points;
    std::vector<std::size_t> indices;
    for (const Box& patch : patches) {
      const Box part = Visible(patch);
      for (std::int64_t row = part.top; row < part.bottom; ++row)
        for (std::int64_t column = part.left; column < part.right; ++column) {
          points.push_back({static_cast<double>(column), static_cast<double>(row)});
          indices.push_back(At(column, row));
        }
    }
    RETURN_IF_FAILED(m_placement.TransformExactly(points));
    for (std::size_t i = 0; i < points.size(); ++i) {
      m_out.x[indices[i]] = points[i].x;
      m_out.y[indices[i]] = points[i].y;
    }
    return S_OK;
  }

  const Placement& m_placement;
  const Box m_window;
  Places& m_out;
};

HRESULT Placement::Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                          Places& out) const {
  out.isAxisAligned = m_isAxisAligned;
  out.width = width;
  const auto count = static_cast<std::size_t>(m_isAxisAligned ? std::max(width, height) : std::int64_t{width} * height);
  out.x.resize(count);
  out.y.resize(count);
  if (!m_isAxisAligned) return CurvedWindow(*this, column, row, height, out).Fill();
  std::vector<WKSPoint> diagonal;  // one point for each column and each row
  for (std::int64_t i = 0; i < std::ssize(out.x); ++i)
    diagonal.push_back({static_cast<double>(column + i), static_cast<double>(row + i)});
  RETURN_IF_FAILED(TransformExactly(diagonal));
  for (std::size_t i = 0; i < count; ++i) {
    out.x[i] = diagonal[i].x;
    out.y[i] = diagonal[i].y;
  }
  return S_OK;
}

}  // namespace tovi
