/*
 * Finds the fractions of given spectra that come nearest to a pixel by least squares. If fractions
 * may be negative, PrepareUnmixing reduces the problem to fixed weights and offsets. Otherwise
 * NonNegativeUnmixing works on products of spectra: Project computes those of the pixels,
 * SolveFullMixtures settles pixels whose plain solution is positive throughout, and Solve treats
 * the others by moving spectra in and out of a passive set. Project has to come first, because the
 * other two replace its products by fractions in the same memory.
 */
#include "functions/spectral/Unmixing.h"

#include <Eigen/Dense>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// A smaller result, relative to the terms that it is computed from, is a rounding error.
constexpr double roundingShare = 1e-12;

// Uses several independent sums, which the CPU can compute in parallel.
static double Product(const double* a, const double* b, std::size_t count) {
  // With 19 values, two rounds of the main loop take 16 and the loop after it the last 3. The
  // order of additions differs from that of a simple loop, so the last digits can differ too.
  constexpr std::size_t lanes = 8;
  double sums[lanes] = {}, sum = 0;
  std::size_t i = 0;
  for (; i + lanes <= count; i += lanes)
    for (std::size_t lane = 0; lane < lanes; ++lane) sums[lane] += a[i + lane] * b[i + lane];
  for (; i < count; ++i) sum += a[i] * b[i];
  for (const double laneSum : sums) sum += laneSum;
  return sum;
}

// Uses the pseudo-inverse of the matrix of spectra. For a fixed sum, the last spectrum is
// subtracted from the pixel and from the other spectra, which builds the condition into the
// problem and leaves one unknown fewer.
LinearUnmixing PrepareUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne) {
  const auto rows = static_cast<Eigen::Index>(bands);
  const auto spectrumCount = static_cast<Eigen::Index>(spectra.size() / bands);
  // Eigen stores matrices by column by default, so each spectrum is a column and nothing is
  // copied.
  const Eigen::Map<const Eigen::MatrixXd> allSpectra(spectra.data(), rows, spectrumCount);
  const Eigen::Index solvedCount = sumsToOne ? spectrumCount - 1 : spectrumCount;
  // A single spectrum with a fixed sum leaves nothing to solve: its fraction is 1, which the
  // caller gets as the remainder.
  if (solvedCount == 0) return {};
  Eigen::VectorXd origin = Eigen::VectorXd::Zero(rows);
  if (sumsToOne) origin = allSpectra.col(solvedCount);
  const Eigen::MatrixXd matrix = allSpectra.leftCols(solvedCount).colwise() - origin;
  // Created without the matrix, because the threshold decides the rank during the decomposition
  // and must be set before compute().
  Eigen::CompleteOrthogonalDecomposition<Eigen::MatrixXd> solver(matrix.rows(), matrix.cols());
  // Rounding errors of differences depend on the size of the spectra, not on that of the differences.
  const double longest = allSpectra.colwise().norm().maxCoeff(), longestDifference = matrix.colwise().norm().maxCoeff();
  // Identical spectra have no differences, and the division would fail. Otherwise the tolerance
  // grows with the ratio of lengths: for 6 bands and 4 spectra of length 1000 that differ by 1, it
  // is 10 * 1000 * epsilon, about 2.2e-12.
  if (longestDifference > 0)
    solver.setThreshold(
        std::min(1.0, std::numeric_limits<double>::epsilon() * static_cast<double>(rows + spectrumCount) *
                          std::max(1.0, longest / longestDifference)));
  // Among equally good solutions the pseudo-inverse gives the shortest, so two identical spectra
  // get 0.5 each for a pixel equal to them, if the sum is free.
  const Eigen::MatrixXd inverse = solver.compute(matrix).pseudoInverse();

  LinearUnmixing unmixing;
  for (Eigen::Index j = 0; j < solvedCount; ++j) {
    const Eigen::VectorXd weights = inverse.row(j);
    unmixing.weights.emplace_back(weights.data(), weights.data() + rows);
    // Weights apply to the pixel minus the origin, and the offset moves that subtraction out of
    // the pixel loop. In one band with weight 0.5 and origin 4 the offset is -2, and a pixel of 6
    // gets 0.5 * 6 - 2 = 1.
    unmixing.offsets.push_back(-weights.dot(origin));
  }
  return unmixing;
}

