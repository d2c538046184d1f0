// Corrects a field by observations: L. S. Gandin, "Objective Analysis of Meteorological Fields", 1965.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// What an observation says of the cell in which it lies. Its numbers are in units of the background's error there.
struct ObservedCell {
  std::int32_t column, row;
  double lack;   // how much the background is too low, in its standard deviations
  double noise;  // the variance of the observation's error, in the background's variances
};

// The background errs alike at two places with the correlation exp(-distance² / 2 length²). One weight is found for
// each observed cell, from all of them together: so the corrections have no seams, and are the same for any reader.
class OptimalAnalysis {
 public:
  // The length is in units of the map. Cancelled work answers E_CANCELLED.
  HRESULT Build(std::vector<ObservedCell> cells, const Grid& grid, double length, bool goesAroundWorld);

  // What the background lacks at each crossing of some columns and rows, in its standard deviations. A place counts
  // from the centre of the grid's first cell, and both lists ascend. The result has one row after the other.
  void FindLacks(std::span<const double> columns, std::span<const double> rows, std::vector<double>& out) const;

 private:
  void Join(std::int32_t side);
  void SortIntoStrips();
  template <class Use>
  void ForEachRun(double firstColumn, double lastColumn, double firstRow, double lastRow, const Use& use) const;
  std::int64_t CountPairs() const;
  HRESULT Multiply(const double* numbers, double* products) const;
  HRESULT FindWeights();

  double m_columnsPerLength = 1, m_rowsPerLength = 1;
  std::int32_t m_columnReach = 0, m_rowReach = 0;   // beyond them, errors have nothing in common
  std::int32_t m_columnsOfTurn = 0;                 // around the world; 0 for a map that ends at its edges
  std::vector<double> m_alongColumns, m_alongRows;  // the correlation of cells so far apart
  std::vector<ObservedCell> m_cells;                // strip after strip, each from left to right
  std::vector<std::size_t> m_strips;                // where each begins, and the end; they are m_rowReach high
  std::vector<double> m_weights;                    // of the cells
};

}  // namespace tovi
