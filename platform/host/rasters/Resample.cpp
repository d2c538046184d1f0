#include "platform/host/rasters/Resample.h"

#include <algorithm>
#include <map>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

using Description = BasicRasterDataset::Description;

// Coordinates a hair below a cell's border belong to it: they come from sums that are a few bits off.
constexpr double hair = 1e-6;
constexpr double fullTurn = 360;

// ---- where pixels lie: coordinates in native cells, (0, 0) the upper left corner of the first cell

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

  // Places of the centres of a window's pixels, row by row; NaN where there is none.
  HRESULT Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height, std::vector<double>& x,
                 std::vector<double>& y) const;
  // Native cells that one cell of the raster covers, in the middle of the raster.
  double Coarseness() const;

 private:
  // Raster pixel positions (column, row; whole numbers are centres) to native cells, in place.
  HRESULT Exact(std::vector<double>& x, std::vector<double>& y) const;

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
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = points[i].x, y[i] = points[i].y;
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
  x[1] += 1, y[2] += 1;
  if (Failed(Exact(x, y))) return 1;
  const double across = std::hypot(x[1] - x[0], y[1] - y[0]), down = std::hypot(x[2] - x[0], y[2] - y[0]);
  return std::isfinite(across + down) ? std::min(across, down) : 1;
}

// Transforms cost as much as a hundred pixels. So they are exact at the corners of 16 × 16 pixels and linear between,
// wherever that is good enough in the middle. The corners belong to the raster's grid, not to the block that is read,
// so that a pixel has one place whatever block it is read with.
HRESULT Placement::Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                          std::vector<double>& x, std::vector<double>& y) const {
  const std::size_t count = static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
  x.resize(count), y.resize(count);
  const auto at = [&](std::int64_t c, std::int64_t r) {
    return static_cast<std::size_t>((r - row) * width + c - column);
  };
  if (!m_moves && !m_projects) {
    std::vector<double> across(static_cast<std::size_t>(std::max(width, height))), down = across;
    for (std::size_t i = 0; i < across.size(); ++i) {
      across[i] = static_cast<double>(column) + static_cast<double>(i);
      down[i] = static_cast<double>(row) + static_cast<double>(i);
    }
    RETURN_IF_FAILED(Exact(across, down));
    for (std::size_t i = 0; i < count; ++i) {
      x[i] = across[i % static_cast<std::size_t>(width)];
      y[i] = down[i / static_cast<std::size_t>(width)];
    }
    return S_OK;
  }

  constexpr std::int64_t step = 16;
  constexpr double tolerance = 1.0 / 64;  // of a native cell
  const auto tile = [](std::int64_t pixel) { return pixel >= 0 ? pixel / step : -((-pixel + step - 1) / step); };
  const std::int64_t c0 = tile(column), c1 = tile(column + width - 1) + 1;
  const std::int64_t r0 = tile(row), r1 = tile(row + height - 1) + 1;
  const auto nodes = static_cast<std::size_t>((c1 - c0 + 1) * (r1 - r0 + 1));
  std::vector<double> cornerX, cornerY, middleX, middleY;
  for (std::int64_t r = r0; r <= r1; ++r)
    for (std::int64_t c = c0; c <= c1; ++c) {
      cornerX.push_back(static_cast<double>(c * step)), cornerY.push_back(static_cast<double>(r * step));
      middleX.push_back(cornerX.back() + step / 2), middleY.push_back(cornerY.back() + step / 2);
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
            x[i] = between(cornerX, s, t), y[i] = between(cornerY, s, t);
          } else {
            exactX.push_back(static_cast<double>(x0)), exactY.push_back(static_cast<double>(y0));
            exactAt.push_back(i);
          }
        }
    }
  }
  if (exactAt.empty()) return S_OK;
  RETURN_IF_FAILED(Exact(exactX, exactY));
  for (std::size_t i = 0; i < exactAt.size(); ++i) x[exactAt[i]] = exactX[i], y[exactAt[i]] = exactY[i];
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
  HRESULT ReadSource(std::int64_t column, std::int64_t row, PixelBlock& out) const;
  void Sample(const Part& part, const Source& source, std::int32_t band);
  void PickNearest(const Part& part, const Source& source, std::int32_t band);

  const RasterView& m_view;
  BasicRasterDataset& m_dataset;
  std::span<const std::int32_t> m_bands;
  PixelBlock& m_block;
  rstResamplingTypes m_method;
  std::int32_t m_level = 0, m_levelColumns = 0, m_levelRows = 0;
  double m_coarseness = 1;  // cells of the level that a pixel covers
  std::vector<double> m_x, m_y;
};

HRESULT Resampler::Run(std::int64_t column, std::int64_t row) {
  const Description& about = m_dataset.About();
  const Placement placement(m_view, about);
  RETURN_IF_FAILED(placement.Window(column, row, m_block.Width(), m_block.Height(), m_x, m_y));
  m_coarseness = placement.Coarseness();

  m_levelColumns = about.native.columns, m_levelRows = about.native.rows;
  double finer = 1, scaleX = 1, scaleY = 1;
  for (std::size_t i = 0; i < about.overviews.size(); ++i) {
    const auto [columns, rows] = about.overviews[i];
    const double coarser = static_cast<double>(about.native.columns) / columns;
    if (!(m_coarseness - finer > m_view.overviewStep * (coarser - finer))) break;
    m_level = static_cast<std::int32_t>(i) + 1;
    m_levelColumns = columns, m_levelRows = rows;
    scaleX = coarser, scaleY = static_cast<double>(about.native.rows) / rows;
    finer = coarser;
  }
  m_coarseness /= scaleX;
  if (m_level > 0)
    for (std::size_t i = 0; i < m_x.size(); ++i) m_x[i] /= scaleX, m_y[i] /= scaleY;
  m_block.Clear();
  return Fill({0, 0, m_block.Width(), m_block.Height()});
}

HRESULT Resampler::Fill(const Part& part) {
  double left = std::numeric_limits<double>::infinity(), top = left, right = -left, bottom = -left;
  for (std::int32_t r = part.row; r < part.row + part.height; ++r)
    for (std::int32_t c = part.column; c < part.column + part.width; ++c) {
      const auto i =
          static_cast<std::size_t>(r) * static_cast<std::size_t>(m_block.Width()) + static_cast<std::size_t>(c);
      if (!(m_x[i] > -1 && m_x[i] < m_levelColumns + 1.0 && m_y[i] > -1 && m_y[i] < m_levelRows + 1.0)) continue;
      left = std::min(left, m_x[i]), right = std::max(right, m_x[i]);
      top = std::min(top, m_y[i]), bottom = std::max(bottom, m_y[i]);
    }
  if (!(left <= right)) return S_OK;  // nothing of the dataset lies here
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
      second.row += first.height, second.height -= first.height;
    } else {
      first.width /= 2;
      second.column += first.width, second.width -= first.width;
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
  for (std::int32_t band = 0; band < m_block.Bands(); ++band) {
    if (m_method == rstNearest) PickNearest(part, {*pixels, c0, r0}, band);
    else Sample(part, {*pixels, c0, r0}, band);
  }
  return S_OK;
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
      const double x = std::floor(m_x[static_cast<std::size_t>(i)] + hair);
      const double y = std::floor(m_y[static_cast<std::size_t>(i)] + hair);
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
        const double x = m_x[static_cast<std::size_t>(first + c)], y = m_y[static_cast<std::size_t>(first + c)];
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
