/*
 * Filters complex samples square by square: frequencies that are strong in the smoothed spectrum
 * of a square are kept and weak ones are damped. Load transforms the columns for a whole row of
 * squares once, so that overlapping squares share this work. Filter then completes the spectrum of
 * one square, weights it and transforms its centre back, and At reads the result. The calls must
 * come in this order, and each Filter overwrites the result of the one before. FourierTransforms
 * runs several transforms side by side, one in each lane.
 */
#include "functions/radar/PhaseFilter.h"

#include <array>
#include <numbers>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

constexpr std::size_t lanes = Lanes::count;
constexpr std::size_t neighboursPerSide = 2;  // number of frequencies on each side that are averaged
// Weights for one direction. Smooth applies them in both, so the full weight inside the spectrum
// is 9 * 9 = 81.
constexpr std::array<double, 2 * neighboursPerSide + 1> neighbourWeights{1, 2, 3, 2, 1};

// Returns how many Lanes contain `count` numbers. The last one may be partly empty.
static std::size_t GroupsOf(std::size_t count) { return (count + lanes - 1) / lanes; }

// The length must be a power of two and at least 2, since Run divides it by 4 until 4 or 2 is
// left. The roots have a positive exponent, and results are not divided by the length.
FourierTransforms::FourierTransforms(std::size_t length) : m_length(length) {
  for (std::size_t i = 0; i < length; ++i)
    m_roots.push_back(std::polar(1.0, 2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(length)));
  for (std::vector<Lanes>& scratch : m_scratch) scratch.resize(length);
}

// Stockham's FFT with radix 4: each pass writes its results in the order in which the next one reads them.
ALSO_FOR_AVX2 void FourierTransforms::Run(const Lanes* in, Lanes* out, std::size_t first, std::size_t end) {
  std::size_t length = m_length, step = 1;
  Lanes* next = m_scratch[0].data();
  Lanes* other = m_scratch[1].data();
  // Length 64 takes passes at 64 and 16 and leaves 4 with step 16; length 32 takes passes at 32
  // and 8 and leaves 2 with step 16.
  for (; length > 4; length /= 4, step *= 4) {
    const std::size_t quarter = length / 4;
    for (std::size_t p = 0; p < quarter; ++p) {
      const std::complex<double> w1 = m_roots[p * step], w2 = m_roots[2 * p * step], w3 = m_roots[3 * p * step];
      const double r1 = w1.real(), i1 = w1.imag(), r2 = w2.real(), i2 = w2.imag(), r3 = w3.real(), i3 = w3.imag();
      for (std::size_t q = 0; q < step; ++q) {
        const Lanes *const a = in + q + step * p, *const b = a + step * quarter, *const c = b + step * quarter,
                           *const d = c + step * quarter;
        Lanes* const to = next + q + step * 4 * p;
        for (std::size_t i = 0; i < lanes; ++i) {
          const double sumReal = a->real[i] + c->real[i], sumImaginary = a->imaginary[i] + c->imaginary[i];
          const double differenceReal = a->real[i] - c->real[i],
                       differenceImaginary = a->imaginary[i] - c->imaginary[i];
          const double otherReal = b->real[i] + d->real[i], otherImaginary = b->imaginary[i] + d->imaginary[i];
          // i · (b - d)
          const double rotatedReal = d->imaginary[i] - b->imaginary[i], rotatedImaginary = b->real[i] - d->real[i];
          to[0].real[i] = sumReal + otherReal;
          to[0].imaginary[i] = sumImaginary + otherImaginary;
          const double x1 = differenceReal + rotatedReal, y1 = differenceImaginary + rotatedImaginary;
          const double x2 = sumReal - otherReal, y2 = sumImaginary - otherImaginary;
          const double x3 = differenceReal - rotatedReal, y3 = differenceImaginary - rotatedImaginary;
          to[step].real[i] = x1 * r1 - y1 * i1;
          to[step].imaginary[i] = x1 * i1 + y1 * r1;
          to[2 * step].real[i] = x2 * r2 - y2 * i2;
          to[2 * step].imaginary[i] = x2 * i2 + y2 * r2;
          to[3 * step].real[i] = x3 * r3 - y3 * i3;
          to[3 * step].imaginary[i] = x3 * i3 + y3 * r3;
        }
      }
    }
    in = next;
    // The two buffers take turns, so a pass does not overwrite what it reads, and the caller's
    // input stays intact.
    std::swap(next, other);
  }

  // The last pass computes only the requested frequencies.
  for (std::size_t k = first; k < end; ++k, ++out) {
    // k % step selects the inputs and k / step which of their 4 or 2 sums is wanted. This pass
    // needs no roots, as they would all be 1.
    const Lanes *const a = in + k % step, *const b = a + step;
    const bool isOdd = k / step % 2 == 1;
    if (length == 2) {
      const double sign = isOdd ? -1 : 1;
      for (std::size_t i = 0; i < lanes; ++i) {
        out->real[i] = a->real[i] + sign * b->real[i];
        out->imaginary[i] = a->imaginary[i] + sign * b->imaginary[i];
      }
      continue;
    }
    const Lanes *const c = b + step, *const d = c + step;
    // The sums for 0 and 2 are a + c ± (b + d), those for 1 and 3 are a - c ± i(b - d).
    const double sign = k / step >= 2 ? -1 : 1;
    for (std::size_t i = 0; i < lanes; ++i) {
      if (isOdd) {
        out->real[i] = a->real[i] - c->real[i] + sign * (d->imaginary[i] - b->imaginary[i]);
        out->imaginary[i] = a->imaginary[i] - c->imaginary[i] + sign * (b->real[i] - d->real[i]);
      } else {
        out->real[i] = a->real[i] + c->real[i] + sign * (b->real[i] + d->real[i]);
        out->imaginary[i] = a->imaginary[i] + c->imaginary[i] + sign * (b->imaginary[i] + d->imaginary[i]);
      }
    }
  }
}

