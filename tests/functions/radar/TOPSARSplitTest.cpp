/*
 * Cuts ranges of bursts out of a small synthetic image and checks the pixels, the metadata and the
 * position on the map. Pixel values are row numbers, so a value read from a result tells which row
 * of the source it came from. Neighbouring bursts overlap in time, which is why expected times and
 * places follow from the start of a burst and not from the row in the whole image.
 */
#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/radar/S1Bursts.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace topsarSplit {

constexpr const char* split = "TOPSARSplitFunction";
constexpr std::int32_t columns = 3, linesOfBurst = 4, bursts = 5;

// Bursts of 4 lines, 1 s per line. The last two lines are repeated by the next burst. Pixel values are rows.
ComPtr<Raster> Image() {
  Values pixels;
  for (std::int32_t i = 0; i < columns * linesOfBurst * bursts; ++i) pixels.emplace_back(i / columns);
  // This origin puts pixel centres on whole numbers: column c of row r lies at (c, -r), which the
  // map test relies on.
  return MakeProduct(
      MakeRaster({.columns = columns, .rows = linesOfBurst * bursts, .bands = {pixels}, .left = -0.5, .top = 0.5}),
      lineTimes + Named{{u"SAR_Product_Rows", linesOfBurst * bursts},
                        {u"SAR_Product_Burst_Rows", linesOfBurst},
                        {u"SAR_Product_Bursts",
                         u"[{\"azimuthTime\": \"2020-01-01T00:00:00\"}, {\"azimuthTime\": \"2020-01-01T00:00:02\"}, "
                         u"{\"azimuthTime\": \"2020-01-01T00:00:04\"}, {\"azimuthTime\": \"2020-01-01T00:00:06\"}, "
                         u"{\"azimuthTime\": \"2020-01-01T00:00:08\"}]"}});
}

// Bursts are counted from 1, and the last one is included.
ComPtr<Raster> Split(const ComPtr<Raster>& image, std::int32_t first, std::int32_t last) {
  return Apply(split, {{u"Raster", ValueOf(image)}, {u"FirstBurstIndex", first}, {u"LastBurstIndex", last}});
}

TEST(TOPSARSplitTest, KeepsTheBurstsAndTheirMetadata) {
  const auto part = Split(Image(), 2, 3);
  ExpectConsistentReads(part);
  const Values found = Read(part);
  ASSERT_EQ(found.size(), std::size_t{2 * linesOfBurst * columns});
  // Bursts 2 and 3 cover the rows 4 to 11 of the source.
  EXPECT_EQ(found.front(), 4);
  EXPECT_EQ(found.back(), 11);

  // A function that reads neighbouring pixels must not see another burst.
  const auto around = PixelBlock::Create(columns, 2 * linesOfBurst + 2, 1, rstF64);
  // The block starts one row above the part and ends one row below it. The source has the rows 3
  // and 12 there, but they must come back invalid.
  ASSERT_EQ(part->Read(0, -1, *around, /*readsOutside=*/true), S_OK);
  EXPECT_EQ(around->Mask(0).CountValidBits(), 2 * linesOfBurst * columns);

  const SARProperties keys(*part);
  EXPECT_EQ(keys.Integer(u"SAR_Product_Rows"), 8);
  EXPECT_EQ(keys.Text(u"SAR_Product_FirstLineUtcTime"), u"2020-01-01T00:00:02.000000");
  // Burst 3 starts at 4 s and its fourth line is 3 s later. Counting 8 lines from 2 s would
  // wrongly give 9 s.
  EXPECT_EQ(keys.Text(u"SAR_Product_LastLineUtcTime"), u"2020-01-01T00:00:07.000000");
  RadarUtil::S1Bursts left;
  ASSERT_EQ(left.Initialize(keys), S_OK);
  EXPECT_EQ(left.burstCount, 2);
  // Indices refer to the image that is passed in: burst 2 of the part is burst 3 of the source,
  // which starts at row 8.
  EXPECT_EQ(Read(Split(part, 2, 2)).front(), 8);  // the result can be split again

  // Without indices, only the first burst is kept.
  const auto onlyFirst = Apply(split, {{u"Raster", ValueOf(Image())}});
  EXPECT_EQ(onlyFirst->view.grid.rows, linesOfBurst);
}

