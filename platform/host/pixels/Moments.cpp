#include "platform/host/pixels/Moments.h"

#include <numeric>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Uses several running sums, so that the loops vectorise. For whole numbers, the order does not change the result.
constexpr std::int64_t lanes = 8;

ALSO_FOR_AVX2 double Dot(const double* a, const double* b, std::int64_t count) {
  double sums[lanes] = {};
  std::int64_t i = 0;
  for (; i + lanes <= count; i += lanes)
    for (std::int64_t lane = 0; lane < lanes; ++lane) sums[lane] += a[i + lane] * b[i + lane];
  for (; i < count; ++i) sums[0] += a[i] * b[i];
  return std::accumulate(sums, sums + lanes, 0.0);
}

ComPtr<PixelBlock> ValidInAllBands(const PixelBlock& block) {
  auto valid = PixelBlock::Create(block.Width(), block.Height(), /*bands=*/1, rstU8);
  BitMask mask = valid->Mask(0);
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    mask.Intersect(block.Mask(band));
    for (std::int64_t first = 0; !IsInteger(block.Type()) && first < block.Count(); first += pixelsPerRun) {
      double values[pixelsPerRun];
      const std::int64_t count = std::min(pixelsPerRun, block.Count() - first);
      LoadPixels(block, band, first, count, values);
      for (std::int64_t i = 0; i < count; ++i)
        if (std::isnan(values[i])) mask.SetInvalid(first + i);
    }
  }
  return valid;
}

Moments::Moments(std::int32_t bands) : m_sums(static_cast<std::size_t>(bands)), m_products(m_sums.size(), m_sums) {}

void Moments::Add(const PixelBlock& block) { Add(block, ValidInAllBands(block)->Mask(0)); }

void Moments::Add(const PixelBlock& block, const BitMask& counted) {
  const std::size_t bands = m_sums.size();
  std::vector<std::vector<double>> values(bands, std::vector<double>(pixelsPerRun));
  const std::vector<double> ones(pixelsPerRun, 1);
  m_count += static_cast<long double>(counted.CountValidBits());
  for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
    const std::int64_t count = std::min(pixelsPerRun, block.Count() - first);
    const bool isWhole = counted.AllValid(first, count);
    for (std::size_t a = 0; a < bands; ++a) {
      double* const run = values[a].data();
      LoadPixels(block, static_cast<std::int32_t>(a), first, count, run);
      for (std::int64_t i = 0; !isWhole && i < count; ++i)
        if (!counted.IsValid(first + i)) run[i] = 0;
      m_sums[a] += Dot(run, ones.data(), count);
      for (std::size_t b = 0; b <= a; ++b) m_products[a][b] += Dot(run, values[b].data(), count);
    }
  }
}

void Moments::Add(const Moments& other) {
  m_count += other.m_count;
  for (std::size_t a = 0; a < m_sums.size(); ++a) {
    m_sums[a] += other.m_sums[a];
    for (std::size_t b = 0; b <= a; ++b) m_products[a][b] += other.m_products[a][b];
  }
}

Distribution Moments::Summarise() const {
  const std::vector<double> zeros(m_sums.size());
  Distribution result{zeros, BandMatrix(zeros.size(), zeros)};
  if (m_count == 0) return result;
  for (std::size_t a = 0; a < zeros.size(); ++a) {
    result.means[a] = static_cast<double>(m_sums[a] / m_count);
    // In this order, the variance of a constant band is exactly 0.
    for (std::size_t b = 0; b <= a; ++b)
      result.covariance[a][b] = result.covariance[b][a] =
          static_cast<double>((m_count * m_products[a][b] - m_sums[a] * m_sums[b]) / (m_count * m_count));
  }
  return result;
}

}  // namespace tovi
