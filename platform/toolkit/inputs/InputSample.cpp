#include "platform/toolkit/inputs/InputSample.h"

#include <numeric>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/StatedSummaries.h"
#include "platform/host/rasters/Tally.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/kernels/StretchCurves.h"

namespace tovi {
namespace {

std::int64_t Area(TileSize size) { return std::int64_t{size.width} * size.height; }

// Divides a rectangle into tiles of one size, from its upper left corner. The last tiles may extend beyond it.
struct Tiling {
  TileSize tile, count;  // `count`: the columns and rows of tiles

  Tiling(TileSize whole, TileSize each)
      : tile(each),
        count{(whole.width + each.width - 1) / each.width, (whole.height + each.height - 1) / each.height} {}

  PixelWindow Window(std::int64_t index) const {
    return {static_cast<std::int32_t>(index % count.width) * tile.width,
            static_cast<std::int32_t>(index / count.width) * tile.height, tile.width, tile.height};
  }
};

// Returns about `wantedTiles` of the tiles, at equal distances.
std::vector<std::int64_t> EvenlySpread(const Tiling& tiling, double wantedTiles) {
  const auto fit = [](double number, std::int32_t most) {
    return static_cast<std::int32_t>(std::clamp<double>(std::round(number), 1, most));
  };
  const auto [columns, rows] = tiling.count;
  std::int32_t across = fit(std::sqrt(wantedTiles * columns / rows), columns);
  const std::int32_t down = fit(wantedTiles / across, rows);
  across = fit(wantedTiles / down, columns);
  const auto place = [](std::int32_t index, std::int32_t of, std::int32_t count) {
    return static_cast<std::int64_t>((index + 0.5) * count / of);
  };
  std::vector<std::int64_t> chosen;
  for (std::int32_t y = 0; y < down; ++y)
    for (std::int32_t x = 0; x < across; ++x)
      chosen.push_back(place(y, down, rows) * columns + place(x, across, columns));
  return chosen;
}

// Computes the mean of each tile over all bands, from an overview; 0 for tiles without valid pixels.
HRESULT BrightnessOf(const Raster& raster, const Tiling& tiling, std::vector<double>& out) {
  constexpr double mostPixels = 1 << 20, mostOnSide = 4;
  const double onSide = std::sqrt(mostPixels / static_cast<double>(Area(tiling.count)));
  const auto side = static_cast<std::int32_t>(std::clamp(std::floor(onSide), 1.0, mostOnSide));  // of a tile, in pixels
  const ComPtr<Raster> coarse = raster.Copy();
  coarse->view.resampling = rstNearest;  // means would need finer overviews, or all cells
  Grid& grid = coarse->view.grid;
  grid.extent.xmax = grid.extent.xmin + tiling.count.width * tiling.tile.width * grid.CellWidth();
  grid.extent.ymin = grid.extent.ymax - tiling.count.height * tiling.tile.height * grid.CellHeight();
  grid.columns = tiling.count.width * side;
  grid.rows = tiling.count.height * side;
  const auto pixels = PixelBlock::Create(grid.columns, grid.rows, raster.BandCount(), rstF32);
  RETURN_IF_FAILED(coarse->Read(/*column=*/0, /*row=*/0, *pixels));
  out.assign(static_cast<std::size_t>(Area(tiling.count)), 0);
  std::vector<double> counts(out.size());
  for (std::int32_t band = 0; band < pixels->Bands(); ++band)
    for (std::int64_t i = 0; i < pixels->Count(); ++i) {
      const double value = pixels->Pixels<float>(band)[i];
      if (!pixels->Mask(band).IsValid(i) || !std::isfinite(value)) continue;
      const std::int64_t column = i % grid.columns / side, row = i / grid.columns / side;
      const auto tile = static_cast<std::size_t>(row * tiling.count.width + column);
      out[tile] += (value - out[tile]) / ++counts[tile];
    }
  return S_OK;
}

// Sorts the tiles by brightness and returns `wantedTiles` of them at equal distances, so that few tiles represent the
// values of all.
HRESULT SpreadByBrightness(const Raster& raster, const Tiling& tiling, double wantedTiles,
                           std::vector<std::int64_t>& out) {
  std::vector<double> brightness;
  RETURN_IF_FAILED(BrightnessOf(raster, tiling, brightness));
  std::vector<std::int64_t> order(brightness.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](std::int64_t tile) { return brightness[static_cast<std::size_t>(tile)]; });
  const auto count = static_cast<std::size_t>(wantedTiles);
  for (std::size_t i = 0; i < count; ++i) out.push_back(order[(2 * i + 1) * order.size() / (2 * count)]);
  std::ranges::sort(out);  // in the order of the file
  return S_OK;
}

// Reading one cell of a stored block costs as much as reading the whole block. The same holds for tiles that a function
// computes as a whole, so both are read completely. For all other functions, small squares are computed.
TileSize SizeOfPart(const Raster& raster) {
  constexpr double squareSide = 64, mostAtOnce = 1 << 20;
  const BasicRasterDataset::Description& about = raster.view.bands.front().dataset->About();
  const auto fit = [&](double width, double height) {
    return TileSize{static_cast<std::int32_t>(std::clamp<double>(width, 1, raster.view.grid.columns)),
                    static_cast<std::int32_t>(std::clamp<double>(height, 1, raster.view.grid.rows))};
  };
  if (about.tileSize.x > 0 && about.tileSize.y > 0) return fit(about.tileSize.x, about.tileSize.y);
  if (about.isComputed) return fit(squareSide, squareSide);
  const TileSize block = fit(about.blockWidth, about.blockHeight);
  return fit(block.width, std::min<double>(block.height, mostAtOnce / block.width));
}

// Chooses the parts of each slice that are read. Without overviews, their brightness is unknown, so more of them are
// needed.
HRESULT ChooseParts(const Raster& raster, const Tiling& tiling, std::size_t slices, std::vector<std::int64_t>& out) {
  const BasicRasterDataset::Description& about = raster.view.bands.front().dataset->About();
  const bool knowsBrightness = slices == 1 && !about.overviews.empty();
  const double mostStored = knowsBrightness ? 1 << 23 : 1 << 26, mostComputed = knowsBrightness ? 1 << 21 : 1 << 22;
  constexpr double fewestTiles = 32;
  const double pixels = (about.isComputed ? mostComputed : mostStored) / static_cast<double>(slices);
  const double wantedTiles =
      std::max(pixels / static_cast<double>(Area(tiling.tile)), fewestTiles / static_cast<double>(slices));
  if (knowsBrightness && wantedTiles < static_cast<double>(Area(tiling.count)))
    return SpreadByBrightness(raster, tiling, wantedTiles, out);
  out = EvenlySpread(tiling, wantedTiles);
  return S_OK;
}

// Many threads call `visit` with the pixels of a part, and with its index among the parts of all slices.
HRESULT ForeachPart(std::span<const ComPtr<Raster>> slices, const Tiling& tiling, std::span<const std::int64_t> parts,
                    FunctionRef<void(std::int64_t, const PixelBlock&)> visit) {
  const Raster& first = *slices[0];
  const std::int64_t count = std::ssize(parts) * std::ssize(slices);
  // Each thread opens a stored raster again, which takes time, so it gets several parts at once.
  constexpr std::int64_t storedAtOnce = 1 << 21;
  const bool isComputed = first.view.bands.front().dataset->About().isComputed;
  const std::int64_t partsAtOnce = isComputed ? 1 : std::max<std::int64_t>(storedAtOnce / Area(tiling.tile), 1);
  return ParallelWork((count + partsAtOnce - 1) / partsAtOnce, [&](std::int64_t begin, std::int64_t end) -> HRESULT {
    const auto part = PixelBlock::Create(tiling.tile.width, tiling.tile.height, first.BandCount(),
                                         RealPixelType(first.view.pixelType));
    for (std::int64_t i = begin * partsAtOnce; i < std::min(end * partsAtOnce, count); ++i) {
      if (IsCancelled()) return E_CANCELLED;
      const PixelWindow window = tiling.Window(parts[static_cast<std::size_t>(i % std::ssize(parts))]);
      RETURN_IF_FAILED(slices[static_cast<std::size_t>(i / std::ssize(parts))]->Read(window.column, window.row, *part));
      visit(i, *part);
    }
    return S_OK;
  });
}

// Copies about `pixels` pixels from these parts of the slices into a block. `read` counts all pixels of the parts.
HRESULT SampleParts(std::span<const ComPtr<Raster>> slices, const Tiling& tiling, std::span<const std::int64_t> parts,
                    std::int64_t pixels, ComPtr<PixelBlock>& out, std::vector<Tally>& read) {
  const Raster& first = *slices[0];
  const std::int64_t count = std::ssize(parts) * std::ssize(slices);
  // Neighbouring pixels are similar, so the sampled ones of a part are as far apart as possible. Small groups are quick
  // to copy.
  const Tiling groups(tiling.tile, {std::min(tiling.tile.width, 4), std::min(tiling.tile.height, 4)});
  const std::vector<std::int64_t> chosenGroups =
      EvenlySpread(groups, static_cast<double>(pixels) / static_cast<double>(count * Area(groups.tile)));
  const auto width = static_cast<std::int32_t>(std::ssize(chosenGroups)) * groups.tile.width;
  out = PixelBlock::Create(width, static_cast<std::int32_t>(count) * groups.tile.height, first.BandCount(),
                           RealPixelType(first.view.pixelType));
  out->Clear();  // the last groups of a part may reach beyond it
  read.assign(static_cast<std::size_t>(first.BandCount()), {});
  std::mutex mutex;  // rows of the block share bytes of its mask
  return ForeachPart(slices, tiling, parts, [&](std::int64_t index, const PixelBlock& part) {
    std::vector<Tally> ofPart(read.size());
    for (std::int32_t band = 0; band < part.Bands(); ++band)
      ofPart[static_cast<std::size_t>(band)].Add(part, band, part.Mask(band));
    const std::lock_guard lock(mutex);
    for (std::size_t band = 0; band < read.size(); ++band) read[band].Add(ofPart[band]);
    std::int32_t column = 0;
    for (const std::int64_t group : chosenGroups) {
      const PixelWindow from = groups.Window(group);
      CopyWindow(part, from.column, from.row, *out, column, static_cast<std::int32_t>(index) * from.height, from.width,
                 from.height);
      column += from.width;
    }
  });
}

// Returns the number of valid pixels in the band that has most of them.
std::int64_t CountValid(const PixelBlock& block) {
  std::int64_t largestCount = 0;
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    largestCount = std::max(largestCount, block.Mask(band).CountValidBits());
  return largestCount;
}

// Returns whether all parts can be read in a few seconds.
bool CanSearch(std::span<const ComPtr<Raster>> slices, const Tiling& tiling) {
  constexpr double mostStored = 1 << 30, mostComputed = 1 << 28;
  const double pixels = static_cast<double>(Area(tiling.count)) * static_cast<double>(Area(tiling.tile));
  const bool isComputed = slices[0]->view.bands.front().dataset->About().isComputed;
  return pixels * static_cast<double>(slices.size()) <= (isComputed ? mostComputed : mostStored);
}

// Returns at most `mostParts` of the parts that have valid pixels, at equal distances.
HRESULT FindFilledParts(std::span<const ComPtr<Raster>> slices, const Tiling& tiling, std::size_t mostParts,
                        std::vector<std::int64_t>& out) {
  std::vector<std::int64_t> all(static_cast<std::size_t>(Area(tiling.count)));
  std::iota(all.begin(), all.end(), 0);
  std::set<std::int64_t> filled;
  std::mutex mutex;
  RETURN_IF_FAILED(ForeachPart(slices, tiling, all, [&](std::int64_t index, const PixelBlock& part) {
    if (CountValid(part) == 0) return;
    const std::lock_guard lock(mutex);
    filled.insert(index % std::ssize(all));
  }));
  const std::vector<std::int64_t> found(filled.begin(), filled.end());
  const std::size_t count = std::min(mostParts, found.size());
  out.clear();
  for (std::size_t i = 0; i < count; ++i) out.push_back(found[(2 * i + 1) * found.size() / (2 * count)]);
  return S_OK;
}

// Reads about `pixels` pixels of rasters of the same size, like the slices of a cube, in their real type. Their order
// in the block has no meaning. `read` counts all pixels that were read for this, which are more.
HRESULT ReadSpreadSample(std::span<const ComPtr<Raster>> slices, std::int64_t pixels, ComPtr<PixelBlock>& out,
                         std::vector<Tally>& read) {
  const Raster& first = *slices[0];
  const Tiling tiling({first.view.grid.columns, first.view.grid.rows}, SizeOfPart(first));
  std::vector<std::int64_t> parts;
  RETURN_IF_FAILED(ChooseParts(first, tiling, slices.size(), parts));
  RETURN_IF_FAILED(SampleParts(slices, tiling, parts, pixels, out, read));

  // If the sample has hardly any valid pixels, searches the whole raster for parts that have some.
  constexpr std::int64_t fewestValid = 1 << 13;
  if (CountValid(*out) >= fewestValid || !CanSearch(slices, tiling)) return S_OK;
  RETURN_IF_FAILED(FindFilledParts(slices, tiling, parts.size(), parts));
  return parts.empty() ? S_OK : SampleParts(slices, tiling, parts, pixels, out, read);
}

// Returns the dataset's band whose values the view shows unchanged; null if there is none.
const BandOf* UnchangedBand(const Raster& raster, std::int32_t band) {
  if (band < 0 || band >= raster.BandCount() || raster.view.filter) return nullptr;
  const BandOf& source = raster.view.bands[static_cast<std::size_t>(band)];
  const rstPixelType stored = source.dataset->About().pixelType;
  return stored == raster.view.pixelType || Holds(raster.view.pixelType, stored) ? &source : nullptr;
}

bool HasSeveralVariables(const BandOf& band) {
  const ComPtr<MultidimensionalInfo>& slices = band.dataset->About().slices;
  return slices && slices->cube.variables.size() > 1;
}

// Returns whether the raster shows one of several slices. Statistics are stored for all slices of a variable together.
bool ShowsOneOfMany(const Raster& raster, const BandOf& band) {
  const ComPtr<MultidimensionalInfo>& slices = band.dataset->About().slices;
  return slices && raster.view.slicesAreFixed &&
         MatchSlices(slices->cube, {.entries = {{.variable = raster.view.slices.VariableName()}}})
                 .Slices(/*limit=*/2)
                 .size() > 1;
}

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
  return std::int64_t{raster.view.grid.columns} * raster.view.grid.rows * raster.SliceCount();
}

