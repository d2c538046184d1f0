/*
 * Computes the statistics and the per-pixel steps of Gram-Schmidt pan-sharpening.
 * AccumulatePanMSCovar collects the moments of the colours together with the averaged panchromatic
 * band, and ComputeMSToPanWeights can derive weights from such covariances. From weights and a
 * distribution, the constructor gets the share of each colour band and the gain and bias of the
 * panchromatic band. After that, ForwardTransform and AdjustPanGainBias only read these members
 * and work on plain arrays of pixels.
 */
#include "platform/toolkit/kernels/PanSharpenGramSchmidt.h"

#include <Eigen/Eigenvalues>
#include <numeric>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

PanSharpenGramSchmidt::PanSharpenGramSchmidt(std::vector<double> weights)
    : m_weights(std::move(weights)), m_shares(m_weights.size(), 1) {}

PanSharpenGramSchmidt::PanSharpenGramSchmidt(std::vector<double> weights, const Distribution& images)
    : PanSharpenGramSchmidt(std::move(weights)) {
  const BandMatrix matrix = ComputeGramSchmidtMatrix(images.covariance, m_weights);
  // Column 0 belongs to the simulated band, and row 0 is that band itself, so the colours start at
  // row 1.
  for (std::size_t band = 0; band < m_shares.size(); ++band) m_shares[band] = matrix[band + 1][0];
  const double ofPan = images.covariance.back().back();
  // The ratio of the standard deviations: variances of 9 for the simulated and 4 for the real band
  // give a gain of 1.5. A constant panchromatic band cannot be scaled and keeps a gain of 1. The
  // bias then makes the means equal.
  m_gain = ofPan > 0 ? std::sqrt(matrix[0][0] / ofPan) : 1;
  m_bias =
      std::inner_product(m_weights.begin(), m_weights.end(), images.means.begin(), 0.0) - m_gain * images.means.back();
}

ALSO_FOR_AVX2 void PanSharpenGramSchmidt::ForwardTransform(const double* colours, std::int64_t stride,
                                                           std::int64_t count, double* __restrict simulated) const {
  std::fill_n(simulated, count, 0);
  for (const double weight : m_weights) {
    // The bands lie one after the other, `stride` values apart, so each pass adds one band to all
    // pixels.
    for (std::int64_t i = 0; i < count; ++i) simulated[i] += weight * colours[i];
    colours += stride;
  }
}

ALSO_FOR_AVX2 void PanSharpenGramSchmidt::AdjustPanGainBias(const double* pan, std::int64_t count,
                                                            double* __restrict adjusted) const {
  const double gain = m_gain, bias = m_bias;
  for (std::int64_t i = 0; i < count; ++i) adjusted[i] = gain * pan[i] + bias;
}

void PanSharpenGramSchmidt::AccumulatePanMSCovar(const PixelBlock& pan, PixelBlock& images, Moments& sums) {
  // The size of `pan` must be a whole multiple of that of `images`, as 400 to 100 columns, which
  // gives 4. With a remainder, `x / across` could exceed the last column of the totals.
  const std::int32_t across = pan.Width() / images.Width(), down = pan.Height() / images.Height();
  const auto width = static_cast<std::size_t>(images.Width());
  std::vector<double> values(static_cast<std::size_t>(pan.Width())), totals(width), counts(width);
  double* average = images.Pixels<double>(images.Bands() - 1);
  BitMask mask = images.Mask(images.Bands() - 1);
  mask.SetAllValid();
  for (std::int64_t row = 0; row < images.Height(); ++row) {
    std::ranges::fill(totals, 0);
    std::ranges::fill(counts, 0);
    for (std::int64_t y = row * down; y < (row + 1) * down; ++y) {
      LoadPixelsOrNaN(pan, /*band=*/0, y * pan.Width(), pan.Width(), values.data());
      for (std::size_t x = 0; x < values.size(); ++x) {
        // Invalid cells arrive as NaN and are left out of both sum and count, so the average is
        // that of the valid cells alone.
        if (std::isnan(values[x])) continue;
        totals[x / static_cast<std::size_t>(across)] += values[x];
        ++counts[x / static_cast<std::size_t>(across)];
      }
    }
    for (std::size_t x = 0; x < width; ++x) {
      *average++ = totals[x] / counts[x];
      // Without a valid cell the average is 0 / 0, and the mask keeps this NaN out of the sums.
      if (counts[x] == 0) mask.SetInvalid(row * images.Width() + static_cast<std::int64_t>(x));
    }
  }
  sums.Add(images);
}

