/*
 * Works on a histogram instead of pixels, so each value weighs as much as its count.
 * SummarizeStretched derives the mean, deviation and median from the weighted values, and Rebin
 * distributes the same counts over evenly spaced bins. BinCentres turns such bins back into
 * values.
 */
#include "functions/display/StretchedStatistics.h"

#include <numeric>

#include "platform/host/pixels/Store.h"

namespace tovi {

static double Median(std::span<const double> values, std::span<const double> counts, double total) {
  const double half = std::floor(total * 0.5);
  std::size_t bin = 0;
  // Stops at the first bin where the running count reaches half the total: counts {1, 2, 1} give
  // half = 2, and the running count goes from 1 to 3, so values[1] is returned. Needs at least one
  // bin.
  for (double running = counts[0]; running < half && bin + 1 < counts.size(); running += counts[bin]) ++bin;
  return values[bin];
}

static BandHistogram Rebin(std::span<const double> values, std::span<const double> counts, std::size_t bins) {
  const double low = std::min(values.front(), values.back()), high = std::max(values.front(), values.back());
  // Needs at least two bins. Values from 0 to 255 in 256 bins give a width of 1 and bounds of -0.5
  // and 255.5, so 255 lands at 255.5, which is truncated to bin 255.
  const double width = (high - low) / static_cast<double>(bins - 1);
  BandHistogram histogram{low - width / 2, high + width / 2, std::vector<double>(bins)};
  const Store intoBins = Store::TruncateClamp.Within({0, static_cast<double>(bins - 1)});
  for (std::size_t i = 0; i < values.size(); ++i) {
    const double bin = width > 0 ? (values[i] - histogram.low) / width : 0;  // a constant is counted in the first bin
    histogram.counts[StoreValue<std::uint32_t>(bin, intoBins)] += counts[i];
  }
  return histogram;
}

std::vector<double> BinCentres(const BandHistogram& histogram) {
  std::vector<double> centres(histogram.counts.size());
  const double length = histogram.high - histogram.low, bins = static_cast<double>(centres.size());
  for (std::size_t i = 0; i < centres.size(); ++i)
    centres[i] = histogram.low + (static_cast<double>(i) + 0.5) * length / bins;
  return centres;
}

BandSummary SummarizeStretched(std::span<const double> values, std::span<const double> counts, PixelRange range,
                               std::size_t bins) {
  // Caps the count, because a double beyond the range of int64 cannot be converted to it.
  constexpr double mostPixels = 0x1p62;
  const double total = std::accumulate(counts.begin(), counts.end(), 0.0);
  const double mean = std::inner_product(values.begin(), values.end(), counts.begin(), 0.0) / std::max(total, 1.0);
  double squares = 0;
  for (std::size_t i = 0; i < values.size(); ++i) squares += (values[i] - mean) * (values[i] - mean) * counts[i];
  const BandStatistics statistics{.isValid = true,
                                  .minimum = range.low,
                                  .maximum = range.high,
                                  .mean = mean,
                                  .standardDeviation = std::sqrt(squares / std::max(total - 1, 1.0)),
                                  .pixelCount = total > 0 ? static_cast<std::int64_t>(std::min(total, mostPixels)) : 0,
                                  .median = Median(values, counts, total)};
  return {statistics, Rebin(values, counts, bins)};
}

}  // namespace tovi
