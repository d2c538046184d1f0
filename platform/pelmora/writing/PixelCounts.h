// What is counted in the pixels of a file while they are written: statistics, where an earlier file had a histogram,
// how many pixels lie in its bins, and where a table of classes tells it, how many each of them has.
#pragma once

#include "platform/host/rasters/Tally.h"
#include "platform/host/stored/AttributeTable.h"

class GDALDataset;

namespace tovi {

class PixelCounts {
 public:
  PixelCounts() = default;
  // With a histogram for each band or none; what these have counted is dropped.
  PixelCounts(std::int32_t bands, std::vector<BandHistogram> histograms, bool countsClasses);

  PixelCounts OfNothing() const;  // with the same bins. Others may add to these counts meanwhile.
  void Add(const PixelBlock& block, std::int32_t band, const BitMask& counted);
  void Add(const PixelCounts& part);

  std::vector<Tally>& Tallies() { return m_tallies; }
  const std::vector<Tally>& Tallies() const { return m_tallies; }
  const ValueCounts* Classes() const { return m_classes ? &*m_classes : nullptr; }

  // The end of counting. Drops the histograms that do not hold all pixels; nothing is stated where the file's pixels
  // are not those that were counted.
  void Settle(bool areOfFile);
  void WriteStatistics(GDALDataset& file) const;
  void WriteHistograms(GDALDataset& file) const;

 private:
  std::vector<Tally> m_tallies;  // of each band
  std::vector<BandHistogram> m_histograms;
  std::optional<ValueCounts> m_classes;  // of the first band
  bool m_areOfFile = true;
};

}  // namespace tovi
