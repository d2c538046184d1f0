#include "functions/interpolation/OptimalAnalysis.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace tovi {
namespace {

template <class Numbers>
double MeanOf(const Numbers& values, const Numbers& weights) {
  double sum = 0, count = 0;
  for (Eigen::Index i = 0; i < values.size(); ++i)
    if (weights[i] > 0) {
      sum += values[i];
      ++count;
    }
  return count > 0 ? sum / count : 0;
}

}  // namespace

Correlations CorrelationsOf(double length) {
  Correlations correlations;
  for (std::size_t i = 0; i < correlations.size(); ++i) correlations[i] = std::exp(-static_cast<double>(i) / length);
  return correlations;
}

// Solved for the cell itself, of which alone an increment is asked. `noise` is that of the observations, in units of
// what is known about the background.
void Analysis::Weigh(std::int32_t width, std::int32_t own, const Numbers& noise) {
  const bool isSame = width == m_width && own == m_own && noise.size() == m_noise.size() && noise == m_noise;
  if (isSame) return;
  using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, cellsOfWindow, cellsOfWindow>;
  const auto count = static_cast<std::int32_t>(noise.size());
  Matrix sum(count, count);
  for (std::int32_t i = 0; i < count; ++i)
    for (std::int32_t k = 0; k < count; ++k) {
      const std::int32_t dx = i % width - k % width, dy = i / width - k / width;
      sum(i, k) = m_correlations[static_cast<std::size_t>(dx * dx + dy * dy)];
    }
  const Numbers correlation = sum.col(own);
  sum.diagonal() += noise;
  m_weights = sum.partialPivLu().solve(correlation);
  m_width = width;
  m_own = own;
  m_noise = noise;
}

double Analysis::IncrementAt(std::int32_t column, std::int32_t row) {
  const AnalysisField& field = m_field;
  const std::int32_t firstColumn = std::max(column - analysisReach, field.firstColumn),
                     endColumn = std::min(column + analysisReach + 1, field.endColumn),
                     firstRow = std::max(row - analysisReach, field.firstRow),
                     endRow = std::min(row + analysisReach + 1, field.endRow);
  const std::int32_t width = endColumn - firstColumn, count = width * (endRow - firstRow);
  bool isObserved = false, hasGaps = false;
  for (std::int32_t y = firstRow; y < endRow; ++y)
    for (std::int32_t x = firstColumn; x < endColumn; ++x) {
      isObserved = isObserved || field.observations[field.IndexOf(x, y)] > 0;
      hasGaps = hasGaps || std::isnan(field.background[field.IndexOf(x, y)]);
    }
  if (!isObserved || (hasGaps && count < cellsOfWindow)) return 0;

  Numbers background(count), spread(count), observed(count), error(count), hasObservation(count), hasSpread(count);
  for (std::int32_t i = 0; i < count; ++i) {
    const std::size_t cell = field.IndexOf(firstColumn + i % width, firstRow + i / width);
    background[i] = field.background[cell];
    spread[i] = field.backgroundVariance[cell];
    observed[i] = field.observation[cell];
    error[i] = field.observationVariance[cell];
    hasObservation[i] = field.observations[cell];
    hasSpread[i] = std::isnan(spread[i]) ? 0 : 1;
  }
  const double meanObservation = MeanOf(observed, hasObservation), meanSpread = MeanOf(spread, hasSpread);
  for (std::int32_t i = 0; i < count; ++i) {
    if (!(hasObservation[i] > 0)) observed[i] = meanObservation;
    if (std::isnan(background[i])) background[i] = meanObservation;
    if (std::isnan(spread[i])) spread[i] = meanSpread;
  }

  Weigh(width, (row - firstRow) * width + column - firstColumn, (error.array() / spread.array()).square().matrix());
  const double increment = m_weights.dot(observed - background);
  return std::isfinite(increment) ? increment : 0;
}

}  // namespace tovi
