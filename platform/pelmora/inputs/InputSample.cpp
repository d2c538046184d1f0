/*
 * Finds statistics and histograms for the bands of a raster, either those stored with its dataset
 * or those computed from its pixels. The stored ones count only if the band shows the dataset's
 * values unchanged and they describe what the raster shows. SummarizeSample computes new ones:
 * Summarize reads all pixels of a small raster or a spread sample of a large one, and
 * SummarizeBlock turns the block into summaries. Given tails to clip, both ways turn down
 * histograms whose bins are too wide between them.
 */
#include "platform/pelmora/inputs/InputSample.h"

#include <algorithm>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/StatedSummaries.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/pelmora/inputs/SpreadSample.h"
#include "platform/pelmora/kernels/StretchCurves.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// The band of a dataset whose values a band of the view shows unchanged.
const BandOf* UnchangedBand(const Raster& raster, std::int32_t band) {
  // A filter alters the values, so nothing stored describes them any longer. The result points
  // into the raster's view and is good only as long as that keeps its bands.
  if (band < 0 || band >= raster.BandCount() || raster.view.filter) return nullptr;
  const BandOf& source = raster.view.bands[static_cast<std::size_t>(band)];
  const rstPixelType stored = source.dataset->About().pixelType;
  // A wider type changes no value, so stored figures still hold; one that cannot hold them all may
  // have altered some.
  return stored == raster.view.pixelType || Holds(raster.view.pixelType, stored) ? &source : nullptr;
}

bool HasSeveralVariables(const BandOf& band) {
  const ComPtr<MultidimensionalInfo>& slices = band.dataset->About().slices;
  return slices && slices->cube.variables.size() > 1;
}

// Statistics are stored for all slices of a variable together.
bool ShowsOneOfMany(const Raster& raster, const BandOf& band) {
  const ComPtr<MultidimensionalInfo>& slices = band.dataset->About().slices;
  return slices && raster.view.slicesAreFixed &&
         MatchSlices(slices->cube, {{{raster.view.slices.VariableName()}}}).Slices(2).size() > 1;
}

// Tells whether fewer than 512 bins lie between the clipped tails. With 1024 bins from 0 to 10240
// each is 10 wide; if the tails leave 1000 to 3000, that is 200 bins and too coarse. Without a
// range there is nothing to refine, so the answer is no.
bool IsTooCoarse(const BandHistogram& histogram, rstPixelType type, Tails tails) {
  constexpr double fewestBins = 512;
  const std::optional<PixelRange> range = PercentClip(histogram, tails.low, tails.high);
  if (!range) return false;
  const double width = (histogram.high - histogram.low) / static_cast<double>(histogram.counts.size());
  if (IsInteger(type) && width == 1) return false;  // a bin for each value
  return range->high - range->low < fewestBins * width;
}

// ---- samples

std::int64_t CountPixels(const Raster& raster) {
  // The first factor is widened before multiplying, as columns times rows alone may overflow 32
  // bits.
  return std::int64_t{raster.view.grid.columns} * raster.view.grid.rows * raster.SliceCount();
}

// Items of a mosaic may show at small cells only; 0 for all other datasets.
double LargestCellSize(const Raster& raster) {
  double smallest = 0, largest = 0;
  const auto dataset = Query<IMultiresolutionRasterDataset>(raster.view.Dataset());
  return dataset && Succeeded(dataset->GetCellSizeRange(&smallest, &largest)) ? largest : 0;
}

// A window of such cells.
Grid Middle(const Grid& grid, double cell) {
  constexpr double side = 1000;
  const double x = (grid.extent.xmin + grid.extent.xmax) / 2, y = (grid.extent.ymin + grid.extent.ymax) / 2;
  // At least one cell, even if the extent is narrower than that, and at most 1000. An extent 50000
  // wide with cells of 30 has room for 1666 columns, so the window gets 1000 and is 30000 wide
  // around the same centre.
  const double columns = std::clamp(std::floor(grid.extent.Width() / cell), 1.0, side);
  const double rows = std::clamp(std::floor(grid.extent.Height() / cell), 1.0, side);
  const double halfWidth = columns * cell / 2, halfHeight = rows * cell / 2;
  return {{x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight},
          static_cast<std::int32_t>(columns),
          static_cast<std::int32_t>(rows),
          grid.reference};
}

// The slices stand one below the other in the block.
HRESULT ReadWhole(std::span<const ComPtr<Raster>> slices, ComPtr<PixelBlock>& out) {
  constexpr std::int32_t rowsAtOnce = 64;  // so that threads share the work
  const Grid& grid = slices[0]->view.grid;
  out = PixelBlock::Create(grid.columns, grid.rows * static_cast<std::int32_t>(slices.size()), slices[0]->BandCount(),
                           RealPixelType(slices[0]->view.pixelType));
  const auto keep = [&](std::size_t slice, std::int32_t, std::int32_t row, PixelBlock& tile) -> FinishTile {
    // The slice and the row are copied because they are parameters of `keep`, gone by the time the
    // returned function runs.
    return [&, slice, row] {
      // With 500 rows to a slice, the tile at row 64 of slice 2 begins at row 2 * 500 + 64 = 1064.
      // No two tiles share a row of the block.
      const std::int32_t first = static_cast<std::int32_t>(slice) * grid.rows + row;
      CopyWindow(tile, 0, 0, *out, 0, first, tile.Width(), tile.Height());
      return S_OK;
    };
  };
  return PrepareTiles(slices, {}, out->Type(), {grid.columns, rowsAtOnce}, keep);
}

