#include "functions/radiometry/Haze.h"

#include "platform/host/rasters/Statistics.h"

namespace tovi {
namespace {

constexpr std::int32_t colourCount = 3;
constexpr double infinity = std::numeric_limits<double>::infinity();

// Finds the lowest value of the three colours for `count` pixels from `first` on; infinity for invalid pixels.
void FindDarkest(const PixelBlock& colours, std::int64_t first, std::int32_t count,
                 const std::array<double, colourCount>& factors, double* out) {
  const double *const red = colours.Pixels<double>(0) + first, *const green = colours.Pixels<double>(1) + first,
                      *const blue = colours.Pixels<double>(2) + first;
  for (std::int32_t i = 0; i < count; ++i)
    out[i] = std::min(std::min(red[i] * factors[0], green[i] * factors[1]), blue[i] * factors[2]);
  const BitMask mask = colours.Mask(0);
  if (mask.AllValid(first, count)) return;
  for (std::int32_t i = 0; i < count; ++i)
    if (!mask.IsValid(first + i)) out[i] = infinity;
}

// Replaces each number of the row by the minimum of itself and the corresponding one in the other row.
void PutMinima(double* row, const double* other, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) row[i] = std::min(row[i], other[i]);
}

// Replaces each number by the minimum of `window` numbers, of which it is the first. Each step doubles the size of the
// windows.
void FindWindowMinima(std::vector<double>& row, std::size_t window) {
  std::size_t count = row.size(), size = 1;
  for (; 2 * size <= window; size *= 2) {
    count -= size;
    PutMinima(row.data(), row.data() + size, count);
  }
  const std::size_t rest = window - size;
  if (rest > 0) PutMinima(row.data(), row.data() + rest, count - rest);
}

// Returns how many pixels of a tile may be faulty.
std::int64_t CountFaulty(std::int64_t pixels) {
  constexpr double share = 0.001;
  constexpr std::int64_t minimumCount = 100;  // tiles with fewer pixels have no faulty ones
  return pixels < minimumCount ? 0 : static_cast<std::int64_t>(std::ceil(static_cast<double>(pixels) * share));
}

struct Candidate {
  double haze;  // the dark channel
  std::int64_t pixel;
};

// Returns the valid pixels with the highest dark channel: one in a thousand, but at least a hundred.
std::vector<Candidate> HaziestPixels(const PixelBlock& colours, const DarkChannel& dark) {
  constexpr double share = 0.001;
  constexpr std::size_t minimumCount = 100;
  std::vector<Candidate> all;
  const BitMask mask = colours.Mask(0);
  std::int64_t pixel = 0;
  for (std::int32_t row = 0; row < colours.Height(); ++row)
    for (std::int32_t column = 0; column < colours.Width(); ++column, ++pixel)
      if (mask.IsValid(pixel)) all.push_back({dark.At(column, row), pixel});
  const auto wanted = static_cast<std::size_t>(static_cast<double>(all.size()) * share);
  const std::size_t count = std::min(std::max(wanted, minimumCount), all.size());
  std::partial_sort(
      all.begin(), all.begin() + static_cast<std::ptrdiff_t>(count), all.end(),
      [](const Candidate& a, const Candidate& b) { return a.haze != b.haze ? a.haze > b.haze : a.pixel < b.pixel; });
  all.resize(count);
  return all;
}

// Finds the colour of the brightest of these pixels. Returns false if one of its three values is 0.
bool FindBrightest(const PixelBlock& colours, const std::vector<Candidate>& candidates,
                   std::array<double, colourCount>& out) {
  constexpr std::array weights{0.08, 0.9, 0.02};
  double brightest = 0;
  for (const Candidate& candidate : candidates) {
    std::array<double, colourCount> colour{};
    double brightness = 0;
    for (std::int32_t band = 0; band < colourCount; ++band) {
      const auto index = static_cast<std::size_t>(band);
      colour[index] = colours.Pixels<double>(band)[candidate.pixel];
      brightness += weights[index] * colour[index];
    }
    if (brightness <= brightest) continue;
    brightest = brightness;
    out = colour;
  }
  return brightest > 0 && std::ranges::find(out, 0.0) == out.end();
}

// Returns the weighted mean, without NaN; 0 if all are NaN. The mean of equal numbers is exactly that number.
double MeanOfKnown(const std::array<double, 4>& numbers, const std::array<double, 4>& weights) {
  const auto base = std::ranges::find_if(numbers, [](double number) { return number == number; });
  double sum = 0, weight = 0;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    if (std::isnan(numbers[i])) continue;
    sum += weights[i] * (numbers[i] - *base);
    weight += weights[i];
  }
  return weight > 0 ? *base + sum / weight : 0;
}

}  // namespace

