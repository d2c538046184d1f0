/*
 * Tests the functions that move one radar image onto the pixels of another and that return the
 * offsets for doing so. Synthetic products are built from a set of metadata keys, three control
 * points and raw samples written to a file, so the true shift follows from the times in the keys.
 * Most tests use the pair of CircularProduct and Later, whose shift is 3.25 columns and 5.5 lines.
 * The rest cover bursts, moved metadata, refused pairs and the interpolation itself.
 */
#include <complex>
#include <fstream>
#include <random>

#include "functions/radar/SampleInterpolation.h"
#include "platform/host/products/SARTexts.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/S1Bursts.h"
#include "platform/radar/SARVectorList.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/RadarProducts.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char *coregistration = "CoregistrationFunction", *mapping = "CoregistrationMappingFunction";

using Keys = std::map<std::string, std::string>;
using Sample = std::complex<float>;

constexpr int columns = 40;
// A real band without a source, for references of which only the geometry and pixel type matter.
constexpr const char* emptyBand = "<VRTRasterBand dataType='Float32' band='1'/>";

// Makes a product with three control points instead of the many of a real one.
ComPtr<Raster> Product(Keys keys, int rows, const std::string& band) {
  // Inserting does not replace existing entries, so a spacing that the caller has already set is
  // kept.
  keys.insert({{"AzimuthPixelSpacing", "14"}, {"RangePixelSpacing", "10"}});
  const std::string point = "<GCP Id='' Pixel='", more = "' Z='0'/>";
  return OpenRadarProduct(keys, columns, rows,
                          "<GCPList Projection='EPSG:4326'>" + point + "0' Line='0' X='3' Y='0" + more + point +
                              "40' Line='0' X='3.1' Y='0" + more + point + "0' Line='40' X='3' Y='0.1" + more +
                              "</GCPList>" + band);
}

// Provides a folder for the sample files, which the products refer to by path.
class CoregistrationTest : public FolderTest {
 protected:
  // Writes the samples as raw complex floats, row after row, and opens them as a product. The
  // function sampleAt is called once per pixel in that order, which matters if it draws random
  // numbers.
  ComPtr<Raster> Image(const Keys& keys, int rows, const std::function<Sample(int column, int row)>& sampleAt) {
    const std::string file = ToUtf8(PathOf(NumberToText(++m_count)));
    std::vector<Sample> samples;
    for (int i = 0; i < columns * rows; ++i) samples.push_back(sampleAt(i % columns, i / columns));
    // The stream is a temporary, so the file is complete and closed at the end of this statement,
    // before the product opens it.
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(samples.data()),
               static_cast<std::streamsize>(samples.size() * sizeof(Sample)));
    return Product(keys, rows,
                   "<VRTRasterBand dataType='CFloat32' band='1' subClass='VRTRawRasterBand'>"
                   "<SourceFilename relativeToVRT='0'>" +
                       file + "</SourceFilename></VRTRasterBand>");
  }

 private:
  // Numbers the files, so that several images of one test do not overwrite each other.
  std::int64_t m_count = 0;
};

// Returns the output in the pixels of the reference image, and not on the map.
ComPtr<Raster> Pixels(const char* function, const Named& values) {
  const ComPtr<Raster> raster = Apply(function, values);
  // Without this step the view would keep its transform to the map, and rows and columns would not
  // be those of the reference.
  RadarUtil::RemoveGeodataXform(raster->view);
  return raster;
}

// The same pass, but the image begins 3.25 columns and 5.5 lines later.
Keys Later() {
  Keys keys = CircularProduct();
  // A line takes 2 ms, so a start that is 11 ms later means 5.5 lines.
  keys["FirstLineUtcTime"] = "2020-01-01T00:01:00.011";
  // A column is 10 m wide, so 32.5 m means 3.25 columns.
  keys["SlantRangeTime"] = "0.0053372423398323115";  // 32.5 m further
  return keys;
}

// Linear values, which every interpolation reproduces exactly.
Sample Plane(double column, double row) {
  return {static_cast<float>(column + 2 * row), static_cast<float>(column - row)};
}

