// Estimates the value of a cell in each period from observations at many times.
#pragma once

#include <span>
#include <vector>

namespace tovi {

struct Period {
  double start, end;
};

// An observation in a cell. `x` and `y` run from 0 at the left and upper edge to 1.
struct CellSample {
  double value, time, x, y;
};

// The numbers of a period: its value, its number of samples, the number of periods with samples, the time between the
// first and the last sample divided by that number, and the root mean square error.
enum QuadraticBand { quadraticValue, quadraticSamples, quadraticPeriods, quadraticResolution, quadraticError };
inline constexpr int quadraticBands = 5;

// Returns the last period that starts before a time. A time equal to the very first start belongs to the first period;
// earlier times return -1.
int PeriodOf(double time, std::span<const Period> periods);

// Fits value = c0 + c1 t + c2 x + c3 y + c4 x² + c5 y² + c6 x y to all samples by least squares, and evaluates it at
// the centre of the cell and of each period. `out` receives the five numbers of each period, one period after the
// other; they are `noData` for a period without samples. False if the cell has too few samples.
bool FitPeriods(std::span<const CellSample> samples, std::span<const Period> periods, double noData,
                std::vector<double>& out);

}  // namespace tovi
