#include "platform/host/rasters/Resample.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

using Description = BasicRasterDataset::Description;

// Coordinates a hair below a cell's border belong to it: they come from sums that are a few bits off.
constexpr double hair = 1e-6;
constexpr double fullTurn = 360;

// ---- where pixels lie: coordinates in native cells, (0, 0) the upper left corner of the first cell

// Places of the centres of a window's pixels; NaN where there is none.
struct Places {
  // On an upright grid x depends on the column alone and y on the row alone, and each is kept once. Otherwise there is
  // one of each for every pixel, row by row.
  bool isUpright = false;
  std::int32_t width = 0;
  std::vector<double> x, y;

  double X(std::int32_t column, std::int32_t row) const { return x[isUpright ? Index(column, 0) : Index(column, row)]; }
  double Y(std::int32_t column, std::int32_t row) const { return y[isUpright ? Index(row, 0) : Index(column, row)]; }

 private:
  std::size_t Index(std::int32_t column, std::int32_t row) const {
    return static_cast<std::size_t>(std::int64_t{row} * width + column);
  }
};

class Placement {
 public:
  Placement(const RasterView& view, const Description& about)
      : m_view(view),
        m_native(about.native),
        m_moves(IsRealTransform(view.transform)),
        m_projects(!m_moves && IsValidSpatialReference(view.grid.reference) &&
                   IsValidSpatialReference(about.native.reference) &&
                   !IsSameSpatialReference(view.grid.reference, about.native.reference)),
        m_turns(!m_moves && IsGeographic(m_native.reference) && (m_projects || ReachesAround(view.grid, m_native))) {}

  HRESULT Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height, Places& out) const;
  // Native cells that one cell of the raster covers, in the middle of the raster.
  double Coarseness() const;

 private:
  // Raster pixel positions (column, row; whole numbers are centres) to native cells, in place.
  HRESULT Exact(std::vector<double>& x, std::vector<double>& y) const;
  HRESULT TransformedWindow(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                            std::vector<double>& x, std::vector<double>& y) const;

  const RasterView& m_view;
  const Grid& m_native;
  bool m_moves, m_projects, m_turns;
};

HRESULT Placement::Exact(std::vector<double>& x, std::vector<double>& y) const {
  const Grid& grid = m_view.grid;
  const double cellWidth = grid.CellWidth(), cellHeight = grid.CellHeight();
  for (std::size_t i = 0; i < x.size(); ++i) {
    x[i] = grid.extent.xmin + (x[i] + 0.5) * cellWidth;
    y[i] = grid.extent.ymax - (y[i] + 0.5) * cellHeight;
  }
  if (m_moves) {
    ComPtr<ISpatialReference> mapSide;
    m_view.transform->get_SpatialReference(&mapSide);
    if (IsValidSpatialReference(mapSide) && IsValidSpatialReference(grid.reference) &&
        !IsSameSpatialReference(mapSide, grid.reference) && !TransformPoints(grid.reference, mapSide, x, y))
      return E_FAIL;
    std::vector<WKSPoint> points(x.size());
    for (std::size_t i = 0; i < x.size(); ++i) points[i] = {x[i], y[i]};
    RETURN_IF_FAILED(
        m_view.transform->TransformPoints(toviMapToNative, static_cast<std::int32_t>(points.size()), points.data()));
    for (std::size_t i = 0; i < x.size(); ++i) {
      x[i] = points[i].x;
      y[i] = points[i].y;
    }
  } else if (m_projects && !TransformPoints(grid.reference, m_native.reference, x, y)) {
    return E_FAIL;
  }
  for (std::size_t i = 0; i < x.size(); ++i) {
    x[i] = (x[i] - m_native.extent.xmin) / m_native.CellWidth();
    y[i] = (m_native.extent.ymax - y[i]) / m_native.CellHeight();
  }
  if (!m_turns) return S_OK;
  // The same meridian has many numbers: 190 in one file is -170 in another.
  const double turn = fullTurn / m_native.CellWidth();
  for (double& column : x) {
    if (column >= -hair && column + hair < m_native.columns) continue;
    const double other = column - turn * std::floor((column + hair) / turn);
    if (other < m_native.columns) column = other;
  }
  return S_OK;
}

