#include "platform/radar/S1Bursts.h"
#include "tests/Cubes.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace deburst {

constexpr const char* deburst = "DeburstFunction";

constexpr std::int32_t columns = 3, rows = 12;

// Pixels are 10 × row + column + `more`.
Picture Pixels(double more = 0) {
  Values pixels;
  for (std::int32_t i = 0; i < columns * rows; ++i) pixels.emplace_back(10 * (i / columns) + i % columns + more);
  return {.columns = columns, .rows = rows, .type = rstF32, .bands = {pixels}, .left = -0.5, .top = 0.5};
}

// Two bursts of 6 lines, 1 s per line. The last three lines of the first burst are seen again. In its second line, only
// the middle column is valid. Lines without valid columns have the number -1.
ComPtr<Raster> WithBursts(const ComPtr<Raster>& pixels) {
  const auto burst = [](const char16_t* time, const char16_t* first, const char16_t* last) {
    return FormatString(
        u"{\"azimuthTime\": \"2020-01-01T00:00:%s\", \"firstValidSample\": \"%s\", "
        u"\"lastValidSample\": \"%s\"}",
        time, first, last);
  };
  const String bursts = u"[" + burst(u"00", u"0 1 0 0 0 -1", u"2 1 2 2 2 -1") + u", " +
                        burst(u"03", u"-1 0 0 0 0 0", u"-1 2 2 2 2 2") + u"]";
  return MakeProduct(pixels, {{u"SAR_Product_FirstLineUtcTime", u"2020-01-01T00:00:00"},
                              {u"SAR_Product_LastLineUtcTime", u"2020-01-01T00:00:08"},
                              {u"SAR_Product_AzimuthTimeInterval", 1.0},
                              {u"SAR_Product_Rows", rows},
                              {u"SAR_Product_Burst_Rows", 6},
                              {u"SAR_Product_Bursts", bursts}});
}

TEST(DeburstTest, RepeatedLinesAreUsedOnce) {
  const auto joined = Apply(deburst, {{u"Raster", ValueOf(WithBursts(MakeRaster(Pixels())))}});
  ExpectConsistentReads(joined);
  // Line 4 is the last valid one of the first burst, at second 4, and also the time of the first one of the next burst.
  // The bursts meet there, and the first one is used.
  ExpectValues(Read(joined), {0,  1,  2,  hole, 11, hole, 20, 21,  22,  30,  31,  32,  40, 41,
                              42, 80, 81, 82,   90, 91,   92, 100, 101, 102, 110, 111, 112});
  const SARProperties keys(*joined);
  EXPECT_EQ(keys.Integer(u"SAR_Product_Rows"), 9);
  RadarUtil::S1Bursts left;
  EXPECT_EQ(left.Initialize(keys), S_OK);
  EXPECT_EQ(left.burstCount, 0);
  ExpectRefusal(deburst, {{u"Raster", ValueOf(joined)}}, E_FAIL, u"no image of several bursts");
  ExpectRefusal(deburst, {{u"Raster", ValueOf(MakeRandomRasterWithHoles(1))}}, E_FAIL, u"no image of several bursts");
}

TEST(DeburstTest, EachSliceHasItsOwnPixels) {
  const auto cube = MakeCube({.dimensions = {{u"StdTime", {{1, 1}, {2, 2}}}}, .slices = {Pixels(), Pixels(1000)}});
  for (const char* function : {deburst, "TOPSARSplitFunction"}) {
    const auto raster = Apply(function, {{u"Raster", ValueOf(WithBursts(cube))}});
    EXPECT_EQ(Read(At(raster, u"StdTime", 1))[0], 0) << function;
    EXPECT_EQ(Read(At(raster, u"StdTime", 2))[0], 1000) << function;
  }
}

}  // namespace deburst
}  // namespace tovi::test