DarkestOfTiles::DarkestOfTiles(std::int32_t tiles, std::int32_t tileSide)
    : m_tiles(tiles),
      m_tileSide(tileSide),
      m_keptPixelsOfTile(static_cast<std::size_t>(CountFaulty(std::int64_t{tileSide} * tileSide) + 1)),
      m_results(static_cast<std::size_t>(tiles) * static_cast<std::size_t>(tiles)) {}

void DarkestOfTiles::Add(Tile& tile, double value) {
  ++tile.pixels;
  if (value >= tile.limit) return;
  tile.lowestValues.push_back(value);
  if (tile.lowestValues.size() < 2 * m_keptPixelsOfTile) return;  // so that nth_element runs seldom
  const auto last = tile.lowestValues.begin() + static_cast<std::ptrdiff_t>(m_keptPixelsOfTile) - 1;
  std::ranges::nth_element(tile.lowestValues, last);
  tile.limit = *last;
  tile.lowestValues.resize(m_keptPixelsOfTile);
}

void DarkestOfTiles::AddRows(const PixelBlock& colours) {
  std::vector<double> dark(static_cast<std::size_t>(m_tileSide));
  std::int64_t pixel = 0;
  for (std::int32_t y = 0; y < colours.Height(); ++y, ++m_nextRow)
    for (std::int32_t column = 0; column < m_tiles; ++column, pixel += m_tileSide) {
      FindDarkest(colours, pixel, m_tileSide, /*factors=*/{1, 1, 1}, dark.data());
      Tile& tile = m_results[static_cast<std::size_t>(m_nextRow / m_tileSide * m_tiles + column)];
      for (const double value : dark)
        if (value != infinity) Add(tile, value);
    }
}

std::vector<double> DarkestOfTiles::Find() {
  std::vector<double> darkest;
  for (Tile& tile : m_results) {
    if (tile.pixels == 0) {
      darkest.push_back(unknownNumber);
      continue;
    }
    const auto wanted = tile.lowestValues.begin() + CountFaulty(tile.pixels);
    std::ranges::nth_element(tile.lowestValues, wanted);
    darkest.push_back(*wanted);
  }
  return darkest;
}

void SubtractTiledHaze(PixelBlock& colours, const TiledHaze& haze, std::int64_t left, std::int64_t above,
                       bool returnsHaze) {
  // The two tiles between whose centres a pixel lies. Integers make the result independent of the block.
  struct Place {
    std::size_t tile;
    double share;  // weight of the second one
  };
  const auto placeOf = [&](std::int64_t pixel) {
    const std::int64_t halfPixels = 2 * pixel + 1 - haze.tileSide, ofTile = 2 * std::int64_t{haze.tileSide};
    return Place{static_cast<std::size_t>(halfPixels / ofTile),
                 static_cast<double>(halfPixels % ofTile) / static_cast<double>(ofTile)};
  };
  const auto columns = ListOf(colours.Width(), [&](std::int32_t x) { return placeOf(left + x); });
  for (std::int32_t y = 0; y < colours.Height(); ++y) {
    const Place row = placeOf(above + y);
    const double* const upper = haze.darkest.data() + row.tile * static_cast<std::size_t>(haze.columns);
    const double* const lower = upper + haze.columns;
    for (std::int32_t x = 0; x < colours.Width(); ++x) {
      const auto [tile, share] = columns[static_cast<std::size_t>(x)];
      const double hazeAtPixel = MeanOfKnown(
          {upper[tile], upper[tile + 1], lower[tile], lower[tile + 1]},
          {(1 - row.share) * (1 - share), (1 - row.share) * share, row.share * (1 - share), row.share * share});
      const std::int64_t pixel = std::int64_t{y} * colours.Width() + x;
      for (std::int32_t band = 0; band < colourCount; ++band) {
        double& value = colours.Pixels<double>(band)[pixel];
        value = returnsHaze ? hazeAtPixel : std::max(value - hazeAtPixel, 0.0);
      }
    }
  }
}

