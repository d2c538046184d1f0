#include <ogr_spatialref.h>

#include "platform/host/geometry/Units.h"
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
    unequal += a != b;
    steps += std::fabs(a - b);
  }
};

// Removes up to eight numbers that are farther from the others than these are from each other, like 255 beside classes
// from 1 to 9. They are undeclared NoData values.
void RemoveUndeclaredNoData(std::span<double> pixels) {
  std::vector<double> numbers;
  std::ranges::copy_if(pixels, std::back_inserter(numbers), [](double pixel) { return !std::isnan(pixel); });
  std::ranges::sort(numbers);
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  if (numbers.size() < 4) return;
  std::size_t next = 1;  // the number after the largest gap
  for (std::size_t i = 2; i < numbers.size(); ++i)
    if (numbers[i] - numbers[i - 1] > numbers[next] - numbers[next - 1]) next = i;
  const std::span all(numbers), others = next > all.size() / 2 ? all.first(next) : all.subspan(next);
  const bool areFew = all.size() - others.size() <= 8;
  if (areFew && others.size() > 2 && numbers[next] - numbers[next - 1] > others.back() - others.front())
    for (double& pixel : pixels)
      if (pixel < others.front() || pixel > others.back()) pixel = std::numeric_limits<double>::quiet_NaN();
}

// GDAL gives a band without a unit that of the heights in its reference, whatever the band holds.
bool IsUnitOfReference(const String& unit, ISpatialReference* reference) {
  const OGRSpatialReference* const system = OgrReference(reference);
  const char* const ofHeights = system ? system->GetAttrValue("VERT_CS|UNIT") : nullptr;
  return ofHeights && unit == FromUtf8(ofHeights);
}

// Unequal neighbours differ less than any two pixels in images and heights, but as much as these in maps of classes. In
// patches, neighbours are equal far more often than any two pixels. Returns nothing if the host has cancelled the read.
std::optional<PixelPattern> FindPattern(BasicRasterDataset& dataset, std::int32_t band) {
  constexpr int fewestWindows = 4, mostWindows = 16, enoughEdges = 1000, prime = 7919;
  constexpr double leastJumps = 0.75;      // images and heights have 0 to 0.7, and counts and years 0.8 to 1
  constexpr double leastOfClasses = 0.35;  // images, heights and counts have 0 to 0.3, and maps of classes 0.4 to 1
  const ComPtr<Raster> raster = dataset.FullRaster()->WithBands({&band, 1});
  raster->view.hasDefaultResampling = raster->view.showsPattern = true;  // inputs with other cells are as in use
  const RasterBandFacts facts = raster->FactsOf(0);
  const bool hasUnit = ReadUnit(facts.unit).code != toviUnknownUnits &&  // unlike "1" or "class number"
                       !IsUnitOfReference(facts.unit, raster->view.grid.reference);
  const bool hasColour = !facts.colour.empty() && facts.colour != u"Gray";
  if (hasUnit || hasColour || facts.packing || facts.wavelength) return PixelPattern::Smooth;
  const Grid& grid = raster->view.grid;
  const auto block = PixelBlock::Create(std::min(grid.columns, 512), std::min(grid.rows, 32), 1, rstF64);
  raster->view.KeepFractionsFor(*block);
  std::vector<double> pixels;
  PixelPairs neighbours, any;
  std::set<double> numbers;  // up to three
  const auto isEnough = [&] { return neighbours.unequal >= enoughEdges && numbers.size() > 2; };
  for (int i = 0; i < fewestWindows || (i < mostWindows && !isEnough()); ++i) {
    // Multiples of these steps are spread evenly over the raster.
    const auto place = [i](double step, std::int32_t end) { return std::llround(std::fmod(0.5 + i * step, 1) * end); };
    const auto column = place(0.8192, grid.columns - block->Width()), row = place(0.671, grid.rows - block->Height());
    const HRESULT read = raster->Read(column, row, *block);
    if (read == E_CANCELLED) return std::nullopt;
    if (Failed(read)) break;
    std::size_t next = pixels.size();
    pixels.resize(next + static_cast<std::size_t>(block->Count()));
    LoadPixelsOrNaN(*block, 0, 0, block->Count(), &pixels[next]);
    while (++next < pixels.size()) {
      neighbours.Add(pixels[next - 1], pixels[next]);
      if (numbers.size() <= 2 && !std::isnan(pixels[next])) numbers.insert(pixels[next]);
    }
  }
  ClearErrors();  // the caller that needs an unreadable pixel gets the error
  const bool hasGaps = std::ranges::any_of(pixels, [](double pixel) { return std::isnan(pixel); });
  const auto hasFraction = [](double pixel) { return std::fabs(pixel - std::trunc(pixel)) > 0; };
  if (std::ranges::any_of(pixels, hasFraction)) return PixelPattern::Smooth;
  // A single number beside gaps is an extracted class. But a sea at 0 may have islands, which were not read.
  if (numbers.size() == 2 || (numbers.size() == 1 && hasGaps && !numbers.contains(0)))
    return numbers == std::set<double>{0, 1} ? PixelPattern::Mask : PixelPattern::Classes;
  const auto findPatchesAndJumps = [&] {
    neighbours = any = {};
    for (std::size_t i = 0; i < pixels.size(); ++i) {
      any.Add(pixels[i], pixels[i * prime % pixels.size()]);
      if (i % static_cast<std::size_t>(block->Count()) > 0) neighbours.Add(pixels[i - 1], pixels[i]);
    }
    // For equal pixels, these are NaN, and all comparisons false.
    return std::pair(1 - neighbours.unequal / neighbours.count * any.count / any.unequal,
                     neighbours.steps / neighbours.unequal * any.unequal / any.steps);
  };
  const auto [patches, jumps] = findPatchesAndJumps();
  if (patches > leastOfClasses) RemoveUndeclaredNoData(pixels);
  const auto [otherPatches, otherJumps] = findPatchesAndJumps();
  if (std::fmax(patches * jumps, otherPatches * otherJumps) > leastOfClasses) return PixelPattern::Classes;
  // The bands of an image must stay on each other.
  return jumps > leastJumps && dataset.About().bandCount == 1 ? PixelPattern::Scattered : PixelPattern::Smooth;
}

}  // namespace

BandOf BasicRasterDataset::HandedOnBand(std::int32_t) { return {}; }

PixelPattern BasicRasterDataset::PatternOf(std::int32_t band) {
  const ReadLock hold;
  // Classes that are handed on stay classes, although their patches may be single pixels on larger cells.
  BandOf source{this, band};
  for (BandOf below = source; below.dataset; below = below.dataset->HandedOnBand(below.index)) source = below;
  if (source.dataset.Get() != this && source.dataset->PatternOf(source.index) == PixelPattern::Classes)
    return PixelPattern::Classes;
  const std::lock_guard lock(m_patternsMutex);
  const std::pair key(m_about.serial, band);
  if (const auto known = m_patterns.find(key); known != m_patterns.end()) return known->second;
  const bool hasSeveralVariables = m_about.slices && m_about.slices->cube.variables.size() > 1;
  const bool isMeasured = m_about.mayBeNonlinear && IsFloating(m_about.pixelType) &&  // a function returns fractions
                          m_about.QuantityOf(band).kind == NumberKind::Measurements;
  if (!IsReal(m_about.pixelType) || hasSeveralVariables || isMeasured) return PixelPattern::Smooth;
  const std::optional<PixelPattern> found = FindPattern(*this, band);
  return found ? m_patterns.emplace(key, *found).first->second : PixelPattern::Smooth;
}

}  // namespace tovi