// A pixel of the reference at (column, row) is found at (column - 3.25, row - 5.5) in the other
// image. The test checks this first in the offsets, then in the moved samples, and last for a
// reference without phase.
TEST_F(CoregistrationTest, MovesAnImageToThePixelsOfTheReference) {
  constexpr int rows = 30;
  const auto reference = Image(CircularProduct(), rows, Plane), image = Image(Later(), rows, Plane);
  const Named inputs = {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(reference)}};
  // In this pair, only the left and upper borders lose pixels: column 6 lies at 2.75 and is not
  // seen, column 7 lies at 3.75 and is. In the same way, row 9 is the first one seen.
  const auto isSeen = [](int column, int row) {  // at least three pixels inside the other image
    return column - 3.25 >= 3 && column - 3.25 < columns - 3 && row - 5.5 >= 3 && row - 5.5 < rows - 3;
  };

  const auto offsets = Pixels(mapping, inputs);
  ExpectConsistentReads(offsets);
  EXPECT_EQ(offsets->view.pixelType, rstF64);
  // The first bands contain the offsets to the right and upwards, and the last one the height of the ground.
  const auto places = PixelBlock::Create(columns, rows, 5, rstF64);
  ASSERT_EQ(offsets->Read(0, 0, *places), S_OK);
  for (std::int32_t i = 0; i < columns * rows; ++i) {
    ASSERT_EQ(places->Mask(1).IsValid(i), isSeen(i % columns, i / columns)) << i;
    // Places without an offset hold no number to compare, so only the mask is checked for them.
    if (!places->Mask(1).IsValid(i)) continue;
    // The first band is negative because the match lies further left. The second is positive
    // although the row is smaller, because it counts upwards.
    ASSERT_NEAR(places->Pixels<double>(0)[i], -3.25, 1e-3) << i;
    ASSERT_NEAR(places->Pixels<double>(1)[i], 5.5, 1e-3) << i;
    // The control points have a height of 0, and so has the ground.
    ASSERT_NEAR(places->Pixels<double>(4)[i], 0, 1e-3) << i;
  }
  EXPECT_EQ(To<String>(offsets->BandProperty(c_name_BandName, 1)), u"Azim");

  const auto moved = Pixels(coregistration, inputs);
  ExpectConsistentReads(moved);
  EXPECT_EQ(one_row::WarningsOf(coregistration, inputs), "")
      << "both images are georeferenced, also in their own pixels";
  const auto block = PixelBlock::Create(columns, rows, 1, rstComplexF32);
  ASSERT_EQ(moved->Read(0, 0, *block), S_OK);
  const auto* const samples = reinterpret_cast<const Sample*>(block->Pixels<float>(0));
  for (std::int32_t i = 0; i < columns * rows; ++i) {
    ASSERT_EQ(block->Mask(0).IsValid(i), isSeen(i % columns, i / columns)) << i;
    if (!block->Mask(0).IsValid(i)) continue;
    // Plane is linear, so its value at the shifted place is known exactly, and the tolerance only
    // has to cover errors of the position and of single precision.
    ASSERT_LT(std::abs(samples[i] - Plane(i % columns - 3.25, i / columns - 5.5)), 5e-3) << i;
  }

  // If the reference has no phase, only magnitudes are returned.
  const auto real =
      Pixels(coregistration,
             {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(Product(CircularProduct(), rows, emptyBand))}});
  ExpectConsistentReads(real);
  EXPECT_EQ(To<String>(real->Property(c_name_Unit)), u"Amplitude");
  const Values magnitudes = Read(real);
  // Column 20 and row 15 lie at 16.75 and 9.5 in the image. The sample there is 35.75 + 7.25i,
  // with a magnitude of about 36.48.
  EXPECT_NEAR(*magnitudes[15 * columns + 20], std::abs(Plane(16.75, 9.5)), 0.05);
}

// The samples are thousandths, which would vanish if the output took the integer type of its
// reference. The output must therefore stay complex float, and each day of the cube must be moved
// with its own values.
TEST_F(CoregistrationTest, MovesEverySliceAndKeepsFractionsForAnIntegerReference) {
  constexpr int rows = 30;
  const auto faint = [&](float strength) {
    return Image(Later(), rows, [=](int column, int row) {
      return strength * Sample(static_cast<float>(column), static_cast<float>(row));
    });
  };
  const auto cube = MakeProduct(MakeCube({faint(1e-3F), faint(2e-3F)}),
                                {{u"SAR_Product_Cols", columns}, {u"SAR_Product_Rows", rows}});
  // The cube is assembled from rasters, so the metadata of the product is added here key by key,
  // each value converted to the type that its key requires.
  for (const auto& [name, value] : Later()) {
    const String key = u"SAR_Product_" + FromUtf8(name);
    ASSERT_EQ(cube->view.Dataset()->SetProperty(key.c_str(), AsSARValue(key, Variant(FromUtf8(value)))), S_OK);
  }
  // This reference has no samples. It provides the grid, an integer type and a NoData value, none
  // of which may change the moved fractions.
  const auto reference =
      Product(CircularProduct(), rows,
              "<VRTRasterBand dataType='CInt16' band='1'><NoDataValue>5</NoDataValue></VRTRasterBand>");
  const auto moved = Pixels(coregistration, {{u"Raster", ValueOf(cube)}, {u"ReferenceRaster", ValueOf(reference)}});
  EXPECT_EQ(moved->view.pixelType, rstComplexF32);
  for (const int day : {1, 2}) {
    const auto pixel = PixelBlock::Create(1, 1, 1, rstComplexF32);
    ASSERT_EQ(At(moved, u"StdTime", day)->Read(20, 15, *pixel), S_OK);
    // Day 1 has a strength of 0.001 and day 2 of 0.002, so the result also shows which slice was
    // read. The real part is the column, 20 - 3.25 = 16.75, and the imaginary part the row, 15 -
    // 5.5 = 9.5.
    EXPECT_NEAR(pixel->Pixels<float>(0)[0], day * 16.75e-3, 1e-5);
    EXPECT_NEAR(pixel->Pixels<float>(0)[1], day * 9.5e-3, 1e-5);
  }
}

