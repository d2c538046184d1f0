#include "functions/change/GeometricMedian.h"

#include <algorithm>
#include <cmath>

namespace tovi {

GeometricMedian::GeometricMedian(std::vector<double> scales, int steps, double epsilon)
    : m_dimensions(scales.size()),
      m_scales(std::move(scales)),
      m_steps(steps),
      m_epsilon(epsilon),
      m_weightedSum(m_dimensions) {
  for (std::size_t k = 0; k < m_dimensions; ++k)
    if (m_scales[k] != 0) m_usedDimensions.push_back(k);
}

double GeometricMedian::SquareOfLength(const auto& component) const {
  double square = 0;
  for (const std::size_t k : m_usedDimensions) {
    const double scaled = m_scales[k] * component(k);
    square += scaled * scaled;
  }
  return square;
}

bool GeometricMedian::Compute(double* median) {
  if (m_points.empty()) return false;
  std::fill_n(median, m_dimensions, 0.0);
  for (std::size_t i = 0; i < m_points.size(); ++i) median[i % m_dimensions] += m_points[i];
  for (std::size_t k = 0; k < m_dimensions; ++k) median[k] /= static_cast<double>(Count());
  if (Count() == 1) return true;
  for (int step = 0; step < m_steps; ++step)
    if (!Step(median)) break;
  return true;
}

// One step of Weiszfeld's algorithm: moves the estimate to the mean of the points, weighted by their inverse distances.
// If the estimate coincides with a point, the step is modified as in Vardi and Zhang (2000). Returns false if the
// estimate is final.
bool GeometricMedian::Step(double* median) {
  std::fill(m_weightedSum.begin(), m_weightedSum.end(), 0.0);
  double weights = 0, coincidingPoints = 0;
  for (const double *point = m_points.data(), *const end = point + m_points.size(); point < end;
       point += m_dimensions) {
    const double square = SquareOfLength([=](std::size_t k) { return point[k] - median[k]; });
    if (square == 0) {
      ++coincidingPoints;
      continue;
    }
    const double distance = std::sqrt(square);
    weights += 1 / distance;
    for (std::size_t k = 0; k < m_dimensions; ++k) m_weightedSum[k] += point[k] / distance;
  }
  if (weights == 0) return false;  // all points coincide with the estimate

  double share = 1;  // the fraction of the step that is taken
  if (coincidingPoints > 0) {
    const double strength =
        std::sqrt(SquareOfLength([&](std::size_t k) { return m_weightedSum[k] - weights * median[k]; }));
    if (strength <= coincidingPoints) return false;
    share = 1 - coincidingPoints / strength;
  }
  std::vector<double>& next = m_weightedSum;  // in the same memory
  for (std::size_t k = 0; k < m_dimensions; ++k) {
    const double target = m_weightedSum[k] / weights;
    next[k] = share == 1 ? target : median[k] + share * (target - median[k]);
  }
  const double moved = SquareOfLength([&](std::size_t k) { return next[k] - median[k]; });
  const double size = SquareOfLength([&](std::size_t k) { return next[k]; });
  std::ranges::copy(next, median);
  // Stops at rounding noise; otherwise the estimate could oscillate forever.
  constexpr double roundingNoise = 1e-14;
  const double root = std::sqrt(static_cast<double>(m_usedDimensions.size()));
  return moved > roundingNoise * roundingNoise * size &&
         !(m_epsilon * std::min(1.0, std::sqrt(size) / root) > std::sqrt(moved) / root);
}

}  // namespace tovi
