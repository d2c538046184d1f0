// The geometric median: the point with the smallest sum of distances to the given points. Outliers hardly affect it.
#pragma once

#include <cstddef>
#include <vector>

namespace tovi {

class GeometricMedian {
 public:
  // Stops after `steps` steps, or if a step moves the estimate by less than epsilon (root mean square of the
  // components). For estimates below 1, like reflectances, epsilon is relative to the estimate. For all distances,
  // components are multiplied by `scales`, so that components with the scale 0 are ignored.
  GeometricMedian(std::vector<double> scales, int steps, double epsilon);

  void RemovePoints() { m_points.clear(); }
  void Add(const double* point) { m_points.insert(m_points.end(), point, point + m_dimensions); }
  // Returns false if there are no points.
  bool Compute(double* median);

 private:
  bool Step(double* median);
  double SquareOfLength(const auto& component) const;
  std::size_t Count() const { return m_points.size() / m_dimensions; }

  std::size_t m_dimensions;
  std::vector<double> m_scales;
  std::vector<std::size_t> m_usedDimensions;  // the dimensions that are used for distances
  int m_steps;
  double m_epsilon;
  std::vector<double> m_points, m_weightedSum;
};

}  // namespace tovi
