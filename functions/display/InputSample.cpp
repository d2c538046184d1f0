#include "functions/display/InputSample.h"

#include <algorithm>

#include "platform/pelmora/function/FunctionDataset.h"
#include "platform/pelmora/function/InputSummary.h"
#include "platform/pelmora/kernels/StretchCurves.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr std::int32_t sampleSide = 1000;

// Datasets whose pixels differ from scale to scale show most at their largest cells; 0 for all others.
double LargestCellSize(const Raster& raster) {
  double smallest = 0, largest = 0;
  const auto dataset = Query<IMultiresolutionRasterDataset>(raster.view.Dataset());
  return dataset && Succeeded(dataset->GetCellSizeRange(&smallest, &largest)) ? largest : 0;
}

Grid Coarsened(Grid grid) {
  const double factor = std::max(std::min(grid.columns, grid.rows) / double{sampleSide}, 1.0);
  grid.columns = static_cast<std::int32_t>(grid.columns / factor + 0.5);
  grid.rows = static_cast<std::int32_t>(grid.rows / factor + 0.5);
  return grid;
}

Grid Middle(const Grid& grid, PointPair cell) {
  const std::int32_t columns = std::min(grid.columns, sampleSide), rows = std::min(grid.rows, sampleSide);
  const double x = (grid.extent.xmin + grid.extent.xmax) / 2, y = (grid.extent.ymin + grid.extent.ymax) / 2;
  const double halfWidth = columns * cell.x / 2, halfHeight = rows * cell.y / 2;
  return {{x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight}, columns, rows, grid.reference};
}

bool IsLarge(const Grid& grid) { return std::max(grid.columns, grid.rows) > sampleSide; }

// Whether the width of the bins would shift a stretch between these percentiles by more than half a grey level.
bool IsTooCoarse(const BandHistogram& histogram, rstPixelType type, double lowPercent, double highPercent) {
  constexpr double fewestBins = 512;
  const std::optional<PixelRange> range = PercentClip(histogram, lowPercent, highPercent);
  if (!range) return false;
  const double width = (histogram.high - histogram.low) / static_cast<double>(histogram.counts.size());
  if (IsInteger(type) && width <= 1) return false;
  return range->high - range->low < fewestBins * width;
}

HRESULT Explained(const Input& input, HRESULT result) {
  if (Failed(result)) return ChainError(result, {}, input.argument, u"The raster's statistics cannot be computed.");
  return S_OK;
}

}  // namespace

InputSample::InputSample(const Binding& binding, Reach reach) {
  std::int32_t levels = 0;
  binding.info->get_MaximumPyramidLevel(&levels);
  m_coversExtent = levels > 0 || reach == Reach::WholeExtent;
}

Grid InputSample::FirstChoice(const Raster& slice) const {
  const Grid& grid = slice.view.grid;
  if (const double largest = LargestCellSize(slice); largest > 0) return Middle(grid, {largest, largest});
  return m_coversExtent ? Coarsened(grid) : Middle(grid, {grid.CellWidth(), grid.CellHeight()});
}

HRESULT InputSample::Take(const Raster& slice, ComPtr<Raster>& sample, std::vector<BandSummary>& out) const {
  const Grid& whole = slice.view.grid;
  sample = slice.Copy();
  if (!IsLarge(whole)) return ComputeSummaries(*sample, {}, true, out);

  sample->view.grid = FirstChoice(slice);
  sample->view.resampling = rstNearest;  // means of pixels would have a narrower range than the pixels
  RETURN_IF_FAILED(ComputeSummaries(*sample, {}, true, out));
  const bool hasData = std::ranges::any_of(out, [](const BandSummary& band) { return band.statistics.isValid; });
  if (hasData || m_coversExtent) return S_OK;
  sample->view.grid = Coarsened(whole);
  return ComputeSummaries(*sample, {}, true, out);
}

HRESULT InputSample::Histograms(const Input& slice, std::vector<BandHistogram>& out) const {
  const std::int32_t bands = slice.BandCount();
  out.resize(static_cast<std::size_t>(bands));
  std::int32_t stored = 0;
  while (stored < bands && GetStoredHistogram(*slice.raster, stored, out[static_cast<std::size_t>(stored)])) ++stored;
  if (stored == bands) return S_OK;
  std::vector<BandSummary> sampled;
  RETURN_IF_FAILED(Summarize(slice, sampled));
  std::ranges::transform(sampled, out.begin(), [](BandSummary& band) { return std::move(band.histogram); });
  return S_OK;
}

HRESULT InputSample::Summarize(const Input& slice, std::vector<BandSummary>& out) const {
  ComPtr<Raster> sample;
  return Explained(slice, Take(*slice.raster, sample, out));
}

HRESULT InputSample::SummarizeForClip(const Input& slice, double lowPercent, double highPercent,
                                      std::vector<BandSummary>& out) const {
  ComPtr<Raster> sample;
  RETURN_IF_FAILED(Explained(slice, Take(*slice.raster, sample, out)));
  for (std::int32_t band = 0; band < sample->BandCount(); ++band) {
    BandHistogram& histogram = out[static_cast<std::size_t>(band)].histogram;
    if (IsTooCoarse(histogram, slice.PixelType(), lowPercent, highPercent))
      RETURN_IF_FAILED(Explained(slice, ComputeInnerHistogram(*sample, band, lowPercent, highPercent, histogram)));
  }
  return S_OK;
}

}  // namespace tovi
