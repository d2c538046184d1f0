#include "functions/interpolation/OptimalAnalysis.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace tovi {
namespace {

constexpr int side = 2 * analysisReach + 1, cellsOfWindow = side * side;
using Numbers = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, cellsOfWindow, 1>;
using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, cellsOfWindow, cellsOfWindow>;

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

double AnalysisIncrement(const AnalysisField& field, std::int32_t column, std::int32_t row,
                         const Correlations& correlations) {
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

  Matrix correlation(count, count);
  for (std::int32_t i = 0; i < count; ++i)
    for (std::int32_t k = 0; k < count; ++k) {
      const std::int32_t dx = i % width - k % width, dy = i / width - k / width;
      correlation(i, k) = correlations[static_cast<std::size_t>(dx * dx + dy * dy)];
    }
  Matrix sum = correlation;
  sum.diagonal() += (error.array() / spread.array()).square().matrix();
  const Numbers weights = sum.partialPivLu().solve(observed - background);
  const std::int32_t own = (row - firstRow) * width + column - firstColumn;
  const double increment = correlation.row(own).dot(weights);
  return std::isfinite(increment) ? increment : 0;
}

}  // namespace tovi