// Returns the largest cells at which a mosaic shows its items; 0 for all other datasets.
double LargestCellSize(const Raster& raster) {
  double smallest = 0, largest = 0;
  const auto dataset = Query<IMultiresolutionRasterDataset>(raster.view.Dataset());
  return dataset && Succeeded(dataset->GetCellSizeRange(&smallest, &largest)) ? largest : 0;
}

// Returns a window with cells of this size, in the middle of the grid.
Grid Middle(const Grid& grid, double cell) {
  constexpr double side = 1000;
  const double x = (grid.extent.xmin + grid.extent.xmax) / 2, y = (grid.extent.ymin + grid.extent.ymax) / 2;
  const double columns = std::clamp(std::floor(grid.extent.Width() / cell), 1.0, side);
  const double rows = std::clamp(std::floor(grid.extent.Height() / cell), 1.0, side);
  const double halfWidth = columns * cell / 2, halfHeight = rows * cell / 2;
  return {{x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight},
          static_cast<std::int32_t>(columns),
          static_cast<std::int32_t>(rows),
          grid.reference};
}

// Reads all pixels. The slices are stacked vertically in the block.
HRESULT ReadWhole(std::span<const ComPtr<Raster>> slices, ComPtr<PixelBlock>& out) {
  constexpr std::int32_t rowsAtOnce = 64;  // so that threads share the work
  const Grid& grid = slices[0]->view.grid;
  out = PixelBlock::Create(grid.columns, grid.rows * static_cast<std::int32_t>(slices.size()), slices[0]->BandCount(),
                           RealPixelType(slices[0]->view.pixelType));
  const auto copyTile = [&](std::size_t slice, std::int32_t, std::int32_t row, PixelBlock& tile) -> FinishTile {
    return [&, slice, row] {
      const std::int32_t first = static_cast<std::int32_t>(slice) * grid.rows + row;
      CopyWindow(tile, /*sourceColumn=*/0, /*sourceRow=*/0, *out, /*column=*/0, first, tile.Width(), tile.Height());
      return S_OK;
    };
  };
  return PrepareTiles(slices, /*window=*/{}, out->Type(), {grid.columns, rowsAtOnce}, copyTile);
}

