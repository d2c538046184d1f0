// The arithmetic of Gram-Schmidt pan-sharpening, after Laben and Brower (US patent 6,011,875).
//
// A weighted sum of the colour bands simulates a coarse panchromatic band. That and the colour bands are made
// orthogonal, in this order. The real panchromatic band, brought to the mean and deviation of the simulated one, takes
// its place, and the transform is undone. As no other component changes, each band comes to gain its share of the first
// one times the difference between the real and the simulated band.
#pragma once

#include "platform/host/pixels/Moments.h"

namespace tovi {

class PanSharpenGramSchmidt {
 public:
  // Without a distribution the panchromatic band is taken as it is, and each colour gains all of the difference.
  explicit PanSharpenGramSchmidt(std::vector<double> weights = {});
  // The distribution is that of the colour bands and, last, the panchromatic one.
  PanSharpenGramSchmidt(std::vector<double> weights, const Distribution& images);

  // The simulated panchromatic band of `count` pixels, whose colour bands lie `stride` apart.
  void ForwardTransform(const double* colours, std::int64_t stride, std::int64_t count, double* simulated) const;
  // Brings panchromatic pixels to the mean and deviation of the simulated band.
  void AdjustPanGainBias(const double* pan, std::int64_t count, double* adjusted) const;
  double ShareOf(std::int32_t band) const { return m_shares[static_cast<std::size_t>(band)]; }

  // Averages panchromatic cells into the last band of `images`, which covers the same ground in larger cells and has
  // the colours in its other bands, and adds the pixels that are valid in all bands to the sums.
  static void AccumulatePanMSCovar(const PixelBlock& pan, PixelBlock& images, Moments& sums);
  // The regression of the panchromatic band on the colours, from their covariances.
  static std::vector<double> ComputeMSToPanWeights(const BandMatrix& covariance, std::span<const double> withPan);
  // The variance of each component on the diagonal and, on both sides of it, entry (i, j): the share of component j in
  // colour band i - 1. Component 0 is the simulated band. One without variance has no share in anything.
  static BandMatrix ComputeGramSchmidtMatrix(const BandMatrix& covariance, std::span<const double> weights);

 private:
  std::vector<double> m_weights, m_shares;
  double m_gain = 1, m_bias = 0;
};

}  // namespace tovi
