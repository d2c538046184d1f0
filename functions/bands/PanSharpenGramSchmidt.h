// The arithmetic of Gram-Schmidt pan-sharpening, after Laben and Brower (US patent 6,011,875).
//
// A weighted sum of the colour bands simulates a coarse panchromatic band. That and the colour bands are made
// orthogonal, in this order. The real panchromatic band, brought to the mean and deviation of the simulated one, takes
// its place; the other components are interpolated to its cells, and the transform is undone.
//
// The panchromatic block covers the same ground as the colour block, with a whole number of cells for each of its.
#pragma once

#include "platform/host/pixels/Moments.h"

namespace tovi {

// Products of each colour band with the mean of the panchromatic cells over it, both about their means.
struct PanCovariance {
  double count = 0;
  std::vector<double> sums;
};

// The transform for one set of weights and one distribution of values.
class PanSharpenGramSchmidt {
 public:
  static bool CanSharpen(rstPixelType type) { return type == rstU8 || (type >= rstU16 && type <= rstS32); }

  // `maximum` limits the results; 0 for the limit of their type.
  PanSharpenGramSchmidt(std::vector<double> weights, const Distribution& colour, const Distribution& pan,
                        double maximum = 0);
  // The transform that suits these two blocks alone.
  static PanSharpenGramSchmidt OfBlocks(std::vector<double> weights, const PixelBlock& pan, const PixelBlock& colour,
                                        double maximum);

  // Decides all pixels of `out`, which lies over the panchromatic block from (column, row) on. Results are at least 1.
  void Run(const PixelBlock& pan, const PixelBlock& colour, std::int32_t column, std::int32_t row,
           PixelBlock& out) const;

  // Entry (i, j) below the diagonal is the share of component j in band i - 1; component 0 is the simulated pan, and
  // the diagonal holds the components' variances. A component without variance has no share in anything.
  static BandMatrix ComputeGramSchmidtMatrix(const BandMatrix& covariance, const std::vector<double>& weights);
  static PanCovariance AccumulatePanMSCovar(const PixelBlock& pan, const PixelBlock& colour,
                                            const std::vector<double>& colourMeans, double panMean);
  // The least-squares weights by which the colour bands give the panchromatic one.
  static std::vector<double> ComputeMSToPanWeights(const BandMatrix& covariance, const std::vector<double>& withPan);

 private:
  ComPtr<PixelBlock> ForwardTransform(const PixelBlock& pan, const PixelBlock& colour) const;

  std::vector<double> m_weights;
  BandMatrix m_shares;
  double m_gain, m_bias;  // bring the panchromatic band to the mean and deviation of the simulated one
  double m_maximum;
};

}  // namespace tovi
