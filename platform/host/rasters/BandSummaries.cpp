/*
 * Computes statistics, covariances and histograms of bands, from the tiles of a raster or from a
 * block in memory. Both routes hand Summarize a function that visits the blocks, and it feeds
 * their values to tallies and bins. The bins of types with more than 8 bits depend on the minimum
 * and maximum from the first pass, so their pixels are visited again. The sampled version shrinks
 * a copy of the view and then takes the raster route, while the inner histogram picks its range by
 * percentiles.
 */
#include "platform/host/rasters/BandSummaries.h"

#include "platform/host/pixels/Moments.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Tally.h"
#include "platform/host/rasters/Tiles.h"

namespace tovi {

constexpr TileSize tile{1024, 1024};
constexpr std::size_t maximumBins = 2048;
constexpr std::int32_t mostBandsWithCovariances = 16;  // the cost grows with the square

// Creates the bins of a band with a known range. Types of up to 8 bits do not need it.
static BandHistogram MakeBins(rstPixelType type, const BandStatistics& statistics) {
  PixelRange range{statistics.minimum, statistics.maximum};
  // Statistics are not looked at for these types, so their bins can be made before any pixel is
  // read. The comparison relies on the order of the enumerators.
  if (type <= rstS8) range = QueryMinMax(type);
  else if (statistics.pixelCount == 0) return {0, 0, {0.0}};  // a single bin without pixels
  // Integers from 10 to 12 get 12 - 10 + 1 = 3 bins over [10, 13). A range from 0 to 2047 still
  // qualifies, one from 0 to 2048 does not.
  if (IsInteger(type) && range.high - range.low < static_cast<double>(maximumBins))
    return {range.low, range.high + 1, std::vector<double>(static_cast<std::size_t>(range.high - range.low) + 1)};
  // Written as a negation so that NaN ends here too. A single bin, for which Find does not divide,
  // also serves constant values and differences that overflow.
  if (!(range.high > range.low) || !std::isfinite(range.high - range.low)) return {range.low, range.high, {0.0}};
  return {range.low, range.high, std::vector<double>(maximumBins)};
}

using VisitBlock = FunctionRef<void(const PixelBlock&)>;

// Summarises the pixels of all blocks. `visitBlocks` is called once for each pass, and passes the blocks to its
// argument.
static HRESULT Summarize(std::int32_t bands, rstPixelType type, bool secondPass,
                         FunctionRef<HRESULT(VisitBlock)> visitBlocks, std::vector<BandSummary>& out) {
  std::vector<BandSummary> all(static_cast<std::size_t>(bands));
  std::vector<Tally> tallies(all.size());
  std::optional<Moments> moments;  // for the first pass
  if (bands > 1 && bands <= mostBandsWithCovariances) moments.emplace(bands);
  const auto visitValues = [&](auto&& use) {
    return visitBlocks([&](const PixelBlock& block) {
      // Moments takes the whole block, since a covariance pairs bands at the same pixel. The
      // values below go band by band, in runs that fit the buffer.
      if (moments) moments->Add(block);
      double values[pixelsPerRun];
      for (std::int32_t band = 0; band < block.Bands(); ++band)
        for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
          const auto count = GatherNumbers(block, band, block.Mask(band), first,
                                           std::min(pixelsPerRun, block.Count() - first), values);
          if (count > 0) use(static_cast<std::size_t>(band), values, count);
        }
    });
  };

