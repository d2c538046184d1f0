// Least squares for the series of many pixels: straight lines, waves along a straight line, and polynomials.
#pragma once

#include <Eigen/Core>

#include "functions/trend/TrendParameters.h"
#include "platform/toolkit/inputs/Series.h"

namespace tovi {

struct TrendFitOptions {
  // In this order, after the coefficients. The p-value is that of the first coefficient: the slope, or that of the
  // highest power.
  bool givesRMSE = true, givesR2 = false, givesPValue = false;
  bool ignoresGaps = true;  // else one gap makes a pixel invalid
  // Coefficients are clamped to this range before the statistics are computed.
  PixelRange range = {-Store::infinity, Store::infinity};
};

// A model that is fitted to the values at the given positions. Its matrices are computed once for all pixels.
//
// Powers of times that are far from 0, like 40000 days, are almost linearly dependent. So the model is fitted to
// positions scaled to -1 to 1, with an orthonormal basis, and its coefficients are converted back at the end.
class TrendModel {
 public:
  TrendModel(const TrendParameters& parameters, std::span<const double> positions);

  // False if the positions do not determine all terms of the model.
  bool IsSolvable() const { return m_isSolvable; }
  // False if the positions hardly determine a wave, so that its coefficients would mostly be errors.
  bool DeterminesWaves() const { return m_determinesWaves; }
  // False if the terms of a polynomial are so much larger than their sum that doubles lose too many of its digits.
  bool IsAccurate() const { return m_isAccurate; }
  // A pixel becomes invalid if it has fewer values than the model has coefficients, or if its values do not determine
  // all terms. The p-value is NaN if there are as many values as coefficients.
  void Fit(const SeriesRun& run, const TrendFitOptions& options) const;

 private:
  class Batch;

  Eigen::Index Terms() const { return m_basis.cols(); }
  double At(double position, const Eigen::VectorXd& coefficients) const;
  double RoundingShare() const;

  TrendParameters m_parameters;
  std::vector<double> m_positions;
  Eigen::MatrixXd m_basis;           // a row for each position
  Eigen::MatrixXd m_toCoefficients;  // from the weights of the basis
  bool m_isSolvable = false, m_determinesWaves = false, m_isAccurate = false;
};

}  // namespace tovi