// Initialisers read m_outer, m_inner and m_laneGroups, so the class must declare these before the
// members that are sized by them.
SquaresInRow::SquaresInRow(std::int32_t outer, std::int32_t inner, double alpha)
    : m_outer(static_cast<std::size_t>(outer)),
      m_inner(static_cast<std::size_t>(inner)),
      m_laneGroups(GroupsOf(m_outer)),
      m_alpha(alpha),
      m_transforms(m_outer),
      m_spectrum(m_laneGroups * m_outer),
      m_magnitudes((m_outer + 2 * neighboursPerSide) * m_laneGroups * lanes),
      m_sums(m_laneGroups * lanes + 2 * neighboursPerSide),
      m_weights(m_outer * m_laneGroups * lanes),
      m_centreColumns(m_inner),
      m_lines(GroupsOf(m_inner) * m_outer),
      m_result(GroupsOf(m_inner) * m_inner) {
  m_inverseWeights.resize(m_laneGroups * lanes);  // the padding after the square stays 0
  for (std::size_t i = 0; i < m_outer; ++i) {
    // Sums the weights that fall inside the square: 3 + 2 + 1 = 6 for the first frequency, 8 for
    // the second and 9 further in. Smooth multiplies by the inverse, so the ends get a true mean
    // of fewer values.
    double sum = 0;
    for (std::size_t j = 0; j <= 2 * neighboursPerSide; ++j)
      if (i + j >= neighboursPerSide && i + j < m_outer + neighboursPerSide) sum += neighbourWeights[j];
    m_inverseWeights[i] = 1 / sum;
  }
}