double Placement::Coarseness() const {
  std::vector<double> x(3, m_view.grid.columns / 2), y(3, m_view.grid.rows / 2);
  x[1] += 1;
  y[2] += 1;
  if (Failed(Exact(x, y))) return 1;
  const double across = std::hypot(x[1] - x[0], y[1] - y[0]), down = std::hypot(x[2] - x[0], y[2] - y[0]);
  return std::isfinite(across + down) ? std::min(across, down) : 1;
}

HRESULT Placement::Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                          Places& out) const {
  out.isUpright = !m_moves && !m_projects;
  out.width = width;
  if (!out.isUpright) return TransformedWindow(column, row, width, height, out.x, out.y);
  const auto diagonal = static_cast<std::size_t>(std::max(width, height));
  out.x.resize(diagonal);
  out.y.resize(diagonal);
  std::iota(out.x.begin(), out.x.end(), static_cast<double>(column));
  std::iota(out.y.begin(), out.y.end(), static_cast<double>(row));
  return Exact(out.x, out.y);
}

// Transforms cost as much as a hundred pixels. So they are exact at the corners of 16 × 16 pixels and linear between,
// wherever that is good enough in the middle. The corners belong to the raster's grid, not to the block that is read,
// so that a pixel has one place whatever block it is read with.
HRESULT Placement::TransformedWindow(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                                     std::vector<double>& x, std::vector<double>& y) const {
  const std::size_t count = static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
  x.resize(count);
  y.resize(count);
  const auto at = [&](std::int64_t c, std::int64_t r) {
    return static_cast<std::size_t>((r - row) * width + c - column);
  };

  constexpr std::int64_t step = 16;
  constexpr double tolerance = 1.0 / 64;  // of a native cell
  const auto tile = [](std::int64_t pixel) { return pixel >= 0 ? pixel / step : -((-pixel + step - 1) / step); };
  const std::int64_t c0 = tile(column), c1 = tile(column + width - 1) + 1;
  const std::int64_t r0 = tile(row), r1 = tile(row + height - 1) + 1;
  const auto nodes = static_cast<std::size_t>((c1 - c0 + 1) * (r1 - r0 + 1));
  std::vector<double> cornerX, cornerY, middleX, middleY;
  for (std::int64_t r = r0; r <= r1; ++r)
    for (std::int64_t c = c0; c <= c1; ++c) {
      cornerX.push_back(static_cast<double>(c * step));
      cornerY.push_back(static_cast<double>(r * step));
      middleX.push_back(cornerX.back() + step / 2);
      middleY.push_back(cornerY.back() + step / 2);
    }
  cornerX.insert(cornerX.end(), middleX.begin(), middleX.end());
  cornerY.insert(cornerY.end(), middleY.begin(), middleY.end());
  RETURN_IF_FAILED(Exact(cornerX, cornerY));

  std::vector<double> exactX, exactY;
  std::vector<std::size_t> exactAt;
  for (std::int64_t r = r0; r < r1; ++r) {
    for (std::int64_t c = c0; c < c1; ++c) {
      const auto a = static_cast<std::size_t>((r - r0) * (c1 - c0 + 1) + c - c0);
      const std::size_t b = a + static_cast<std::size_t>(c1 - c0 + 1);
      const auto between = [&](const std::vector<double>& v, double s, double t) {
        return (1 - t) * ((1 - s) * v[a] + s * v[a + 1]) + t * ((1 - s) * v[b] + s * v[b + 1]);
      };
      const double error = std::max(std::fabs(between(cornerX, 0.5, 0.5) - cornerX[nodes + a]),
                                    std::fabs(between(cornerY, 0.5, 0.5) - cornerY[nodes + a]));
      const bool linear = error < tolerance;  // false for NaN too
      const std::int64_t left = std::max(c * step, column), right = std::min((c + 1) * step, column + width);
      const std::int64_t top = std::max(r * step, row), bottom = std::min((r + 1) * step, row + height);
      for (std::int64_t y0 = top; y0 < bottom; ++y0)
        for (std::int64_t x0 = left; x0 < right; ++x0) {
          const std::size_t i = at(x0, y0);
          if (linear) {
            const double s = static_cast<double>(x0 - c * step) / step, t = static_cast<double>(y0 - r * step) / step;
            x[i] = between(cornerX, s, t);
            y[i] = between(cornerY, s, t);
          } else {
            exactX.push_back(static_cast<double>(x0));
            exactY.push_back(static_cast<double>(y0));
            exactAt.push_back(i);
          }
        }
    }
  }
  if (exactAt.empty()) return S_OK;
  RETURN_IF_FAILED(Exact(exactX, exactY));
  for (std::size_t i = 0; i < exactAt.size(); ++i) {
    x[exactAt[i]] = exactX[i];
    y[exactAt[i]] = exactY[i];
  }
  return S_OK;
}

