// Rounds numbers in arguments to the precision of the pixels that they are compared with.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Rounds numbers to single precision if the dataset has it, because its pixels contain a rounded 0.1. Does not change
// numbers outside its range.
class PixelPrecision {
 public:
  PixelPrecision() = default;
  explicit PixelPrecision(const Raster& pixels)
      : m_isSingle(std::ranges::all_of(pixels.view.bands, [](const BandOf& band) {
          return band.dataset && band.dataset->About().pixelType == rstF32;
        })) {}

  bool IsExact() const { return !m_isSingle; }  // whether numbers are not rounded
  double operator()(double number) const {
    constexpr double endOfSingles = 0x1.ffffffp127;  // lower numbers are rounded to the largest float, not to infinity
    return m_isSingle && std::fabs(number) < endOfSingles ? static_cast<float>(number) : number;
  }
  std::vector<double> operator()(std::vector<double> numbers) const {
    for (double& number : numbers) number = (*this)(number);
    return numbers;
  }

 private:
  bool m_isSingle = false;
};

}  // namespace tovi
