// Least squares for the series of many pixels: straight lines, waves along a straight line, and polynomials.
#pragma once

#include <Eigen/Core>

#include "functions/trend/TrendParameters.h"
#include "platform/pelmora/inputs/Series.h"

namespace tovi {

struct TrendFitOptions {
  bool givesRMSE = true, givesR2 = false, givesPValue = false;  // in this order, after the coefficients
  bool ignoresGaps = true;                                      // else one gap makes a pixel invalid
  PixelRange range = {-Store::infinity, Store::infinity};       // of coefficients, before statistics are formed
};

// A model at the places of a series. All pixels share its one factorisation.
//
// Powers of times that are far from 0, like 40000 days, are nearly the same as each other. So the model is fitted on
// places from -1 to 1, by a basis of orthonormal columns, and its coefficients are converted back at the end.
class TrendModel {
 public:
  TrendModel(const TrendParameters& parameters, std::span<const double> positions);

  // False when the places do not tell the terms of the model apart.
  bool IsSolvable() const { return m_isSolvable; }
  // False when all places together tell less about a wave than one value could: it then consists of errors.
  bool TellsWaves() const { return m_tellsWaves; }
  // False when the terms of a polynomial are so much larger than their sum that doubles hold too little of it.
  bool HoldsValues() const { return m_holdsValues; }
  // A pixel is invalid when it has fewer values than the model has coefficients, or values at places that do not tell
  // the terms of the model apart. With as many values as coefficients it has no probability, which is then NaN.
  void Fit(const SeriesRun& run, const TrendFitOptions& options) const;

 private:
  class Batch;

  Eigen::Index Terms() const { return m_basis.cols(); }
  double At(double position, const Eigen::VectorXd& coefficients) const;
  double RoundingShare() const;

  TrendParameters m_parameters;
  std::vector<double> m_positions;
  Eigen::MatrixXd m_basis;           // a row for each place
  Eigen::MatrixXd m_toCoefficients;  // from the basis's weights
  bool m_isSolvable = false, m_tellsWaves = false, m_holdsValues = false;
};

}  // namespace tovi