// ---- values between pixels

// The cells along one axis that a value is made of, and their weights.
struct Support {
  std::int64_t first;
  int count;
  double weight[4];
};

Support SupportAt(rstResamplingTypes method, double place) {
  const double centre = place - 0.5;
  const double base = std::floor(centre + hair);
  double t = centre - base;
  if (t < hair) t = 0;  // on a cell's centre its own value counts alone
  const auto first = static_cast<std::int64_t>(base);
  if (method == rstBilinear) return {first, 2, {1 - t, t}};
  const double t2 = t * t, t3 = t2 * t;
  if (method == rstCubic)
    return {first - 1,
            4,
            {-0.5 * t3 + t2 - 0.5 * t, 1.5 * t3 - 2.5 * t2 + 1, -1.5 * t3 + 2 * t2 + 0.5 * t, 0.5 * t3 - 0.5 * t2}};
  return {first - 1,
          4,
          {(1 - t) * (1 - t) * (1 - t) / 6, (3 * t3 - 6 * t2 + 4) / 6, (-3 * t3 + 3 * t2 + 3 * t + 1) / 6, t3 / 6}};
}

// A window of native pixels.
struct Source {
  const PixelBlock& block;
  std::int64_t column, row;

  bool Holds(std::int64_t c, std::int64_t r) const {
    return c >= column && r >= row && c < column + block.Width() && r < row + block.Height();
  }
  std::int64_t At(std::int64_t c, std::int64_t r) const { return (r - row) * block.Width() + c - column; }
};

// Between equal values there is exactly that value, so that a lake stays flat: the weights apply to the differences
// from one of the values.
template <class T>
double Interpolate(const Source& source, const T* pixels, const BitMask& mask, const Support& across,
                   const Support& down) {
  double base = 0, sum = 0, weights = 0;
  bool isFirst = true;
  for (int j = 0; j < down.count; ++j)
    for (int i = 0; i < across.count; ++i) {
      const std::int64_t c = across.first + i, r = down.first + j;
      if (!source.Holds(c, r)) continue;
      const std::int64_t at = source.At(c, r);
      if (!mask.IsValid(at)) continue;
      const double weight = across.weight[i] * down.weight[j];
      if (weight == 0) continue;
      const auto value = static_cast<double>(pixels[at]);
      if (std::exchange(isFirst, false) && std::isfinite(value)) base = value;
      sum += weight * (value - base);
      weights += weight;
    }
  return base + sum / weights;
}

// What all pixels of one column, or of one row, of an upright grid have in common.
struct Line {
  static constexpr std::int64_t outside = -1;
  std::int64_t cell = outside;  // the dataset's cell that the pixels lie in
  Support support{};
  int lead = 0;          // the first cell of the support that has a weight
  bool isWhole = false;  // the source holds all cells of the support
};

// What Interpolate gives where all cells are there and valid, bit for bit as long as the result is finite: a cell
// without weight then adds nothing, and need not be tested for.
template <int cells, class T>
double InterpolateWhole(const Source& source, const T* pixels, const Line& across, const Line& down) {
  const std::int64_t stride = source.block.Width();
  const T* corner = pixels + source.At(across.support.first, down.support.first);
  const auto base = static_cast<double>(corner[down.lead * stride + across.lead]);
  double sum = 0, weights = 0;
  for (int j = 0; j < cells; ++j)
    for (int i = 0; i < cells; ++i) {
      const double weight = across.support.weight[i] * down.support.weight[j];
      sum += weight * (static_cast<double>(corner[j * stride + i]) - base);
      weights += weight;
    }
  return base + sum / weights;
}

// The lines of a part of an upright grid.
struct Lines {
  std::vector<Line> columns, rows;
  std::int32_t firstInside = 0, endInside = 0;  // columns that all lie in the dataset, and whose support is whole
};

// Copies one pixel; the usual sizes without a call.
void CopyPixel(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  if (size == 1) std::memcpy(to, from, 1);
  else if (size == 2) std::memcpy(to, from, 2);
  else if (size == 4) std::memcpy(to, from, 4);
  else if (size == 8) std::memcpy(to, from, 8);
  else std::memcpy(to, from, size);
}

