/*
 * Checks the sharpening of a coarse colour image by a finer panchromatic one, through a general
 * function with several methods and a separate one for Gram-Schmidt. Small images have expected
 * values worked out by hand, while random images only have to give the same pixels however they
 * are read. Further tests cover the estimation of weights, the statistics that some methods need
 * beforehand, cubes, refusals, and arguments that are saved or read from JSON. Most tests build a
 * list of named arguments with `+` and pass it to Apply or Bind.
 */
#include "platform/host/rasters/StatisticsLists.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/VersionedStream.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

// These are the numbers that the argument PansharpeningType takes.
constexpr std::int32_t ratio = 1, weightedAdditive = 2, weightedRatio = 3, gramSchmidt = 4;

Variant Doubles(std::vector<double> values) { return MakeDoubleArray(values); }

// Makes one pixel with these values in its bands. It covers the four pixels of Pan.
ComPtr<Raster> Colours(const std::vector<double>& bands, rstPixelType type = rstU8) {
  // The cell size of 2 matters: Pan has two by two cells of the default size, so both images cover
  // the same square.
  Picture picture{.columns = 1, .rows = 1, .type = type, .bands = {}, .cellSize = 2, .reference = "EPSG:32633"};
  for (const double value : bands) picture.bands.push_back({value});
  return MakeRaster(picture);
}
ComPtr<Raster> Pan(const Values& values, rstPixelType type = rstU16) {
  return MakeRaster({.columns = 2, .rows = 2, .type = type, .bands = {values}, .reference = "EPSG:32633"});
}

// Random colours, and a random panchromatic band with `factor` times as many cells on each side.
Named Speckles(std::int32_t factor) {
  // The grid gets more cells while its extent stays the same, so the cells become smaller and both
  // images still cover the same ground.
  const ComPtr<Raster> colour = MakeRandomRasterWithHoles(3, rstU8),
                       pan = MakeRandomRasterWithHoles(1, rstU16, /*seed=*/7)->Copy();
  pan->view.grid.columns *= factor;
  pan->view.grid.rows *= factor;
  return {{u"MSImage", ValueOf(colour)}, {u"PanImage", ValueOf(pan)}};
}
// Only appends: a name that occurs in both lists is then there twice.
Named operator+(Named values, const Named& more) {
  values.insert(values.end(), more.begin(), more.end());
  return values;
}

