// Haze removal in small images. render/haze.py compares the dark channel with scipy.
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace removeHaze {

// Its methods are 0 TileMinimum, 1 HazeLayer and 2 DarkChannel.
constexpr const char* function = "RemoveHazeFunction";

const Picture colours{.columns = 4,
                      .rows = 2,
                      .type = rstU16,
                      .bands = {{50, 60, 90, 91, 52, 0, 99, 93},    // blue
                                {40, 70, 80, 81, 45, 0, 70, 83},    // green
                                {30, 80, 70, hole, 39, 0, 75, 73},  // red
                                {7, 7, 7, 7, 7, 0, 7, 7}}};

// The darkest colours of the tiles are 30 and 70, so the haze in the four columns is 30, 40, 60 and 70.
TEST(RemoveHaze, SubtractsTheDarkestColourOfEachTileAtItsCentre) {
  const auto output = Apply(function, {{u"Raster", ValueOf(MakeRaster(colours))}, {u"Method", 0}, {u"WindowSize", 2}});
  // Red is now the first band. Pixels with 0 in all bands are outside the image.
  ExpectValues(Read(output, 0), {0, 40, 10, hole, 9, hole, 15, 3});
  ExpectValues(Read(output, 1), {10, 30, 20, hole, 15, hole, 10, 13});
  ExpectValues(Read(output, 2), {20, 20, 30, hole, 22, hole, 39, 23});
  ExpectValues(Read(output, 3), {7, 7, 7, hole, 7, hole, 7, 7});
}

// Tiles of 1000 × 1000 (0) and of 10 × 10 pixels have a haze of 50, because a single darker pixel may be faulty.
TEST(RemoveHaze, ASingleBlackPixelIsIgnored) {
  Values band(400, 50.0);
  band[217] = 0;
  const Picture hazy{.columns = 20, .rows = 20, .type = rstU8, .bands = {band, band, band}};
  for (const std::int32_t size : {0, 10})
    ExpectValues(Read(Apply(function, {{u"Raster", ValueOf(MakeRaster(hazy))}, {u"WindowSize", size}}), 0),
                 Values(400, 0.0));
}

TEST(RemoveHaze, SubtractsTheDarkestColourAroundEachPixel) {
  const auto output = Apply(function, {{u"Raster", ValueOf(MakeRaster(colours))}, {u"Method", 1}, {u"WindowSize", 3}});
  ExpectValues(Read(output, 0), {0, 50, 10, hole, 9, hole, 15, 3});
}

// The darkest colour of the whole image is the 30 of its first pixel.
TEST(RemoveHaze, LooksAtTheWholeImageWhenItIsSmallerThanATileOrAWindow) {
  const Variant image = ValueOf(MakeRaster(colours));
  for (const Named& values : {Named{{u"Raster", image}},
                              {{u"Raster", image}, {u"WindowSize", 2'000'000'000}},
                              {{u"Raster", image}, {u"WindowSize", 2'000'000'000}, {u"Method", 1}}})
    ExpectValues(Read(Apply(function, values), 0), {0, 50, 40, hole, 9, hole, 45, 43});
}

TEST(RemoveHaze, TakesItsColoursFromMarkedBands) {
  const auto marked = Described(MakeRaster(colours), {{u"RedBandIndex", {Variant(), Variant(), Variant(), 1}},
                                                      {u"GreenBandIndex", {1, Variant(), Variant(), Variant()}},
                                                      {u"BlueBandIndex", {Variant(), 1, Variant(), Variant()}}});
  const auto output = Apply(function, {{u"Raster", ValueOf(marked)}, {u"WindowSize", 1}});
  ExpectValues(Read(output, 0), {0, 0, 0, hole, 0, hole, 0, 0});  // the fourth band is the darkest one everywhere
  ExpectValues(Read(output, 1), {43, 53, 83, hole, 45, hole, 92, 86});
}

TEST(RemoveHaze, PutsItsColoursFirstAndKeepsTheOtherBands) {
  const std::vector<Variant> names{u"Coastal", c_band_Blue, c_band_Green, c_band_Red, c_band_NearInfrared};
  const auto output = Apply(
      function, {{u"Raster", ValueOf(Described(NumberedBands(5), {{c_name_BandName, names}}))}, {u"WindowSize", 1}});
  ExpectValues(SpectrumOf(output), {2, 1, 0, 0, 4});  // after subtracting the 1 of blue
  EXPECT_EQ(To<String>(output->BandProperty(c_name_BandName, 3)), u"Coastal");
}

TEST(RemoveHaze, ReadsAreConsistentAndWrongArgumentsRefused) {
  for (const std::int32_t method : {0, 1, 2})
    ExpectConsistentReads(
        Apply(function,
              {{u"Raster", ValueOf(MakeRandomRasterWithHoles(4, rstU8))}, {u"Method", method}, {u"WindowSize", 3}}));
  ComPtr<BasicRasterDataset> output;
  const Variant four = ValueOf(MakeRaster(colours)), two = ValueOf(MakeRandomRasterWithHoles(2));
  EXPECT_EQ(Bind(function, {{u"Raster", four}, {u"WindowSize", -1}}, output), E_INVALIDARG);
  EXPECT_EQ(Bind(function, {{u"Raster", two}, {u"WindowSize", 3}}, output), E_TOO_FEW_BANDS);
  EXPECT_EQ(Bind(function, {{u"Raster", four}, {u"WindowSize", 3}, {u"Method", 3}}, output), E_NOTIMPL);
}

}  // namespace removeHaze
}  // namespace tovi::test