// Adds this number of bursts of 24 lines to a product. Each begins 20 lines after the previous one.
Keys Bursts(Keys keys, int first, int count) {
  const auto timeOf = [](double line) {
    return "2020-01-01T00:01:" + std::to_string(20 + line * 0.002);  // "20.040000"
  };
  std::string list;
  for (int burst = 0; burst < count; ++burst)
    list += (burst == 0 ? "[" : ", ") + std::string("{\"azimuthTime\": \"") + timeOf(first + 20 * burst) + "\"}";
  keys["Bursts"] = list + "]";
  keys["Burst_Rows"] = "24";
  keys["FirstLineUtcTime"] = timeOf(first);
  // The last burst begins 20 · (count - 1) lines after the first and has 24 lines, of which the
  // last is number 23.
  keys["LastLineUtcTime"] = timeOf(first + 20 * (count - 1) + 23);
  return keys;
}

TEST_F(CoregistrationTest, PairsTheBurstsThatSawTheSameGround) {
  const auto rowOf = [](int, int row) { return Sample(static_cast<float>(row), 0); };
  const auto reference = Image(Bursts(CircularProduct(), 0, 2), 48, rowOf);
  const auto image = Image(Bursts(CircularProduct(), -21, 3), 72, rowOf);  // its second burst begins a line earlier
  // Both models for finding the place in the image must lead to the same pairs.
  for (const char16_t* model : {u"SARXform", u"RDXform"}) {
    const auto offsets = Pixels(
        mapping, {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(reference)}, {u"ReverseXformName", model}});
    ExpectConsistentReads(offsets);
    const auto places = PixelBlock::Create(columns, 48, 5, rstF64);
    ASSERT_EQ(offsets->Read(0, 0, *places), S_OK);
    for (std::int32_t row = 0; row < 48; ++row) {
      // Rows are counted through all bursts, so the remainder of 24 is the line within a burst.
      // The last line of a burst has no partner in the paired burst, although the file has a row
      // there.
      const std::int32_t i = row * columns + 20, line = row % 24;
      // The same ground is one line further down in the next burst, which is 24 + 1 rows.
      const bool isSeen = line + 1 < 24 && row + 25 < 72 - 3;
      ASSERT_EQ(places->Mask(0).IsValid(i), isSeen) << row;
      if (isSeen) ASSERT_NEAR(places->Pixels<double>(1)[i], -25, 1e-3) << row;
    }
  }
  const auto moved = Pixels(coregistration, {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(reference)}});
  ExpectConsistentReads(moved);
  RadarUtil::S1Bursts bursts;
  ASSERT_EQ(bursts.Initialize(*moved), S_OK);
  // The number of bursts follows the reference, which has two, and not the image, which has three.
  EXPECT_EQ(bursts.burstCount, 2);
  // The output has the times of the secondary image, beginning with its first line.
  EXPECT_EQ(SARProperties(*moved).Text(u"SAR_Product_FirstLineUtcTime"), u"2020-01-01T00:01:19.958000");
  EXPECT_EQ(bursts.burstStartTimes[0], bursts.firstLineTime);
  // Continuous images and burst images number their lines differently, so a mixed pair must be
  // refused.
  ExpectRefusal(mapping, {{u"Raster", ValueOf(Image(Later(), 30, Plane))}, {u"ReferenceRaster", ValueOf(reference)}},
                E_INVALIDARG, u"Only one of the two images consists of bursts.");
}