  std::vector<HistogramBins> bins;
  const auto makeBins = [&] {
    for (BandSummary& band : all) {
      band.histogram = MakeBins(type, band.statistics);
      // The entry refers to a histogram inside `all`, so `all` must not be resized while the bins
      // are in use.
      bins.emplace_back(band.histogram);
    }
  };
  const bool needsOnePass = type <= rstS8;  // because the range is that of the type
  if (needsOnePass) makeBins();
  RETURN_IF_FAILED(visitValues([&](std::size_t band, const double* values, std::int64_t count) {
    tallies[band].Add(values, count);
    if (needsOnePass) bins[band].Add(values, count);
  }));
  const BandMatrix covariances = moments ? moments->Summarise().covariance : BandMatrix(all.size());
  // Without this, visitValues would feed the blocks to the moments again in the second pass.
  moments.reset();
  for (std::size_t band = 0; band < all.size(); ++band) {
    // MakeBins reads the minimum, maximum and pixel count from here, so this has to come before
    // the second pass.
    all[band].statistics = tallies[band].Summarise();
    all[band].statistics.covariances = covariances[band];
  }
  if (secondPass && !needsOnePass) {
    makeBins();
    const HRESULT result =
        visitValues([&](std::size_t band, const double* values, std::int64_t count) { bins[band].Add(values, count); });
    if (Failed(result)) return result == E_CANCELLED ? result : E_HISTOGRAMS;
  }
  out = std::move(all);
  return S_OK;
}

// Returns the value at this percentile, if the values are sorted by `order`. Rearranges them.
template <class Order>
static double FindPercentile(std::vector<double>& values, double percent, Order order) {
  const auto count = static_cast<double>(values.size());
  // For 200 values and 2 percent the rank is 4, so four values precede the result in this order.
  // 100 percent is held at the last index, and a negative or NaN percentage gives the first.
  // `values` must not be empty.
  const double rank = percent > 0 ? std::min(count * percent / 100, count - 1) : 0;
  const auto found = values.begin() + static_cast<std::ptrdiff_t>(rank);
  std::ranges::nth_element(values, found, order);
  return *found;
}

HistogramBins::HistogramBins(BandHistogram& histogram)
    : m_histogram(histogram),
      m_last(histogram.counts.size() - 1),
      m_step((histogram.high - histogram.low) / static_cast<double>(histogram.counts.size())) {}

void HistogramBins::Add(const double* values, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) ++m_histogram.counts[Find(values[i])];
}

// Expects a value from `low` to `high`, as a smaller one has no valid unsigned index. Callers
// ensure this by the range of the type, by the minimum and maximum of the same values, or by
// clamping.
std::size_t HistogramBins::Find(double value) const {
  if (m_last == 0) return 0;  // the only bin may have an infinite width
  // With 2048 bins from 0 to 4096 the step is 2, and 4096 / 2 = 2048 is one too far, so the upper
  // edge goes to bin 2047.
  std::size_t bin = std::min(static_cast<std::size_t>((value - m_histogram.low) / m_step), m_last);
  if (value < Edge(bin)) --bin;  // the division may round across an edge
  else if (bin < m_last && value >= Edge(bin + 1)) ++bin;
  return bin;
}

HRESULT ComputeSummaries(const Raster& raster, std::span<const double> ignored, bool secondPass,
                         std::vector<BandSummary>& out) {
  const rstPixelType type = RealPixelType(raster.view.pixelType);  // unknown types and records stay what they are
  if (!IsReal(type)) return E_PIXEL_TYPE;
  const std::vector<ComPtr<Raster>> slices = raster.Copy()->EachSlice();
  const Grid& grid = raster.view.grid;
  const bool isOneBlock = slices.size() == 1 && grid.columns <= tile.width && grid.rows <= tile.height;
  ComPtr<PixelBlock> onlyBlock;  // cached for the second pass if there is only one
  const auto visitBlocks = [&](VisitBlock visit) -> HRESULT {
    // The ignored values were already masked in this block during the first pass.
    if (onlyBlock) {
      visit(*onlyBlock);
      return S_OK;
    }
    const auto prepare = [&](std::size_t, std::int32_t, std::int32_t, PixelBlock& block) -> FinishTile {
      for (std::int32_t band = 0; band < block.Bands(); ++band)
        for (const double value : ignored) MaskValue(block, band, value, /*hasValue=*/true, /*nanToo=*/false);
      // Masking touches this tile's block alone, but the visit changes bins that the tiles share,
      // without a lock. So these finishing steps must not overlap.
      return [&] {
        visit(block);
        if (isOneBlock) onlyBlock = &block;
        return S_OK;
      };
    };
    return PrepareTiles(slices, /*window=*/{}, type, tile, prepare);
  };
  RETURN_IF_FAILED(Guard([&] { return Summarize(raster.BandCount(), type, secondPass, visitBlocks, out); }));
  // Covariances are listed by the dataset's bands, so they need all of these in order.
  const bool inDatasetOrder =
      raster.view.Dataset() && ListOf(raster.view.bands, &BandOf::index) == ListOf(raster.BandCount(), std::identity());
  for (BandSummary& band : out)
    if (!inDatasetOrder) band.statistics.covariances.clear();
  return S_OK;
}

