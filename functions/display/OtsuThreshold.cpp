#include "functions/display/OtsuThreshold.h"

#include <numeric>

#include "functions/display/StretchedStatistics.h"

namespace tovi {

double OtsuThreshold(const BandHistogram& histogram) {
  const std::vector<double>& counts = histogram.counts;
  const std::vector<double> centres = BinCentres(histogram);
  const double count = std::accumulate(counts.begin(), counts.end(), 0.0);
  const double sum = std::inner_product(counts.begin(), counts.end(), centres.begin(), 0.0);
  double threshold = noThreshold, best = 0, lowerCount = 0, lowerSum = 0;
  for (std::size_t bin = 0; bin < counts.size(); ++bin) {
    lowerCount += counts[bin];
    if (lowerCount <= 0) continue;
    const double upperCount = count - lowerCount;
    if (upperCount <= 0) break;
    lowerSum += centres[bin] * counts[bin];
    const double distance = lowerSum / lowerCount - (sum - lowerSum) / upperCount;
    const double variance = lowerCount * upperCount * (distance * distance);
    if (variance > best) {
      best = variance;
      threshold = centres[bin];
    }
  }
  return threshold;
}

}  // namespace tovi
