// Optimal interpolation: corrects a field by observations (L. S. Gandin, "Objective Analysis of Meteorological Fields",
// 1965).
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// An observation and the cell that contains it. Its numbers are relative to the error of the background (the raster
// that is corrected) in this cell.
struct ObservedCell {
  std::int32_t column, row;
  double difference;  // observation minus background, in standard deviations of the background
  double noise;       // variance of the observation's error, in variances of the background
};

// Computes the corrections. The errors of the background at two places have the correlation exp(-distance² / 2
// length²). The weights of all observed cells are computed together, so the corrections have no seams, and do not
// depend on the blocks that are read.
class OptimalAnalysis {
 public:
  // The length is in map units. Returns E_CANCELLED if the work was cancelled.
  HRESULT Build(std::vector<ObservedCell> cells, const Grid& grid, double length, bool goesAroundWorld);

  // Returns the correction at each crossing of some columns and rows, in standard deviations of the background.
  // Positions are relative to the centre of the grid's first cell, and both lists are ascending. The result is in
  // row-major order.
  void FindCorrections(std::span<const double> columns, std::span<const double> rows, std::vector<double>& out) const;

 private:
  void MergeCells(std::int32_t side);
  void SortIntoStrips();
  template <class Use>
  void ForEachRun(double firstColumn, double lastColumn, double firstRow, double lastRow, const Use& use) const;
  std::int64_t CountPairs() const;
  HRESULT Multiply(const double* numbers, double* products) const;
  HRESULT FindWeights();

  double m_columnsPerLength = 1, m_rowsPerLength = 1;
  std::int32_t m_columnReach = 0, m_rowReach = 0;  // errors of cells farther apart are uncorrelated
  std::int32_t m_columnsAroundWorld = 0;           // columns around the world; 0 for a map that ends at its edges
  std::vector<double> m_correlationByColumns, m_correlationByRows;  // by the distance between two cells, from 0 on
  std::vector<ObservedCell> m_cells;                                // strip by strip, each from left to right
  std::vector<std::size_t> m_firstCellOfStrip;  // indices, with the end; a strip has m_rowReach rows
  std::vector<double> m_weights;                // of the cells
};

}  // namespace tovi
