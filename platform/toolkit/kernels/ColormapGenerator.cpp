#include "platform/toolkit/kernels/ColormapGenerator.h"

#include "platform/host/rasters/Tiles.h"

namespace tovi {
namespace {

// Colours are counted in a cube of cells, given by the upper six bits of red, green and blue.
constexpr std::int32_t cellsOfAxis = 64, valuesOfCell = 4;
constexpr std::size_t cellCount = std::size_t{cellsOfAxis} * cellsOfAxis * cellsOfAxis;
enum Axis : std::size_t { Red, Green, Blue };
using Place = std::array<std::int32_t, 3>;  // of a cell in the cube

std::size_t CellAt(const Place& place) {
  const std::int32_t cell = (place[Red] * cellsOfAxis + place[Green]) * cellsOfAxis + place[Blue];
  return static_cast<std::size_t>(cell);
}
std::size_t CellOf(ColourEntry colour) {
  return CellAt({RedOf(colour) / valuesOfCell, GreenOf(colour) / valuesOfCell, BlueOf(colour) / valuesOfCell});
}

// A group of pixels. The sums give the mean colours without reading the image again.
struct Tally {
  std::int64_t count = 0, red = 0, green = 0, blue = 0;

  void Add(const Tally& more) {
    count += more.count;
    red += more.red;
    green += more.green;
    blue += more.blue;
  }
  ColourEntry Mean() const {
    const auto rounded = [&](std::int64_t sum) { return static_cast<std::uint32_t>((2 * sum + count) / (2 * count)); };
    return MakeEntry(rounded(red), rounded(green), rounded(blue));
  }
};
using Histogram = std::vector<Tally>;

// The result of reading the image.
struct Census {
  std::int32_t maximumColours;
  Histogram histogram = Histogram(cellCount);
  // Distinct colours, in order of appearance. Collecting stops when there is one more than the maximum.
  std::unordered_map<ColourEntry, std::int32_t> indices = {};

  bool HasTooMany() const { return std::ssize(indices) > maximumColours; }

  void Add(const PixelBlock& tile) {
    BitMask mask = tile.Mask(Red);
    mask.Intersect(tile.Mask(Green));
    mask.Intersect(tile.Mask(Blue));
    const std::uint8_t *const red = tile.Pixels(Red), *const green = tile.Pixels(Green),
                              *const blue = tile.Pixels(Blue);
    for (std::int64_t i = 0; i < tile.Count(); ++i) {
      if (!mask.IsValid(i)) continue;
      const ColourEntry colour = MakeEntry(red[i], green[i], blue[i]);
      histogram[CellOf(colour)].Add({1, red[i], green[i], blue[i]});
      if (!HasTooMany()) indices.try_emplace(colour, static_cast<std::int32_t>(indices.size()));
    }
  }
};

// A block of cells; both bounds are inclusive.
struct ColorBox {
  Place low = {0, 0, 0}, high = {cellsOfAxis - 1, cellsOfAxis - 1, cellsOfAxis - 1};
  std::int64_t count = 0;  // number of its pixels

  std::int32_t Extent(Axis axis) const { return high[axis] - low[axis]; }
  std::int32_t Volume() const { return (Extent(Red) + 1) * (Extent(Green) + 1) * (Extent(Blue) + 1); }
  Axis LongestAxis() const {
    if (Extent(Red) >= Extent(Green) && Extent(Red) >= Extent(Blue)) return Red;
    return Extent(Green) < Extent(Blue) ? Blue : Green;
  }

