// Linear unmixing: the fractions of known spectra whose sum is nearest to a pixel's spectrum (by least squares).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

// The fractions as a linear function of the spectrum: fraction j = offsets[j] + the sum over bands of weights[j][b] *
// x[b]. Linearly dependent spectra share their part, so that fractions stay finite.
struct LinearUnmixing {
  std::vector<std::vector<double>> weights;
  std::vector<double> offsets;
};
// The spectra are stored one after another. With `sumsToOne`, the last fraction is left out: it is 1 minus the others.
LinearUnmixing PrepareUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne);

// Computes fractions that are not negative, by the active-set method of Lawson and Hanson (1974) on the normal
// equations, whose matrix is the same for all pixels (Bro and de Jong 1997). With `sumsToOne` they also sum to 1: then
// each step also solves for the Lagrange multiplier of that condition. Each thread needs its own copy, because it
// contains working memory.
class NonNegativeUnmixing {
 public:
  NonNegativeUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne);

  // Computes the products of each spectrum with many pixels. Band b of pixel i is at values[b * stride + i], and its
  // product with spectrum k goes to products[k * stride + i].
  void Project(const double* values, std::int64_t stride, std::int64_t count, double* products) const;
  // Solves pixels that contain some of every spectrum: plain least squares already gives them positive fractions.
  // Replaces their products by the fractions, and marks them in `isSolved`.
  void SolveFullMixtures(double* products, std::int64_t stride, std::int64_t count, std::vector<char>& isSolved) const;
  // Solves any single pixel: replaces its products, which begin at `pixel`, by the fractions. Returns false if its
  // spectrum has a missing value.
  bool Solve(double* pixel, std::int64_t stride);

 private:
  void PrepareFullMixtures();
  void Solve();
  void InitialisePassive();
  std::size_t FindNextPassive();
  bool SolvePassive();
  void RemovePassive(std::size_t position);

  std::size_t m_spectrumCount, m_bands;
  bool m_sumsToOne;
  std::vector<double> m_origin;   // subtracted from all spectra and pixels, so that products keep their digits
  std::vector<double> m_spectra;  // minus the origin
  std::vector<double> m_productsOfSpectra;  // with each other
  std::vector<double> m_lengths;            // of the spectra
  // For pixels that contain some of every spectrum: fraction j = offsets[j] + the sum of weights[j * count + k] * the
  // product with spectrum k. Empty if the spectra are linearly dependent, or so many that hardly any pixel contains all
  // of them.
  std::vector<double> m_fullMixtureWeights, m_fullMixtureOffsets;

  // State of the current pixel.
  std::vector<double> m_productsOfPixel;  // with the spectra
  std::vector<double> m_fractions, m_gradients;
  std::vector<std::size_t> m_passive;  // the spectra whose fractions are free to be above 0
  // Refused spectra got no fraction above 0. They are tried again when the other fractions have changed.
  std::vector<char> m_isPassive, m_isRefused;
  // The Cholesky factor of the passive spectra's products, with the inverse of its diagonal, and the results of the
  // forward substitution for m_productsOfPixel and for a vector of ones. The first `m_factoredCount` spectra are done.
  std::vector<double> m_choleskyFactor, m_forwardSolution, m_forwardOfOnes;
  std::size_t m_factoredCount = 0;
  std::vector<double> m_solution;
  double m_multiplier = 0;  // Lagrange multiplier of the condition on the sum
};

}  // namespace tovi
