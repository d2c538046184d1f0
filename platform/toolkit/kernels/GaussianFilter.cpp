/*
 * Smooths with two one-dimensional passes and divides by the weights of the valid pixels found, so
 * gaps do not darken their surroundings. SmoothBand copies the mask, then gives each range of
 * output rows its own RowSmoother. Add spreads one source row over all output rows within its
 * reach; once a later row is out of reach, CloseFirstRow divides the column sums, sums along the
 * row and stores the result. Rows must therefore arrive from top to bottom, and Finish must follow
 * the last one.
 */
#include "platform/toolkit/kernels/GaussianFilter.h"

#include <numeric>

#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

using Numbers = std::vector<double>;

// Adds weight · values to the sums of a whole row. Most of the time is spent in this loop.
ALSO_FOR_AVX2 void AddWeighted(double weight, const double* values, Numbers& sums) {
  double* to = sums.data();
  for (std::size_t i = 0; i < sums.size(); ++i) to[i] += weight * values[i];
}

// Sets invalid pixels to 0 in both rows, beginning with pixel `start` of the mask. Most rows have few of them, so whole
// stretches are skipped.
void ZeroInvalidPixels(const BitMask& mask, std::int64_t start, Numbers& values, Numbers& present) {
  constexpr std::int64_t stretch = 128;
  for (std::int64_t first = 0; first < std::ssize(values); first += stretch) {
    const std::int64_t end = std::min(first + stretch, std::ssize(values));
    if (mask.AllValid(start + first, end - first)) continue;
    for (std::int64_t i = first; i < end; ++i)
      if (!mask.IsValid(start + i)) values[static_cast<std::size_t>(i)] = present[static_cast<std::size_t>(i)] = 0;
  }
}

// Computes weighted means in one direction. Without missing pixels, the sum of the weights is always the same number,
// so a pixel's value does not depend on gaps elsewhere in its block.
class Weights {
 public:
  explicit Weights(std::span<const double> weights)
      : m_sum(std::accumulate(weights.begin(), weights.end(), 0.0)), m_scale(1 / m_sum) {}

  double Sum() const { return m_sum; }
  void Divide(Numbers& sums) const {
    for (double& sum : sums) sum *= m_scale;
  }
  // `found` contains the sums of the weights of valid pixels.
  void Divide(Numbers& sums, const Numbers& found) const {
    // The exact comparison works because the weights are added in the same order as for m_sum, and
    // so round alike. A complete window then uses the same multiplication as the other overload.
    // Without any valid pixel this is 0 / 0, so callers must replace or ignore the NaN.
    for (std::size_t i = 0; i < sums.size(); ++i) sums[i] = found[i] == m_sum ? sums[i] * m_scale : sums[i] / found[i];
  }

 private:
  double m_sum, m_scale;
};

}  // namespace

std::vector<double> GaussianWeights(double sigma, std::int32_t radius) {
  std::vector<double> weights;
  // If sigma is not positive, all weights become 1, which gives a plain mean. For sigma 1 and
  // radius 1, the scale is 0.5 and the weights are about 0.607, 1 and 0.607.
  const double scale = sigma > 0 ? 1 / (2 * sigma * sigma) : 0;
  for (std::int32_t i = -radius; i <= radius; ++i) weights.push_back(std::exp(-(i * scale) * i));
  return weights;
}

RowSmoother::RowSmoother(const Smoothing& smoothing, PixelBlock& out, std::int32_t band, std::int32_t first,
                         std::int32_t end)
    : m_smoothing(smoothing),
      m_out(out),
      m_band(band),
      m_nextRow(first),
      m_endRow(end),
      m_values(static_cast<std::size_t>(out.Width()) + smoothing.across.size() - 1),
      m_present(m_values.size()) {}

void RowSmoother::OpenRowsThrough(std::int32_t last) {
  for (; m_nextRow <= last && m_nextRow < m_endRow; ++m_nextRow) {
    // Rows without needed pixels are never opened, so the rows in the queue need not be
    // consecutive.
    if (m_smoothing.needed && (*m_smoothing.needed)[static_cast<std::size_t>(m_nextRow)].empty()) continue;
    Sums& sums = m_unfinishedRows.emplace_back(std::move(m_recycledSums));
    sums.row = m_nextRow;
    // Recycled sums still contain the means of a finished row, so they must be cleared.
    sums.values.assign(m_values.size(), 0);
    sums.weights.clear();
    sums.weight = 0;
  }
}

