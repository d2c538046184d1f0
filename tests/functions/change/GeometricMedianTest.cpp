#include "platform/toolkit/kernels/CommonGrid.h"
#include "tests/functions/bands/Bands.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace geometricMedian {

Variant ListOf(const std::vector<ComPtr<Raster>>& rasters) {
  const auto list = MakeObjectArray();
  for (const auto& raster : rasters) list->Add(raster->Identity());
  return Variant(list);
}

ComPtr<Raster> Pixels(std::vector<Values> bands, rstPixelType type = rstF64) {
  const auto columns = static_cast<std::int32_t>(bands.front().size());
  return MakeRaster({.columns = columns, .rows = 1, .type = type, .bands = std::move(bands)});
}

ComPtr<Raster> Median(const std::vector<ComPtr<Raster>>& rasters, Named more = {}) {
  more.emplace_back(u"Rasters", ListOf(rasters));
  return Apply("GeometricMedianFunction", more);
}

double MedianOf(const std::vector<double>& values, const Named& more = {}, rstPixelType type = rstF64) {
  std::vector<ComPtr<Raster>> rasters;
  for (const double value : values) rasters.push_back(Pixels({{value}}, type));
  return *Read(Median(rasters, more)).front();
}

TEST(GeometricMedianTest, ReadsConsistently) {
  ExpectConsistentReads(Median({MakeRandomRasterWithHoles(2), MakeRandomRasterWithHoles(2, rstU8, /*seed=*/2),
                                MakeRandomRasterWithHoles(2, rstF32, /*seed=*/3)}));
}

TEST(GeometricMedianTest, StepsFromTheMeanToTheMedian) {
  // Each of the 10 default steps about halves the distance to the median, 0.
  EXPECT_NEAR(MedianOf({0, 0, 10}), 0.00488, 1e-5);
  EXPECT_NEAR(MedianOf({0, 0, 10}, {{u"MaxIteration", 1}}), 2, 1e-12);
  // Any number from 20 to 30 is a median.
  EXPECT_NEAR(MedianOf({10, 20, 30, 1000}), 28.554, 1e-3);
  EXPECT_EQ(MedianOf({10, 20, 30, 1000}, {}, rstU16), 29);
  EXPECT_EQ(MedianOf({7, 7, 7}), 7);
  EXPECT_NEAR(MedianOf({3, 4}), 3.5, 1e-12);
  // The mean is one of the points, but not the median.
  EXPECT_NEAR(MedianOf({0, 0, 0, 5, 20}, {{u"MaxIteration", 200}, {u"Epsilon", 1e-12}}), 0, 1e-9);
}

// Epsilon and the distances refer to unpacked values, which are 0, 0 and 10 here.
TEST(GeometricMedianTest, MeasuresUnpackedValues) {
  std::vector<ComPtr<Raster>> rasters;
  for (const double stored : {0, 0, 1000})
    rasters.push_back(Described(Pixels({{stored}}), {{c_name_ValueScale, {0.01}}}));
  EXPECT_NEAR(*Read(Median(rasters)).front(), 0.488, 1e-3);
}

// Band names are kept, so that an index of the median finds its bands.
TEST(GeometricMedianTest, BandsKeepTheirNames) {
  const auto image = Described(Pixels({{4}, {5}}), {{c_name_BandName, {c_band_Red, c_band_NearInfrared}}});
  const auto median = Median({image, image});
  EXPECT_EQ(median->view.Dataset()->BandName(0), c_band_Red);
  EXPECT_EQ(median->view.Dataset()->BandName(1), c_band_NearInfrared);
}

// The second band is bad. It would pull the median towards the last raster.
TEST(GeometricMedianTest, MeasuresNoDistancesInBadBands) {
  std::vector<ComPtr<Raster>> rasters;
  for (const auto& [value, noise] : {std::pair(0.0, 500.0), {0.0, 500.0}, {10.0, 7.0}})
    rasters.push_back(Pixels({{value}, {noise}}));
  rasters[1] = Described(rasters[1], {{c_name_IsBadBand, {{}, 1}}});
  const auto median = Median(rasters);
  EXPECT_NEAR(*Read(median, 0).front(), MedianOf({0, 0, 10}), 1e-12);
  EXPECT_EQ(To<std::int32_t>(median->BandProperty(c_name_IsBadBand, 1)), 1);
}

TEST(GeometricMedianTest, LeavesOutVectorsThatLackAValue) {
  const auto median = Median({Pixels({{1, hole, 1}, {5, 6, hole}}), Pixels({{hole, 3, hole}, {7, 8, 9}})});
  ExpectValues(Read(median, 0), {1, 3, hole});
  ExpectValues(Read(median, 1), {5, 8, hole});
  // A raster with twice as many bands counts as two vectors.
  ExpectValues(Read(Median({Pixels({{4}}), Pixels({{4}, {4}})})), {4});
  ComPtr<BasicRasterDataset> output;
  EXPECT_EQ(Bind("GeometricMedianFunction", {{u"Rasters", ListOf({Pixels({{4}, {4}}), Pixels({{4}})})}}, output),
            E_FAIL);
}

TEST(GeometricMedianTest, CountsAFifthOfACellAsAWholeOne) {
  const auto wide = [](double left, double cellSize) {
    return MakeRaster(
        {.columns = 21, .rows = 1, .type = rstU8, .bands = {Values(21, 1)}, .left = left, .cellSize = cellSize});
  };
  const auto columns = [&](double cellSize) {
    const auto coarse = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{1}}, .cellSize = cellSize});
    return Median({wide(0, 0.5), coarse}, {{u"ExtentType", toviExtentFirst}, {u"CellsizeType", toviCellsizeLargest}})
        ->view.grid.columns;
  };
  EXPECT_EQ(columns(1), 11);            // 10.5 cells
  EXPECT_EQ(columns(10.5 / 10.1), 10);  // 10.1 cells
}

// The item on the right covers only the second half.
TEST(GeometricMedianTest, AMosaicIsReplacedByItsItems) {
  const auto item = [](const Values& values, double left) {
    return CatalogItem{MakeRaster({.columns = 2, .rows = 1, .type = rstF64, .bands = {values}, .left = left})};
  };
  const auto mosaic = Apply("MosaicFunction",
                            {{u"Catalog", ValueOf(MakeCatalog({item({1, 2}, 0), item({3, 4}, 0), item({8, 9}, 2)}))}});
  ExpectConsistentReads(Median({mosaic}));
  ExpectValues(Read(Median({mosaic})), {2, 3, 8, 9}, 1e-12);
  ExpectValues(Read(Median({mosaic}, {{u"ExtentType", toviExtentFirst}})), {2, 3}, 1e-12);
  ExpectValues(Read(Median({mosaic}, {{u"ExtentType", toviExtentUnion}, {u"CellsizeType", toviCellsizeSmallest}})),
               {2, 3, 8, 9}, 1e-12);
}

}  // namespace geometricMedian
}  // namespace tovi::test