HRESULT Summarize(const Raster& raster, const std::optional<Tails>& tails, std::vector<BandSummary>& out) {
  if (!IsReal(RealPixelType(raster.view.pixelType))) return E_PIXEL_TYPE;
  const ComPtr<Raster> source = raster.Copy();
  source->view.readsAllMosaicItems = true;
  const std::vector<ComPtr<Raster>> slices = source->EachSlice();
  ComPtr<PixelBlock> sample;
  std::vector<Tally> read;
  RETURN_IF_FAILED(SamplesAllPixels(raster) ? ReadWhole(slices, sample)
                                            : ReadSpreadSample(slices, samplePixels, sample, read));
  out = SummarizeBlock(*sample, tails);
  // All pixels that were read count for the range, not only those in the sample.
  for (std::size_t band = 0; band < read.size(); ++band) {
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
  // Declared statistics are valid for each slice, computed ones for all slices together.
  ComPtr<IRasterStatistics> stored = source->dataset->Statistics(source->index);
  if (!IsStated(stored)) {
    if (ShowsOneOfMany(raster, *source)) return false;
    if (HasSeveralVariables(*source)) stored = source->dataset->StatisticsOf(raster.view.slices.VariableName());
  }
  return stored && stored->get_Values(&out) == S_OK;
}

bool GetCountedStatistics(const Raster& raster, std::int32_t band, BandStatistics& out) {
  BandStatistics stored;
  if (!GetStoredStatistics(raster, band, stored) || stored.skipFactorX == 0) return false;  // 0: no pixels were read
  out = std::move(stored);
  return true;
}

bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out) {
  const BandOf* source = UnchangedBand(raster, band);
  if (!source) return false;
  const ComPtr<IRasterHistogram> stored = source->dataset->Histogram(source->index);
  if (!IsStated(stored) && (HasSeveralVariables(*source) || ShowsOneOfMany(raster, *source))) return false;
  return stored && Succeeded(stored->get_Values(&out)) && !out.counts.empty();
}

