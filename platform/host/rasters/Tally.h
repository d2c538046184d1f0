// Minimum, maximum, mean and deviation of pixels. Threads count blocks of their own, which are joined afterwards.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/host/rasters/Statistics.h"

namespace tovi {

class Tally {
 public:
  void Add(const double* numbers, std::int64_t count);  // finite ones
  void Add(const PixelBlock& block, std::int32_t band, const BitMask& counted);
  void Add(const Tally& other);

  std::int64_t Count() const { return m_count; }
  PixelRange Range() const { return {m_minimum, m_maximum}; }  // without a number from infinity to minus infinity
  BandStatistics Summarise() const;                            // not valid without a number

 private:
  // Of these numbers alone, which are like those so far.
  template <class Number>
  Tally RunOf(const Number* numbers, std::int64_t count) const;

  std::int64_t m_count = 0;
  double m_minimum = std::numeric_limits<double>::infinity(), m_maximum = -m_minimum;
  double m_mean = 0, m_squares = 0;  // of the differences from the mean
};

// Puts those of `count` pixels that are counted and finite into a dense run; returns their number. The block has real
// pixels.
std::int64_t GatherNumbers(const PixelBlock& block, std::int32_t band, const BitMask& counted, std::int64_t first,
                           std::int64_t count, double* out);

}  // namespace tovi