TEST(PansharpeningTest, AddsOrScalesByTheWeightedMean) {
  struct Case {
    std::vector<double> colours;
    std::int32_t type;
    std::vector<double> weights;
    Values firstBand;  // for the panchromatic values 40, 80, NoData and 1000
    Named settings = {};
  };
  const Variant infrared = ValueOf(Colours({100}));
  // The additive method adds the difference between the panchromatic value and the weighted mean,
  // the ratio method multiplies by their quotient. With a mean of 40 and a panchromatic value of
  // 80, the first band becomes 10 + 40 = 50 or 10 · 2 = 20. In the third case the mean is (2 · 10
  // + 2 · 30) / 4 = 20, as the fifth weight is ignored. Results above 255 are clipped to the pixel
  // type of the colours.
  const Case cases[] = {
      {{10, 20, 30, 100}, weightedAdditive, {1, 1, 1, 1}, {10, 50, hole, 255}},  // the weighted mean is 40
      {{10, 20, 30, 100}, weightedRatio, {1, 1, 1, 1}, {10, 20, hole, 250}},
      {{10, 20, 30, 100, 7, 7}, weightedAdditive, {2, 0, 2, 0, 9}, {30, 70, hole, 255}},
      {{10, 20, 30}, weightedRatio, {1, 0, 1, 8}, {20, 40, hole, 255}},
      {{10, 20, 30}, weightedRatio, {1, 1, 1, 1}, {10, 20, hole, 250}, {{u"InfraredImage", infrared}}},
      {{5, 0, 0, 0}, weightedRatio, {0, 1, 1, 1}, {5, 5, hole, 5}},  // a mean of 0 changes nothing
      // Cells above this size keep their colours, except for weighted ratios.
      {{10, 20, 30, 100}, weightedAdditive, {1, 1, 1, 1}, {10, 10, 10, 10}, {{u"MaximumPansharpeningCellsize", 0.5}}},
      {{10, 20, 30, 100}, weightedRatio, {1, 1, 1, 1}, {10, 20, hole, 250}, {{u"MaximumPansharpeningCellsize", 0.5}}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto result = Apply("PansharpeningFunction", Named{{u"MSImage", ValueOf(Colours(c.colours))},
                                                             {u"PanImage", ValueOf(Pan({40, 80, hole, 1000}))},
                                                             {u"PansharpeningType", c.type},
                                                             {u"Weights", Doubles(c.weights)}} +
                                                           c.settings);
    // At most four bands come out, even if the colour image has six.
    EXPECT_EQ(result->BandCount(), std::min<std::int32_t>(4, static_cast<std::int32_t>(c.colours.size())));
    EXPECT_EQ(result->view.pixelType, rstU8);
    ExpectValues(Read(result), c.firstBand);
  }
  ComPtr<BasicRasterDataset> dataset;
  // The two images are usable, so the failure can only come from the infrared image.
  const Named missing = Speckles(2) + Named{{u"InfraredImage", u"nowhere.tif"}};
  EXPECT_EQ(Bind("PansharpeningFunction", missing, dataset), E_FILE_NOT_FOUND);
  EXPECT_NE(ErrorText().find(u"InfraredImage"), String::npos);
}

// A scene of one colour in many shades, whose panchromatic image has another unit. The ratio methods and
// Gram-Schmidt must restore the colour. The scene is so long that statistics use only samples of it.
TEST(PansharpeningTest, RestoresColoursIfThePanchromaticImageHasAnotherUnit) {
  constexpr std::int32_t cells = 1500;
  Values pan, shades;
  Picture colour{.columns = cells,
                 .rows = 1,
                 .type = rstF32,
                 .bands = std::vector<Values>(3),
                 .cellSize = 2,
                 .reference = "EPSG:32633"};
  // Multiplying by 37 modulo 101 scatters the shades between 0.01 and 0.11, so neighbours differ.
  // The first two shades are 0.01 and 0.047, and their panchromatic values 120 and 305. Because of
  // the offset of 70, these do not have the same ratio as the shades, so dividing them by their
  // mean without matching the units first would give wrong colours.
  for (std::int32_t column = 0; column < 2 * cells; ++column) {
    const double shade = 0.01 + 0.001 * (column * 37 % 101);
    shades.push_back(shade);
    pan.push_back(5000 * shade + 70);
  }
  // Each colour cell holds the mean of the two shades below it, times 1, 2 or 3 for its band. The
  // first band thus has a factor of 1, and once sharpened, it must equal the shades themselves.
  for (std::size_t cell = 0; cell < cells; ++cell)
    for (std::size_t band = 0; band < 3; ++band)
      colour.bands[band].push_back(static_cast<double>(band + 1) * (*shades[2 * cell] + *shades[2 * cell + 1]) / 2);
  const Picture grey{
      .columns = 2 * cells, .rows = 1, .type = rstF32, .bands = {pan}, .cellSize = 1, .reference = "EPSG:32633"};
  const Named images{{u"MSImage", ValueOf(MakeRaster(colour))}, {u"PanImage", ValueOf(MakeRaster(grey))}};
  const Named unusable{{u"Weights", Doubles({1, -1, 0})}};  // negative, so the weights are estimated
  for (const auto& [type, more] : {std::pair(ratio, Named()), {weightedRatio, unusable}, {gramSchmidt, Named()}}) {
    SCOPED_TRACE(type);
    const auto sharp = Apply("PansharpeningFunction", images + Named{{u"PansharpeningType", type}} + more);
    ExpectValues(Read(sharp, 0), shades, 1e-5);
  }
}

TEST(PansharpeningTest, ReadsConsistently) {
  ExpectConsistentReads(Apply("PansharpeningFunction", Speckles(2)));
  ExpectConsistentReads(Apply("PanSharpenGramSchmidtFunction",
                              Speckles(2) + Named{{u"Weights", Doubles({1, 2, 1})}, {u"EnforceGlobal", true}}));
  ExpectConsistentReads(Apply("PansharpeningFunction", Speckles(3) + Named{{u"PansharpeningType", gramSchmidt}}));
}

// The colour image has 2 by 1 pixels and the panchromatic one 4 by 2. Without a reference they are
// taken as the same scene, so each colour pixel covers two by two cells. The mean is 20, so a
// panchromatic value of 80 turns 10 into 40.
TEST(PansharpeningTest, StretchesImagesWithoutGeoreferencingOverEachOther) {
  const auto colour = MakeRaster({2, 1, rstU8, {{10, 10}, {20, 20}, {30, 30}}});
  const auto pan = MakeRaster({4, 2, rstU8, {{20, 40, 60, 80, 20, 40, 60, 80}}});
  const Named images{{u"MSImage", ValueOf(colour)},
                     {u"PanImage", ValueOf(pan)},
                     {u"PansharpeningType", weightedRatio},
                     {u"Weights", Doubles({1, 1, 1})}};
  ExpectValues(Read(Apply("PansharpeningFunction", images)), {10, 20, 30, 40, 10, 20, 30, 40});
  // Placed by their coordinates, the colours cover only two pixels.
  ExpectValues(Read(Apply("PansharpeningFunction", images + Named{{u"Resampling", true}})),
               {10, 20, hole, hole, hole, hole, hole, hole});
}

// A surplus weight is no error but gives a warning, and a list of the right length gives none.
TEST(PansharpeningTest, WarnsOfWeightsWithoutABand) {
  const Named images{{u"MSImage", ValueOf(Colours({1, 2, 3}))}, {u"PanImage", ValueOf(Pan({1, 2, 3, 4}))}};
  for (const char* function : {"PansharpeningFunction", "PanSharpenGramSchmidtFunction"}) {
    const auto warnings = [&](const std::vector<double>& weights) {
      return one_row::WarningsOf(function, images + Named{{u"Weights", Doubles(weights)}});
    };
    EXPECT_NE(warnings({1, 1, 1, 5}).find("4 values, and needs 3"), std::string::npos) << function;
    EXPECT_EQ(warnings({1, 1, 1}).find("values"), std::string::npos) << function;
  }
}

TEST(PansharpeningTest, RefusesWhatItCannotSharpen) {
  struct Case {
    const char* function;
    Named values;
    HRESULT code;
    const char16_t* argument;
  };
  const Named three{{u"MSImage", ValueOf(Colours({1, 2, 3}))}}, two{{u"MSImage", ValueOf(Colours({1, 2}))}};
  const Named pan{{u"PanImage", ValueOf(Pan({1, 2, 3, 4}))}};
  // Fewer than three bands are refused by both functions, but with different codes. For
  // Gram-Schmidt, weights that are all zero or fewer than the bands are errors too, whereas
  // surplus ones are only warned of.
  const Case cases[] = {
      {"PansharpeningFunction", two + pan, E_INVALIDARG, u"MSImage"},
      {"PansharpeningFunction", three, E_INVALIDARG, u"PanImage"},
      {"PanSharpenGramSchmidtFunction", two + pan, E_NOTIMPL, u"MSImage"},
      {"PanSharpenGramSchmidtFunction", three + pan + Named{{u"Weights", Doubles({0, 0, 0})}}, E_INVALIDARG,
       u"Weights"},
      {"PanSharpenGramSchmidtFunction", three + pan + Named{{u"Weights", Doubles({1, 1})}}, E_INVALIDARG, u"Weights"},
  };
  for (const Case& c : cases) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind(c.function, c.values, dataset), c.code) << &c - cases;
    EXPECT_NE(ErrorText().find(c.argument), String::npos) << &c - cases;
  }
}