bool GetStoredHistogram(const Raster& raster, std::int32_t band, Tails tails, BandHistogram& out) {
  BandHistogram stored;
  if (!GetStoredHistogram(raster, band, stored) || IsTooCoarse(stored, raster.view.pixelType, tails)) return false;
  out = std::move(stored);
  return true;
}

std::optional<PixelRange> DeclaredBlackToWhite(const Raster& raster, std::int32_t band) {
  const BandFacts facts = raster.FactsOf(band);
  if (!facts.black || !facts.white || !(*facts.black < *facts.white)) return std::nullopt;
  return PixelRange{*facts.black, *facts.white};
}

bool SamplesAllPixels(const Raster& raster) { return CountPixels(raster) < 2 * samplePixels; }

std::vector<BandSummary> SummarizeBlock(const PixelBlock& block, const std::optional<Tails>& tails) {
  constexpr bool withHistograms = true;
  std::vector<BandSummary> summaries = ComputeSummaries(block, withHistograms);
  for (std::int32_t band = 0; tails && band < block.Bands(); ++band)
    if (BandHistogram& histogram = summaries[static_cast<std::size_t>(band)].histogram;
        IsTooCoarse(histogram, block.Type(), *tails))
      histogram = ComputeInnerHistogram(block, band, tails->low, tails->high);
  return summaries;
}

HRESULT SummarizeSample(const Input& input, const std::optional<Tails>& tails, std::vector<BandSummary>& out) {
  const HRESULT result = Guard([&]() -> HRESULT {
    const Raster& raster = *input.raster;
    RETURN_IF_FAILED(Summarize(raster, tails, out));
    const auto hasData = [](const BandSummary& band) { return band.statistics.isValid; };
    if (!SamplesAllPixels(raster) && !std::ranges::any_of(out, hasData))
      if (const double largest = LargestCellSize(raster); largest > 0) {
        const ComPtr<Raster> middle = raster.Copy();
        middle->view.grid = Middle(raster.view.grid, largest);
        RETURN_IF_FAILED(Summarize(*middle, tails, out));
      }
    const double pixelsForOne = static_cast<double>(CountPixels(raster)) / static_cast<double>(samplePixels);
    const auto skip = static_cast<std::int32_t>(std::lround(std::sqrt(std::max(pixelsForOne, 1.0))));
    for (BandSummary& band : out) band.statistics.skipFactorX = band.statistics.skipFactorY = skip;
    return S_OK;
  });
  if (Failed(result)) return ChainError(result, {}, input.argument, u"The raster's statistics cannot be computed.");
  return S_OK;
}

}  // namespace tovi
