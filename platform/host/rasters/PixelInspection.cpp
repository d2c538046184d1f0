#include "platform/host/rasters/PixelInspection.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Raster.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

struct PixelPairs {
  double count = 0, unequal = 0, steps = 0;

  void Add(double a, double b) {
    if (std::isnan(a + b)) return;
    ++count;
    if (a != b) ++unequal;
    steps += std::fabs(a - b);
  }
};

// Codes lie in patches: neighbours are equal far more often than any two pixels, and unequal neighbours differ as much
// as any two pixels. Returns about 1 for codes and 0 for measurements.
double MeasurePatches(const std::vector<double>& lines) {
  constexpr std::size_t prime = 7919;
  PixelPairs neighbours, any;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    neighbours.Add(lines[i - 1], lines[i]);
    any.Add(lines[i], lines[i * prime % lines.size()]);
  }
  if (neighbours.unequal == 0 || any.unequal == 0) return 1;
  const double ofUnequal = neighbours.unequal / neighbours.count * any.count / any.unequal;
  const double ofSteps = neighbours.steps / neighbours.unequal * any.unequal / any.steps;
  return (1 - ofUnequal) * ofSteps;
}

// Neighbouring directions may jump from 359 to 1, so steps of more than 270 are frequent. Other numbers have fewer of
// these than of steps between 180 and 270. Zeros are ignored, because they may be gaps.
bool GoAround(const std::vector<double>& lines) {
  constexpr int fewest = 8;
  int norths = 0, turns = 0;
  for (std::size_t i = 1; i < lines.size(); ++i)
    if (const double step = std::fabs(lines[i] - lines[i - 1]); step > 180 && std::min(lines[i], lines[i - 1]) > 0) {
      norths += step > 340;
      turns += step > 270 ? 1 : -1;
    }
  return std::min(norths, turns) > fewest;
}

}  // namespace

PixelInspection::PixelInspection(BasicRasterDataset& dataset, std::size_t variable)
    : serial(dataset.About().serial),
      m_dataset(dataset),
      m_variable(variable),
      m_found(static_cast<std::size_t>(dataset.About().bandCount)) {}

HRESULT PixelInspection::ReadRows(std::int32_t band, bool& areCodes) const {
  constexpr std::int32_t mostBlocks = 48, longestRow = 1024, mostRows = 64, linesApart = 16;
  constexpr double leastOfCodes = 0.2;  // land cover scores 0.5 to 1, heights and images less than 0.1
  constexpr int enoughEdges = 10000;    // pairs of unequal neighbours
  const BasicRasterDataset::Description& about = m_dataset.About();
  if (const std::optional<bool> inInputs = m_dataset.HasCodesInInputs(band)) {
    areCodes = *inInputs;
    return S_OK;
  }
  RasterView view = m_dataset.FullRaster()->view;
  view.grid = about.native;
  view.transform = nullptr;
  view.pixelType = rstF64;
  view.sparesCodes = true;
  view.inspection = std::make_shared<PixelInspection>(m_dataset);
  view.bands = {{&m_dataset, band}};
  const CubeInfo cube = about.slices ? about.slices->cube : CubeInfo();
  std::vector<Slice> slices(1);
  if (about.slices) slices = MatchSlices(cube, {.entries = {{.variable = cube.variables[m_variable].name}}}).Slices();
  std::vector<double> lines;  // rows and columns, separated by NaN
  std::map<double, int> counts;
  bool haveFractions = false;
  int edges = 0;
  for (int i = 0; i < mostBlocks && edges < enoughEdges && !slices.empty(); ++i) {
    // Multiples of these steps are spread evenly over a cube, however many there are.
    const auto place = [i](double step, std::int64_t size) {
      return static_cast<std::int32_t>(std::fmod(0.5 + i * step, 1) * static_cast<double>(size));
    };
    // Reads a small raster as a whole, and otherwise a part of one block, which may have to be fetched or computed.
    const auto partOf = [&](double step, std::int32_t size, std::int32_t block, std::int32_t most) {
      if (size <= most) return std::pair(0, size);
      const std::int32_t first = place(step, size);
      return std::pair(first, std::min({most, size - first, block - first % block}));
    };
    const auto [left, width] = partOf(0.8192, view.grid.columns, std::max(about.blockWidth, 1), longestRow);
    const auto [top, height] = partOf(0.671, view.grid.rows, std::max(about.blockHeight, mostRows), mostRows);
    if (about.slices)
      view.slices = cube.DefinitionOf(slices[static_cast<std::size_t>(place(0.5497, std::ssize(slices)))]);
    const auto block = PixelBlock::ForReading(width, height, 1, rstF64);
    const HRESULT read = Make<Raster>(view)->Read(left, top, *block);
    if (read == E_CANCELLED) return read;
    if (Failed(read)) ClearErrors();  // the caller that needs these pixels gets the error
    if (Failed(read)) continue;
    std::vector<double> pixels(static_cast<std::size_t>(block->Count()));
    LoadPixelsOrNaN(*block, 0, 0, block->Count(), pixels.data());
    const auto takeLine = [&](std::int32_t from, std::int32_t step, std::int32_t length) {
      lines.push_back(std::nan(""));
      for (std::int32_t pixel = 0; pixel < length; ++pixel) {
        const double number = pixels[static_cast<std::size_t>(from + pixel * step)], before = lines.back();
        lines.push_back(number);
        if (std::isnan(number)) continue;
        ++counts[number];
        edges += !std::isnan(before) && before != number;
        haveFractions = haveFractions || number != std::trunc(number);
      }
    };
    for (std::int32_t row = i % linesApart; row < height; row += linesApart) takeLine(row * width, 1, width);
    for (std::int32_t column = i % linesApart; column < width; column += linesApart) takeLine(column, width, height);
    const bool mayBeDirections = !counts.empty() && counts.begin()->first >= -1 && counts.rbegin()->first <= 360;
    if (mayBeDirections && GoAround(lines)) {
      areCodes = true;
      return S_OK;
    }
    if (haveFractions && !mayBeDirections) return S_OK;
  }
  // equal pixels are measurements, like the rain of a dry month
  if (haveFractions || counts.size() < 2) return S_OK;
  // The most frequent number is often a background, like 0 around woods or towns. It says nothing about the others.
  const double background = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; })->first;
  std::ranges::replace(lines, background, std::nan(""));
  areCodes = MeasurePatches(lines) >= leastOfCodes;
  return S_OK;
}

bool PixelInspection::FindsCodes(std::int32_t band) const {
  const bool* known = nullptr;  // remains null if the read was cancelled
  m_found[static_cast<std::size_t>(band)].Get(known, [&](bool& areCodes) { return ReadRows(band, areCodes); });
  return known && *known;
}

std::optional<bool> PixelInspection::FindsCodesInAll(const BasicRasterDataset& part) const {
  constexpr std::int32_t mostBands = 8;  // rows of each are read
  if (m_found.empty()) return &part == &m_dataset ? std::optional(true) : std::nullopt;
  std::set<bool> found;
  for (std::int32_t band = 0; band < std::min(m_dataset.About().bandCount, mostBands); ++band)
    if (m_dataset.About().QuantityOf(band, m_variable).kind == NumberKind::Unseen) found.insert(FindsCodes(band));
  return found.size() == 1 ? std::optional(*found.begin()) : std::nullopt;
}

}  // namespace tovi