// Adjacent samples are computed together if none is missing. They must be the same as if each was computed alone.
TEST_F(CoregistrationTest, GivesNarrowBlocksTheSamePixels) {
  // Reads the image once as a whole and once column by column. In a block of one column no sample
  // has a neighbour to be computed with, so this forces the path for single samples.
  constexpr int rows = 30;
  std::mt19937 random(4);
  std::normal_distribution<float> part;
  const auto sampleAt = [&](int column, int row) {
    // A single NaN in the interior stands for a missing sample, so that the whole read meets runs
    // of adjacent samples with and without a gap.
    return column == 30 && row == 15 ? Sample(NAN, NAN) : Sample(part(random), part(random));
  };
  const auto moved = Pixels(coregistration, {{u"Raster", ValueOf(Image(Later(), rows, sampleAt))},
                                             {u"ReferenceRaster", ValueOf(Image(CircularProduct(), rows, Plane))}});
  const auto whole = PixelBlock::Create(columns, rows, 1, rstComplexF32);
  ASSERT_EQ(moved->Read(0, 0, *whole), S_OK);
  std::int32_t count = 0;
  for (std::int32_t column = 0; column < columns; ++column) {
    const auto narrow = PixelBlock::Create(1, rows, 1, rstComplexF32);
    ASSERT_EQ(moved->Read(column, 0, *narrow), S_OK);
    for (std::int32_t row = 0; row < rows; ++row) {
      const std::int32_t i = row * columns + column;
      ASSERT_EQ(narrow->Mask(0).IsValid(row), whole->Mask(0).IsValid(i)) << column << " " << row;
      if (!whole->Mask(0).IsValid(i)) continue;
      ++count;
      // Compares the real and imaginary parts for equality, without a tolerance, because both ways
      // must round alike.
      for (std::int32_t k = 0; k < 2; ++k)
        ASSERT_EQ(narrow->Pixels<float>(0)[2 * row + k], whole->Pixels<float>(0)[2 * i + k]) << column << " " << row;
    }
  }
  // Guards against a test that compares nothing. At most 33 · 21 = 693 pixels lie far enough
  // inside the other image.
  EXPECT_GT(count, 500);
}

