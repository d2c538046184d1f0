/*
 * Runs the speckle filters on synthetic images and checks properties that hold whatever the
 * filter: less scatter, the same mean, and gaps that stay gaps. `Settings` supplies the image,
 * filter and window, and tests add noise parameters with `+` where they matter. Other tests fix
 * exact values for complex and negative samples, and the errors for settings or images that cannot
 * be filtered.
 */
#include <random>

#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char* speckle = "SpeckleFunction";
constexpr std::int32_t enhancedLee = 0, lee = 4, refinedLee = 5;
// `FilterSize` takes the number of a choice, not a width in pixels, so 5 is refused below.
constexpr std::int32_t window7x7 = 2;

// The refined Lee filter is refused with the default window, so the size is set here for all
// filters.
Named Settings(const ComPtr<Raster>& image, std::int32_t type) {
  return {{u"Raster", ValueOf(image)}, {u"FilterType", type}, {u"FilterSize", window7x7}};
}

TEST(SpeckleTest, FiltersReduceNoiseAndKeepTheMeanAndGaps) {
  constexpr std::int32_t side = 60, looks = 4;
  std::mt19937 random(5);
  // Shape 4 and scale 25 give a mean of 100 and a variance of 4 * 25² = 2500. Relative to the
  // squared mean that is 0.25 = 1 / looks, the `NoiseVar` passed below.
  std::gamma_distribution<double> noise(looks, 100.0 / looks);
  Picture field{.columns = side, .rows = side, .type = rstF32, .bands = {{}}};
  for (std::int32_t i = 0; i < side * side; ++i) field.bands[0].emplace_back(noise(random));
  // Values are dereferenced without a check, so this must only get pictures without holes.
  const auto statistics = [](const Values& values) {
    double sum = 0, squares = 0;
    for (const auto& value : values) {
      sum += *value;
      squares += *value * *value;
    }
    const double count = static_cast<double>(values.size()), mean = sum / count;
    return std::pair(mean, std::sqrt(squares / count - mean * mean));
  };
  const auto [mean, scatter] = statistics(Read(MakeRaster(field)));
  // Relies on the filter types being consecutive numbers with these two at the ends.
  for (std::int32_t type = enhancedLee; type <= refinedLee; ++type) {
    SCOPED_TRACE(type);
    const Named ofLooks = {{u"NLooks", looks}, {u"NoiseVar", 1.0 / looks}};
    const auto [filteredMean, filteredScatter] =
        statistics(Read(Apply(speckle, Settings(MakeRaster(field), type) + ofLooks)));
    EXPECT_NEAR(filteredMean, mean, 0.03 * mean);
    EXPECT_LT(filteredScatter, 0.6 * scatter);

    const auto gaps = Apply(speckle, Settings(MakeRandomRasterWithHoles(2), type));
    EXPECT_EQ(gaps->view.pixelType, rstF32);
    ExpectConsistentReads(gaps);
    // The 7 x 7 window is larger than this image. The result stays 7 only if neither the hole nor
    // the surroundings enter the mean, and if a variance of 0 does no harm.
    const auto constant = MakeRaster({.columns = 3, .rows = 2, .type = rstS16, .bands = {{7, 7, hole, 7, 7, 7}}});
    ExpectValues(Read(Apply(speckle, Settings(constant, type))), {7, 7, hole, 7, 7, 7});
    const double infinite = std::numeric_limits<double>::infinity();
    const auto divided = MakeRaster({.columns = 3, .rows = 1, .type = rstF32, .bands = {{7, infinite, 7}}});
    // An infinite sample becomes a hole and must not spread to its neighbours through the window.
    ExpectValues(Read(Apply(speckle, Settings(divided, type))), {7, hole, 7});
  }
}

