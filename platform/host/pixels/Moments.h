// Means and covariances of the bands of a raster, gathered block by block.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

using BandMatrix = std::vector<std::vector<double>>;

// Means and covariances of bands.
struct Distribution {
  std::vector<double> means;
  BandMatrix covariance;
};

// Sums over the pixels that are valid in all bands. Those of 16-bit pixels stay exact for billions of them.
class Moments {
 public:
  explicit Moments(std::int32_t bands);
  void Add(const PixelBlock& block);
  void Add(const PixelBlock& block, const BitMask& counted);  // only these pixels
  void Add(const Moments& others);                            // of as many bands

  Distribution Summarise() const;  // all 0 without a pixel

 private:
  long double m_count = 0;
  std::vector<long double> m_sums;
  std::vector<std::vector<long double>> m_products;  // on and below the diagonal
};

// A block of one band whose mask shows the pixels that are valid and a number in all bands.
ComPtr<PixelBlock> ValidInAllBands(const PixelBlock& block);

double Dot(const double* a, const double* b, std::int64_t count);

}  // namespace tovi