// Prepares `columns` columns and m_outer rows of a complex block, beginning at the given pixel.
// All of these rows must lie in the block. Invalid samples count as 0.
void SquaresInRow::Load(const PixelBlock& in, std::int32_t band, std::int32_t column, std::int32_t row,
                        std::int32_t columns) {
  const auto width = static_cast<std::size_t>(columns);
  m_columnSpectra.resize(m_laneGroups * width);
  m_isColumnEmpty.assign(width, true);
  const BitMask mask = in.Mask(band);
  // The spectra are rounded up to whole groups of lanes, so that the rearrangement below finds
  // padding after the last frequency instead of reading past the end.
  std::vector<Lanes> samples(m_outer), spectra(m_laneGroups * lanes);
  VisitPixelType(RealPixelType(in.Type()), [&]<class T>(T) {
    const T* const pixels = in.Pixels<T>(band);
    for (std::size_t left = 0; left < width; left += lanes) {
      // The last batch may have fewer columns than lanes. The unused lanes still hold older
      // samples and are transformed with the others, but their results are not copied.
      const std::size_t count = std::min(lanes, width - left);
      double largest[lanes] = {};
      for (std::size_t y = 0; y < m_outer; ++y) {
        Lanes& line = samples[y];
        const std::int64_t first = (row + static_cast<std::int64_t>(y)) * in.Width() + column;
        for (std::size_t i = 0; i < count; ++i) {
          const std::int64_t pixel = first + static_cast<std::int64_t>(left + i);
          const bool isValid = mask.IsValid(pixel);
          line.real[i] = isValid ? static_cast<double>(pixels[2 * pixel]) : 0;
          line.imaginary[i] = isValid ? static_cast<double>(pixels[2 * pixel + 1]) : 0;
          largest[i] = std::max({largest[i], std::fabs(line.real[i]), std::fabs(line.imaginary[i])});
        }
      }
      // Lets Filter skip a square in which all columns are zero, without any transform.
      for (std::size_t i = 0; i < count; ++i) m_isColumnEmpty[left + i] = largest[i] == 0;
      m_transforms.Run(samples.data(), spectra.data(), /*first=*/0, m_outer);
      for (std::size_t group = 0; group < m_laneGroups; ++group)
        for (std::size_t i = 0; i < count; ++i) {
          // Exchanges the roles: the lanes held neighbouring columns and now hold neighbouring
          // vertical frequencies. The columns of a group lie one after the other, so Filter can
          // start a horizontal transform at any column without copying.
          Lanes& to = m_columnSpectra[group * width + left + i];
          for (std::size_t j = 0; j < lanes; ++j) {
            to.real[j] = spectra[group * lanes + j].real[i];
            to.imaginary[j] = spectra[group * lanes + j].imaginary[i];
          }
        }
    }
  });
}

// Computes the magnitudes of the spectrum: a row for each horizontal frequency, and rows of zeros before and after.
ALSO_FOR_AVX2 void SquaresInRow::ComputeMagnitudes() {
  // The rows before and after are left as the constructor made them. They let Smooth read two rows
  // beyond either end without a special case.
  const std::size_t width = m_laneGroups * lanes;
  for (std::size_t group = 0; group < m_laneGroups; ++group)
    for (std::size_t u = 0; u < m_outer; ++u) {
      const Lanes& value = m_spectrum[group * m_outer + u];
      double* const magnitudes = &m_magnitudes[(u + neighboursPerSide) * width + group * lanes];
      for (std::size_t i = 0; i < lanes; ++i)
        magnitudes[i] = std::sqrt(value.real[i] * value.real[i] + value.imaginary[i] * value.imaginary[i]);
    }
}

// Computes the weighted mean of the magnitudes around each frequency. It uses fewer values at the ends of the spectrum,
// instead of wrapping around. Returns the highest mean.
ALSO_FOR_AVX2 double SquaresInRow::Smooth() {
  constexpr auto w = neighbourWeights;
  const std::size_t width = m_laneGroups * lanes;
  double maximum[lanes] = {};
  // The two sums at either end are not written and remain 0, which does for the vertical
  // frequencies what the rows of zeros do for the horizontal ones.
  double* const __restrict sums = m_sums.data();
  const double* const __restrict inverseWeights = m_inverseWeights.data();
  for (std::size_t u = 0; u < m_outer; ++u) {
    const double *const a = &m_magnitudes[u * width], *const b = a + width, *const c = b + width, *const d = c + width,
                        *const e = d + width;
    // The weights are a product of two directions, so five rows are added up first and then five
    // neighbouring sums. That takes 10 products for each value instead of 25.
    for (std::size_t v = 0; v < width; ++v)
      sums[v + neighboursPerSide] = w[0] * a[v] + w[1] * b[v] + w[2] * c[v] + w[3] * d[v] + w[4] * e[v];
    const double rowInverseWeight = inverseWeights[u];
    double* const __restrict means = &m_weights[u * width];
    for (std::size_t v = 0; v < width; ++v)
      means[v] = (w[0] * sums[v] + w[1] * sums[v + 1] + w[2] * sums[v + 2] + w[3] * sums[v + 3] + w[4] * sums[v + 4]) *
                 (rowInverseWeight * inverseWeights[v]);
    // A maximum is kept for each lane and they are combined at the end. The padding cannot win,
    // because its inverse weight is 0.
    for (std::size_t v = 0; v < width; v += lanes)
      for (std::size_t i = 0; i < lanes; ++i) maximum[i] = maximum[i] < means[v + i] ? means[v + i] : maximum[i];
  }
  return *std::max_element(maximum, maximum + lanes);
}

