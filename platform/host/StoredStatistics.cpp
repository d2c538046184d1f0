/*
 * Turns the statistics and the histogram that GDAL already has for a band into objects, without
 * asking it to compute any; either one stays unset if GDAL has none.
 */
#include "platform/host/StoredStatistics.h"

#include <gdal_priv.h>

namespace tovi {
namespace {

std::int32_t SkipFactor(GDALRasterBand& band, const char* name) {
  const char* text = band.GetMetadataItem(name);
  // Missing, zero, negative or non-numeric text all give 1, since atoi returns 0 for text without
  // a number.
  return text ? std::max(std::atoi(text), 1) : 1;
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
    // GDAL puts a value into the middle of its bin; here it is the lower edge.
    const bool holdsIntegers = !GDALDataTypeIsFloating(band.GetRasterDataType());
    // For 256 bins of bytes, GDAL gives -0.5 to 255.5, which becomes 0 to 256.
    if (holdsIntegers && histogram.high - histogram.low == count) histogram.low += 0.5, histogram.high += 0.5;
    found.histogram = MakeHistogram(histogram);
  }
  CPLFree(counts);
  return found;
}

}  // namespace tovi
