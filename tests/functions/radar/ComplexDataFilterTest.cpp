/*
 * Tests a filter that strengthens the dominant frequencies of a complex image, square by square.
 * Expected recomputes one output pixel directly: it cuts out the outer square, transforms it with
 * FourierSums, weights the spectrum by its smoothed magnitude and transforms it back. The first
 * test compares this with the pixels of the function for several strengths and widths, and the
 * second checks which arguments are refused.
 */
#include <algorithm>
#include <complex>
#include <random>

#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace complexDataFilter {

using Complex = std::complex<double>;
using Samples = std::vector<Complex>;
constexpr const char* filter = "ComplexDataFilterFunction";
// Neither size is a multiple of the inner width, so the last squares of a row or column must
// overlap the ones before.
constexpr int columns = 7, rows = 5;
constexpr int inner = 2;        // width of the squares that are filtered, each with a larger (outer) square around it
constexpr std::size_t gap = 9;  // the index of a missing pixel

// By default the pixel at the gap is missing. A caller can put a number there instead, such as
// infinity, which must have the same effect on the output.
ComPtr<Raster> ImageOf(const Samples& samples, const std::optional<double>& atGap = hole) {
  Values real, imaginary;
  for (const Complex& sample : samples) {
    real.emplace_back(sample.real());
    imaginary.emplace_back(sample.imag());
  }
  real[gap] = imaginary[gap] = atGap;
  const auto part = [](const Values& values) {
    return ValueOf(MakeRaster({.columns = columns, .rows = rows, .type = rstF32, .bands = {values}}));
  };
  return Apply("ComplexFunction",
               {{u"Raster", part(real)}, {u"ImaginaryRaster", part(imaginary)}, {u"ValueType", u"Complex"}});
}

// Returns the Fourier transform of a square, without scaling. The sign is that of the exponent.
Samples FourierSums(const Samples& square, int outer, double sign) {
  // The sums start at zero. As nothing is divided, a transform followed by its inverse multiplies
  // the samples by outer · outer, for example by 16 with a width of 4.
  Samples sums(square.size());
  for (int v = 0; v < outer; ++v)
    for (int u = 0; u < outer; ++u)
      for (int y = 0; y < outer; ++y)
        for (int x = 0; x < outer; ++x)
          sums[static_cast<std::size_t>(v * outer + u)] += square[static_cast<std::size_t>(y * outer + x)] *
                                                           std::polar(1.0, sign * 2 * M_PI * (u * x + v * y) / outer);
  return sums;
}

// Computes the filtered sample at a place with sums instead of Fourier transforms.
Complex Expected(const Samples& samples, int column, int row, int outer, double alpha) {
  // Squares begin at multiples of the inner width, except that the last one is moved back to end
  // at the border. For 7 columns the starts are 0, 2, 4 and 5: column 4 belongs to the square at
  // 4, but column 5 already to the one at 5.
  const auto startOf = [](int place, int length) {
    return place < length - inner ? place / inner * inner : length - inner;
  };
  const int left = startOf(column, columns), top = startOf(row, rows), margin = (outer - inner) / 2;
  Samples square;
  for (int y = top - margin; y < top - margin + outer; ++y)
    for (int x = left - margin; x < left - margin + outer; ++x) {
      const auto i = static_cast<std::size_t>(y * columns + x);
      // Samples outside the image and the missing one count as zero. The bounds must be tested
      // before the index is used, because column 7 of row 0 would have the same index as column 0
      // of row 1.
      square.push_back(x < 0 || x >= columns || y < 0 || y >= rows || i == gap ? 0 : samples[i]);
    }
  Samples spectrum = FourierSums(square, outer, 1);
  // The weights of a square are products of two rows of weights. So is their sum, which leaves out samples outside.
  constexpr double weights[] = {1, 2, 3, 2, 1};
  std::vector<double> smooth;
  for (int v = 0; v < outer; ++v)
    for (int u = 0; u < outer; ++u) {
      // The 5 × 5 window is cut off at the edges of the spectrum and does not wrap around.
      // Dividing by the weights actually used corrects for that: at a corner they add up to 6 · 6
      // = 36, and in the interior of a wide square to 9 · 9 = 81.
      double sum = 0, all = 0;
      for (int y = std::max(v - 2, 0); y <= std::min(v + 2, outer - 1); ++y)
        for (int x = std::max(u - 2, 0); x <= std::min(u + 2, outer - 1); ++x) {
          const double weight = weights[y - v + 2] * weights[x - u + 2];
          sum += weight * std::abs(spectrum[static_cast<std::size_t>(y * outer + x)]);
          all += weight;
        }
      smooth.push_back(sum / all);
    }
  const double most = *std::ranges::max_element(smooth);
  // The strongest smoothed frequency keeps its full size, and weaker ones shrink with growing
  // alpha. With alpha = 0 every factor is 1, so the spectrum does not change.
  for (std::size_t i = 0; i < smooth.size(); ++i) spectrum[i] *= std::pow(smooth[i] / most, alpha);
  // Transforms back and picks the pixel inside the outer square. For column 6 with an outer width
  // of 4, the square starts at 5 and the margin is 1, so the position is 6 - 5 + 1 = 2.
  return FourierSums(spectrum, outer,
                     -1)[static_cast<std::size_t>((row - top + margin) * outer + column - left + margin)];
}