// The sizes below depend on m_spectrumCount, which is declared first in the class and hence
// initialised first. Moving its declaration would break them.
NonNegativeUnmixing::NonNegativeUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne)
    : m_spectrumCount(spectra.size() / bands),
      m_bands(bands),
      m_sumsToOne(sumsToOne),
      m_origin(bands),
      m_spectra(spectra.begin(), spectra.end()),
      m_productsOfSpectra(m_spectrumCount * m_spectrumCount),
      m_productsOfPixel(m_spectrumCount),
      m_fractions(m_spectrumCount),
      m_gradients(m_spectrumCount),
      m_isPassive(m_spectrumCount),
      m_isRefused(m_spectrumCount),
      m_choleskyFactor(m_spectrumCount * m_spectrumCount),
      m_forwardSolution(m_spectrumCount),
      m_forwardOfOnes(m_spectrumCount),
      m_solution(m_spectrumCount) {
  // The mean may be subtracted only if fractions sum to 1, because only then does the mixture
  // shift by exactly the mean. Otherwise the origin stays 0.
  if (sumsToOne)
    for (std::size_t i = 0; i < spectra.size(); ++i)
      m_origin[i % bands] += spectra[i] / static_cast<double>(m_spectrumCount);
  for (std::size_t i = 0; i < spectra.size(); ++i) m_spectra[i] -= m_origin[i % bands];
  double squares = 0;
  for (std::size_t i = 0; i < m_spectrumCount; ++i) {
    for (std::size_t j = 0; j < m_spectrumCount; ++j)
      m_productsOfSpectra[i * m_spectrumCount + j] = Product(&m_spectra[i * bands], &m_spectra[j * bands], bands);
    squares += m_productsOfSpectra[i * m_spectrumCount + i];
  }
  // After subtracting their mean, the spectra are linearly dependent. An additional band with the same value in all of
  // them avoids that. It adds the same error to each mixture, because fractions sum to 1.
  if (sumsToOne)
    for (double& product : m_productsOfSpectra)
      product += squares > 0 ? squares / static_cast<double>(m_spectrumCount) : 1;
  // Taken after the additional band is included, so that the lengths agree with the products that
  // FindNextPassive uses.
  for (std::size_t i = 0; i < m_spectrumCount; ++i)
    m_lengths.push_back(std::sqrt(m_productsOfSpectra[i * m_spectrumCount + i]));
  PrepareFullMixtures();
}

// Precomputes the solution for the case that all spectra are passive. If it returns early, the
// weights stay empty and all pixels go through Solve.
void NonNegativeUnmixing::PrepareFullMixtures() {
  constexpr std::size_t maximumSpectra = 32;
  if (m_spectrumCount > maximumSpectra) return;
  // Borrows the state of a pixel to test for dependence. InitialisePassive resets it before a
  // pixel is solved.
  for (std::size_t j = 0; j < m_spectrumCount; ++j) m_passive.push_back(j);
  if (!SolvePassive()) return;  // the spectra are linearly dependent
  const auto size = static_cast<Eigen::Index>(m_spectrumCount);
  const Eigen::Map<const Eigen::MatrixXd> products(m_productsOfSpectra.data(), size, size);
  Eigen::MatrixXd weights = products.llt().solve(Eigen::MatrixXd::Identity(size, size));
  Eigen::VectorXd offsets = Eigen::VectorXd::Zero(size);
  if (m_sumsToOne) {
    // Builds the Lagrange multiplier into the weights. If the products are the identity matrix of
    // size 2, the offsets are 0.5 and the weights 0.5 and -0.5, so pixel products of 1 and 0.6
    // give fractions of 0.7 and 0.3.
    const Eigen::VectorXd sums = weights.rowwise().sum();
    offsets = sums / sums.sum();
    weights -= offsets * sums.transpose();
  }
  m_fullMixtureWeights.assign(weights.data(), weights.data() + weights.size());  // the matrix is symmetric
  m_fullMixtureOffsets.assign(offsets.data(), offsets.data() + offsets.size());
}

