// The phase filter of Goldstein and Werner, "Radar interferogram filtering for geophysical applications", 1998. The
// image is split into overlapping squares. In the spectrum of each square, frequencies are weighted by the mean
// magnitude around them.
#pragma once

#include <complex>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// Eight complex numbers that are computed in parallel.
struct Lanes {
  static constexpr std::size_t count = 8;
  double real[count], imaginary[count];
};

// Fourier transforms, eight at a time.
class FourierTransforms {
 public:
  explicit FourierTransforms(std::size_t length);  // a power of 2, at least 2
  // Computes out[k - first] = sum of in[n] · e^(2πi·k·n / length), for first <= k < end. To invert the transform, swap
  // real and imaginary parts before and after.
  void Run(const Lanes* in, Lanes* out, std::size_t first, std::size_t end);

 private:
  const std::size_t m_length;
  std::vector<std::complex<double>> m_roots;  // of unity
  std::vector<Lanes> m_scratch[2];
};

// Filters squares that lie side by side. Overlapping squares share the transforms of their columns.
class SquaresInRow {
 public:
  // `outer` is the side of the squares, and `inner` that of their centres, which are the result. Both are even. `alpha`
  // is the exponent of the weights.
  SquaresInRow(std::int32_t outer, std::int32_t inner, double alpha);

  // Loads a strip that begins at this pixel of the block, and is as high as a square.
  void Load(const PixelBlock& in, std::int32_t band, std::int32_t column, std::int32_t row, std::int32_t columns);
  // Filters the square that begins at this column of the strip.
  void Filter(std::int32_t column);
  // Returns a sample from the centre of the last filtered square, multiplied by the number of samples in the square.
  std::complex<double> At(std::int32_t column, std::int32_t row) const;

 private:
  void ComputeMagnitudes();
  double Smooth();
  void ApplyWeights(double maximum);

  const std::size_t m_outer, m_inner, m_laneGroups;  // the last one is the number of Lanes along a side
  const double m_alpha;
  FourierTransforms m_transforms;
  std::vector<bool> m_isColumnEmpty;   // for each column of the strip
  std::vector<Lanes> m_columnSpectra;  // of the strip, by group of vertical frequencies, then by column
  std::vector<Lanes> m_spectrum;       // by group of vertical frequencies, then by horizontal frequency
  std::vector<double> m_inverseWeights, m_magnitudes, m_sums, m_weights;  // for Smooth and ApplyWeights
  // Steps of the inverse transform, with real and imaginary parts swapped:
  std::vector<Lanes> m_centreColumns;  // the centre's columns, for one group of vertical frequencies
  std::vector<Lanes> m_lines;          // by group of the centre's columns, then by vertical frequency
  std::vector<Lanes> m_result;         // by group of the centre's columns, then by row
};

}  // namespace tovi
