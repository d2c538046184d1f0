#include "functions/display/InputSample.h"

#include "platform/pelmora/chains/FunctionDataset.h"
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

}  // namespace

InputSample::InputSample(const Input& input, const Binding& binding) : m_input(input) {
  std::int32_t levels = 0;
  binding.info->get_MaximumPyramidLevel(&levels);
  m_hasPyramids = levels > 0;
}

HRESULT InputSample::Summarize(std::vector<BandSummary>& out) const {
  const ComPtr<Raster> sample = m_input.raster->Copy();
  Grid& grid = sample->view.grid;
  if (std::max(grid.columns, grid.rows) > sampleSide) {
    const double largest = LargestCellSize(*sample);
    if (largest > 0) grid = Middle(grid, {largest, largest});
    else if (m_hasPyramids) grid = Coarsened(grid);
    else grid = Middle(grid, {grid.CellWidth(), grid.CellHeight()});
    sample->view.resampling = rstNearest;  // means of pixels would have a narrower range than the pixels
  }
  const HRESULT result = ComputeSummaries(*sample, {}, true, out);
  if (Failed(result)) return ChainError(result, {}, m_input.argument, u"The raster's statistics cannot be computed.");
  return S_OK;
}

}  // namespace tovi
