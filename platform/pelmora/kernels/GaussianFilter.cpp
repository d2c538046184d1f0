#include "platform/pelmora/kernels/GaussianFilter.h"

#include <numeric>

#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

using Row = std::vector<double>;

// sums += weight · values, for a whole row: the one loop in which the time goes.
void Add(double weight, const double* values, Row& sums) {
  double* to = sums.data();
  for (std::size_t i = 0; i < sums.size(); ++i) to[i] += weight * values[i];
}

// Weighted means of one direction. Where nothing is missing the sum of the weights is always the same number, so that
// a pixel's value does not depend on holes elsewhere in its block.
class Weights {
 public:
  explicit Weights(std::span<const double> weights)
      : m_sum(std::accumulate(weights.begin(), weights.end(), 0.0)), m_scale(1 / m_sum) {}

  void Divide(Row& sums) const {
    for (double& sum : sums) sum *= m_scale;
  }
  void Divide(Row& sums, const Row& found) const {
    for (std::size_t i = 0; i < sums.size(); ++i) sums[i] = found[i] == m_sum ? sums[i] * m_scale : sums[i] / found[i];
  }

 private:
  double m_sum, m_scale;
};

}  // namespace

std::vector<double> GaussianWeights(double sigma, std::int32_t radius) {
  std::vector<double> weights;
  const double scale = sigma > 0 ? 1 / (2 * sigma * sigma) : 0;
  for (std::int32_t i = -radius; i <= radius; ++i) weights.push_back(std::exp(-(i * scale) * i));
  return weights;
}

void SmoothBand(const BandOfBlock& source, std::span<const double> across, std::span<const double> down, double factor,
                PixelBlock& out, std::int32_t band, const Store& rule) {
  const std::int32_t width = source.block.Width(), columns = out.Width();
  const BitMask mask = source.block.Mask(source.band);
  const bool whole = mask.AllValid();
  out.Mask(band).Copy(mask, 0, 0, (width - columns) / 2, (source.block.Height() - out.Height()) / 2, columns,
                      out.Height());
  const Weights rightLeft(across), upDown(down);

  ParallelRows(out.Height(), [&](std::int32_t first, std::int32_t end) {
    // The source's rows under the weights, in turn; where pixels are missing, zeros and a row that tells which.
    struct Line {
      Row values, present;
    };
    std::vector<Line> lines(down.size(), {Row(width), Row(whole ? 0 : width)});
    const auto load = [&](std::int32_t row) {
      Line& line = lines[static_cast<std::size_t>(row) % lines.size()];
      const std::int64_t start = std::int64_t{row} * width;
      LoadPixels(source.block, source.band, start, width, line.values.data());
      for (std::size_t i = 0; i < line.present.size(); ++i) {
        line.present[i] = mask.IsValid(start + static_cast<std::int64_t>(i));
        if (line.present[i] == 0) line.values[i] = 0;
      }
    };
    const auto reach = static_cast<std::int32_t>(down.size()) - 1;
    for (std::int32_t row = first; row < first + reach; ++row) load(row);

    Row means(width), found(whole ? 0 : width), results(columns), resultsFound(whole ? 0 : columns);
    for (std::int32_t row = first; row < end; ++row) {
      load(row + reach);
      for (Row* sums : {&means, &found, &results, &resultsFound}) std::fill(sums->begin(), sums->end(), 0.0);
      for (std::size_t i = 0; i < down.size(); ++i) {
        const Line& line = lines[(static_cast<std::size_t>(row) + i) % lines.size()];
        Add(down[i], line.values.data(), means);
        Add(down[i], line.present.data(), found);
      }
      if (whole) {
        upDown.Divide(means);
      } else {
        upDown.Divide(means, found);
        for (std::size_t i = 0; i < found.size(); ++i) {  // a column without a pixel takes no part
          if (found[i] == 0) means[i] = 0;
          else found[i] = 1;
        }
      }
      for (std::size_t i = 0; i < across.size(); ++i) {
        Add(across[i], means.data() + i, results);
        if (!whole) Add(across[i], found.data() + i, resultsFound);
      }
      if (whole) rightLeft.Divide(results);
      else rightLeft.Divide(results, resultsFound);
      for (double& result : results) result *= factor;
      StorePixels(results.data(), out, band, std::int64_t{row} * columns, columns, rule);
    }
  });
}

}  // namespace tovi
