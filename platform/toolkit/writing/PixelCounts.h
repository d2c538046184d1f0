// Counts the pixels of a file while they are written: statistics, the histogram if an earlier file had one, and the
// number of pixels in each class if the table of classes contains it.
#pragma once

#include "platform/host/rasters/Tally.h"
#include "platform/host/stored/AttributeTable.h"

class GDALDataset;

namespace tovi {

class PixelCounts {
 public:
  PixelCounts() = default;
  // Pass a histogram for each band, or none. Their old counts are ignored.
  PixelCounts(std::int32_t bands, std::vector<BandHistogram> histograms, bool countsClasses);

  // Returns an object with the same bins, whose counts are all 0. Thread-safe, because it does not read the counts.
  PixelCounts EmptyCopy() const;
  void Add(const PixelBlock& block, std::int32_t band, const BitMask& counted);  // only the pixels in the mask
  void Add(const PixelCounts& part);

  const std::vector<Tally>& Tallies() const { return m_tallies; }
  const ValueCounts* Classes() const { return m_classes ? &*m_classes : nullptr; }

  // Call it after counting. Removes histograms that do not include all pixels. If the file has other pixels than those
  // that were counted, no statistics are written.
  void Finish(bool countsMatchFile);
  void WriteStatistics(GDALDataset& file) const;
  void WriteHistograms(GDALDataset& file) const;

 private:
  std::vector<Tally> m_tallies;  // of each band
  std::vector<BandHistogram> m_histograms;
  std::optional<ValueCounts> m_classes;  // of the first band
  bool m_countsMatchFile = true;
};

}  // namespace tovi
