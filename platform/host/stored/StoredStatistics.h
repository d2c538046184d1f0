// Statistics and histograms that somebody stored with a file, read without looking at a pixel.
#pragma once

#include "platform/host/rasters/Statistics.h"

class GDALRasterBand;

namespace tovi {

struct StoredSummary {
  ComPtr<IRasterStatistics> statistics;  // null when the file has none
  ComPtr<IRasterHistogram> histogram;
};

StoredSummary ReadSummary(GDALRasterBand& band);
void WriteHistogram(IRasterHistogram& histogram, GDALRasterBand& band);

}  // namespace tovi