HRESULT Summarize(const Raster& raster, const std::optional<Tails>& tails, std::vector<BandSummary>& out) {
  if (!IsReal(RealPixelType(raster.view.pixelType))) return E_PIXEL_TYPE;
  const ComPtr<Raster> source = raster.Copy();
  // Set on the copy, so the caller's raster keeps its own setting.
  source->view.showsAllItems = true;
  const std::vector<ComPtr<Raster>> slices = source->EachSlice();
  ComPtr<PixelBlock> sample;
  std::vector<Tally> read;
  // Only the spread sample fills `read`. After a whole read it stays empty, the loop below does
  // nothing, and the block's own minimum and maximum stand.
  RETURN_IF_FAILED(CountsWhole(raster) ? ReadWhole(slices, sample)
                                       : ReadSpreadSample(slices, samplePixels, sample, read));
  out = SummarizeBlock(*sample, tails);
  for (std::size_t band = 0; band < read.size(); ++band) {  // the more pixels, the better the range
    BandStatistics& statistics = out[band].statistics;
    if (!statistics.isValid) continue;
    statistics.minimum = read[band].Range().low;
    statistics.maximum = read[band].Range().high;
  }
  return S_OK;
}

}  // namespace

bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out) {
  const BandOf* source = UnchangedBand(raster, band);
  if (!source) return false;
  ComPtr<IRasterStatistics> stored = source->dataset->Statistics(source->index);
  // Stated statistics are taken as they are. Without them, one slice of several gets none, since
  // the variable's figures cover its other slices too; with several variables, those of the shown
  // variable are asked for by name.
  if (!IsStated(stored)) {
    if (ShowsOneOfMany(raster, *source)) return false;
    if (HasSeveralVariables(*source)) stored = source->dataset->StatisticsOf(raster.view.slices.VariableName());
  }
  return stored && stored->get_Values(&out) == S_OK;
}

// Takes stored statistics only if their skip factor is not 0; SummarizeSample writes at least 1.
// `out` stays untouched on failure, which GetStoredStatistics alone does not promise.
bool GetCountedStatistics(const Raster& raster, std::int32_t band, BandStatistics& out) {
  BandStatistics stored;
  if (!GetStoredStatistics(raster, band, stored) || stored.skipFactorX == 0) return false;
  out = std::move(stored);
  return true;
}

bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out) {
  const BandOf* source = UnchangedBand(raster, band);
  if (!source) return false;
  const ComPtr<IRasterHistogram> stored = source->dataset->Histogram(source->index);
  // Unlike statistics, histograms are not looked up by variable, so an unstated one is refused as
  // soon as there are several variables.
  if (!IsStated(stored) && (HasSeveralVariables(*source) || ShowsOneOfMany(raster, *source))) return false;
  return stored && Succeeded(stored->get_Values(&out)) && !out.counts.empty();
}

bool GetStoredHistogram(const Raster& raster, std::int32_t band, Tails tails, BandHistogram& out) {
  BandHistogram stored;
  if (!GetStoredHistogram(raster, band, stored) || IsTooCoarse(stored, raster.view.pixelType, tails)) return false;
  out = std::move(stored);
  return true;
}

bool CountsWhole(const Raster& raster) { return CountPixels(raster) < 2 * samplePixels; }

std::vector<BandSummary> SummarizeBlock(const PixelBlock& block, const std::optional<Tails>& tails) {
  std::vector<BandSummary> summaries = ComputeSummaries(block, true);
  // Without tails the histograms stay as computed. With them, a coarse one is replaced by one made
  // for the range between the tails; the statistics do not change.
  for (std::int32_t band = 0; tails && band < block.Bands(); ++band)
    if (BandHistogram& histogram = summaries[static_cast<std::size_t>(band)].histogram;
        IsTooCoarse(histogram, block.Type(), *tails))
      histogram = ComputeInnerHistogram(block, band, tails->low, tails->high);
  return summaries;
}

// The input must have a raster, as it is used unchecked. `out` gets one summary per band.
HRESULT SummarizeSample(const Input& input, const std::optional<Tails>& tails, std::vector<BandSummary>& out) {
  const HRESULT result = Guard([&]() -> HRESULT {
    const Raster& raster = *input.raster;
    RETURN_IF_FAILED(Summarize(raster, tails, out));
    const auto hasData = [](const BandSummary& band) { return band.statistics.isValid; };
    // A large raster without a single valid band may be a mosaic whose items do not show at its
    // cell size. A window in its middle is then read at the largest cell size that the dataset
    // names.
    if (!CountsWhole(raster) && !std::ranges::any_of(out, hasData))
      if (const double largest = LargestCellSize(raster); largest > 0) {
        const ComPtr<Raster> middle = raster.Copy();
        middle->view.grid = Middle(raster.view.grid, largest);
        RETURN_IF_FAILED(Summarize(*middle, tails, out));
      }
    // Reckoned from the full raster, even if only its middle was read. A raster of 100 times
    // samplePixels has one pixel in 100 sampled, which is every 10th in both directions: skip 10.
    // Small rasters get 1.
    const double pixelsForOne = static_cast<double>(CountPixels(raster)) / static_cast<double>(samplePixels);
    const auto skip = static_cast<std::int32_t>(std::lround(std::sqrt(std::max(pixelsForOne, 1.0))));
    for (BandSummary& band : out) band.statistics.skipFactorX = band.statistics.skipFactorY = skip;
    return S_OK;
  });
  if (Failed(result)) return ChainError(result, {}, input.argument, u"The raster's statistics cannot be computed.");
  return S_OK;
}

}  // namespace tovi
