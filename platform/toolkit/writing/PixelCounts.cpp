#include "platform/toolkit/writing/PixelCounts.h"

#include <gdal_priv.h>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/stored/StoredStatistics.h"

namespace tovi {

static void CountValues(const PixelBlock& block, const BitMask& counted, ValueCounts& counts) {
  double numbers[pixelsPerRun];
  for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
    const std::int64_t count =
        GatherNumbers(block, /*band=*/0, counted, first, std::min(pixelsPerRun, block.Count() - first), numbers);
    for (const double *next = numbers, *const end = numbers + count; next != end;) {
      const double* const other = std::find_if(next, end, [value = *next](double number) { return number != value; });
      counts[*next] += other - next;
      next = other;
    }
  }
}

PixelCounts::PixelCounts(std::int32_t bands, std::vector<BandHistogram> histograms, bool countsClasses)
    : m_tallies(static_cast<std::size_t>(bands)), m_histograms(std::move(histograms)) {
  if (countsClasses) m_classes.emplace();
  for (BandHistogram& histogram : m_histograms) std::ranges::fill(histogram.counts, 0);
}

PixelCounts PixelCounts::EmptyCopy() const {
  PixelCounts counts;
  counts.m_tallies.resize(m_tallies.size());
  if (m_classes) counts.m_classes.emplace();
  for (const BandHistogram& histogram : m_histograms)
    counts.m_histograms.push_back({histogram.low, histogram.high, std::vector<double>(histogram.counts.size())});
  return counts;
}

void PixelCounts::Add(const PixelBlock& block, std::int32_t band, const BitMask& counted) {
  const auto index = static_cast<std::size_t>(band);
  m_tallies[index].Add(block, band, counted);
  if (m_classes && band == 0) CountValues(block, counted, *m_classes);
  if (m_histograms.empty() || m_histograms[index].counts.empty()) return;
  BandHistogram& histogram = m_histograms[index];
  const PixelRange range = m_tallies[index].Range();
  if (range.low < histogram.low || range.high > histogram.high) return;  // Finish will remove this histogram
  HistogramBins bins(histogram);
  double numbers[pixelsPerRun];
  for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun)
    bins.Add(numbers,
             GatherNumbers(block, band, counted, first, std::min(pixelsPerRun, block.Count() - first), numbers));
}

void PixelCounts::Add(const PixelCounts& part) {
  for (std::size_t band = 0; band < m_tallies.size(); ++band) m_tallies[band].Add(part.m_tallies[band]);
  for (std::size_t band = 0; band < m_histograms.size(); ++band)
    std::ranges::transform(m_histograms[band].counts, part.m_histograms[band].counts, m_histograms[band].counts.begin(),
                           std::plus());
  if (m_classes)
    for (const auto& [value, count] : *part.m_classes) (*m_classes)[value] += count;
}

void PixelCounts::Finish(bool countsMatchFile) {
  m_countsMatchFile = countsMatchFile;
  if (m_classes && !countsMatchFile) m_classes->clear();
  for (std::size_t band = 0; band < m_histograms.size(); ++band) {
    const auto [low, high] = m_tallies[band].Range();
    BandHistogram& histogram = m_histograms[band];
    const bool holdsAll = m_tallies[band].Count() > 0 && low >= histogram.low && high <= histogram.high;
    if (!holdsAll || !countsMatchFile) histogram.counts.clear();
  }
}

void PixelCounts::WriteStatistics(GDALDataset& file) const {
  if (!m_countsMatchFile) return;
  for (int band = 0; const Tally& tally : m_tallies) {
    GDALRasterBand& out = *file.GetRasterBand(++band);
    const BandStatistics counted = tally.Summarise();
    if (counted.isValid && !out.GetMetadataItem("STATISTICS_MEAN"))
      out.SetStatistics(counted.minimum, counted.maximum, counted.mean, counted.standardDeviation);
  }
}

void PixelCounts::WriteHistograms(GDALDataset& file) const {
  for (int band = 0; const BandHistogram& histogram : m_histograms) {
    ++band;
    if (!histogram.counts.empty()) WriteHistogram(*MakeHistogram(histogram), *file.GetRasterBand(band));
  }
}

}  // namespace tovi
