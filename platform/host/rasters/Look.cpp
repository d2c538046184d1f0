#include "platform/host/rasters/Look.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Raster.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Two pixels each, like all neighbours.
struct Pairs {
  double count = 0, unequal = 0, steps = 0;

  void Add(double a, double b) {
    if (std::isnan(a + b)) return;
    ++count;
    if (a != b) ++unequal;
    steps += std::fabs(a - b);
  }
};

// In patches, neighbours are equal far more often than any two pixels. Where codes meet, they differ as much as any
// two, and measurements less. Near 1 for codes, and near 0 for measurements.
double FindPatches(const std::vector<double>& lines) {
  constexpr std::size_t prime = 7919;
  Pairs neighbours, any;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    neighbours.Add(lines[i - 1], lines[i]);
    any.Add(lines[i], lines[i * prime % lines.size()]);
  }
  if (neighbours.unequal == 0 || any.unequal == 0) return 1;
  const double ofUnequal = neighbours.unequal / neighbours.count * any.count / any.unequal;
  const double ofSteps = neighbours.steps / neighbours.unequal * any.unequal / any.steps;
  return (1 - ofUnequal) * ofSteps;
}

std::mutex logMutex;
LookLog* innermostLog = nullptr;

}  // namespace

Look::Look(BasicRasterDataset& dataset, std::size_t variable)
    : serial(dataset.About().serial),
      m_dataset(dataset),
      m_variable(variable),
      m_found(static_cast<std::size_t>(dataset.About().bandCount) + 1) {}

bool Look::IsUnseen(std::int32_t band) const {
  return m_dataset.About().QuantityOf(band, m_variable).kind == NumberKind::Unseen;
}

HRESULT Look::ReadRows(std::size_t band, bool& areCodes) const {
  constexpr std::int32_t mostBlocks = 48, longestRow = 1024, mostRows = 64, linesApart = 16;
  constexpr double leastOfCodes = 0.2;  // land cover has 0.5 to 1, heights and images have less than 0.1
  const BasicRasterDataset::Description& about = m_dataset.About();
  const std::optional<bool> inInputs = m_dataset.HasCodesInInputs(static_cast<std::int32_t>(band));
  if (inInputs || band < static_cast<std::size_t>(about.bandCount)) {
    areCodes = inInputs ? *inInputs : At(m_found.size() - 1);
    return S_OK;
  }
  RasterView view = m_dataset.FullRaster()->view;
  view.grid = about.native;
  view.transform = nullptr;
  view.pixelType = rstF64;
  view.sparesCodes = true;
  view.look = std::make_shared<Look>(m_dataset);
  std::vector<BandOf> bands = std::exchange(view.bands, {});
  std::erase_if(bands, [&](const BandOf& one) { return !IsUnseen(one.index); });
  const CubeInfo cube = about.slices ? about.slices->cube : CubeInfo();
  std::vector<Slice> slices(1);
  if (about.slices) slices = MatchSlices(cube, {.entries = {{.variable = cube.variables[m_variable].name}}}).Slices();
  std::vector<double> lines;  // rows and columns, with NaN at their ends
  for (int i = 0; i < mostBlocks && !slices.empty() && !bands.empty(); ++i) {
    // Multiples of these steps cover a cube evenly, however many there are.
    const auto place = [i](double step, std::int64_t size) {
      return static_cast<std::int32_t>(std::fmod(0.5 + i * step, 1) * static_cast<double>(size));
    };
    // All of a small raster, or a part of a single block, which may have to be fetched or computed.
    const auto partOf = [&](double step, std::int32_t size, std::int32_t block, std::int32_t most) {
      if (size <= most) return std::pair(0, size);
      const std::int32_t first = place(step, size);
      return std::pair(first, std::min({most, size - first, block - first % block}));
    };
    const auto [left, width] = partOf(0.8192, view.grid.columns, std::max(about.blockWidth, 1), longestRow);
    const auto [top, height] = partOf(0.671, view.grid.rows, std::max(about.blockHeight, mostRows), mostRows);
    if (about.slices)
      view.slices = cube.DefinitionOf(slices[static_cast<std::size_t>(place(0.5497, std::ssize(slices)))]);
    view.bands = {bands[static_cast<std::size_t>(i) % bands.size()]};
    const auto block = PixelBlock::ForReading(width, height, 1, rstF64);
    const HRESULT read = Make<Raster>(view)->Read(left, top, *block);
    if (read == E_CANCELLED) return read;
    if (Failed(read)) ClearErrors();  // whoever wants these pixels will be told
    if (Failed(read)) continue;
    std::vector<double> pixels(static_cast<std::size_t>(block->Count()));
    LoadPixelsOrNaN(*block, 0, 0, block->Count(), pixels.data());
    // Numbers with fractions are measurements.
    if (std::ranges::any_of(pixels, [](double number) { return number != std::trunc(number) && !std::isnan(number); }))
      return S_OK;
    const auto takeLine = [&](std::int32_t from, std::int32_t step, std::int32_t length) {
      lines.push_back(std::nan(""));
      for (std::int32_t pixel = 0; pixel < length; ++pixel)
        lines.push_back(pixels[static_cast<std::size_t>(from + pixel * step)]);
    };
    for (std::int32_t row = i % linesApart; row < height; row += linesApart) takeLine(row * width, 1, width);
    for (std::int32_t column = i % linesApart; column < width; column += linesApart) takeLine(column, width, height);
  }
  // What lies around woods or towns tells nothing of these.
  std::map<double, int> counts;
  for (const double number : lines)
    if (!std::isnan(number)) ++counts[number];
  if (counts.size() < 2) return S_OK;  // even ground was measured, like a dry month
  const double background = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; })->first;
  std::ranges::replace(lines, background, std::nan(""));
  areCodes = FindPatches(lines) >= leastOfCodes;
  return S_OK;
}

bool Look::At(std::size_t band) const {
  const bool* known = nullptr;  // stays so in a read that was cancelled
  m_found[band].Get(known, [&](bool& areCodes) { return ReadRows(band, areCodes); });
  return known && *known;
}

std::optional<bool> Look::FindsCodesInAll(const BasicRasterDataset& part) const {
  if (m_found.empty()) return &part == &m_dataset ? std::optional(true) : std::nullopt;
  std::set<bool> found;
  for (std::int32_t band = 0; band < m_dataset.About().bandCount; ++band)
    if (IsUnseen(band)) found.insert(FindsCodes(band));
  return found.size() == 1 ? std::optional(*found.begin()) : std::nullopt;
}

LookLog::LookLog() {
  const std::lock_guard lock(logMutex);
  innermostLog = this;
}
LookLog::~LookLog() {
  const std::lock_guard lock(logMutex);
  innermostLog = nullptr;
}
void LookLog::Note(BasicRasterDataset& dataset, bool areCodes) {
  const std::lock_guard lock(logMutex);
  const auto isKnown = [&](const LookLog::Entry& entry) { return entry.dataset.Get() == &dataset; };
  if (innermostLog && std::ranges::none_of(innermostLog->m_entries, isKnown))
    innermostLog->m_entries.push_back({&dataset, areCodes});
}

}  // namespace tovi