TEST(TOPSARSplitTest, BurstsStayInTheirPlaceOnTheMap) {
  // The place is a quadratic function of the time, so a polynomial of order 2 in column and time
  // can match it exactly.
  const auto place = [](double column, double second) {
    return WKSPoint{10 + column / 10 + second * second / 1000, 50 + second / 10};
  };
  ControlPoints points{{}, {}, MakeSpatialReference("EPSG:4326")};
  // Lines are repeated, so the time in seconds increases more slowly than the row.
  for (const auto& [row, second] : {std::pair(0, 0), {5, 3}, {10, 6}, {15, 9}, {19, 11}})
    for (const double column : {0, 1, 2, 3}) {
      // Row 5 is the second line of burst 2, hence 2 + 1 = 3 s, and row 19 is the last line of
      // burst 5, hence 8 + 3 = 11 s. The step is not uniform, so a quadratic in the row cannot
      // meet all points.
      points.native.push_back({column, -static_cast<double>(row)});
      points.map.push_back(place(column, second));
    }
  const auto image = Image();
  ASSERT_EQ(Query<IGeoDatasetSchemaEdit2>(image->view.Dataset())
                ->AlterGeodataXform(MakePolynomialTransform(points, /*order=*/2)),
            S_OK);
  // Tests the first and last line of the first burst, where a row is exactly one second.
  const auto expectPlaces = [&](const ComPtr<Raster>& raster, double firstSecond) {
    const ComPtr<IGeodataXform> transform = raster->view.Dataset()->About().transform;
    for (const double row : {0, 3}) {
      WKSPoint found{1, -row};
      ASSERT_EQ(transform->TransformPoints(toviNativeToMap, 1, &found), S_OK);
      const WKSPoint expected = place(1, firstSecond + row);
      EXPECT_NEAR(found.x, expected.x, 1e-6) << firstSecond << " " << row;
      EXPECT_NEAR(found.y, expected.y, 1e-6) << firstSecond << " " << row;
    }
  };
  const auto whole = image->view.Dataset()->FullRaster();
  // Burst n starts at 2 * (n - 1) seconds, so burst 4 starts at 6 s.
  for (const std::int32_t burst : {1, 2, 4}) expectPlaces(Split(whole, burst, burst), 2 * (burst - 1));
  // Merging the bursts drops repeated lines but not the start: rows 0 and 3 still belong to 2 s
  // and 5 s.
  expectPlaces(Apply("DeburstFunction", {{u"Raster", ValueOf(Split(whole, 2, 4))}}), 2);
}

TEST(TOPSARSplitTest, RefusesBurstsThatDoNotExist) {
  const auto refused = [](const ComPtr<Raster>& image, std::int32_t first, std::int32_t last, HRESULT code,
                          TextView words) {
    ExpectRefusal(split, {{u"Raster", ValueOf(image)}, {u"FirstBurstIndex", first}, {u"LastBurstIndex", last}}, code,
                  words);
  };
  refused(Image(), 3, 2, E_INVALIDARG, u"LastBurstIndex");
  // Both indices are too high, and the error names the first.
  refused(Image(), 6, 6, E_INVALIDARG, u"FirstBurstIndex");
  refused(Image(), 1, 6, E_INVALIDARG, u"the bursts 1 to 5");
  // Without metadata of bursts the image is at fault, not an index, hence the other code.
  refused(MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}}), 1, 1, E_FAIL, u"no image of bursts");
}

}  // namespace topsarSplit
}  // namespace tovi::test