  template <class Visit>
  void ForEachCell(const Visit& visit) const {
    for (std::int32_t red = low[Red]; red <= high[Red]; ++red)
      for (std::int32_t green = low[Green]; green <= high[Green]; ++green)
        for (std::int32_t blue = low[Blue]; blue <= high[Blue]; ++blue) visit(Place{red, green, blue});
  }
};

// Returns the smallest box that contains all pixels of a box. There must be some.
ColorBox ShrinkBox(const ColorBox& box, const Histogram& histogram) {
  ColorBox hull{.low = box.high, .high = box.low};
  box.ForEachCell([&](const Place& place) {
    const std::int64_t count = histogram[CellAt(place)].count;
    if (count == 0) return;
    hull.count += count;
    for (const Axis axis : {Red, Green, Blue}) {
      hull.low[axis] = std::min(hull.low[axis], place[axis]);
      hull.high[axis] = std::max(hull.high[axis], place[axis]);
    }
  });
  return hull;
}

// Returns the number of pixels in each layer of the box along the axis.
std::array<std::int64_t, cellsOfAxis> ComputeAxisHistogram(const ColorBox& box, Axis axis, const Histogram& histogram) {
  std::array<std::int64_t, cellsOfAxis> layers{};
  box.ForEachCell(
      [&](const Place& place) { layers[static_cast<std::size_t>(place[axis])] += histogram[CellAt(place)].count; });
  return layers;
}

// Splits the longest axis at half of the pixels. There are pixels at both ends of the box, so neither half is empty.
std::pair<ColorBox, ColorBox> SplitBox(const ColorBox& box, const Histogram& histogram) {
  const Axis axis = box.LongestAxis();
  const auto layers = ComputeAxisHistogram(box, axis, histogram);
  std::int32_t cut = box.low[axis];
  for (std::int64_t below = 0; below < box.count / 2; ++cut) below += layers[static_cast<std::size_t>(cut)];
  cut = std::clamp(cut, box.low[axis] + 1, box.high[axis]);
  ColorBox lower = box, upper = box;
  lower.high[axis] = cut - 1;
  upper.low[axis] = cut;
  return {ShrinkBox(lower, histogram), ShrinkBox(upper, histogram)};
}

// Returns the first of the boxes with the highest score; null if all are single cells.
ColorBox* SelectBoxToSplit(std::vector<ColorBox>& boxes, bool countsVolume) {
  ColorBox* selected = nullptr;
  double best = -1;
  for (ColorBox& box : boxes) {
    const double score = static_cast<double>(box.count) * (countsVolume ? box.Volume() : 1);
    if (box.Volume() == 1 || score <= best) continue;
    selected = &box;
    best = score;
  }
  return selected;
}

// The first half of the boxes is split by the number of pixels. Then their size counts, too, so that rare colours get a
// box.
std::vector<ColorBox> CutIntoBoxes(const Histogram& histogram, std::int32_t maximumBoxes) {
  std::vector<ColorBox> boxes{ShrinkBox({}, histogram)};
  while (std::ssize(boxes) < maximumBoxes) {
    ColorBox* const box = SelectBoxToSplit(boxes, std::ssize(boxes) >= maximumBoxes / 2);
    if (!box) break;
    const auto [lower, upper] = SplitBox(*box, histogram);
    *box = lower;
    boxes.push_back(upper);
  }
  return boxes;
}

std::int32_t SquaredDistance(ColourEntry a, ColourEntry b) {
  const std::int32_t red = RedOf(a) - RedOf(b), green = GreenOf(a) - GreenOf(b), blue = BlueOf(a) - BlueOf(b);
  return red * red + green * green + blue * blue;
}

}  // namespace

HRESULT CColormapGenerator::Generate(const Raster& raster) {
  if (raster.BandCount() < 3 || raster.view.pixelType != rstU8) return E_INVALIDARG;
  constexpr std::int32_t colourBands[] = {Red, Green, Blue};
  constexpr TileSize tileSize{2048, 256};
  Census census{m_maximumColours};
  const auto count = [&](std::int32_t, std::int32_t, PixelBlock& tile) {
    census.Add(tile);
    return S_OK;
  };
  for (const ComPtr<Raster>& slice : raster.WithBands(colourBands)->EachSlice())
    RETURN_IF_FAILED(ReadTiles(*slice, /*window=*/{}, rstU8, tileSize, count));
  if (m_maximumColours < 1) return E_FAIL;

  Reset();
  if (!census.HasTooMany()) {
    m_indicesOfColours = std::move(census.indices);
    m_palette.resize(m_indicesOfColours.size());
    for (const auto& [colour, index] : m_indicesOfColours) m_palette[static_cast<std::size_t>(index)] = colour;
    return S_OK;
  }
  m_indicesOfCells.assign(cellCount, -1);
  for (const ColorBox& box : CutIntoBoxes(census.histogram, m_maximumColours)) {
    Tally pixels;
    box.ForEachCell([&](const Place& place) {
      pixels.Add(census.histogram[CellAt(place)]);
      m_indicesOfCells[CellAt(place)] = static_cast<std::int32_t>(m_palette.size());
    });
    m_palette.push_back(pixels.Mean());
  }
  return S_OK;
}

std::int32_t CColormapGenerator::GetColorIndex(ColourEntry colour) const {
  if (!IsExact()) return m_indicesOfCells.empty() ? -1 : m_indicesOfCells[CellOf(colour)];
  const auto found = m_indicesOfColours.find(colour);
  return found == m_indicesOfColours.end() ? 0 : found->second;
}

std::int32_t CColormapGenerator::GetNearestIndex(ColourEntry colour) const {
  const std::int32_t index = GetColorIndex(colour);
  const bool isIndexed = IsExact() ? m_palette[static_cast<std::size_t>(index)] == colour : index >= 0;
  if (isIndexed || m_palette.empty()) return index;
  const auto distance = [&](ColourEntry entry) { return SquaredDistance(entry, colour); };
  return static_cast<std::int32_t>(std::ranges::min_element(m_palette, {}, distance) - m_palette.begin());
}

}  // namespace tovi
