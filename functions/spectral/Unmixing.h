// Linear unmixing: the fractions of known spectra whose sum is nearest to a pixel's spectrum in the least-squares
// sense.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

// The fractions as a linear map of the spectrum: fraction j = offsets[j] + the sum over bands of weights[j][b] * x[b].
// Dependent spectra share what belongs to them, so fractions stay finite.
struct LinearUnmixing {
  std::vector<std::vector<double>> weights;
  std::vector<double> offsets;
};
// The spectra stand one after the other. With `sumsToOne` the last fraction is left out: it is what remains.
LinearUnmixing PrepareUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne);

// Fractions that are not negative, by the active-set method of Lawson and Hanson (1974) on the normal equations, whose
// matrix is the same for all pixels (Bro and de Jong 1997). With `sumsToOne` they also sum to 1: each step of the
// method then solves for the multiplier of that condition too. Each thread needs its own copy, which keeps room to work
// in.
class NonNegativeUnmixing {
 public:
  NonNegativeUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne);

  // The products of each spectrum with many pixels. Band b of pixel i is at values[b * stride + i], and its product
  // with spectrum k goes to products[k * stride + i].
  void Project(const double* values, std::int64_t stride, std::int64_t count, double* products) const;
  // Puts the fractions of pixels that hold some of every spectrum in the place of their products, and marks these
  // pixels. Such fractions are those without the condition that none is negative.
  void SolveFull(double* products, std::int64_t stride, std::int64_t count, std::vector<char>& isSolved) const;
  // The same for one pixel of any kind. False when its spectrum has a gap.
  bool Solve(double* pixel, std::int64_t stride);

 private:
  void PrepareFull();
  void Solve();
  void Start();
  std::size_t FindEntering();
  bool SolvePassive();
  void Leave(std::size_t position);

  std::size_t m_count, m_bands;
  bool m_sumsToOne;
  std::vector<double> m_origin;    // subtracted from all spectra and pixels, so that products keep their digits
  std::vector<double> m_spectra;   // less the origin
  std::vector<double> m_products;  // of the spectra with each other
  std::vector<double> m_lengths;   // of the spectra
  // Fraction j of a pixel with some of every spectrum: offsets[j] + the sum of weights[j * count + k] * its product
  // with spectrum k. Empty when there are so many spectra that hardly a pixel has all of them, or when they are
  // dependent.
  std::vector<double> m_fullWeights, m_fullOffsets;

  // Of the pixel in hand.
  std::vector<double> m_targets;  // its products with the spectra
  std::vector<double> m_fractions, m_gradients;
  std::vector<std::size_t> m_passive;  // the spectra whose fractions are free to be above 0
  std::vector<char> m_isPassive, m_isRefused;
  // Of the passive spectra, of which the first `m_factored` are done: the Cholesky factor of their products, with the
  // inverse of its diagonal, and the targets, and a vector of ones, divided by it.
  std::vector<double> m_factor, m_halfway, m_halfwayOfOnes;
  std::size_t m_factored = 0;
  std::vector<double> m_solution;
  double m_multiplier = 0;  // of the condition on the sum
};

}  // namespace tovi
