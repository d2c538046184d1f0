// Computes the means and covariances of a raster's bands, block by block.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

using BandMatrix = std::vector<std::vector<double>>;

struct Distribution {
  std::vector<double> means;
  BandMatrix covariance;
};

// Sums over the pixels that are valid in all bands. For 16-bit pixels, they are exact for billions of pixels.
class Moments {
 public:
  explicit Moments(std::int32_t bands);
  void Add(const PixelBlock& block);
  void Add(const PixelBlock& block, const BitMask& counted);  // only these pixels
  void Add(const Moments& other);                             // with the same number of bands

  Distribution Summarise() const;  // covariances are divided by the number of pixels; all 0 if there are none

 private:
  long double m_count = 0;
  std::vector<long double> m_sums;
  std::vector<std::vector<long double>> m_products;  // on and below the diagonal
};

// Returns a block of one band, whose mask contains the pixels that are valid and not NaN in all bands.
ComPtr<PixelBlock> ValidInAllBands(const PixelBlock& block);

double Dot(const double* a, const double* b, std::int64_t count);

}  // namespace tovi
