#include "platform/host/stored/StoredStatistics.h"

#include <gdal_priv.h>

namespace tovi {
namespace {

std::int32_t SkipFactor(GDALRasterBand& band, const char* name) {
  const char* text = band.GetMetadataItem(name);
  return text ? std::max(std::atoi(text), 1) : 1;
}

// GDAL puts an integer into the middle of its bin; here it is the lower edge.
double LowerEdge(GDALRasterBand& band, const BandHistogram& histogram) {
  const bool hasBinForEach = histogram.high - histogram.low == static_cast<double>(histogram.counts.size());
  return hasBinForEach && !GDALDataTypeIsFloating(band.GetRasterDataType()) ? 0.5 : 0;
}

}  // namespace

StoredSummary ReadSummary(GDALRasterBand& band) {
  StoredSummary found;
  BandStatistics values{.isValid = true};
  if (band.GetStatistics(TRUE, FALSE, &values.minimum, &values.maximum, &values.mean, &values.standardDeviation) ==
      CE_None) {
    values.skipFactorX = SkipFactor(band, "STATISTICS_SKIPFACTORX");
    values.skipFactorY = SkipFactor(band, "STATISTICS_SKIPFACTORY");
    found.statistics = MakeStatistics(values);
  }

  BandHistogram histogram;
  int count = 0;
  GUIntBig* counts = nullptr;
  if (band.GetDefaultHistogram(&histogram.low, &histogram.high, &count, &counts, FALSE, nullptr, nullptr) == CE_None &&
      count > 0) {
    histogram.counts.assign(counts, counts + count);
    const double edge = LowerEdge(band, histogram);
    histogram.low += edge;
    histogram.high += edge;
    found.histogram = MakeHistogram(histogram);
  }
  CPLFree(counts);
  return found;
}

void WriteHistogram(IRasterHistogram& histogram, GDALRasterBand& band) {
  BandHistogram values;
  if (histogram.get_Values(&values) != S_OK || values.counts.empty()) return;
  const double edge = LowerEdge(band, values);
  std::vector<GUIntBig> counts(values.counts.begin(), values.counts.end());
  band.SetDefaultHistogram(values.low - edge, values.high - edge, static_cast<int>(counts.size()), counts.data());
}

}  // namespace tovi