// After opening and closing rows, those left in the queue are at most one radius away from `row`,
// which keeps the index into the weights in range.
void RowSmoother::Add(const BandOfBlock& source, std::int32_t sourceRow, std::int32_t row) {
  const auto radius = static_cast<std::int32_t>(m_smoothing.down.size() / 2);
  OpenRowsThrough(row + radius);
  while (!m_unfinishedRows.empty() && m_unfinishedRows.front().row + radius < row) CloseFirstRow();
  if (m_unfinishedRows.empty()) return;

  const std::int64_t width = std::ssize(m_values), start = sourceRow * width;
  const BitMask mask = source.block.Mask(source.band);
  const bool isWhole = mask.AllValid(start, width);
  LoadPixels(source.block, source.band, start, width, m_values.data());
  std::fill(m_present.begin(), m_present.end(), 1.0);
  // A zero in both rows removes the pixel from the sum and from the weight it is divided by.
  if (!isWhole) ZeroInvalidPixels(mask, start, m_values, m_present);

  for (Sums& sums : m_unfinishedRows) {
    // With radius 2, source row 7 has weight 4 for output row 5 and weight 0 for output row 9. So
    // each output row adds its weights in ascending order.
    const double weight = m_smoothing.down[static_cast<std::size_t>(std::int64_t{row} - sums.row + radius)];
    AddWeighted(weight, m_values.data(), sums.values);
    // Until now every column had the same weight, so the columns start with it. This must happen
    // before the current row's weight is added to it below. While the vector is empty, the next
    // call does nothing.
    if (!isWhole && sums.weights.empty()) sums.weights.assign(m_values.size(), sums.weight);
    AddWeighted(weight, m_present.data(), sums.weights);
    sums.weight += weight;
  }
}

// Pixel c of the output adds weights[i] · line[c + i], as the line begins one radius to the left
// of the output. Both branches add in the same order; the first handles a whole row per weight,
// the second only the needed columns.
void RowSmoother::SumAcross(const Numbers& line, std::int32_t row, Numbers& out) const {
  const std::span<const double> weights = m_smoothing.across;
  out.assign(static_cast<std::size_t>(m_out.Width()), 0);
  if (!m_smoothing.needed) {
    for (std::size_t i = 0; i < weights.size(); ++i) AddWeighted(weights[i], line.data() + i, out);
    return;
  }
  for (const std::int32_t column : (*m_smoothing.needed)[static_cast<std::size_t>(row)])
    out[static_cast<std::size_t>(column)] =
        std::inner_product(weights.begin(), weights.end(), line.begin() + column, 0.0);
}

void RowSmoother::CloseFirstRow() {
  m_recycledSums = std::move(m_unfinishedRows.front());
  m_unfinishedRows.pop_front();
  auto& [row, means, found, weightOfAll] = m_recycledSums;
  const Weights acrossWeights(m_smoothing.across), downWeights(m_smoothing.down);
  // A row can have no gaps and still lack weight, if source rows were skipped. Then the other
  // branch divides by the weight that was found.
  if (found.empty() && weightOfAll == downWeights.Sum()) {
    downWeights.Divide(means);
    SumAcross(means, row, m_results);
    acrossWeights.Divide(m_results);
  } else {
    found.resize(means.size(), weightOfAll);
    downWeights.Divide(means, found);
    // A column now counts fully or not at all, however many valid pixels its mean came from. With
    // weights 0.5, 1, 0.5 along the row and the left column missing, the divisor is 1.5.
    for (std::size_t i = 0; i < found.size(); ++i) {  // columns without a valid pixel are ignored
      means[i] = found[i] == 0 ? 0 : means[i];
      found[i] = found[i] == 0 ? 0 : 1;
    }
    SumAcross(means, row, m_results);
    SumAcross(found, row, m_resultWeights);
    acrossWeights.Divide(m_results, m_resultWeights);
  }
  for (double& result : m_results) result *= m_smoothing.factor;
  StorePixels(m_results.data(), m_out, m_band, std::int64_t{row} * m_out.Width(), m_out.Width(), m_smoothing.rule);
}

// Add only closes a row when a later source row is beyond its reach, so the last rows are still
// open here.
void RowSmoother::Finish() {
  while (!m_unfinishedRows.empty()) CloseFirstRow();
}

void SmoothBand(const BandOfBlock& source, std::span<const double> across, std::span<const double> down, double factor,
                PixelBlock& out, std::int32_t band, const Store& rule) {
  const auto radiusX = static_cast<std::int32_t>(across.size() / 2);
  const auto radiusY = static_cast<std::int32_t>(down.size() / 2);
  // The output's first pixel lies one radius inside the source. The mask must be complete before
  // the threads start storing pixels.
  out.Mask(band).Copy(source.block.Mask(source.band), 0, 0, radiusX, radiusY, out.Width(), out.Height());
  ParallelRows(out, [&](std::int32_t first, std::int32_t end) {
    RowSmoother smoother({across, down, factor, rule}, out, band, first, end);
    // For output rows 10 to 19 and radius 2, this adds rows 8 to 21, which are source rows 10 to
    // 23. Neighbouring ranges read some source rows twice, so that each has complete sums without
    // sharing any.
    for (std::int32_t row = first - radiusY; row < end + radiusY; ++row) smoother.Add(source, row + radiusY, row);
    smoother.Finish();
  });
}

}  // namespace tovi
