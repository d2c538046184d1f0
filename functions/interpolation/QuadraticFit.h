// What observations of many times say about one cell in each period.
#pragma once

#include <span>
#include <vector>

namespace tovi {

struct Period {
  double start, end;
};

// An observation in a cell. Its place there runs from 0 at the left and the top to 1.
struct CellSample {
  double value, time, x, y;
};

enum QuadraticBand { quadraticValue, quadraticSamples, quadraticPeriods, quadraticResolution, quadraticError };
inline constexpr int quadraticBands = 5;

// The period that a time counts for: the last one that starts before it. A time on the very first start counts for the
// first period; earlier ones have none, and give -1.
int PeriodOf(double time, std::span<const Period> periods);

// Fits value = c0 + c1 t + c2 x + c3 y + c4 x² + c5 y² + c6 x y to all samples, by least squares, and evaluates it in
// the middle of the cell and of each period. `out` gets the five numbers of each period, one period after the other; a
// period without samples has `noData`. False for a cell with too few samples.
bool FitPeriods(std::span<const CellSample> samples, std::span<const Period> periods, double noData,
                std::vector<double>& out);

}  // namespace tovi