// If the plain solution is positive throughout, the condition on the sign changes nothing and it
// is the answer. Other pixels keep their products, which Solve still needs.
ALSO_FOR_AVX2 void NonNegativeUnmixing::SolveFullMixtures(double* products, std::int64_t stride, std::int64_t count,
                                                          std::vector<char>& isSolved) const {
  isSolved.assign(static_cast<std::size_t>(count), 0);
  if (m_fullMixtureWeights.empty()) return;
  // Fractions are collected apart from the products, because each fraction of a pixel needs all of
  // its products.
  std::vector<double> fractions(m_spectrumCount * isSolved.size()), arePositive(isSolved.size(), 1);
  for (std::size_t j = 0; j < m_spectrumCount; ++j) {
    double* __restrict const fraction = &fractions[j * isSolved.size()];
    double* __restrict const isPositive = arePositive.data();
    std::fill_n(fraction, count, m_fullMixtureOffsets[j]);
    for (std::size_t k = 0; k < m_spectrumCount; ++k) {
      const double* __restrict const product = products + static_cast<std::int64_t>(k) * stride;
      const double weight = m_fullMixtureWeights[j * m_spectrumCount + k];
      for (std::int64_t i = 0; i < count; ++i) fraction[i] += weight * product[i];
    }
    for (std::int64_t i = 0; i < count; ++i) isPositive[i] = fraction[i] > 0 ? isPositive[i] : 0;  // also for NaN
  }
  for (std::size_t i = 0; i < isSolved.size(); ++i) isSolved[i] = arePositive[i] > 0;
  for (std::size_t j = 0; j < m_spectrumCount; ++j)
    for (std::size_t i = 0; i < isSolved.size(); ++i)
      if (isSolved[i])
        products[static_cast<std::int64_t>(j) * stride + static_cast<std::int64_t>(i)] =
            fractions[j * isSolved.size() + i];
}

// Goes band by band, so that each row of values is read and centred once for all spectra.
ALSO_FOR_AVX2 void NonNegativeUnmixing::Project(const double* values, std::int64_t stride, std::int64_t count,
                                                double* products) const {
  std::vector<double> buffer(static_cast<std::size_t>(count));
  double* __restrict const centred = buffer.data();
  for (std::size_t k = 0; k < m_spectrumCount; ++k)
    std::fill_n(products + static_cast<std::int64_t>(k) * stride, count, 0.0);
  for (std::size_t band = 0; band < m_bands; ++band, values += stride) {
    for (std::int64_t i = 0; i < count; ++i) centred[i] = values[i] - m_origin[band];
    for (std::size_t k = 0; k < m_spectrumCount; ++k) {
      const double weight = m_spectra[k * m_bands + band];
      double* __restrict const sums = products + static_cast<std::int64_t>(k) * stride;
      for (std::int64_t i = 0; i < count; ++i) sums[i] += centred[i] * weight;
    }
  }
}

bool NonNegativeUnmixing::Solve(double* pixel, std::int64_t stride) {
  for (std::size_t k = 0; k < m_spectrumCount; ++k) m_productsOfPixel[k] = pixel[static_cast<std::int64_t>(k) * stride];
  // Checked before solving, as NaN would make the comparisons in the solver meaningless. The
  // products are left in place, and the caller has to mark the pixel invalid.
  if (!std::ranges::all_of(m_productsOfPixel, [](double product) { return std::isfinite(product); })) return false;
  Solve();
  for (std::size_t k = 0; k < m_spectrumCount; ++k) pixel[static_cast<std::int64_t>(k) * stride] = m_fractions[k];
  return true;
}