TEST(ComplexDataFilterTest, StrongFrequenciesCountMore) {
  std::mt19937 random(6);
  std::uniform_int_distribution<int> part(-9, 9);
  Samples samples;
  for (int i = 0; i < columns * rows; ++i) samples.emplace_back(part(random), part(random));
  for (const auto& [alpha, outer] : {std::pair{0.5, 4}, {0.0, 4}, {1.0, 4}, {0.5, 8}, {0.5, 16}}) {
    // An infinite sample must not spread either.
    const auto image = ImageOf(samples, alpha == 1 ? std::optional(HUGE_VAL) : hole);
    const auto raster = Apply(filter, {{u"Raster", ValueOf(image)},
                                       {u"SmoothAlpha", alpha},
                                       {u"InnerBlockWidth", inner + 1},  // odd widths are reduced by one
                                       {u"OuterBlockWidth", outer}});
    ExpectConsistentReads(raster);
    const auto block = PixelBlock::Create(columns, rows, 1, rstComplexF32);
    ASSERT_EQ(raster->Read(0, 0, *block), S_OK);
    // Complex pixels are stored as pairs of floats, real part first, which is also the layout of
    // std::complex<float>.
    const auto* const found = reinterpret_cast<const std::complex<float>*>(block->Pixels<float>(0));
    for (int row = 0; row < rows; ++row)
      for (int column = 0; column < columns; ++column) {
        const int i = row * columns + column;
        // The gap must be invalid in the output whether it was missing or infinite, and no other
        // pixel may be.
        ASSERT_EQ(block->Mask(0).IsValid(i), i != gap);
        if (i == gap) continue;
        const Complex expected = Expected(samples, column, row, outer, alpha);
        // The tolerance grows with the area of the square, as the unscaled output does.
        ASSERT_LT(std::abs(Complex(found[i]) - expected), 1e-5 * outer * outer) << i;
        // Checks the reference computation itself: without weighting, it must return the sample
        // multiplied by the area of the square.
        if (alpha == 0)
          ASSERT_LT(std::abs(expected - 1.0 * outer * outer * samples[static_cast<std::size_t>(i)]), 1e-9);
      }
    // Reads only the last column, which is narrower than a square.
    const auto last = PixelBlock::Create(1, rows, 1, rstComplexF32);
    ASSERT_EQ(raster->Read(columns - 1, 0, *last), S_OK);
    // The gap is in column 2, so the last column has no missing pixel.
    EXPECT_EQ(last->Mask(0).CountValidBits(), rows);
  }
}

TEST(ComplexDataFilterTest, RefusesSquaresThatDoNotFit) {
  const auto image = ValueOf(ImageOf(Samples(columns * rows, 1)));
  // The name serves twice, as the argument to set and as the text that the error must contain.
  const auto refused = [&](const char16_t* name, const Variant& value) {
    ExpectRefusal(filter, {{u"Raster", image}, {name, value}}, E_INVALIDARG, name);
  };
  refused(u"InnerBlockWidth", 1);
  refused(u"InnerBlockWidth", 66);
  // 48 is not a power of two, unlike the widths 4, 8 and 16 used above. The other widths are
  // refused for being too small or too large.
  refused(u"OuterBlockWidth", 48);
  refused(u"OuterBlockWidth", 2048);
  refused(u"Method", 1);  // there is only method 0
  const auto real = MakeRaster({.columns = 1, .rows = 1, .type = rstF32, .bands = {{1}}});
  ExpectRefusal(filter, {{u"Raster", ValueOf(real)}}, E_PIXEL_TYPE, u"Raster");
}

}  // namespace complexDataFilter
}  // namespace tovi::test