TEST(SpeckleTest, ComplexSamplesKeepTheirPhase) {
  constexpr double infinite = std::numeric_limits<double>::infinity();
  const auto part = [](const Values& values) {
    return ValueOf(MakeRaster({.columns = 4, .rows = 1, .type = rstF32, .bands = {values}}));
  };
  const auto pairs = Apply("ComplexFunction", {{u"Raster", part({3, 0, 1, infinite})},
                                               {u"ImaginaryRaster", part({-4, 0, hole, 0})},
                                               {u"ValueType", u"Complex"}});
  const auto filtered = Apply(speckle, {{u"Raster", ValueOf(pairs)}, {u"NLooks", 1}});
  ExpectConsistentReads(filtered);
  const auto block = PixelBlock::Create(4, 1, 1, rstComplexF32);
  ASSERT_EQ(filtered->Read(0, 0, *block), S_OK);
  const float* const parts = block->Pixels<float>(0);
  // The powers 25 and 0 scatter like a single look, so they are replaced by their mean. A power of 0 has no phase.
  const double shrunk = std::sqrt(0.5);
  // The mean of 25 and 0 is 12.5, half the first power, so the amplitudes shrink by the root of
  // 0.5 and 3 - 4i keeps its direction.
  EXPECT_NEAR(parts[0], 3 * shrunk, 1e-6);
  EXPECT_NEAR(parts[1], -4 * shrunk, 1e-6);
  EXPECT_EQ(parts[2], 0);
  EXPECT_FALSE(block->Mask(0).IsValid(2));
  EXPECT_FALSE(block->Mask(0).IsValid(3));
}

TEST(SpeckleTest, TheGammaMAPFilterAcceptsPowersBelowZero) {
  constexpr std::int32_t gammaMAP = 2;
  // The mean is 4, and the standard deviation 5. For -1, the quadratic equation of the filter has no solution.
  const auto denoised = MakeRaster({.columns = 2, .rows = 1, .type = rstF32, .bands = {{-1, 9}}});
  // With one look, alpha is 2 / (1.25² - 1) = 3.556 and the linear factor is alpha - 2 = 1.556.
  // For -1 the root is taken as 0, which leaves 1.556 * 4 / (2 * 3.556) = 0.875. For 9 the root is
  // 23.467, which gives 4.175.
  ExpectValues(Read(Apply(speckle, Settings(denoised, gammaMAP))), {0.875, 4.175094}, 1e-5);
}

TEST(SpeckleTest, ImpossibleNoiseParametersBecomeTheDefaults) {
  const auto image = MakeRandomRasterWithHoles();
  constexpr std::int32_t additiveAndMultiplicative = 2;
  const auto filter = [&](double variance, double added, double factor) {
    return Read(Apply(speckle, Settings(image, lee) + Named{{u"NoiseModel", additiveAndMultiplicative},
                                                            {u"NoiseVar", variance},
                                                            {u"AdditiveNoiseMean", added},
                                                            {u"MultiplicativeNoiseMean", factor}}));
  };
  // All three parameters are out of range in the first call and must act like 0.25, 0 and 1.
  EXPECT_EQ(filter(0, -1, -2), filter(0.25, 0, 1));
  // Shows that the variance has an effect at all. Without this, the equality above would prove
  // little.
  EXPECT_NE(filter(0.5, 0, 1), filter(0.25, 0, 1));
}

TEST(SpeckleTest, RefusesWhatItCannotFilter) {
  const auto image = MakeRandomRasterWithHoles();
  const auto refused = [&](const Named& values, HRESULT code, TextView words) {
    ExpectRefusal(speckle, Named{{u"Raster", ValueOf(image)}} + values, code, words);
  };
  // No `FilterSize` is given, and the default does not suit this filter.
  refused({{u"FilterType", refinedLee}}, E_SPECKLE_KERNEL, u"FilterSize");
  // Numbers that stand for no choice.
  refused({{u"FilterType", 6}}, E_INVALIDARG, u"FilterType");
  refused({{u"FilterSize", 5}}, E_INVALIDARG, u"FilterSize");
  refused({{u"NoiseModel", 3}}, E_INVALIDARG, u"NoiseModel");
  const auto filtered = Apply(speckle, Settings(image, refinedLee));
  ExpectRefusal(speckle, {{u"Raster", ValueOf(filtered)}}, E_INVALIDARG,
                u"already been despeckled using 'Refined Lee' filter");
  const auto decibels = Apply("IdentityFunction", {{u"Raster", ValueOf(image)}});
  // The unit belongs to the band, unlike `c_name_Unit`, which is a property of the product.
  EXPECT_EQ(decibels->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(u"dB")), S_OK);
  ExpectRefusal(speckle, {{u"Raster", ValueOf(decibels)}}, E_DECIBEL_REFUSED, u"decibels");
}

}  // namespace
}  // namespace tovi::test