// Expects the means of Smooth in m_weights and turns them into factors up to 1. With an alpha of
// 0.5, a mean of a quarter of the maximum gives the factor 0.5. An alpha of 0 leaves the strengths
// as they are, and a larger one damps weak frequencies more.
ALSO_FOR_AVX2 void SquaresInRow::ApplyWeights(double maximum) {
  const std::size_t width = m_laneGroups * lanes;
  const double scale = 1 / maximum;
  if (m_alpha == 0.5)
    for (double& weight : m_weights) weight = std::sqrt(weight * scale);
  else
    for (double& weight : m_weights) weight = std::pow(weight * scale, m_alpha);
  for (std::size_t group = 0; group < m_laneGroups; ++group)
    for (std::size_t u = 0; u < m_outer; ++u) {
      Lanes& value = m_spectrum[group * m_outer + u];
      const double* const weights = &m_weights[u * width + group * lanes];
      for (std::size_t i = 0; i < lanes; ++i) {
        const double real = value.real[i] * weights[i];
        // Exchanging the two parts before and after a transform reverses the sign of its exponent,
        // so Run serves for both directions. At exchanges them back.
        value.real[i] = value.imaginary[i] * weights[i];  // swapped for the inverse transform
        value.imaginary[i] = real;
      }
    }
}

// Handles the square that begins at `column` of the loaded columns, so column + m_outer must not
// exceed their number. The result is not divided by the number of samples, which changes the
// magnitudes but not the phases.
void SquaresInRow::Filter(std::int32_t column) {
  const auto left = static_cast<std::size_t>(column), width = m_isColumnEmpty.size();
  const auto isEmpty = m_isColumnEmpty.begin() + column;
  double maximum = 0;
  if (!std::all_of(isEmpty, isEmpty + static_cast<std::ptrdiff_t>(m_outer), std::identity())) {
    for (std::size_t group = 0; group < m_laneGroups; ++group)
      m_transforms.Run(&m_columnSpectra[group * width + left], &m_spectrum[group * m_outer], /*first=*/0, m_outer);
    ComputeMagnitudes();
    maximum = Smooth();
  }
  if (maximum < 1e-20) {  // ApplyWeights divides by it
    std::ranges::fill(m_result, Lanes{});
    return;
  }
  ApplyWeights(maximum);
  // For an outer size of 64 and an inner one of 32, pixels 16 to 47 are computed. The margin
  // contributes to the spectrum but is not part of the result.
  const std::size_t margin = (m_outer - m_inner) / 2, end = margin + m_inner;
  for (std::size_t group = 0; group < m_laneGroups; ++group) {
    m_transforms.Run(&m_spectrum[group * m_outer], m_centreColumns.data(), margin, end);
    const std::size_t count = std::min(lanes, m_outer - group * lanes);
    for (std::size_t x = 0; x < m_inner; ++x)
      for (std::size_t i = 0; i < count; ++i) {
        // Rearranges again, so that the lanes hold neighbouring columns and the second transform
        // can run over the vertical frequencies. `count` leaves out the padding after the last
        // frequency.
        Lanes& line = m_lines[x / lanes * m_outer + group * lanes + i];
        line.real[x % lanes] = m_centreColumns[x].real[i];
        line.imaginary[x % lanes] = m_centreColumns[x].imaginary[i];
      }
  }
  for (std::size_t group = 0; group < GroupsOf(m_inner); ++group)
    m_transforms.Run(&m_lines[group * m_outer], &m_result[group * m_inner], margin, end);
}

// Takes a place within the inner square, counted from its upper left corner. The parts are read in
// reverse order to undo the exchange made in ApplyWeights.
std::complex<double> SquaresInRow::At(std::int32_t column, std::int32_t row) const {
  const auto x = static_cast<std::size_t>(column), y = static_cast<std::size_t>(row);
  const Lanes& line = m_result[x / lanes * m_inner + y];
  return {line.imaginary[x % lanes], line.real[x % lanes]};
}

}  // namespace tovi
