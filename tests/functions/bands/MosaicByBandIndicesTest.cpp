/*
 * Checks a mosaic that compares its rasters pixel by pixel through a band expression and takes all
 * bands of a pixel from the winner. The rasters arrive as a list in one argument. Most expected
 * values follow from B2 - B1, worked out by hand for a few pixels. Cubes are compared slice by
 * slice, and a mosaic in the list takes part through its items.
 */
#include "tests/Cubes.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace {

Variant ListOf(const std::vector<ComPtr<Raster>>& rasters) {
  const auto list = MakeObjectArray();
  for (const auto& raster : rasters) list->Add(raster->Identity());
  return Variant(list);
}

// Each pixel has all its bands from the raster with the largest B2 - B1. The third raster is one cell lower.
TEST(MosaicByBandIndicesTest, ChoosesByIndex) {
  const auto make = [](const Values& first, const Values& second, double top = 0) {
    return MakeRaster({.columns = 3, .rows = 1, .type = rstU8, .bands = {first, second}, .top = top});
  };
  // In the first row, B2 - B1 is 8, 1 and nothing for the first raster, and 1, 3 and 1 for the
  // second. So the largest index takes the pixels from the first, second and second raster. Only
  // the third raster reaches the second row.
  const Variant rasters =
      ListOf({make({1, 2, hole}, {9, 3, 50}), make({5, 6, 7}, {6, 9, 8}), make({4, hole, 4}, {5, 6, 7}, -1)});
  const auto largest = Apply("MosaicByBandIndicesFunction", {{u"Rasters", rasters}, {u"BandIndices", u"B2 - B1"}});
  ASSERT_EQ(largest->BandCount(), 2);
  ExpectValues(Read(largest, 0), {1, 6, 7, 4, hole, 4});  // pixels that lack a band are not chosen
  ExpectValues(Read(largest, 1), {9, 9, 8, 5, hole, 7});
  // ArgMin turns the first two choices round, but the third pixel stays 7: a raster with a hole
  // there cannot win either way.
  const auto smallest = Apply("MosaicByBandIndicesFunction",
                              {{u"Rasters", rasters}, {u"BandIndices", u"B2 - B1"}, {u"MosaicCriteria", u"ArgMin"}});
  ExpectValues(Read(smallest, 0), {5, 2, 7, 4, hole, 4});
}

TEST(MosaicByBandIndicesTest, ChoosesSeparatelyForEachSlice) {
  const auto day = [](const Values& first, const Values& second) {
    return MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {first, second}});
  };
  // On the first day the indices are 8 and 1 against 1 and 3, on the second day 1 and 2 against 2
  // and 1. The winners change places, so a choice made once for all slices would fail.
  const Variant rasters = ListOf({MakeCube({day({1, 2}, {9, 3}), day({11, 12}, {12, 14})}),
                                  MakeCube({day({5, 6}, {6, 9}), day({15, 16}, {17, 17})})});
  const auto largest = Apply("MosaicByBandIndicesFunction", {{u"Rasters", rasters}, {u"BandIndices", u"B2 - B1"}});
  ExpectValues(Read(At(largest, u"StdTime", 1)), {1, 6});
  ExpectValues(Read(At(largest, u"StdTime", 2), 1), {17, 14});
}

TEST(MosaicByBandIndicesTest, AMosaicIsReplacedByItsItems) {
  const auto item = [](const Values& first, const Values& second) {
    return CatalogItem{MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {first, second}})};
  };
  // As a single raster, the mosaic would leave nothing to choose from. The result can only be 1
  // and 6 if its two items compete.
  const auto mosaic =
      Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({item({1, 2}, {9, 3}), item({5, 6}, {6, 9})}))}});
  const auto largest =
      Apply("MosaicByBandIndicesFunction", {{u"Rasters", ListOf({mosaic})}, {u"BandIndices", u"B2 - B1"}});
  ExpectValues(Read(largest), {1, 6});
}

TEST(MosaicByBandIndicesTest, ReadsConsistently) {
  const Variant rasters = ListOf({MakeRandomRasterWithHoles(2), MakeRandomRasterWithHoles(2, rstF32, 2)});
  ExpectConsistentReads(Apply("MosaicByBandIndicesFunction", {{u"Rasters", rasters}, {u"BandIndices", u"B1 - B2"}}));
}

TEST(MosaicByBandIndicesTest, RefusesWrongArguments) {
  ComPtr<BasicRasterDataset> output;
  const Variant rasters = ListOf({MakeRandomRasterWithHoles(2)});
  // The expression ends after its minus sign, so binding must fail and name the argument at fault.
  EXPECT_LT(Bind("MosaicByBandIndicesFunction", {{u"Rasters", rasters}, {u"BandIndices", u"B1 -"}}, output), 0);
  EXPECT_NE(ErrorText().find(u"BandIndices"), String::npos);
  EXPECT_LT(Bind("MosaicByBandIndicesFunction",
                 {{u"Rasters", rasters}, {u"BandIndices", u"B1"}, {u"MosaicCriteria", u"Tallest"}}, output),
            0);
  EXPECT_NE(ErrorText().find(u"MosaicCriteria"), String::npos);
}

}  // namespace
}  // namespace tovi::test
