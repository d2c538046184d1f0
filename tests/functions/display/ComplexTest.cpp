/*
 * Checks how two real rasters are combined into complex numbers, and how amplitude, intensity and
 * phase are derived from them. Small rows with known results go through the function either as two
 * parts or as one complex raster made by a first call, and both ways must agree. Further tests
 * cover resampling, narrowing to fewer bits and refusals, some of which come at binding and others
 * only at reading. The last test goes through files on disk, to see that a rotated image keeps its
 * position, cell size and pixels.
 */
#include <numbers>

#include "platform/names/Names.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace complex {

ComPtr<Raster> Row(rstPixelType type, const Values& values) {
  return MakeRaster({.columns = static_cast<std::int32_t>(values.size()), .rows = 1, .type = type, .bands = {values}});
}
// The columns are 3 + 4i, -1, 0 and two pixels in which one part is a hole, which makes the result
// a hole. Only the real part takes the given type; the imaginary one stays rstF64, so the type of
// the result follows the first raster.
ComPtr<Raster> OfParts(rstPixelType type, const char16_t* valueType) {
  return Apply("ComplexFunction", {{u"Raster", ValueOf(Row(type, {3, -1, 0, hole, 1}))},
                                   {u"Raster2", ValueOf(Row(rstF64, {4, 0, 0, 1, hole}))},
                                   {u"ValueType", valueType}});
}

// The mean of the two phases would be 0, but the mean of the complex numbers has the opposite direction.
TEST(ComplexTest, OtherCellsGetThePhaseOfTheMean) {
  const auto phases = Apply("ComplexFunction", {{u"Raster", ValueOf(Row(rstF64, {-1, -1}))},
                                                {u"ImaginaryRaster", ValueOf(Row(rstF64, {1, -1}))},
                                                {u"ValueType", u"Phase"}});
  phases->view.grid.columns = 1;
  // The mean of -1 + i and -1 - i is -1. Its phase may come out as π or -π, which are the same
  // direction, so the sign is dropped.
  EXPECT_DOUBLE_EQ(std::abs(Read(phases).front().value()), std::numbers::pi);
}

TEST(ComplexTest, TwoRealRastersAndOneComplexRasterGiveTheSame) {
  const struct {
    // The type of amplitude, intensity and phase: 32-bit integers need rstF64, as rstF32 cannot
    // hold all of them exactly.
    rstPixelType parts, complexPixels, real;
  } types[] = {{rstS16, rstComplexS16, rstF32},
               {rstS32, rstComplexS32, rstF64},
               {rstF32, rstComplexF32, rstF32},
               {rstF64, rstComplexF64, rstF64}};
  // The names are matched without regard to case. The unit of the output, however, repeats the
  // name exactly as it was given.
  const std::pair<const char16_t*, Values> results[] = {{u"Amplitude", {5, 1, 0, hole, hole}},
                                                        {u"intensity", {25, 1, 0, hole, hole}},
                                                        {u"PHASE", {0.927295218, std::numbers::pi, 0, hole, hole}}};
  for (const auto& type : types) {
    const auto complexPixels = OfParts(type.parts, u"Complex");
    EXPECT_EQ(complexPixels->view.pixelType, type.complexPixels);
    ExpectConsistentReads(complexPixels);
    const auto ofComplexPixels = [&](const char16_t* name) {
      return Apply("ComplexFunction", {{u"Raster", ValueOf(complexPixels)}, {u"ValueType", name}});
    };
    for (const auto& [name, expected] : results)
      for (const auto& output : {OfParts(type.parts, name), ofComplexPixels(name)}) {
        EXPECT_EQ(output->view.pixelType, type.real);
        EXPECT_EQ(To<String>(output->Property(c_name_Unit)), name);
        ExpectConsistentReads(output);
        ExpectValues(Read(output), expected, 1e-6);
      }
    ExpectValues(Read(ofComplexPixels(u"Complex")), results[0].second);  // as real numbers, they are amplitudes
  }
}

TEST(ComplexTest, EachBandIsCombinedWithTheSameBandOfTheOtherRaster) {
  const auto real = MakeRandomRasterWithHoles(3, rstF32, /*seed=*/1),
             imaginary = MakeRandomRasterWithHoles(3, rstF32, /*seed=*/2);
  ExpectConsistentReads(
      Apply("ComplexFunction", {{u"Raster", ValueOf(real)}, {u"ImaginaryRaster", ValueOf(imaginary)}}));
}