// Tables must follow the pixels: the output has positions from the reference and values from the
// image.
TEST_F(CoregistrationTest, MovesTheMetadataOfTheProduct) {
  constexpr int rows = 30;
  // The calibration values rise from 100 at pixel 0 to 140 at pixel 40, so a value is 100 plus the
  // column. This makes the place where the table was read visible in the result.
  const Named tables = {{u"SAR_Calibration_CalibrationVectors",
                         u"[{\"azimuthTime\": \"2020-01-01T00:01:00.011\", \"line\": 0, \"pixel\": \"0 40\", "
                         u"\"gamma\": \"100 140\"}]"},
                        {u"SAR_Noise_NoiseVectors", u"[]"},
                        {u"SAR_Product_Mode", u"IW"},
                        {u"SAR_Product_AntennaPointing", u"Right"}};
  const Named ofReference = {{u"SAR_Calibration_CalibrationVectors",
                              u"[{\"azimuthTime\": \"2020-01-01T00:01:00.02\", \"line\": 10, \"pixel\": \"10 20\", "
                              u"\"gamma\": \"1 1\"}]"},
                             {u"SAR_Product_Mode", u"EW"}};
  const auto moved = Apply(
      coregistration, {{u"Raster", ValueOf(MakeProduct(Image(Later(), rows, Plane), tables))},
                       {u"ReferenceRaster", ValueOf(MakeProduct(Image(CircularProduct(), rows, Plane), ofReference))}});
  // The image was taken 11 ms after the reference, so times of the output are 11 ms later than in the reference.
  const SARProperties keys(*moved);
  SARVectorList table;
  ASSERT_EQ(SARVectorList::Read(keys.List(u"SAR_Calibration_CalibrationVectors"), table), S_OK);
  // The columns are those of the table of the reference, not the 0 and 40 of the image.
  EXPECT_EQ(table.Vectors()[0].columns, (std::vector<std::int32_t>{10, 20}));
  // Column 20 of the reference is column 16.75 of the image, where the value is 116.75.
  EXPECT_NEAR(table.Vectors()[0].values[0][1], 100 + 20 - 3.25, 1e-2);
  // The vector of the reference is at 20 ms, and the delay of 11 ms makes it 31 ms.
  EXPECT_EQ(TimeToText(table.Vectors()[0].time), u"2020-01-01T00:01:00.031000");
  // An empty list of the image is not carried over as a table.
  EXPECT_FALSE(keys.List(u"SAR_Noise_NoiseVectors"));
  EXPECT_FALSE(keys.Text(u"SAR_Product_AntennaPointing"));  // the reference does not have it
  // Both products have a mode, and the one of the moved image wins.
  EXPECT_EQ(keys.Text(u"SAR_Product_Mode"), u"IW");
  EXPECT_EQ(keys.Text(u"SAR_Product_LastLineUtcTime"), u"2020-01-01T00:01:20.009000");
  String time;
  TryGet(ObjectOf<IJSONObject>(ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors"))[0]).Get(), u"time", time);
  // Orbit times must be shifted by the same 11 ms as the lines. Otherwise positions computed from
  // the output would no longer fit its pixels.
  EXPECT_EQ(time, u"2020-01-01T00:00:30.011000");
}

TEST_F(CoregistrationTest, RefusesImagesThatDoNotBelongTogether) {
  const auto image = Image(Later(), 30, Plane), reference = Image(CircularProduct(), 30, Plane);
  // Starts from a valid product and changes a single key, so that the refusal can only come from
  // that key.
  const auto refused = [&](const char* name, const char* value, HRESULT code, TextView words) {
    Keys keys = CircularProduct();
    keys[name] = value;
    ExpectRefusal(coregistration,
                  {{u"Raster", ValueOf(Image(keys, 30, Plane))}, {u"ReferenceRaster", ValueOf(reference)}}, code,
                  words);
  };
  refused("ProductType", "SICD", E_NOTIMPL, u"order their pixels in different ways");
  refused("PassDirection", "DESCENDING", E_INVALIDARG, u"flew in different directions");
  refused("OrbitStateVectors", "[]", E_FAIL, u"from where the image was taken");
  ExpectRefusal(coregistration, {{u"Raster", ValueOf(image)}}, E_INVALIDARG, u"ReferenceRaster");
  // The reference has two bands and the image one, so one band of the reference would have no
  // counterpart.
  const auto both =
      Product(CircularProduct(), 30, std::string(emptyBand) + "<VRTRasterBand dataType='Float32' band='2'/>");
  ExpectRefusal(coregistration, {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(both)}}, E_BAND_COUNT,
                u"fewer bands than the reference");
  // This product is opened directly, without the control points that Product adds.
  ExpectRefusal(mapping,
                {{u"Raster", ValueOf(OpenRadarProduct(Later(), 9, 9))}, {u"ReferenceRaster", ValueOf(reference)}},
                E_INVALIDARG, u"no radar image as it was taken");
  ExpectRefusal(mapping,
                {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(reference)}, {u"ReverseXformName", u"none"}},
                E_NOTIMPL, u"ReverseXformName");
}

TEST_F(CoregistrationTest, InterpolatesWithoutOvershooting) {
  // Interpolates halfway between the third and the fourth of six values.
  const auto between = [](const std::array<double, 6>& values) {
    return CubicConvolution6(CubicWeights(0.5), values.data());
  };
  constexpr double none = std::numeric_limits<double>::quiet_NaN();
  EXPECT_NEAR(between({0, 1, 2, 3, 4, 5}), 2.5, 1e-12);
  // The two middle values are both 10 and the outer ones 0, where a plain cubic curve would rise
  // above 10. The result must be exactly 10.
  EXPECT_EQ(between({0, 0, 10, 10, 0, 0}), 10);
  EXPECT_NEAR(between({0, 0, 0, 10, 10, 10}), 5, 1e-12);
  // If an outermost value is missing, the four in the middle are interpolated: (-0 + 9 * 1 + 9 * 8 - 27) / 16.
  EXPECT_NEAR(between({none, 0, 1, 8, 27, 64}), (9 * 1 + 9 * 8 - 27) / 16.0, 1e-12);
  // If a direct neighbour of the middle pair is missing too, the result is the plain mean of the
  // pair, (1 + 2) / 2.
  EXPECT_NEAR(between({none, none, 1, 2, 3, 4}), 1.5, 1e-12);
  // With the direct neighbours missing on both sides, there is no result.
  EXPECT_TRUE(std::isnan(between({0, none, 1, 2, none, 4})));
  // If all other pixels are missing, the nearest one is returned.
  std::vector<double> image(36, none);
  // The pointer passed below names row 2, column 2 of a 6 × 6 image. This leaves two pixels before
  // it and three after it in each direction, as six values per direction need.
  image[2 * 6 + 2] = 7;
  EXPECT_EQ(InterpolateSample(&image[2 * 6 + 2], 6, CubicWeights(0.3), CubicWeights(0.9)), 7);
}

}  // namespace
}  // namespace tovi::test