// The most frequent value of the cells that a pixel covers; the smallest of several.
template <class T>
double Majority(const Source& source, const T* pixels, const BitMask& mask, double x, double y, double half) {
  std::map<T, int> counts;
  const auto from = [&](double place) { return static_cast<std::int64_t>(std::floor(place - half + 0.5)); };
  const auto to = [&](double place) { return static_cast<std::int64_t>(std::ceil(place + half - 0.5)); };
  for (std::int64_t r = from(y); r < std::max(to(y), from(y) + 1); ++r)
    for (std::int64_t c = from(x); c < std::max(to(x), from(x) + 1); ++c)
      if (source.Holds(c, r) && mask.IsValid(source.At(c, r))) ++counts[pixels[source.At(c, r)]];
  const auto most =
      std::max_element(counts.begin(), counts.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
  return most == counts.end() ? std::numeric_limits<double>::quiet_NaN() : static_cast<double>(most->first);
}

// ---- one block

class Resampler {
 public:
  Resampler(const RasterView& view, BasicRasterDataset& dataset, std::span<const std::int32_t> bands, PixelBlock& block)
      : m_view(view),
        m_dataset(dataset),
        m_bands(bands),
        m_block(block),
        m_method(IsReal(dataset.About().pixelType) ? view.resampling : rstNearest) {}

  HRESULT Run(std::int64_t column, std::int64_t row);

 private:
  struct Part {
    std::int32_t column, row, width, height;
  };
  HRESULT Fill(const Part& part);
  WKSEnvelope Reach(const Part& part) const;
  Line LineAt(double place, std::int32_t levelCells, std::int64_t firstHeld, std::int32_t held) const;
  Lines LinesOf(const Part& part, const Source& source) const;
  HRESULT ReadSource(std::int64_t column, std::int64_t row, PixelBlock& out) const;
  void Sample(const Part& part, const Source& source, std::int32_t band);
  void PickNearest(const Part& part, const Source& source, std::int32_t band);
  template <int cells>
  void SampleUpright(const Part& part, const Lines& lines, const Source& source, std::int32_t band);
  void PickNearestUpright(const Part& part, const Lines& lines, const Source& source, std::int32_t band);
  void FillFrom(const Part& part, const Source& source);

  const RasterView& m_view;
  BasicRasterDataset& m_dataset;
  std::span<const std::int32_t> m_bands;
  PixelBlock& m_block;
  rstResamplingTypes m_method;
  std::int32_t m_level = 0, m_levelColumns = 0, m_levelRows = 0;
  double m_coarseness = 1;  // cells of the level that a pixel covers
  Places m_places;          // in cells of the level
};

HRESULT Resampler::Run(std::int64_t column, std::int64_t row) {
  const Description& about = m_dataset.About();
  const Placement placement(m_view, about);
  RETURN_IF_FAILED(placement.Window(column, row, m_block.Width(), m_block.Height(), m_places));
  m_coarseness = placement.Coarseness();

  m_levelColumns = about.native.columns;
  m_levelRows = about.native.rows;
  double finer = 1, scaleX = 1, scaleY = 1;
  for (std::size_t i = 0; i < about.overviews.size(); ++i) {
    const auto [columns, rows] = about.overviews[i];
    const double coarser = static_cast<double>(about.native.columns) / columns;
    if (!(m_coarseness - finer > m_view.overviewStep * (coarser - finer))) break;
    m_level = static_cast<std::int32_t>(i) + 1;
    m_levelColumns = columns;
    m_levelRows = rows;
    scaleX = coarser;
    scaleY = static_cast<double>(about.native.rows) / rows;
    finer = coarser;
  }
  m_coarseness /= scaleX;
  if (m_level > 0) {
    for (double& x : m_places.x) x /= scaleX;
    for (double& y : m_places.y) y /= scaleY;
  }
  m_block.Clear();
  return Fill({0, 0, m_block.Width(), m_block.Height()});
}

// The box around those places of a part that lie on the dataset or close to it; inverted when there is none.
WKSEnvelope Resampler::Reach(const Part& part) const {
  constexpr double far = std::numeric_limits<double>::infinity();
  WKSEnvelope box{far, far, -far, -far};
  const auto isNear = [](double place, std::int32_t cells) { return place > -1 && place < cells + 1.0; };
  const auto widen = [](double& low, double& high, double place) {
    low = std::min(low, place);
    high = std::max(high, place);
  };
  if (m_places.isUpright) {
    for (std::int32_t c = part.column; c < part.column + part.width; ++c)
      if (const double x = m_places.X(c, 0); isNear(x, m_levelColumns)) widen(box.xmin, box.xmax, x);
    for (std::int32_t r = part.row; r < part.row + part.height; ++r)
      if (const double y = m_places.Y(0, r); isNear(y, m_levelRows)) widen(box.ymin, box.ymax, y);
    return box;
  }
  for (std::int32_t r = part.row; r < part.row + part.height; ++r)
    for (std::int32_t c = part.column; c < part.column + part.width; ++c) {
      const double x = m_places.X(c, r), y = m_places.Y(c, r);
      if (!isNear(x, m_levelColumns) || !isNear(y, m_levelRows)) continue;
      widen(box.xmin, box.xmax, x);
      widen(box.ymin, box.ymax, y);
    }
  return box;
}

HRESULT Resampler::Fill(const Part& part) {
  const WKSEnvelope reach = Reach(part);
  const double left = reach.xmin, right = reach.xmax, top = reach.ymin, bottom = reach.ymax;
  if (left > right || top > bottom) return S_OK;  // nothing of the dataset lies here
  const double margin = m_method == rstNearest ? 1 : m_method == rstMajority ? m_coarseness / 2 + 1 : 3;
  const auto c0 = static_cast<std::int64_t>(std::floor(std::max(left - margin, 0.0)));
  const auto r0 = static_cast<std::int64_t>(std::floor(std::max(top - margin, 0.0)));
  const auto c1 = static_cast<std::int64_t>(std::ceil(std::min(right + margin, m_levelColumns + 0.0)));
  const auto r1 = static_cast<std::int64_t>(std::ceil(std::min(bottom + margin, m_levelRows + 0.0)));
  if (c0 >= c1 || r0 >= r1) return S_OK;

  // A coarse pixel grid over a fine dataset would ask for more memory than there is: go on by halves.
  constexpr std::int64_t largest = std::int64_t{4} << 20;
  if ((c1 - c0) * (r1 - r0) > largest && (part.width > 1 || part.height > 1)) {
    Part first = part, second = part;
    if (part.height > 1) {
      first.height /= 2;
      second.row += first.height;
      second.height -= first.height;
    } else {
      first.width /= 2;
      second.column += first.width;
      second.width -= first.width;
    }
    RETURN_IF_FAILED(Fill(first));
    return Fill(second);
  }

  auto pixels = PixelBlock::Create(static_cast<std::int32_t>(c1 - c0), static_cast<std::int32_t>(r1 - r0),
                                   m_block.Bands(), m_dataset.About().pixelType);
  RETURN_IF_FAILED(ReadSource(c0, r0, *pixels));
  if (m_method == rstNearest && pixels->Type() != m_block.Type()) {
    const auto converted = PixelBlock::Create(pixels->Width(), pixels->Height(), pixels->Bands(), m_block.Type());
    RETURN_IF_FAILED(Convert(*pixels, *converted));
    pixels = converted;
  }
  FillFrom(part, {*pixels, c0, r0});
  return S_OK;
}

void Resampler::FillFrom(const Part& part, const Source& source) {
  const bool byLines = m_places.isUpright && m_method != rstMajority;
  const Lines lines = byLines ? LinesOf(part, source) : Lines();
  for (std::int32_t band = 0; band < m_block.Bands(); ++band) {
    if (!byLines && m_method == rstNearest) PickNearest(part, source, band);
    else if (!byLines) Sample(part, source, band);
    else if (m_method == rstNearest) PickNearestUpright(part, lines, source, band);
    else if (m_method == rstBilinear) SampleUpright<2>(part, lines, source, band);
    else SampleUpright<4>(part, lines, source, band);
  }
}

HRESULT Resampler::ReadSource(std::int64_t column, std::int64_t row, PixelBlock& out) const {
  if (!m_dataset.About().isComputed) return m_dataset.ReadNative({m_level, column, row}, m_bands, out);
  RasterView native = m_view;  // the function computes on its own grid
  native.grid = m_dataset.About().native;
  native.transform = nullptr;
  native.filter = nullptr;
  native.pixelType = out.Type();
  native.noData = SelectNoData(m_dataset.About().noData, m_bands);
  native.bands.clear();
  for (const std::int32_t band : m_bands) native.bands.push_back({&m_dataset, band});
  return Make<Raster>(std::move(native))->Read(column, row, out);
}

void Resampler::PickNearest(const Part& part, const Source& source, std::int32_t band) {
  const std::size_t size = m_block.BytesPerPixel();
  const BitMask from = source.block.Mask(band);
  BitMask to = m_block.Mask(band);
  for (std::int32_t r = part.row; r < part.row + part.height; ++r)
    for (std::int32_t c = part.column; c < part.column + part.width; ++c) {
      const std::int64_t i = std::int64_t{r} * m_block.Width() + c;
      const double x = std::floor(m_places.X(c, r) + hair);
      const double y = std::floor(m_places.Y(c, r) + hair);
      if (!(x >= 0 && y >= 0 && x < m_levelColumns && y < m_levelRows)) continue;
      const std::int64_t at = source.At(static_cast<std::int64_t>(x), static_cast<std::int64_t>(y));
      if (!from.IsValid(at)) continue;
      std::memcpy(m_block.Pixels(band) + static_cast<std::size_t>(i) * size,
                  source.block.Pixels(band) + static_cast<std::size_t>(at) * size, size);
      to.SetValid(i);
    }
}

void Resampler::Sample(const Part& part, const Source& source, std::int32_t band) {
  const BitMask from = source.block.Mask(band);
  BitMask to = m_block.Mask(band);
  std::vector<double> values(static_cast<std::size_t>(part.width));
  VisitPixelType(source.block.Type(), [&](auto tag) {
    const auto* pixels = source.block.Pixels<decltype(tag)>(band);
    for (std::int32_t r = part.row; r < part.row + part.height; ++r) {
      const std::int64_t first = std::int64_t{r} * m_block.Width() + part.column;
      for (std::int32_t c = 0; c < part.width; ++c) {
        const double x = m_places.X(part.column + c, r), y = m_places.Y(part.column + c, r);
        const double column = std::floor(x + hair), row = std::floor(y + hair);
        if (!(column >= 0 && row >= 0 && column < m_levelColumns && row < m_levelRows)) continue;
        if (!from.IsValid(source.At(static_cast<std::int64_t>(column), static_cast<std::int64_t>(row)))) continue;
        values[static_cast<std::size_t>(c)] =
            m_method == rstMajority ? Majority(source, pixels, from, x, y, m_coarseness / 2)
                                    : Interpolate(source, pixels, from, SupportAt(m_method, x), SupportAt(m_method, y));
        to.SetValid(first + c);
      }
      StorePixels(values.data(), m_block, band, first, part.width, Store::RoundClamp);
    }
  });
}

// ---- upright grids: cells and weights once for each column and each row

Line Resampler::LineAt(double place, std::int32_t levelCells, std::int64_t firstHeld, std::int32_t held) const {
  Line line;
  const double cell = std::floor(place + hair);
  if (!(cell >= 0 && cell < levelCells)) return line;
  line.cell = static_cast<std::int64_t>(cell);
  line.support = m_method == rstNearest ? Support{line.cell, 1, {1}} : SupportAt(m_method, place);
  while (line.support.weight[line.lead] == 0) ++line.lead;  // ends, because weights add up to 1
  line.isWhole = line.support.first >= firstHeld && line.support.first + line.support.count <= firstHeld + held;
  return line;
}

Lines Resampler::LinesOf(const Part& part, const Source& source) const {
  Lines lines;
  for (std::int32_t c = part.column; c < part.column + part.width; ++c)
    lines.columns.push_back(LineAt(m_places.X(c, 0), m_levelColumns, source.column, source.block.Width()));
  for (std::int32_t r = part.row; r < part.row + part.height; ++r)
    lines.rows.push_back(LineAt(m_places.Y(0, r), m_levelRows, source.row, source.block.Height()));
  const auto isWhole = [](const Line& line) { return line.isWhole; };
  const auto first = std::find_if(lines.columns.begin(), lines.columns.end(), isWhole);
  const auto end = std::find_if_not(first, lines.columns.end(), isWhole);
  lines.firstInside = static_cast<std::int32_t>(first - lines.columns.begin());
  lines.endInside = static_cast<std::int32_t>(end - lines.columns.begin());
  return lines;
}

// Whether the source holds all rows that a row is made of, without an invalid pixel.
bool HasNoGaps(const Source& source, const BitMask& mask, const Line& down) {
  return down.isWhole && mask.AllValid(source.At(source.column, down.support.first),
                                       std::int64_t{down.support.count} * source.block.Width());
}

void Resampler::PickNearestUpright(const Part& part, const Lines& lines, const Source& source, std::int32_t band) {
  const std::size_t size = m_block.BytesPerPixel();
  const BitMask from = source.block.Mask(band);
  BitMask to = m_block.Mask(band);
  const Line* const columns = lines.columns.data();
  const std::uint8_t* const pixels = source.block.Pixels(band);
  std::uint8_t* const out = m_block.Pixels(band);
  for (std::int32_t r = 0; r < part.height; ++r) {
    const Line& down = lines.rows[static_cast<std::size_t>(r)];
    if (down.cell == Line::outside) continue;
    const std::int64_t first = std::int64_t{part.row + r} * m_block.Width() + part.column;
    const std::int64_t rowStart = source.At(0, down.cell);
    const auto copy = [=](std::int32_t c) {
      CopyPixel(out + static_cast<std::size_t>(first + c) * size,
                pixels + static_cast<std::size_t>(rowStart + columns[c].cell) * size, size);
    };
    const auto copyWhereValid = [&](std::int32_t begin, std::int32_t end) {
      for (std::int32_t c = begin; c < end; ++c) {
        if (columns[c].cell == Line::outside || !from.IsValid(rowStart + columns[c].cell)) continue;
        copy(c);
        to.SetValid(first + c);
      }
    };
    const std::int32_t begin = lines.firstInside, end = HasNoGaps(source, from, down) ? lines.endInside : begin;
    for (std::int32_t c = begin; c < end; ++c) copy(c);
    to.SetValid(part.column + begin, part.row + r, end - begin, 1);
    copyWhereValid(0, begin);
    copyWhereValid(end, part.width);
  }
}

template <int cells>
void Resampler::SampleUpright(const Part& part, const Lines& lines, const Source& source, std::int32_t band) {
  const BitMask from = source.block.Mask(band);
  BitMask to = m_block.Mask(band);
  const Line* const columns = lines.columns.data();
  std::vector<double> row(static_cast<std::size_t>(part.width));
  double* const values = row.data();
  VisitPixelType(source.block.Type(), [&](auto tag) {
    const auto* pixels = source.block.Pixels<decltype(tag)>(band);
    for (std::int32_t r = 0; r < part.height; ++r) {
      const Line down = lines.rows[static_cast<std::size_t>(r)];
      if (down.cell == Line::outside) continue;
      const std::int64_t first = std::int64_t{part.row + r} * m_block.Width() + part.column;
      const auto sampleWhereValid = [&](std::int32_t begin, std::int32_t end) {
        for (std::int32_t c = begin; c < end; ++c) {
          if (columns[c].cell == Line::outside || !from.IsValid(source.At(columns[c].cell, down.cell))) continue;
          values[c] = Interpolate(source, pixels, from, columns[c].support, down.support);
          to.SetValid(first + c);
        }
      };
      const std::int32_t begin = lines.firstInside, end = HasNoGaps(source, from, down) ? lines.endInside : begin;
      for (std::int32_t c = begin; c < end; ++c) {
        values[c] = InterpolateWhole<cells>(source, pixels, columns[c], down);
        if (!std::isfinite(values[c])) sampleWhereValid(c, c + 1);
      }
      to.SetValid(part.column + begin, part.row + r, end - begin, 1);
      sampleWhereValid(0, begin);
      sampleWhereValid(end, part.width);
      StorePixels(values, m_block, band, first, part.width, Store::RoundClamp);
    }
  });
}

}  // namespace

bool ReachesAround(const Grid& grid, const Grid& native) {
  const double tolerance = hair * native.CellWidth();
  return IsGeographic(native.reference) && (grid.extent.xmin < native.extent.xmax - fullTurn - tolerance ||
                                            grid.extent.xmax > native.extent.xmin + fullTurn + tolerance);
}

HRESULT ResampleBands(const RasterView& view, BasicRasterDataset& dataset, std::span<const std::int32_t> bands,
                      std::int64_t column, std::int64_t row, PixelBlock& block) {
  return Resampler(view, dataset, bands, block).Run(column, row);
}

}  // namespace tovi
