/*
 * Combines the statistics and histograms of two sets of pixels without reading the pixels again.
 * The first MergeStatistics handles one band and uses AddBins for both histograms; the second one
 * calls it for each pair of bands and adds covariances if both sides have them. Means, variances
 * and covariances are weighted by the pixel counts and are exact, while the histogram is
 * approximate.
 */
#include "platform/toolkit/kernels/MergedStatistics.h"

namespace tovi {

// Moves the whole count of a bin to the bin that contains its centre, so no pixel is lost. From
// five bins over 0 to 10 into five over 0 to 20, bin 2 has its centre at 5 and goes to floor(5 /
// 4) = 1. Neither histogram may be empty.
static void AddBins(const BandHistogram& from, BandHistogram& to) {
  const double fromWidth = (from.high - from.low) / static_cast<double>(from.counts.size());  // of a bin
  const double toWidth = (to.high - to.low) / static_cast<double>(to.counts.size());
  const double lastBin = static_cast<double>(to.counts.size() - 1);
  for (std::size_t bin = 0; bin < from.counts.size(); ++bin) {
    const double centre = from.low + (static_cast<double>(bin) + 0.5) * fromWidth;
    // If all values are equal, the bins have no width and everything goes to the first one.
    const double place = toWidth > 0 ? std::clamp(std::floor((centre - to.low) / toWidth), 0.0, lastBin) : 0;
    to.counts[static_cast<std::size_t>(place)] += from.counts[bin];
  }
}

static bool HasCovariances(std::span<const BandSummary> bands) {
  return std::ranges::all_of(bands, [&](const BandSummary& band) {
    return band.statistics.isValid && band.statistics.pixelCount > 0 &&
           band.statistics.covariances.size() >= bands.size();
  });
}

bool MergeStatistics(const BandSummary& a, const BandSummary& b, BandSummary& out) {
  const BandStatistics &first = a.statistics, &second = b.statistics;
  for (const BandSummary* part : {&a, &b})
    if (!part->statistics.isValid || part->statistics.pixelCount <= 0 || part->histogram.counts.empty()) return false;
  const double n1 = static_cast<double>(first.pixelCount), n2 = static_cast<double>(second.pixelCount), n = n1 + n2;
  const double meanDifference = second.mean - first.mean;
  // The spread between the two means adds to the spread within the parts. Two equally large parts
  // without any deviation and with means 2 and 6 give 1/4 * 16 = 4, so the standard deviation is
  // 2.
  const double variance = (n1 * first.standardDeviation * first.standardDeviation +
                           n2 * second.standardDeviation * second.standardDeviation) /
                              n +
                          n1 * n2 / (n * n) * meanDifference * meanDifference;
  BandSummary merged;
  merged.statistics = {.isValid = true,
                       .minimum = std::min(first.minimum, second.minimum),
                       .maximum = std::max(first.maximum, second.maximum),
                       .mean = (n1 * first.mean + n2 * second.mean) / n,
                       .standardDeviation = std::sqrt(variance),
                       .skipFactorX = std::max(first.skipFactorX, second.skipFactorX),
                       .skipFactorY = std::max(first.skipFactorY, second.skipFactorY),
                       .pixelCount = first.pixelCount + second.pixelCount};
  merged.histogram.low = std::min(a.histogram.low, b.histogram.low);
  merged.histogram.high = std::max(a.histogram.high, b.histogram.high);
  merged.histogram.counts.resize(std::max(a.histogram.counts.size(), b.histogram.counts.size()));
  AddBins(a.histogram, merged.histogram);
  AddBins(b.histogram, merged.histogram);
  // Assigned last, so `out` may be one of the inputs, and stays unchanged if they can't be merged.
  out = std::move(merged);
  return true;
}

std::vector<BandSummary> MergeStatistics(std::span<const BandSummary> a, std::span<const BandSummary> b) {
  const std::size_t bands = std::min(a.size(), b.size());
  std::vector<BandSummary> merged(bands);
  bool areMerged = true;
  // Goes on after a band that can't be merged. That band keeps an empty summary, and then no band
  // gets covariances.
  for (std::size_t band = 0; band < bands; ++band) areMerged &= MergeStatistics(a[band], b[band], merged[band]);
  if (!areMerged || !HasCovariances(a) || !HasCovariances(b)) return merged;
  for (std::size_t i = 0; i < bands; ++i)
    for (std::size_t j = 0; j < bands; ++j) {
      const BandStatistics &one = a[i].statistics, &other = b[i].statistics;
      const double n1 = static_cast<double>(one.pixelCount), n2 = static_cast<double>(other.pixelCount), n = n1 + n2;
      // Both differences are second minus first, so the sign is right if the bands shift in
      // opposite directions: 2 and -3 with equal counts add -6 / 4 = -1.5.
      const double meanDifferences = (other.mean - one.mean) * (b[j].statistics.mean - a[j].statistics.mean);
      merged[i].statistics.covariances.push_back((n1 * one.covariances[j] + n2 * other.covariances[j]) / n +
                                                 n1 * n2 / (n * n) * meanDifferences);
    }
  return merged;
}

}  // namespace tovi