TEST(ComplexTest, NarrowerPixelsAreTruncated) {
  // With imaginary parts of 0 and positive real parts, the amplitude equals the real part, so only
  // the narrowing changes the values: 2.9 loses its fraction and does not become 3.
  const auto complexPixels = Apply("ComplexFunction", {{u"Raster", ValueOf(Row(rstF64, {2.9, 65537}))},
                                                       {u"ImaginaryRaster", ValueOf(Row(rstF64, {0, 0}))},
                                                       {u"ValueType", u"Complex"}});
  for (const auto& output : {complexPixels, Apply("ComplexFunction", {{u"Raster", ValueOf(complexPixels)}})})
    ExpectValues(Read(ComputedInType(output, rstS16)), {2, 1});  // 65537 keeps its lower 16 bits
}

TEST(ComplexTest, Refuses) {
  const auto bind = [](std::int32_t bands, rstPixelType type, const Variant& imaginary) {
    ComPtr<BasicRasterDataset> dataset;
    return Bind("ComplexFunction",
                {{u"Raster", ValueOf(MakeRandomRasterWithHoles(bands, type))}, {u"ImaginaryRaster", imaginary}},
                dataset);
  };
  // A real raster needs its counterpart, and the error text has to name the missing argument.
  EXPECT_EQ(bind(1, rstF32, {}), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"ImaginaryRaster"), String::npos);
  EXPECT_EQ(bind(1, rstU16, ValueOf(MakeRandomRasterWithHoles())), E_NOTIMPL);
  EXPECT_EQ(bind(2, rstF32, ValueOf(MakeRandomRasterWithHoles())), E_BAND_COUNT);
  // An unknown value type does not stop the binding; it shows only when pixels are read.
  EXPECT_EQ(OfParts(rstF32, u"Modulus")->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstF32)), E_NOTIMPL);
}

class ComplexFileTest : public FolderTest {};

TEST_F(ComplexFileTest, ARadarImageKeepsItsPixelsAndItsGeoreferencing) {
  const String parts = Store(u"parts.tif", {.columns = 2, .rows = 1, .type = rstF32, .bands = {{3, 12}, {4, 5}}});
  // The transform gives x = 100 + 30 × row and y = 50 − 10 × column, so the image covers 100 to
  // 130 from west to east and 30 to 50 from south to north.
  const auto turned = [&](int band) {  // rotated by 90°: 2 columns of 10 m run south, the row of 30 m runs east
    return FormatString(
        u"<VRTDataset rasterXSize='2' rasterYSize='1'><GeoTransform>100, 0, 30, 50, -10, 0</GeoTransform>"
        u"<Metadata><MDI key='SAR_Product_Rows'>1</MDI></Metadata><VRTRasterBand dataType='Float32' band='1'>"
        u"<SimpleSource><SourceFilename>%s</SourceFilename><SourceBand>%d</SourceBand></SimpleSource>"
        u"</VRTRasterBand></VRTDataset>",
        parts, band);
  };
  const auto dataset = Chain("ComplexFunction", {{u"Raster", turned(1)}, {u"ImaginaryRaster", turned(2)}});
  ComPtr<IRasterInfo3> info;
  ComPtr<IEnvelope> extent;
  ComPtr<IPnt> cell;
  dataset.Query<IFunctionRasterDataset>()->get_RasterInfo(&info);
  info->get_Extent(&extent);
  info->get_CellSize(&cell);
  ComPtr<BasicRasterDataset> input;
  ASSERT_EQ(OpenRasterDataset(turned(1), input), S_OK);
  const Grid inputGrid = input->FullRaster()->view.grid;
  EXPECT_NEAR(CoordsOf(extent).xmin, 100, 1e-9);
  // Compared with the input opened by itself, so that the function neither swaps nor recomputes
  // the sides of the rotated cells.
  EXPECT_NEAR(CoordsOf(cell).x, inputGrid.CellWidth(), 1e-9);
  EXPECT_NEAR(CoordsOf(cell).y, inputGrid.CellHeight(), 1e-9);
  EXPECT_EQ(To<double>(dataset->About().noData), -9999);

  const auto map = dataset->FullRaster();
  // An upright grid over the same extent, with one column and two rows. The first file column is
  // the northern cell, with 3 and 4 giving 5; the second is the southern one, with 12 and 5 giving
  // 13.
  map->view.grid = {{100, 30, 130, 50}, 1, 2, nullptr};
  ExpectValues(Read(map), {5, 13}, 1e-5);
}

}  // namespace complex
}  // namespace tovi::test