TEST(PansharpeningTest, GramSchmidtSurvivesFlatAndEmptyAreas) {
  // There are twice as many weights as bands, so the second half has to be ignored here.
  const auto sharpen = [](const ComPtr<Raster>& colour, const Values& pan) {
    return Apply(
        "PanSharpenGramSchmidtFunction",
        {{u"MSImage", ValueOf(colour)}, {u"PanImage", ValueOf(Pan(pan))}, {u"Weights", Doubles({1, 1, 1, 5, 5, 5})}});
  };
  // A single colour pixel has no variance, and Gram-Schmidt derives its gains by dividing by a
  // variance. The colours must come out unchanged, whether the panchromatic value is 5 or 500.
  const auto flat = sharpen(Colours({0, 20, 30}), {5, 50, hole, 500});
  ExpectValues(Read(flat, 0), {1, 1, hole, 1});  // 0 would be NoData
  ExpectValues(Read(flat, 2), {30, 30, hole, 30});
  ExpectValues(Read(sharpen(Colours({1, 2, 3}), {hole, hole, hole, hole})), {hole, hole, hole, hole});
}

// The panchromatic band is the sum of a quarter of the first band and three quarters of the third.
const Picture threeColours{.columns = 2,
                           .rows = 2,
                           .type = rstU16,
                           .bands = {{40, 80, 40, 40}, {10, 10, 90, 10}, {40, 40, 40, 120}},
                           .cellSize = 2,
                           .reference = "EPSG:32633"};
