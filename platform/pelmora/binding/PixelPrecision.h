// Numbers that people write, as the pixels hold them that they are compared with.
#pragma once

#include <cmath>

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Whether the pixels are single-precision numbers, also where a wider type shows them: 0.1 is another number there.
bool AreSingles(const Raster& pixels);

// Brings numbers that people write, and the pixels that these are compared with, to the precision of the pixels. One
// that is out of its range stays. Whole numbers are compared with fractions as they are.
class PixelPrecision {
 public:
  PixelPrecision() = default;
  explicit PixelPrecision(const Raster& pixels) : m_isSingle(AreSingles(pixels)) {}

  double operator()(double number) const {
    const double single = static_cast<float>(number);
    return m_isSingle && std::isfinite(single) ? single : number;
  }
  std::vector<double> operator()(std::vector<double> numbers) const {
    for (double& number : numbers) number = (*this)(number);
    return numbers;
  }

 private:
  bool m_isSingle = false;
};

}  // namespace tovi
