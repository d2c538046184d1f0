// The filter for phases of Goldstein and Werner, "Radar interferogram filtering for geophysical applications", 1998. An
// image is cut into squares that overlap. In the spectrum of each, frequencies count the more the stronger they and
// their neighbours are.
#pragma once

#include <complex>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// Eight complex numbers that are computed side by side.
struct Lanes {
  static constexpr std::size_t count = 8;
  double real[count], imaginary[count];
};

// Fourier transforms, eight at a time.
class Transforms {
 public:
  explicit Transforms(std::size_t length);  // a power of 2, at least 2
  // out[k - first] = sum of in[i] · e^(2πi·k·i / length), for k from `first` to before `end`. Swapped real and
  // imaginary parts, before and after, make the transform backwards.
  void Run(const Lanes* in, Lanes* out, std::size_t first, std::size_t end);

 private:
  const std::size_t m_length;
  std::vector<std::complex<double>> m_roots;
  std::vector<Lanes> m_scratch[2];
};

// Squares that stand side by side, so that they share the transforms of their columns.
class SquaresInRow {
 public:
  // The sides of the squares, and of their middles, which are the result. Both are even.
  SquaresInRow(std::int32_t outer, std::int32_t inner, double alpha);

  // From that place of the block on, a strip as high as a square.
  void Load(const PixelBlock& in, std::int32_t band, std::int32_t column, std::int32_t row, std::int32_t columns);
  // The square that begins in that column of the strip.
  void Filter(std::int32_t column);
  // Of the last filtered square: a sample of its middle, multiplied by the number of all samples.
  std::complex<double> At(std::int32_t column, std::int32_t row) const;

 private:
  void FindStrengths();
  double Smooth();
  void Weigh(double most);

  const std::size_t m_outer, m_inner, m_groups;  // groups of lanes that a side takes
  const double m_alpha;
  Transforms m_transforms;
  std::vector<bool> m_isEmpty;    // columns of the strip
  std::vector<Lanes> m_columns;   // of the strip, transformed: for each group of frequencies down one for each column
  std::vector<Lanes> m_spectrum;  // for each group of frequencies down one for each frequency across
  std::vector<double> m_shares, m_strengths, m_sums, m_weights;
  std::vector<Lanes> m_part, m_lines, m_result;
};

}  // namespace tovi