std::vector<double> PanSharpenGramSchmidt::ComputeMSToPanWeights(const BandMatrix& covariance,
                                                                 std::span<const double> withPan) {
  const auto bands = std::ssize(withPan);
  Eigen::MatrixXd matrix(bands, bands);
  for (Eigen::Index row = 0; row < bands; ++row)
    matrix.row(row) = Eigen::Map<const Eigen::RowVectorXd>(covariance[static_cast<std::size_t>(row)].data(), bands);
  const Eigen::Map<const Eigen::VectorXd> target(withPan.data(), bands);
  // A covariance matrix is symmetric, so its eigenvectors are its singular vectors.
  const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd> solver(matrix);
  // Solves by a pseudo-inverse: directions with almost no variance are skipped, since dividing by
  // it would blow up rounding errors. Bands that depend linearly on each other thus still get
  // finite weights, and if all are constant, the weights are 0.
  const double noise = 1e-10 * solver.eigenvalues().maxCoeff();
  Eigen::VectorXd weights = Eigen::VectorXd::Zero(bands);
  for (Eigen::Index i = 0; i < bands; ++i)
    if (const double variance = solver.eigenvalues()[i]; variance > noise)
      weights += solver.eigenvectors().col(i) * (solver.eigenvectors().col(i).dot(target) / variance);
  return {weights.begin(), weights.end()};
}

BandMatrix PanSharpenGramSchmidt::ComputeGramSchmidtMatrix(const BandMatrix& covariance,
                                                           std::span<const double> weights) {
  const std::size_t bands = weights.size();
  // The simulated band is a combination of the colours, so one component only consists of rounding errors. It is
  // treated as constant.
  double noise = 0;
  for (std::size_t band = 0; band < bands; ++band) noise += 1e-12 * covariance[band][band];

  BandMatrix matrix(bands + 1, std::vector<double>(bands + 1));
  BandMatrix components{{weights.begin(), weights.end()}};  // each as a linear combination of the colours
  for (std::size_t i = 0; i < bands; ++i) {
    // Starts with colour band i - 1 and subtracts its share of every earlier component. These
    // shares are already in row i, because each earlier pass filled its column for all later rows.
    if (i > 0) {
      std::vector<double>& component = components.emplace_back(bands);
      component[i - 1] = 1;
      for (std::size_t j = 0; j < i; ++j)
        for (std::size_t band = 0; band < bands; ++band) component[band] -= matrix[i][j] * components[j][band];
    }
    std::vector<double> withColours;
    for (std::size_t band = 0; band < bands; ++band)
      withColours.push_back(
          std::inner_product(components[i].begin(), components[i].end(), covariance[band].begin(), 0.0));
    const double variance = std::inner_product(withColours.begin(), withColours.end(), components[i].begin(), 0.0);
    // Leaves the zeros of this component in place, so later passes subtract nothing for it and no
    // division by a tiny variance occurs.
    if (variance <= noise) continue;
    matrix[i][i] = variance;
    // A share is the covariance with the component divided by the variance of the component.
    // Uncorrelated colours with variances 6 and 2 and weights of 0.5 have covariances 3 and 1 with
    // the simulated band, whose variance is 2, so their shares are 1.5 and 0.5.
    for (std::size_t band = i; band < bands; ++band)
      matrix[band + 1][i] = matrix[i][band + 1] = withColours[band] / variance;
  }
  return matrix;
}

}  // namespace tovi
