#include "functions/radiometry/Haze.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Statistics.h"
#include "platform/pelmora/kernels/FocalFilter.h"

namespace tovi {
namespace {

constexpr std::int32_t colourCount = 3;
constexpr double infinity = std::numeric_limits<double>::infinity();

ComPtr<PixelBlock> MakePlane(std::int32_t width, std::int32_t height) {
  return PixelBlock::Create(width, height, 1, rstF64);
}

// The darkest colour of each pixel.
ComPtr<PixelBlock> DarkestColours(const PixelBlock& colours) {
  const ComPtr<PixelBlock> dark = MakePlane(colours.Width(), colours.Height());
  const double *const red = colours.Pixels<double>(0), *const green = colours.Pixels<double>(1),
                      *const blue = colours.Pixels<double>(2);
  double* const out = dark->Pixels<double>(0);
  for (std::int64_t i = 0; i < colours.Count(); ++i) out[i] = std::min(std::min(red[i], green[i]), blue[i]);
  dark->Mask(0).Intersect(colours.Mask(0));
  return dark;
}

// The minimum of the window that reaches `radius` cells to each side. Cells nearer to the edge stay 0.
HRESULT MinimumAround(const PixelBlock& plane, std::int32_t radius, ComPtr<PixelBlock>& out) {
  out = MakePlane(plane.Width(), plane.Height());
  const std::int32_t width = plane.Width() - 2 * radius, height = plane.Height() - 2 * radius;
  if (width > 0 && height > 0) {
    const ComPtr<PixelBlock> inner = MakePlane(width, height);
    const FocalFilter filter{.statistic = toviFocalMinimum, .columns = 2 * radius + 1, .rows = 2 * radius + 1};
    RETURN_IF_FAILED(filter.Compute(plane, 0, 0, *inner));
    CopyWindow(*inner, 0, 0, *out, radius, radius, width, height);
  }
  out->Mask(0).SetAllValid();
  out->Mask(0).Intersect(plane.Mask(0));
  return S_OK;
}

// Cells of so many pixels on each side with the smallest valid value in them.
ComPtr<PixelBlock> Coarsen(const PixelBlock& plane, std::int32_t side) {
  const ComPtr<PixelBlock> cells = MakePlane((plane.Width() + side - 1) / side, (plane.Height() + side - 1) / side);
  double* const out = cells->Pixels<double>(0);
  std::fill_n(out, cells->Count(), infinity);
  const double* const in = plane.Pixels<double>(0);
  const BitMask mask = plane.Mask(0);
  for (std::int32_t y = 0; y < plane.Height(); ++y)
    for (std::int32_t x = 0; x < plane.Width(); ++x) {
      const std::int64_t pixel = std::int64_t{y} * plane.Width() + x;
      double& cell = out[std::int64_t{y / side} * cells->Width() + x / side];
      if (mask.IsValid(pixel) && in[pixel] < cell) cell = in[pixel];
    }
  BitMask known = cells->Mask(0);
  for (std::int64_t i = 0; i < cells->Count(); ++i)
    if (out[i] == infinity) known.SetInvalid(i);
  return cells;
}

// The darkest colour around each pixel: the dark channel.
HRESULT ComputeDarkChannel(const PixelBlock& colours, std::int32_t windowSide, std::int32_t cellSide,
                           ComPtr<PixelBlock>& out) {
  const ComPtr<PixelBlock> dark = DarkestColours(colours);
  const std::int32_t radius = windowSide / 2;
  if (cellSide == 1) return MinimumAround(*dark, radius, out);
  ComPtr<PixelBlock> cells;
  RETURN_IF_FAILED(MinimumAround(*Coarsen(*dark, cellSide), radius / cellSide, cells));
  out = MakePlane(dark->Width(), dark->Height());
  const double* const in = cells->Pixels<double>(0);
  double* const pixels = out->Pixels<double>(0);
  for (std::int32_t y = 0; y < dark->Height(); ++y)
    for (std::int32_t x = 0; x < dark->Width(); ++x)
      pixels[std::int64_t{y} * dark->Width() + x] = in[std::int64_t{y / cellSide} * cells->Width() + x / cellSide];
  out->Mask(0).Intersect(dark->Mask(0));
  return S_OK;
}

struct Candidate {
  double darkness;
  std::int64_t pixel;
};

// The valid pixels whose surroundings are brightest even in their darkest colour: at least a hundred, or one in a
// thousand.
std::vector<Candidate> HaziestPixels(const PixelBlock& dark) {
  constexpr double share = 0.001;
  constexpr std::size_t fewest = 100;
  std::vector<Candidate> all;
  const BitMask mask = dark.Mask(0);
  for (std::int64_t i = 0; i < dark.Count(); ++i)
    if (mask.IsValid(i)) all.push_back({dark.Pixels<double>(0)[i], i});
  const auto wanted = static_cast<std::size_t>(static_cast<double>(all.size()) * share);
  const std::size_t count = std::min(std::max(wanted, fewest), all.size());
  std::partial_sort(all.begin(), all.begin() + static_cast<std::ptrdiff_t>(count), all.end(),
                    [](const Candidate& a, const Candidate& b) {
                      return a.darkness != b.darkness ? a.darkness > b.darkness : a.pixel < b.pixel;
                    });
  all.resize(count);
  return all;
}

// The colour of the brightest of these pixels; false when none has all three colours.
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

// Tiles without pixels do not count. The mean of equal numbers is exactly these. 0 where nothing is known.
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
      m_darkness(static_cast<std::size_t>(tiles) * static_cast<std::size_t>(tiles)) {}

void DarkestOfTiles::Take(const PixelBlock& colours) {
  const ComPtr<PixelBlock> dark = DarkestColours(colours);
  const BitMask mask = dark->Mask(0);
  std::int64_t pixel = 0;
  for (std::int32_t y = 0; y < dark->Height(); ++y, ++m_row)
    for (std::int32_t column = 0; column < m_tiles; ++column) {
      std::vector<double>& tile = m_darkness[static_cast<std::size_t>(m_row / m_tileSide * m_tiles + column)];
      for (const std::int64_t end = pixel + m_tileSide; pixel < end; ++pixel)
        if (mask.IsValid(pixel)) tile.push_back(dark->Pixels<double>(0)[pixel]);
    }
}

std::vector<double> DarkestOfTiles::Find() {
  constexpr double faulty = 0.001;
  constexpr std::size_t fewest = 100;  // pixels among which one may be faulty
  std::vector<double> darkest;
  for (std::vector<double>& tile : m_darkness) {
    if (tile.empty()) {
      darkest.push_back(unknownNumber);
      continue;
    }
    const double passedOver = tile.size() < fewest ? 0 : std::ceil(static_cast<double>(tile.size()) * faulty);
    const auto wanted = tile.begin() + static_cast<std::ptrdiff_t>(passedOver);
    std::ranges::nth_element(tile, wanted);
    darkest.push_back(*wanted);
  }
  return darkest;
}

void SubtractTiledHaze(PixelBlock& colours, const TiledHaze& haze, std::int64_t left, std::int64_t above,
                       bool wantsHaze) {
  // Between the centres of which two tiles a pixel lies. The division is exact, so that all blocks see the same.
  struct Place {
    std::size_t tile;
    double share;  // of the second one
  };
  const auto placeOf = [&](std::int64_t pixel) {
    const std::int64_t halves = 2 * pixel + 1 - haze.tileSide, ofTile = 2 * std::int64_t{haze.tileSide};
    return Place{static_cast<std::size_t>(halves / ofTile),
                 static_cast<double>(halves % ofTile) / static_cast<double>(ofTile)};
  };
  std::vector<Place> columns;
  for (std::int32_t x = 0; x < colours.Width(); ++x) columns.push_back(placeOf(left + x));
  for (std::int32_t y = 0; y < colours.Height(); ++y) {
    const Place row = placeOf(above + y);
    const double* const upper = haze.darkest.data() + row.tile * static_cast<std::size_t>(haze.columns);
    const double* const lower = upper + haze.columns;
    for (std::int32_t x = 0; x < colours.Width(); ++x) {
      const auto [tile, share] = columns[static_cast<std::size_t>(x)];
      const double here = MeanOfKnown(
          {upper[tile], upper[tile + 1], lower[tile], lower[tile + 1]},
          {(1 - row.share) * (1 - share), (1 - row.share) * share, row.share * (1 - share), row.share * share});
      const std::int64_t pixel = std::int64_t{y} * colours.Width() + x;
      for (std::int32_t band = 0; band < colourCount; ++band) {
        double& value = colours.Pixels<double>(band)[pixel];
        value = wantsHaze ? here : std::max(value - here, 0.0);
      }
    }
  }
}

HRESULT SubtractHazeLayer(PixelBlock& colours, std::int32_t windowSide, std::int32_t cellSide, bool wantsHaze) {
  ComPtr<PixelBlock> layer;
  RETURN_IF_FAILED(ComputeDarkChannel(colours, windowSide, cellSide, layer));
  const double* const haze = layer->Pixels<double>(0);
  for (std::int32_t band = 0; band < colourCount; ++band) {
    double* const values = colours.Pixels<double>(band);
    for (std::int64_t i = 0; i < colours.Count(); ++i) values[i] = wantsHaze ? haze[i] : values[i] - haze[i];
  }
  return S_OK;
}

HRESULT FindAirlight(const PixelBlock& colours, std::int32_t windowSide, Airlight& out) {
  ComPtr<PixelBlock> dark;
  RETURN_IF_FAILED(ComputeDarkChannel(colours, windowSide, 1, dark));
  const std::vector<Candidate> candidates = HaziestPixels(*dark);
  out.reset();
  if (candidates.empty() || candidates.front().darkness == 0) return S_OK;
  return FindBrightest(colours, candidates, out.emplace()) ? S_OK : E_FAIL;
}

HRESULT RemoveAirlight(PixelBlock& colours, std::int32_t windowSide, const Airlight& light) {
  if (!light) return S_OK;
  constexpr double removed = 0.95;           // a little haze gives depth to a scene
  constexpr double leastTransmission = 0.1;  // behind denser haze there is only noise
  const ComPtr<PixelBlock> relative = PixelBlock::Create(colours.Width(), colours.Height(), colourCount, rstF64);
  for (std::int32_t band = 0; band < colourCount; ++band) {
    const double factor = 1 / (*light)[static_cast<std::size_t>(band)];
    for (std::int64_t i = 0; i < colours.Count(); ++i)
      relative->Pixels<double>(band)[i] = colours.Pixels<double>(band)[i] * factor;
  }
  relative->Mask(0).Intersect(colours.Mask(0));
  ComPtr<PixelBlock> hidden;
  RETURN_IF_FAILED(ComputeDarkChannel(*relative, windowSide, 1, hidden));
  const double* const share = hidden->Pixels<double>(0);
  for (std::int32_t band = 0; band < colourCount; ++band) {
    const double air = (*light)[static_cast<std::size_t>(band)];
    double* const values = colours.Pixels<double>(band);
    for (std::int64_t i = 0; i < colours.Count(); ++i)
      values[i] = (values[i] - air) / std::max(1 - removed * share[i], leastTransmission) + air;
  }
  return S_OK;
}

}  // namespace tovi
