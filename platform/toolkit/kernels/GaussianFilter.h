// Gaussian smoothing that ignores invalid pixels.
#pragma once

#include <deque>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// The distance, in standard deviations, beyond which pixels are ignored. A Gaussian is a twentieth of its maximum
// there.
inline constexpr double gaussianReach = 2.447746830680816;  // sqrt(-2 ln 0.05)

// Returns the weights of the pixels from -radius to radius. The weight in the middle is 1.
std::vector<double> GaussianWeights(double sigma, std::int32_t radius);

// The columns whose values are needed, for each row of a block.
using NeededPixels = std::vector<std::vector<std::int32_t>>;

struct Smoothing {
  std::span<const double> across, down;  // weights, an odd number of each
  double factor;                         // with which the results are multiplied
  Store rule;                            // how results are rounded
  const NeededPixels* needed = nullptr;  // null for all; the values of other pixels are undefined
};

// Smooths a band row by row, so that only the sums of unfinished rows are in memory. A pixel becomes the weighted mean
// of the valid pixels around it, computed first down the columns and then along the row.
class RowSmoother {
 public:
  // Writes the valid pixels in these rows of a band. The mask of a row must be set before Add is called for it.
  RowSmoother(const Smoothing& smoothing, PixelBlock& out, std::int32_t band, std::int32_t first, std::int32_t end);

  // Adds a row of the source, which is at row `row` of the output, or above or below the output. The source must be
  // wider than the output by the radius of the weights on each side. Add rows from top to bottom; skipped ones are
  // treated as invalid.
  void Add(const BandOfBlock& source, std::int32_t sourceRow, std::int32_t row);
  void Finish();  // after the last row

 private:
  // Weighted sums of the columns, for one row of the output.
  struct Sums {
    std::int32_t row = 0;
    std::vector<double> values;
    std::vector<double> weights;  // empty as long as no pixel is missing
    double weight = 0;            // the same for all columns until then
  };
  void OpenRowsThrough(std::int32_t last);
  void CloseFirstRow();
  void SumAcross(const std::vector<double>& line, std::int32_t row, std::vector<double>& out) const;

  Smoothing m_smoothing;
  PixelBlock& m_out;
  std::int32_t m_band, m_nextRow, m_endRow;
  std::deque<Sums> m_unfinishedRows;
  Sums m_recycledSums;                             // reuses the memory of a finished row
  std::vector<double> m_values, m_present;         // of the current row; both are 0 for missing pixels
  std::vector<double> m_results, m_resultWeights;  // of the row that is being finished
};

// Fills a band of `out`, a block that is smaller than the source by the radius of the weights on each side. Each pixel
// that is valid in the source becomes `factor` times the weighted mean of the valid pixels around it, computed first
// down the columns and then along the row. Invalid pixels stay invalid. The number of weights must be odd in both
// directions.
void SmoothBand(const BandOfBlock& source, std::span<const double> across, std::span<const double> down, double factor,
                PixelBlock& out, std::int32_t band, const Store& rule);

}  // namespace tovi
