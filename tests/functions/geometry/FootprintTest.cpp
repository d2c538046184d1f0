#include "tests/Support.h"

namespace tovi::test {
namespace {

ComPtr<Raster> Footprint(const ComPtr<Raster>& input, const std::vector<double>& ranges) {
  return Apply("FootprintFunction", {{u"Raster", ValueOf(input)}, {u"IncludedRanges", MakeDoubleArray(ranges)}});
}

TEST(FootprintTest, MarksWhereAnyBandIsInItsRange) {
  const auto input =
      MakeRaster({5, 1, rstF64, {{10, 20, 20.001, hole, 9.999}, {30, hole, 30, 30, 15}, {30, 30, 5, 30, hole}}});
  // A range for each band; the last one applies to all further bands.
  const struct {
    std::vector<double> ranges;
    Values expected;
  } cases[] = {
      {{10, 20}, {1, 1, hole, hole, 1}},
      {{10, 20, 0, 5}, {1, 1, 1, hole, hole}},
      {{20, 10, 0, 5, 99}, {hole, hole, 1, hole, hole}},  // no value is in 20 to 10, and 99 is no range
      {{0, 0}, {hole, hole, hole, hole, hole}},           // missing pixels contain 0
      {{10}, {hole, hole, hole, hole, hole}},
  };
  for (const auto& [ranges, expected] : cases) ExpectValues(Read(Footprint(input, ranges)), expected);
  ExpectValues(Read(Footprint(MakeRaster({2, 1, rstU32, {{4e9, 1}}}), {3e9, 5e9})), {1, hole});
}

TEST(FootprintTest, IsOneBandOfBytes) {
  const auto raster = Footprint(MakeRandomRasterWithHoles(3), {10, 30});
  ExpectConsistentReads(raster);
  EXPECT_EQ(raster->BandCount(), 1);
  EXPECT_EQ(raster->view.pixelType, rstU8);
  EXPECT_EQ(raster->view.noData.vt, VT_UI1);
  EXPECT_EQ(To<double>(raster->view.noData), 0);
}

TEST(FootprintTest, NeedsRanges) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind("FootprintFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles())}}, dataset), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"IncludedRanges"), String::npos);
}

}  // namespace
}  // namespace tovi::test
