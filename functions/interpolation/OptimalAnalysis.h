// Corrects a field by observations: L. S. Gandin, "Objective Analysis of Meteorological Fields", 1965.
#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <vector>

namespace tovi {

// What is known about the cells of a rectangle, row by row.
struct AnalysisField {
  std::int32_t width = 0, height = 0;
  // Cells that do not exist, beyond the raster's edges, are those outside of this part.
  std::int32_t firstColumn = 0, firstRow = 0, endColumn = 0, endRow = 0;
  std::vector<double> background, backgroundVariance;  // NaN where they are not known
  std::vector<double> observation, observationVariance;
  std::vector<std::int32_t> observations;  // how many a cell has; its observation and variance are their means

  std::size_t IndexOf(std::int32_t column, std::int32_t row) const {
    return static_cast<std::size_t>(row) * static_cast<std::size_t>(width) + static_cast<std::size_t>(column);
  }
};

inline constexpr std::int32_t analysisReach = 3;  // cells around each one whose observations count

// How much the backgrounds of two cells err together, by their squared distance in cells: exp(-distance² / length).
using Correlations = std::array<double, 8 * analysisReach * analysisReach + 1>;
Correlations CorrelationsOf(double length);

// Keeps the weights of the last neighbourhood, which are those of the next one while its shape and variances are the
// same. So each thread has its own.
class Analysis {
 public:
  Analysis(const AnalysisField& field, const Correlations& correlations)
      : m_field(field), m_correlations(correlations) {}

  // What the cell's background lacks. 0 without any observation in reach, where the raster's edge cuts a neighbourhood
  // that has gaps, and where variances of zero leave no answer.
  double IncrementAt(std::int32_t column, std::int32_t row);

 private:
  static constexpr int side = 2 * analysisReach + 1, cellsOfWindow = side * side;
  using Numbers = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, cellsOfWindow, 1>;

  void Weigh(std::int32_t width, std::int32_t own, const Numbers& noise);

  const AnalysisField& m_field;
  const Correlations& m_correlations;
  std::int32_t m_width = 0, m_own = -1;  // of the neighbourhood, and the place in it of the cell itself
  Numbers m_noise, m_weights;
};

}  // namespace tovi