// Two by two cells lie in each colour cell. The lower right one has 40 / 4 + 120 · 3 / 4 = 100,
// the upper right one 80 / 4 + 40 · 3 / 4 = 50.
const Picture matchingPan{.columns = 4,
                          .rows = 4,
                          .type = rstU16,
                          .bands = {{40, 40, 50, 50, 40, 40, 50, 50, 40, 40, 100, 100, 40, 40, 100, 100}},
                          .reference = "EPSG:32633"};

// Without given weights, the function estimates them and puts them into the arguments, where they
// can be read after the pixels were read. The second band gets 0: its 90 in the lower left cell
// leaves the panchromatic value at 40.
TEST(PansharpeningTest, KeepsEstimatedWeightsInTheArguments) {
  const auto arguments = CreateArguments(
      "PanSharpenGramSchmidtFunction",
      {{u"MSImage", ValueOf(MakeRaster(threeColours))}, {u"PanImage", ValueOf(MakeRaster(matchingPan))}});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction("PanSharpenGramSchmidtFunction"), arguments, dataset), S_OK);
  Read(dataset->FullRaster());
  Variant stored;
  arguments->GetValue(u"Weights", &stored);
  const std::vector<double> weights = NumbersOf(stored);
  ExpectValues(Values(weights.begin(), weights.end()), {0.25, 0, 0.75}, 1e-9);
}

