/*
 * Tests the function that measures how well two complex images agree around each pixel. MakePair
 * draws two related sets of samples, ImageOf turns a set into a complex raster, and the tests
 * compare the output with |sum of a · conj(b)| / sqrt(sum of |a|² · sum of |b|²), computed in
 * plain loops. Further tests cover refused arguments, integer samples and infinite ones.
 */
#include <complex>
#include <random>

#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace coherence {

using Complex = std::complex<double>;
constexpr const char* coherence = "CoherenceFunction";
constexpr std::int32_t columns = 17, rows = 9;
// Index 40 is row 2, column 6, because 2 · 17 + 6 = 40. It is inside the image, so windows of
// several neighbours contain it too.
constexpr std::size_t gap = 40;  // the index of a missing pixel

using Samples = std::vector<Complex>;

ComPtr<Raster> ImageOf(const Samples& samples, bool hasGap = false) {
  Values real, imaginary;
  for (const Complex& sample : samples) {
    real.emplace_back(sample.real());
    imaginary.emplace_back(sample.imag());
  }
  // Both parts must be missing, so that neither contributes to the sample.
  if (hasGap) real[gap] = imaginary[gap] = hole;
  const auto part = [](const Values& values) {
    return ValueOf(MakeRaster({.columns = columns, .rows = rows, .type = rstF32, .bands = {values}}));
  };
  return Apply("ComplexFunction",
               {{u"Raster", part(real)}, {u"ImaginaryRaster", part(imaginary)}, {u"ValueType", u"Complex"}});
}

// The second image is the first one turned by 0.7 radians, plus noise. A constant turn leaves the
// coherence at 1, and the noise lowers it. The expected values are computed from these same
// samples, so they do not depend on the order in which two draws within one call are evaluated.
std::pair<Samples, Samples> MakePair() {
  std::mt19937 random(4);
  std::uniform_int_distribution<int> part(-9, 9);
  std::pair<Samples, Samples> made;
  for (std::int32_t i = 0; i < columns * rows; ++i) {
    made.first.emplace_back(part(random), part(random));
    made.second.push_back(made.first.back() * std::polar(1.0, 0.7) + Complex(part(random), part(random)));
  }
  return made;
}

TEST(CoherenceTest, ComparesSamplesInWindows) {
  const auto [first, second] = MakePair();
  // The extent of the window around a pixel. Even windows extend further to the right and below. Without WindowSize, it
  // has 10 × 2 samples.
  struct Case {
    Variant size;
    int left, right, above, below;
  };
  // The three forms of the argument are absent, one number for a square, and text with columns
  // before rows. In [6, 3] the six columns are 2 to the left, the pixel itself and 3 to the right.
  for (const Case& each : {Case{{}, 4, 5, 0, 1}, Case{5, 2, 2, 2, 2}, Case{u"[6, 3]", 2, 3, 1, 1}}) {
    Named values = {{u"Raster", ValueOf(ImageOf(first, /*hasGap=*/true))},
                    {u"SecondaryRaster", ValueOf(ImageOf(second))}};
    if (each.size.vt != VT_EMPTY) values.emplace_back(u"WindowSize", each.size);
    const auto raster = Apply(coherence, values);
    ExpectConsistentReads(raster);
    EXPECT_EQ(raster->view.pixelType, rstF32);
    EXPECT_EQ(To<String>(raster->Property(c_name_Unit)), u"Coherence");
    Values expected;
    for (int row = 0; row < rows; ++row)
      for (int column = 0; column < columns; ++column) {
        Complex sum;
        double firstPower = 0, secondPower = 0;
        // Windows are cut off at the borders of the image, so pixels there are compared over fewer
        // samples.
        for (int y = std::max(row - each.above, 0); y <= std::min(row + each.below, rows - 1); ++y)
          for (int x = std::max(column - each.left, 0); x <= std::min(column + each.right, columns - 1); ++x) {
            const auto i = static_cast<std::size_t>(y * columns + x);
            // The gap exists in the first image only, but the sample is left out of both powers as
            // well. Otherwise the second power would count a sample without a partner.
            if (i == gap) continue;
            sum += first[i] * std::conj(second[i]);
            firstPower += std::norm(first[i]);
            secondPower += std::norm(second[i]);
          }
        // A missing pixel stays missing, even if its neighbours would suffice for a value.
        if (row * columns + column == gap) expected.push_back(hole);
        else expected.emplace_back(std::abs(sum) / std::sqrt(firstPower * secondPower));
      }
    ExpectValues(Read(raster), expected, 1e-6);
  }
}

TEST(CoherenceTest, RefusesWrongWindowSizesAndImagesWithoutPhase) {
  const auto [first, second] = MakePair();
  const Named images = {{u"Raster", ValueOf(ImageOf(first))}, {u"SecondaryRaster", ValueOf(ImageOf(second))}};
  for (const Variant& size : {Variant(0), Variant(u"[5, -1]"), Variant(u"abc")})
    ExpectRefusal(coherence, images + Named{{u"WindowSize", size}}, E_INVALIDARG, u"WindowSize");
  ExpectRefusal(coherence, {images[0]}, E_INVALIDARG, u"SecondaryRaster");
  ExpectRefusal(coherence, {{u"Raster", ValueOf(MakeRandomRasterWithHoles(2))}, images[1]}, E_BAND_COUNT,
                u"SecondaryRaster");
  // The refusal applies to sizes that are too large as well as to those below one.
  ExpectRefusal(coherence, images + Named{{u"WindowSize", 1025}}, E_INVALIDARG, u"WindowSize");

  const auto real = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}});
  // A real image passes the bind, and the error appears only when pixels are read. The message is
  // therefore fetched after the failed read.
  const auto ofReal = Apply(coherence, {{u"Raster", ValueOf(real)}, images[1]});
  EXPECT_EQ(ofReal->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstF32)), E_NOTIMPL);
  EXPECT_NE(ErrorText().find(u"Raster: The image must be complex"), String::npos);
}

// Coherence is divided by the power of both images, so a constant factor of 1000 between them
// cancels out and the result is 1 everywhere.
TEST(CoherenceTest, IntegerSamplesMatchCalibratedFractions) {
  const Samples samples = MakePair().first;
  Samples calibrated;
  for (const Complex& sample : samples) calibrated.push_back(sample / 1000.0);
  const auto whole = ImageOf(samples)->Copy();
  // The samples are whole numbers from -9 to 9, so reading them as 16-bit integers loses nothing.
  whole->view.pixelType = rstComplexS16;
  const auto raster =
      Apply(coherence, {{u"Raster", ValueOf(whole)}, {u"SecondaryRaster", ValueOf(ImageOf(calibrated))}});
  ExpectValues(Read(raster), Values(columns * rows, 1), 1e-6);
}

TEST(CoherenceTest, InfiniteSamplesHaveNoCoherence) {
  Samples samples(columns * rows, 1);
  samples[gap] = HUGE_VAL;
  const auto image = ValueOf(ImageOf(samples));
  // With a window of one sample, a finite sample gives |a|² / |a|² = 1. The infinite one would
  // give infinity divided by infinity, so it must become a hole, and no neighbour shares its
  // window.
  const auto raster = Apply(coherence, {{u"Raster", image}, {u"SecondaryRaster", image}, {u"WindowSize", 1}});
  Values expected(columns * rows, 1);
  expected[gap] = hole;
  ExpectValues(Read(raster), expected);
}

}  // namespace coherence
}  // namespace tovi::test