DarkChannel::DarkChannel(std::int32_t width, std::int32_t height, const Window& window)
    : m_window(window),
      m_radius(window.side / 2 / window.cellSide),
      m_columns((width - 1 + window.left) / window.cellSide - m_radius + 1),
      m_rows((height - 1 + window.above) / window.cellSide - m_radius + 1),
      m_minima(static_cast<std::size_t>(m_columns) * static_cast<std::size_t>(m_rows)),
      m_minimaSinceBorder(static_cast<std::size_t>(m_columns), infinity) {}

void DarkChannel::AddRows(const PixelBlock& colours) {
  const std::int32_t side = m_window.cellSide, columns = m_columns + 2 * m_radius;
  std::vector<double> cells, dark(static_cast<std::size_t>(columns) * static_cast<std::size_t>(side));
  for (std::int32_t row = 0; row < colours.Height(); row += side) {
    cells.assign(static_cast<std::size_t>(columns), infinity);
    for (std::int32_t y = row; y < std::min(row + side, colours.Height()); ++y) {
      FindDarkest(colours, std::int64_t{y} * colours.Width(), columns * side, m_window.factors, dark.data());
      const double* pixel = dark.data();
      for (double& cell : cells)
        for (std::int32_t x = 0; x < side; ++x) cell = std::min(cell, *pixel++);
    }
    AddCellRow(cells);
  }
}

// The algorithm of van Herk and of Gil and Werman: borders are one window height apart, so that each window contains
// exactly one. Its minimum follows from that of the rows above the border and that of the rows since then, and both are
// updated row by row. The last border is at the block's last row, so that no row below the block must be kept.
void DarkChannel::AddCellRow(std::vector<double>& cells) {
  const std::int32_t row = m_nextRow++, height = 2 * m_radius + 1;
  if (row >= m_rows + 2 * m_radius) return;
  FindWindowMinima(cells, static_cast<std::size_t>(height));
  const auto width = static_cast<std::size_t>(m_columns);
  const auto minima = [&](std::int32_t of) { return m_minima.data() + static_cast<std::size_t>(of) * width; };
  if (row < m_rows) std::copy_n(cells.data(), width, minima(row));
  if (row < m_rows && (m_rows - 1 - row) % height == 0) {
    for (std::int32_t above = row - 2; above >= std::max(row - height, 0); --above)  // the border is above `row`
      PutMinima(minima(above), minima(above + 1), width);
    std::ranges::fill(m_minimaSinceBorder, infinity);
  }
  PutMinima(m_minimaSinceBorder.data(), cells.data(), width);
  if (row >= 2 * m_radius) PutMinima(minima(row - 2 * m_radius), m_minimaSinceBorder.data(), width);
}

void SubtractHazeLayer(PixelBlock& colours, const DarkChannel& layer, bool returnsHaze) {
  std::int64_t pixel = 0;
  for (std::int32_t row = 0; row < colours.Height(); ++row)
    for (std::int32_t column = 0; column < colours.Width(); ++column, ++pixel) {
      const double haze = layer.At(column, row);
      for (std::int32_t band = 0; band < colourCount; ++band) {
        double& value = colours.Pixels<double>(band)[pixel];
        value = returnsHaze ? haze : value - haze;
      }
    }
}

HRESULT FindAirlight(const PixelBlock& colours, const DarkChannel& dark, Airlight& out) {
  const std::vector<Candidate> candidates = HaziestPixels(colours, dark);
  out.reset();
  if (candidates.empty() || candidates.front().haze == 0) return S_OK;
  return FindBrightest(colours, candidates, out.emplace()) ? S_OK : E_FAIL;
}

void RemoveAirlight(PixelBlock& colours, const std::array<double, colourCount>& light, const DarkChannel& hazeShare) {
  constexpr double removedShare = 0.95;        // a little haze gives depth to a scene
  constexpr double minimumTransmission = 0.1;  // behind denser haze there is only noise
  std::int64_t pixel = 0;
  for (std::int32_t row = 0; row < colours.Height(); ++row)
    for (std::int32_t column = 0; column < colours.Width(); ++column, ++pixel) {
      const double transmission = std::max(1 - removedShare * hazeShare.At(column, row), minimumTransmission);
      for (std::int32_t band = 0; band < colourCount; ++band) {
        const double haze = light[static_cast<std::size_t>(band)];
        double& value = colours.Pixels<double>(band)[pixel];
        value = (value - haze) / transmission + haze;
      }
    }
}

}  // namespace tovi
