// Minimum, maximum, mean and standard deviation of pixels. Each thread has its own Tally; they are merged afterwards.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/host/rasters/Statistics.h"

namespace tovi {

class Tally {
 public:
  void Add(const double* numbers, std::int64_t count);  // must be finite
  void Add(const PixelBlock& block, std::int32_t band, const BitMask& counted);
  void Add(const Tally& other);

  std::int64_t Count() const { return m_count; }
  PixelRange Range() const { return {m_minimum, m_maximum}; }  // from infinity to minus infinity if empty
  BandStatistics Summarise() const;                            // invalid if empty

 private:
  // Returns the tally of these numbers alone. Precise if they are close to the mean so far.
  template <class Number>
  Tally RunOf(const Number* numbers, std::int64_t count) const;

  std::int64_t m_count = 0;
  double m_minimum = std::numeric_limits<double>::infinity(), m_maximum = -m_minimum;
  double m_mean = 0, m_squares = 0;  // m_squares: sum of squared differences from the mean
};

// Copies the finite values of the counted pixels, among the `count` pixels from `first` on, to `out`, and returns their
// number. The block must not hold complex numbers.
std::int64_t GatherNumbers(const PixelBlock& block, std::int32_t band, const BitMask& counted, std::int64_t first,
                           std::int64_t count, double* out);

}  // namespace tovi
