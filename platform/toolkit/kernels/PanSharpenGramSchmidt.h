// The algorithm of Gram-Schmidt pan-sharpening (Laben and Brower, US patent 6,011,875).
//
// A weighted sum of the colour bands simulates a panchromatic band of low resolution. This and the colour bands are
// orthogonalised in this order. Then the real panchromatic band, adjusted to the mean and the standard deviation of the
// simulated one, replaces it, and the transform is inverted. The other components do not change. So each band increases
// by its share of the first component, times the difference between the real and the simulated band.
#pragma once

#include "platform/host/pixels/Moments.h"

namespace tovi {

class PanSharpenGramSchmidt {
 public:
  // Without a distribution, the panchromatic band is not adjusted, and the whole difference is added to each colour.
  explicit PanSharpenGramSchmidt(std::vector<double> weights = {});
  // The distribution is that of the colour bands and, last, the panchromatic band.
  PanSharpenGramSchmidt(std::vector<double> weights, const Distribution& images);

  // Computes the simulated panchromatic band for `count` pixels. `stride` is the distance between their colour bands.
  void ForwardTransform(const double* colours, std::int64_t stride, std::int64_t count, double* simulated) const;
  // Adjusts panchromatic pixels to the mean and the standard deviation of the simulated band.
  void AdjustPanGainBias(const double* pan, std::int64_t count, double* adjusted) const;
  double ShareOf(std::int32_t band) const { return m_shares[static_cast<std::size_t>(band)]; }

  // Averages panchromatic cells into the last band of `images`, which covers the same area with larger cells and has
  // the colours in its other bands. Adds the pixels that are valid in all bands to the sums.
  static void AccumulatePanMSCovar(const PixelBlock& pan, PixelBlock& images, Moments& sums);
  // Returns the linear regression of the panchromatic band on the colours. `withPan`: their covariances with this band.
  static std::vector<double> ComputeMSToPanWeights(const BandMatrix& covariance, std::span<const double> withPan);
  // Returns a matrix with the variance of each component on the diagonal. An entry (i, j) below it is the share of
  // component j in colour band i - 1, and those above it are the same, mirrored. Component 0 is the simulated band. The
  // shares of a component without variance are 0.
  static BandMatrix ComputeGramSchmidtMatrix(const BandMatrix& covariance, std::span<const double> weights);

 private:
  std::vector<double> m_weights, m_shares;  // of colour bands: in the simulated band, of the first component
  double m_gain = 1, m_bias = 0;            // for AdjustPanGainBias
};

}  // namespace tovi
