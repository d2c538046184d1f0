// What is counted in the pixels of a file while they are written: statistics, and where an earlier file had a
// histogram, how many pixels lie in its bins.
#pragma once

#include "platform/host/rasters/Tally.h"

class GDALDataset;

namespace tovi {

class PixelCounts {
 public:
  PixelCounts() = default;
  // With a histogram for each band or none; what these have counted is dropped.
  PixelCounts(std::int32_t bands, std::vector<BandHistogram> histograms);

  PixelCounts OfNothing() const;  // with the same bins. Others may add to these counts meanwhile.
  void Add(const PixelBlock& block, std::int32_t band, const BitMask& counted);
  void Add(const PixelCounts& part);

  std::vector<Tally>& Tallies() { return m_tallies; }
  const std::vector<Tally>& Tallies() const { return m_tallies; }

  // The end of counting. Drops the histograms that do not hold all pixels; nothing is stated where the file's pixels
  // are not those that were counted.
  void Settle(bool areOfFile);
  void WriteStatistics(GDALDataset& file) const;
  void WriteHistograms(GDALDataset& file) const;

 private:
  std::vector<Tally> m_tallies;  // of each band
  std::vector<BandHistogram> m_histograms;
  bool m_areOfFile = true;
};

}  // namespace tovi