// Only Gram-Schmidt asks for statistics, of both the colour and the panchromatic image. The
// weighted ratio must list no images, and then computing the statistics succeeds without doing
// anything to them.
TEST(PansharpeningTest, PrecomputesTheStatisticsOfItsImages) {
  const struct {
    const char* function;
    Named type;
    std::size_t images;
  } cases[] = {{"PanSharpenGramSchmidtFunction", {}, 2},
               {"PansharpeningFunction", {{u"PansharpeningType", gramSchmidt}}, 2},
               {"PansharpeningFunction", {{u"PansharpeningType", weightedRatio}}, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // Each case makes its own dataset, so statistics that an earlier case computed cannot be found
    // here.
    const auto grey = Apply("IdentityFunction", {{u"Raster", ValueOf(MakeRaster(matchingPan))}});
    const auto function = CreateFunction(c.function);
    ComPtr<BasicRasterDataset> dataset;
    const Named images{{u"MSImage", ValueOf(MakeRaster(threeColours))}, {u"PanImage", ValueOf(grey)}};
    ASSERT_EQ(MakeFunctionDataset(function, CreateArguments(c.function, images + c.type), dataset), S_OK);
    const auto functionImpl = function.Query<IRasterFunctionImpl>();
    ComPtr<IArray> datasets;
    EXPECT_EQ(functionImpl->QueryDatasetsForPrecomputingStats(&datasets), S_OK);
    EXPECT_EQ(ElementsOf(datasets.Get()).size(), c.images);
    EXPECT_EQ(functionImpl->ComputeStatsHistogram(VARIANT_FALSE), S_OK);
    EXPECT_EQ(grey->view.Dataset()->Statistics(0) != nullptr, c.images > 0);
  }
}

TEST(PansharpeningTest, SharpensEachSliceByItsOwnWeights) {
  // With the first two bands exchanged, the matching weights become 0, 0.25 and 0.75. Weights
  // estimated from the other slice would give different pixels, so each slice is compared with the
  // same image sharpened alone.
  Picture turned = threeColours;
  std::swap(turned.bands[0], turned.bands[1]);
  const auto sharpen = [](const ComPtr<Raster>& colour) {
    return Apply("PanSharpenGramSchmidtFunction",
                 {{u"MSImage", ValueOf(colour)}, {u"PanImage", ValueOf(MakeRaster(matchingPan))}});
  };
  const auto both = sharpen(MakeCube({MakeRaster(threeColours), MakeRaster(turned)}));
  for (const std::int32_t band : {0, 1, 2}) {
    ExpectValues(Read(At(both, u"StdTime", 1), band), Read(sharpen(MakeRaster(threeColours)), band));
    ExpectValues(Read(At(both, u"StdTime", 2), band), Read(sharpen(MakeRaster(turned)), band));
  }
}

TEST(PansharpeningTest, ArgumentsCanBeSavedForOldVersionsAndDropAnUnusedInfraredImage) {
  const auto arguments =
      CreateArguments("PansharpeningFunction", {{u"PansharpeningType", gramSchmidt}, {u"Weights", Doubles({1, 2, 3})}})
          .Query<BasicFunctionArguments>();
  // Saving replaces the unknown method by the weighted additive one in the stream only: the
  // weights are kept, and the arguments that were saved still say Gram-Schmidt at the end.
  const auto stream = Make<VersionedStream>(/*version=*/4);  // without Gram-Schmidt
  ASSERT_EQ(arguments->Save(stream, /*clearDirty=*/false), S_OK);
  const auto loaded = CreateArguments("PansharpeningFunction", {}).Query<BasicFunctionArguments>();
  // The stream stands at its end after saving, so loading has to start over from the beginning.
  Rewind(stream);
  ASSERT_EQ(loaded->Load(stream), S_OK);
  EXPECT_EQ(loaded->Get<std::int32_t>(u"PansharpeningType"), weightedAdditive);
  EXPECT_EQ(NumbersOf(loaded->Value(u"Weights")), (std::vector<double>{1, 2, 3}));
  EXPECT_EQ(arguments->Get<std::int32_t>(u"PansharpeningType"), gramSchmidt);

  ASSERT_EQ(loaded->FromJSON(ParseJSONObject(uR"({"InfraredImage": "a.tif", "UseFourthBandOfMSAsIR": false})"),
                             /*mapper=*/nullptr),
            S_OK);
  EXPECT_TRUE(loaded->Has(u"InfraredImage"));
  // The same object already has an infrared image from the JSON before. With the fourth band in
  // use instead, the image must be gone afterwards and not just be left unread.
  ASSERT_EQ(loaded->FromJSON(ParseJSONObject(uR"({"InfraredImage": "a.tif", "UseFourthBandOfMSAsIR": true})"),
                             /*mapper=*/nullptr),
            S_OK);
  EXPECT_FALSE(loaded->Has(u"InfraredImage"));
}

}  // namespace
}  // namespace tovi::test
