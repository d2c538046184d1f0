// Numbers that people write, as the pixels hold them that they are compared with.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Whether the pixels are single-precision numbers, also where a wider type shows them: 0.1 is another number there.
bool AreSingles(const Raster& pixels);
extern Provided<std::vector<ComPtr<BasicRasterDataset>>(IUnknown* function)> datasetsListedBy;  // IListedChains

// Brings numbers that people write, and the pixels that these are compared with, to the precision of the pixels. One
// that is out of its range stays. Whole numbers are compared with fractions as they are.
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
  // A wider type may show identifiers beside fractions. From here on, single precision has no room for all of them.
  static constexpr double firstExact = 1 << 24;

  static constexpr double endOfSingles = 0x1.ffffffp127;  // what is below is rounded to the largest one

  double m_end = 0;  // numbers below are rounded
};

}  // namespace tovi