// Solves the least squares with the passive spectra only. Returns false if one of them is linearly dependent on those
// before it.
bool NonNegativeUnmixing::SolvePassive() {
  const std::size_t size = m_passive.size();
  // Continues the factor where it ended, so adding a sixth spectrum to five costs one new row.
  // This relies on the first m_factoredCount passive spectra being unchanged.
  for (; m_factoredCount < size; ++m_factoredCount) {
    const std::size_t spectrum = m_passive[m_factoredCount];
    const double* const products = &m_productsOfSpectra[spectrum * m_spectrumCount];
    double* const factors = &m_choleskyFactor[m_factoredCount * m_spectrumCount];
    double squaredDiagonal = products[spectrum], pixelProduct = m_productsOfPixel[spectrum], ofOnes = 1;
    const double minimum = roundingShare * squaredDiagonal;
    for (std::size_t j = 0; j < m_factoredCount; ++j) {
      const double* const earlierFactors = &m_choleskyFactor[j * m_spectrumCount];
      // Multiplied instead of divided, because the diagonal is stored inverted.
      factors[j] = (products[m_passive[j]] - Product(factors, earlierFactors, j)) * earlierFactors[j];
      squaredDiagonal -= factors[j] * factors[j];
      pixelProduct -= factors[j] * m_forwardSolution[j];
      ofOnes -= factors[j] * m_forwardOfOnes[j];
    }
    // Written so that NaN fails too. For two equal spectra with product 4, the second row has the
    // factor 2 and leaves 4 - 4 = 0, which is refused. m_factoredCount then points at the
    // dependent spectrum, which Solve uses to remove it.
    if (!(squaredDiagonal > minimum)) return false;
    factors[m_factoredCount] = 1 / std::sqrt(squaredDiagonal);
    m_forwardSolution[m_factoredCount] = pixelProduct * factors[m_factoredCount];
    m_forwardOfOnes[m_factoredCount] = ofOnes * factors[m_factoredCount];
  }
  // Chosen so that the solution sums to 1. Without that condition the multiplier stays 0, and the
  // subtraction below has no effect.
  if (m_sumsToOne)
    m_multiplier = (Product(m_forwardSolution.data(), m_forwardOfOnes.data(), size) - 1) /
                   Product(m_forwardOfOnes.data(), m_forwardOfOnes.data(), size);
  double* __restrict const solution = m_solution.data();
  for (std::size_t i = 0; i < size; ++i) solution[i] = m_forwardSolution[i] - m_multiplier * m_forwardOfOnes[i];
  // Back substitution runs from the last spectrum to the first. Each value found is at once
  // subtracted from those before it, which reads the factor by rows although its transpose is
  // being solved.
  for (std::size_t i = size; i-- > 0;) {
    const double* __restrict const factors = &m_choleskyFactor[i * m_spectrumCount];
    const double found = solution[i] *= factors[i];
    for (std::size_t k = 0; k < i; ++k) solution[k] -= factors[k] * found;
  }
  return true;
}

// Rows of the factor from this position on depend on the removed spectrum. Removing position 2 of
// 5 keeps rows 0 and 1, and the next SolvePassive computes the two others again.
void NonNegativeUnmixing::RemovePassive(std::size_t position) {
  m_fractions[m_passive[position]] = 0;
  m_isPassive[m_passive[position]] = 0;
  m_passive.erase(m_passive.begin() + static_cast<std::ptrdiff_t>(position));
  m_factoredCount = std::min(m_factoredCount, position);
}

// Begins with fractions of 0 or, if they must sum to 1, with a fraction of 1 for the spectrum nearest to the pixel.
// Its squared errors leave out the square of the pixel, which is the same for all spectra.
void NonNegativeUnmixing::InitialisePassive() {
  std::ranges::fill(m_fractions, 0.0);
  std::ranges::fill(m_isPassive, 0);
  std::ranges::fill(m_isRefused, 0);
  m_passive.clear();
  m_factoredCount = 0;
  if (!m_sumsToOne) return;
  std::size_t nearest = 0;
  // If the spectra have products 4 and 9 with themselves, and 3 and 5 with the pixel, the errors
  // are 4 - 6 = -2 and 9 - 10 = -1, so the first is nearest.
  double least = std::numeric_limits<double>::infinity();
  for (std::size_t j = 0; j < m_spectrumCount; ++j)
    if (const double error = m_productsOfSpectra[j * m_spectrumCount + j] - 2 * m_productsOfPixel[j]; error < least) {
      least = error;
      nearest = j;
    }
  m_passive.push_back(nearest);
  m_isPassive[nearest] = 1;
  m_fractions[nearest] = 1;
  // Called for the multiplier, which FindNextPassive needs; the fraction is already known to be 1.
  SolvePassive();
}

