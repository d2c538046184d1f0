// Smoothing with a Gaussian that passes over invalid pixels.
#pragma once

#include <deque>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Where a Gaussian has fallen to a twentieth of its peak, in standard deviations. What lies farther away does not
// count.
inline constexpr double gaussianReach = 2.447746830680816;  // sqrt(-2 ln 0.05)

// Weights of the pixels from -radius to radius; the one in the middle is 1.
std::vector<double> GaussianWeights(double sigma, std::int32_t radius);

// For each row of a block the columns whose values somebody will look at.
using NeededPixels = std::vector<std::vector<std::int32_t>>;

struct Smoothing {
  std::span<const double> across, down;  // weights, an odd number of each
  double factor;                         // of the results
  Store rule;
  const NeededPixels* needed = nullptr;  // null: all. The others get no meaningful value.
};

// Smooths a band whose rows come one after the other, so that only the sums of unfinished rows are held. A pixel
// becomes the weighted mean of the valid pixels around it, taken down the columns and then along the row.
class RowSmoother {
 public:
  // Writes the values of the valid pixels in these rows of a band. A row's validity must be there when its turn in Add
  // comes.
  RowSmoother(const Smoothing& smoothing, PixelBlock& out, std::int32_t band, std::int32_t first, std::int32_t end);

  // Takes the row of the source that lies at `row` of the output, which may be above or below the block. It is wider
  // than the output by the reach of the weights on each side. Rows come from the top; those left out count as invalid.
  void Add(const BandOfBlock& source, std::int32_t sourceRow, std::int32_t row);
  void Finish();  // after the last row

 private:
  // Weighted sums down the columns, for one row of the output.
  struct Sums {
    std::int32_t row = 0;
    std::vector<double> values;
    std::vector<double> weights;  // empty as long as no pixel was missing
    double weight = 0;            // of every column until then
  };
  void OpenRowsThrough(std::int32_t last);
  void CloseFirstRow();
  void SumAcross(const std::vector<double>& line, std::int32_t row, std::vector<double>& out) const;

  Smoothing m_smoothing;
  PixelBlock& m_out;
  std::int32_t m_band, m_nextRow, m_endRow;
  std::deque<Sums> m_open;
  Sums m_spare;                             // keeps the memory of a closed row for the next
  std::vector<double> m_values, m_present;  // of the row in hand; where pixels are missing both are 0
  std::vector<double> m_results, m_resultWeights;
};

// Fills a band of `out`, a block that lacks the pixels of the source's edge under which the weights would reach out of
// it. Each pixel that is valid in the source becomes `factor` times the weighted mean of the valid pixels around it,
// taken down the columns and then along the row; the others stay invalid. Both lists of weights have an odd length.
void SmoothBand(const BandOfBlock& source, std::span<const double> across, std::span<const double> down, double factor,
                PixelBlock& out, std::int32_t band, const Store& rule);

}  // namespace tovi
