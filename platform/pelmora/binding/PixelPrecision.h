// Rounds numbers in arguments to the precision of the pixels that they are compared with.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Whether the pixels have single precision, even if the raster shows them in a wider type. 0.1 is another number then.
bool AreSingles(const Raster& pixels);
extern Provided<std::vector<ComPtr<BasicRasterDataset>>(IUnknown* function)> datasetsListedBy;  // IListedChains

// Rounds numbers in arguments, and the pixels that these are compared with, to the precision of the pixels. Does not
// change numbers outside its range. Integer pixels need no rounding.
class PixelPrecision {
 public:
  PixelPrecision() = default;
  explicit PixelPrecision(const Raster& pixels)
      : m_end(!AreSingles(pixels)               ? 0
              : pixels.view.pixelType == rstF32 ? endOfSingles
                                                : firstExact) {}

  bool IsExact() const { return m_end == 0; }
  double operator()(double number) const { return std::fabs(number) < m_end ? static_cast<float>(number) : number; }
  std::vector<double> operator()(std::vector<double> numbers) const {
    for (double& number : numbers) number = (*this)(number);
    return numbers;
  }

 private:
  // In a wider type, identifiers may stand beside single-precision values. Single precision cannot represent all
  // integers from here on, so they are not rounded.
  static constexpr double firstExact = 1 << 24;

  static constexpr double endOfSingles = 0x1.ffffffp127;  // what is below is rounded to the largest one

  double m_end = 0;  // numbers below are rounded
};

}  // namespace tovi