// Returns the spectrum that would reduce the error most; m_spectrumCount if none would.
ALSO_FOR_AVX2 std::size_t NonNegativeUnmixing::FindNextPassive() {
  double* __restrict const gradients = m_gradients.data();
  // What remains after the mixture is subtracted below tells how fast the error falls if the
  // fraction of spectrum j grows.
  for (std::size_t j = 0; j < m_spectrumCount; ++j) gradients[j] = m_productsOfPixel[j] - m_multiplier;
  const std::size_t size = m_passive.size();
  double length = 0;  // of the mixture, at most
  for (const std::size_t k : m_passive) length += m_fractions[k] * m_lengths[k];
  std::size_t i = 0;
  for (; i + 4 <= size; i += 4) {  // four at once, because reading and writing the gradients takes most of the time
    const std::size_t* const k = &m_passive[i];
    const double* __restrict const a = &m_productsOfSpectra[k[0] * m_spectrumCount];
    const double* __restrict const b = &m_productsOfSpectra[k[1] * m_spectrumCount];
    const double* __restrict const c = &m_productsOfSpectra[k[2] * m_spectrumCount];
    const double* __restrict const d = &m_productsOfSpectra[k[3] * m_spectrumCount];
    const double fractionA = m_fractions[k[0]], fractionB = m_fractions[k[1]], fractionC = m_fractions[k[2]],
                 fractionD = m_fractions[k[3]];
    for (std::size_t j = 0; j < m_spectrumCount; ++j)
      gradients[j] -= (a[j] * fractionA + b[j] * fractionB) + (c[j] * fractionC + d[j] * fractionD);
  }
  for (; i < size; ++i) {
    const double* __restrict const products = &m_productsOfSpectra[m_passive[i] * m_spectrumCount];
    const double fraction = m_fractions[m_passive[i]];
    for (std::size_t j = 0; j < m_spectrumCount; ++j) gradients[j] -= products[j] * fraction;
  }
  std::size_t entering = m_spectrumCount;
  double steepest = 0;
  for (std::size_t j = 0; j < m_spectrumCount; ++j) {
    if (m_isPassive[j] || m_isRefused[j] || !(gradients[j] > steepest)) continue;
    // Measures the size of the terms from which the gradient was computed. If they add up to 1000,
    // a gradient of up to 1e-9 counts as rounding error and the spectrum does not enter.
    const double terms = std::fabs(m_productsOfPixel[j]) + std::fabs(m_multiplier) + m_lengths[j] * length;
    if (!(gradients[j] > roundingShare * terms)) continue;
    steepest = gradients[j];
    entering = j;
  }
  return entering;
}

// Each round lets one spectrum enter, solves for the passive ones and removes those whose
// fractions reach 0, until no spectrum would reduce the error. If the limit of rounds is reached,
// m_fractions keeps the result of the last one.
void NonNegativeUnmixing::Solve() {
  InitialisePassive();
  for (std::size_t round = 0; round < 10 * m_spectrumCount; ++round) {  // rounding errors could repeat steps
    // Saved because SolvePassive replaces the multiplier even if the entering spectrum is then
    // refused, while the gradients must match the fractions that are kept.
    const double multiplier = m_multiplier;
    const std::size_t entering = FindNextPassive();
    if (entering == m_spectrumCount) return;
    m_passive.push_back(entering);
    if (!SolvePassive() || m_solution[m_passive.size() - 1] <= 0) {
      RemovePassive(m_passive.size() - 1);
      m_multiplier = multiplier;
      m_isRefused[entering] = 1;  // until another spectrum has changed the fractions
      continue;
    }
    m_isPassive[entering] = 1;

    // On the way to the new solution, fractions that reach 0 stay there.
    while (!m_passive.empty()) {
      double step = 1;
      std::size_t leaving = m_passive.size();
      for (std::size_t i = 0; i < m_passive.size(); ++i) {
        const double from = m_fractions[m_passive[i]];
        // The second condition avoids dividing by 0 if both the fraction and its solution are 0.
        if (m_solution[i] > 0 || from - m_solution[i] <= 0) continue;
        // A fraction of 0.2 heading for -0.3 reaches 0 after 0.2 / 0.5 = 0.4 of the way. The
        // smallest such step applies to all, so that none falls below 0.
        if (const double reach = from / (from - m_solution[i]); leaving == m_passive.size() || reach < step) {
          step = reach;
          leaving = i;
        }
      }
      for (std::size_t i = 0; i < m_passive.size(); ++i) {
        double& fraction = m_fractions[m_passive[i]];
        // Moving all fractions by the same share keeps their sum, because the old and the new
        // solution have the same one if it is fixed.
        fraction += step * (m_solution[i] - fraction);
      }
      // Nothing reached 0, so the full step was taken and the solution holds.
      if (leaving == m_passive.size()) break;
      // Sets the fraction to exactly 0, whatever rounding left of it. The solution for the
      // remaining spectra is then computed anew, and any found to be dependent is removed too.
      RemovePassive(leaving);
      while (!SolvePassive()) RemovePassive(m_factoredCount);
    }
    // Takes the solution itself in place of the sum of steps, which carries their rounding errors.
    for (std::size_t i = 0; i < m_passive.size(); ++i) m_fractions[m_passive[i]] = std::max(0.0, m_solution[i]);
    std::ranges::fill(m_isRefused, 0);
  }
}

}  // namespace tovi