std::vector<BandSummary> ComputeSummaries(const PixelBlock& block, bool secondPass) {
  const auto visitBlocks = [&](VisitBlock visit) -> HRESULT {
    visit(block);
    return S_OK;
  };
  std::vector<BandSummary> summaries;
  // The result needs no check, because the lambda above returns S_OK and Summarize has no other
  // failure to return.
  Summarize(block.Bands(), block.Type(), secondPass, visitBlocks, summaries);
  return summaries;
}

HRESULT ComputeSummaries(const Raster& raster, const Sampling& sampling, std::vector<BandSummary>& out) {
  if (sampling.skipX < 1 || sampling.skipY < 1) return E_INVALIDARG;
  const ComPtr<Raster> sample = raster.Copy();
  RasterView& view = sample->view;
  // 1000 columns with a factor of 3 become 333. 2 columns with a factor of 5 would become 0, so at
  // least 1 is kept.
  view.grid.columns = std::max(view.grid.columns / sampling.skipX, 1);
  view.grid.rows = std::max(view.grid.rows / sampling.skipY, 1);
  if (sampling.skipX > 1 || sampling.skipY > 1) view.resampling = rstNearest;  // takes pixels instead of means
  RETURN_IF_FAILED(ComputeSummaries(*sample, sampling.ignored, sampling.secondPass, out));
  for (BandSummary& band : out) {
    band.statistics.skipFactorX = sampling.skipX;
    band.statistics.skipFactorY = sampling.skipY;
    band.statistics.ignoredValues = sampling.ignored;
  }
  return S_OK;
}

BandHistogram ComputeInnerHistogram(const PixelBlock& block, std::int32_t band, double lowPercent, double highPercent) {
  std::vector<double> values(static_cast<std::size_t>(block.Count()));
  values.resize(
      static_cast<std::size_t>(GatherNumbers(block, band, block.Mask(band), 0, block.Count(), values.data())));
  if (values.empty()) return MakeBins(block.Type(), {});

  const double low = FindPercentile(values, lowPercent, std::less());
  // For the values 0 to 99 and 40 percent at both ends, low is 40 and high is 59. The integer
  // margin is floor(19 / 2) = 9, which gives the range 31 to 68. If the percentages overlap, high
  // is raised to low. Types that are not integers halve before subtracting, so that the difference
  // cannot overflow.
  const double high = std::max(low, FindPercentile(values, highPercent, std::greater()));
  // The margin makes a stored histogram usable for somewhat smaller percentages.
  const double margin = IsInteger(block.Type()) ? std::floor((high - low) / 2) : high / 2 - low / 2;
  const auto [minimum, maximum] = std::ranges::minmax(values);
  const PixelRange range{std::max(low - margin, minimum), std::min(high + margin, maximum)};
  // HistogramBins needs values within its range, and clamping instead of dropping keeps the outer
  // pixels in the total.
  for (double& value : values) value = std::clamp(value, range.low, range.high);
  BandHistogram histogram =
      MakeBins(block.Type(), {.minimum = range.low, .maximum = range.high, .pixelCount = std::ssize(values)});
  HistogramBins(histogram).Add(values.data(), std::ssize(values));
  return histogram;
}

}  // namespace tovi
