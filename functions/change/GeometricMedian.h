// The point whose distances to given points have the smallest sum: a median of vectors, which outliers hardly move.
#pragma once

#include <cstddef>
#include <vector>

namespace tovi {

class GeometricMedian {
 public:
  // Ends after so many steps, or when one moves the estimate by less than epsilon (root mean square of the components).
  // Estimates below 1, like reflectances, have to come closer: to that part of themselves.
  // Distances and epsilon count in units of which a component has so many. Those of 0 only follow the others.
  GeometricMedian(std::vector<double> units, int steps, double epsilon);

  void Start() { m_points.clear(); }
  void Add(const double* point) { m_points.insert(m_points.end(), point, point + m_dimensions); }
  // False when there is no point.
  bool Compute(double* median);

 private:
  bool Step(double* median);
  double SquareOfLength(const auto& component) const;
  std::size_t Count() const { return m_points.size() / m_dimensions; }

  std::size_t m_dimensions;
  std::vector<double> m_units;
  std::vector<std::size_t> m_counting;  // of these dimensions
  int m_steps;
  double m_epsilon;
  std::vector<double> m_points, m_pull;
};

}  // namespace tovi
