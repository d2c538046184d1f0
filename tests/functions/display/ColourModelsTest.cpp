// Conversions of images to hue, saturation and value, to packed colours, and to palettes.
#include "platform/host/rasters/Colormap.h"
#include "platform/names/Names.h"
#include "platform/toolkit/kernels/ColormapGenerator.h"
#include "tests/Support.h"
#include "tests/VersionedStream.h"

namespace tovi::test {
namespace {

using Pixels = std::vector<Values>;  // the bands of each pixel

// Transposes pixels into the bands that MakeRaster takes, one column per pixel. The first pixel
// sets the number of bands, so the list must not be empty and no later pixel may have fewer
// values.
ComPtr<Raster> RowOf(rstPixelType type, const Pixels& pixels) {
  std::vector<Values> bands(pixels.front().size());
  for (const Values& pixel : pixels)
    for (std::size_t band = 0; band < bands.size(); ++band) bands[band].push_back(pixel[band]);
  return MakeRaster({.columns = static_cast<std::int32_t>(pixels.size()), .rows = 1, .type = type, .bands = bands});
}
// Reads band after band and appends each value to its pixel. The size comes from the view's grid,
// so a test that changes the number of columns gets that many pixels.
Pixels PixelsOf(const ComPtr<Raster>& raster) {
  Pixels pixels(static_cast<std::size_t>(raster->view.grid.columns * raster->view.grid.rows));
  for (std::int32_t band = 0; band < raster->BandCount(); ++band) {
    auto pixel = pixels.begin();
    for (const auto& value : Read(raster, band)) (pixel++)->push_back(value);
  }
  return pixels;
}
ComPtr<Raster> Of(const char* function, const ComPtr<Raster>& raster) {
  return Apply(function, {{u"Raster", ValueOf(raster)}});
}
HRESULT BindTo(const char* function, std::int32_t bands, rstPixelType type) {
  ComPtr<BasicRasterDataset> dataset;
  return Bind(function, {{u"Raster", ValueOf(MakeRandomRasterWithHoles(bands, type))}}, dataset);
}
// Returns the code of reading the first row. The function is bound by then, so this catches
// refusals that come only when pixels are computed, whereas BindTo catches the earlier ones.
HRESULT ReadAs(const ComPtr<Raster>& raster, rstPixelType type) {
  const auto view = ComputedInType(raster, type);
  return view->Read(0, 0, *PixelBlock::Create(view->view.grid.columns, 1, view->BandCount(), type));
}

// ---- hue, saturation and value

constexpr std::int32_t toHSV = 0, toRGB = 1;

ComPtr<Raster> Converted(std::int32_t conversion, rstPixelType type, const Pixels& pixels) {
  return Apply("ColorspaceConversionFunction",
               {{u"Raster", ValueOf(RowOf(type, pixels))}, {u"ConversionType", conversion}});
}

// Hues range from 0 to 240, and pure red gets 240. Integers of more than 8 bits count as 12 bits: from 4095 on, the
// value is 255. But red, green and blue wrap around if they do not fit into a byte.
TEST(ColorspaceConversionTest, Converts) {
  const struct {
    std::int32_t conversion;
    rstPixelType in, out;
    // For {200, 100, 50} the value is the maximum, the saturation 255 × 150 / 200 = 191, and the
    // hue 40 × (100 − 50) / 150 = 13. On the way back, a half is added before the fraction is cut
    // off, so a value of -100 gives -99. With a saturation of 0 the hue does not matter, which is
    // why -5 passes there.
    Pixels input, expected;
  } cases[] = {
      {toHSV,
       rstU8,
       rstU8,
       {{0, 0, 0}, {128, 128, 128}, {255, 0, 0}, {255, 255, 0}, {0, 255, 0}, {0, 255, 255}, {0, 0, 255}, {255, 0, 255}},
       {{0, 0, 0},
        {0, 0, 128},
        {240, 255, 255},
        {40, 255, 255},
        {80, 255, 255},
        {120, 255, 255},
        {160, 255, 255},
        {200, 255, 255}}},
      {toHSV,
       rstU8,
       rstU8,
       {{255, 128, 0}, {200, 100, 50}, {1, hole, 3}},
       {{20, 255, 255}, {13, 191, 200}, {hole, hole, hole}}},
      {toHSV, rstU16, rstU8, {{4095, 0, 0}, {2048, 2048, 2048}}, {{240, 255, 255}, {0, 0, 128}}},
      {toHSV, rstU16, rstU8, {{65535, 65535, 65535}, {9000, 0, 0}}, {{0, 0, 255}, {240, 255, 255}}},
      {toHSV, rstU16, rstF32, {{0, 0, 0}, {4095, 0, 0}}, {{0, 0, 0}, {240, 255, 255}}},
      {toHSV, rstU32, rstS32, {{0, 10, 20}}, {{140, 255, 1}}},
      {toHSV, rstF32, rstS32, {{-1, 0, 0}}, {{120, 255, 0}}},  // an infinite saturation
      {toRGB,
       rstU8,
       rstU8,
       {{0, 255, 255},
        {20, 255, 255},
        {40, 255, 255},
        {80, 255, 255},
        {120, 255, 255},
        {160, 255, 255},
        {200, 255, 255},
        {255, 255, 255}},
       {{255, 0, 0},
        {255, 128, 0},
        {255, 255, 0},
        {0, 255, 0},
        {0, 255, 255},
        {0, 0, 255},
        {255, 0, 255},
        {255, 96, 0}}},
      {toRGB,
       rstU8,
       rstU8,
       {{123, 0, 77}, {0, 200, 100}, {80, 200, 102}, {160, 200, 104}},
       {{77, 77, 77}, {100, 22, 22}, {22, 102, 22}, {22, 22, 104}}},
      {toRGB,
       rstS16,
       rstS16,
       {{20, 100, -100}, {20, 300, 100}, {-5, 0, 7}, {999, 5, hole}},
       {{-99, -79, -60}, {100, 41, -17}, {7, 7, 7}, {hole, hole, hole}}},
      {toRGB,
       rstF32,
       rstU8,
       {{0, 0, 2.5}, {0, 0, -0.6}, {0, 0, -2}, {0, 0, 1000}},
       {{3, 3, 3}, {0, 0, 0}, {255, 255, 255}, {232, 232, 232}}},
  };
  for (const auto& c : cases) {
    const auto usual = Converted(c.conversion, c.in, c.input);
    // The function offers bytes for all these input types; other output types have to be requested
    // through the view.
    EXPECT_EQ(usual->view.pixelType, rstU8);
    const auto output = ComputedInType(usual, c.out);
    ExpectConsistentReads(output);
    EXPECT_EQ(PixelsOf(output), c.expected);
  }
}

TEST(ColorspaceConversionTest, RefusesWhatItCannotConvert) {
  // Hues above 240 start again at red, so 255 gives the colour of 15, but 280 is already refused.
  // The saturation must not be 0 here, as grey pixels accept other hues. One bad pixel fails the
  // whole read, although the first one is valid.
  for (const auto& [hue, code] : {std::pair{279.9, S_OK}, {280, E_FAIL}, {-0.0001, E_FAIL}, {std::nan(""), E_FAIL}})
    EXPECT_EQ(ReadAs(Converted(toRGB, rstF32, {{0, 0, 0}, {hue, 1, 1}}), rstU8), code) << hue;
  // Signed bytes are refused on either side, but only on reading. An unknown conversion or a
  // fourth band fails earlier, when the function is bound.
  EXPECT_EQ(ReadAs(Converted(toHSV, rstS8, {{1, 2, 3}}), rstU8), E_NOTIMPL);
  EXPECT_EQ(ReadAs(Converted(toHSV, rstU8, {{1, 2, 3}}), rstS8), E_NOTIMPL);
  EXPECT_THROW(Converted(/*conversion=*/2, rstU8, {{1, 2, 3}}), std::runtime_error);
  EXPECT_EQ(BindTo("ColorspaceConversionFunction", 4, rstU8), E_BAND_COUNT);
}

// ---- packed colours

ComPtr<Raster> WithColours(const ComPtr<Raster>& raster, std::vector<ColourEntry> colours) {
  return Apply("ColormapFunction", {{u"Raster", ValueOf(raster)}, {u"Colormap", MakeColormap(std::move(colours))}});
}

TEST(ColorspaceConversionTest, OtherGridsAverageColoursButNoHues) {
  const auto hsv = Converted(toHSV, rstU8, {{255, 51, 0}, {255, 0, 51}});  // the hues 8 and 232
  const auto rgb = Apply("ColorspaceConversionFunction", {{u"Raster", ValueOf(hsv)}, {u"ConversionType", toRGB}});
  hsv->view.grid.columns = 1;
  rgb->view.grid.columns = 1;
  // The single cell now covers both pixels. The mean of the hues would be 120, which is cyan,
  // although both pixels are nearly red, so one of the two hues is taken. The colours converted
  // back do average: 51 / 2 is rounded to 26.
  const double hue = Read(hsv).front().value();
  EXPECT_TRUE(hue == 8 || hue == 232) << hue;
  ExpectValues(PixelsOf(rgb).front(), {255, 26, 26});
}

TEST(RGB32Test, Packs) {
  // Alpha is the top byte, then come red, green and blue: 200, 100, 50 are C8, 64, 32. A fourth
  // band is ignored, even a hole in it. A single band without a colormap gives grey from its lower
  // byte, so 0x1234 becomes 0x34 three times. With a colormap the entry's own alpha counts,
  // noColour packs to 0 and not to a hole, and a negative value is a hole.
  const std::pair<ComPtr<Raster>, Values> cases[] = {
      {RowOf(rstU8, {{200, 100, 50}, {1, hole, 3}, {255, 255, 255}}), {0xFFC86432, hole, 0xFFFFFFFF}},
      {RowOf(rstU8, {{200, 100, 50, 9}, {1, 2, 3, hole}}), {0xFFC86432, 0xFF010203}},
      {RowOf(rstS16, {{7}, {0x1234}, {-1}}), {0xFF070707, 0xFF343434, 0xFFFFFFFF}},
      // Above its last value, a colormap begins again.
      {WithColours(RowOf(rstS16, {{0}, {1}, {2}, {-1}}), {MakeEntry(1, 2, 3, 4), noColour}),
       {0x04010203, 0, 0x04010203, hole}},
      {WithColours(RowOf(rstU8, {{0}}), {}), {hole}},
  };
  for (const auto& [input, expected] : cases) {
    const auto packed = Of("RGB32Function", input);
    EXPECT_EQ(packed->view.pixelType, rstU32);
    ExpectConsistentReads(packed);
    ExpectValues(Read(packed), expected);
  }
  EXPECT_EQ(BindTo("RGB32Function", 2, rstU8), E_INVALIDARG);
  EXPECT_EQ(BindTo("RGB32Function", 3, rstU16), E_INVALIDARG);
  for (const rstPixelType type : {rstS8, rstU32, rstF32})
    EXPECT_EQ(ReadAs(Of("RGB32Function", RowOf(type, {{1}})), rstU32), E_NOTIMPL);
}

TEST(RGB32Test, ResamplesEachByteByItself) {
  // As plain numbers, 0xFF010000 and 0xFF0000C8 would average to 0xFF008064, with a green that
  // neither pixel has. Byte by byte, red is 0.5, rounded to 1, and blue is 100, or 0x64.
  const auto packed = Of("RGB32Function", RowOf(rstU8, {{1, 0, 0}, {0, 0, 200}}));
  packed->view.grid.columns = 1;
  packed->view.ChooseMethod(rstBilinear);
  ExpectValues(Read(packed), {0xFF010064});
}

TEST(RGB32Test, LaterFunctionsDoNotAveragePackedColours) {
  const auto masked = Of("MaskFunction", Of("RGB32Function", RowOf(rstU8, {{1, 0, 0}, {0, 0, 200}})));
  masked->view.grid.columns = 1;
  masked->view.ChooseMethod(rstBilinear);
  ExpectValues(Read(masked), {0xFF010064});  // the mean colour, packed
}

TEST(RGB32Test, AStreamHoldsOnlyTheVersion) {
  const auto function = CreateFunction("RGB32Function");
  EXPECT_EQ(function->put_PixelType(rstU8), S_FALSE);
  const auto persist = function.Query<IPersistStream>();
  // Documents of version 3 lack the class.
  EXPECT_EQ(persist->Save(Make<VersionedStream>(3), /*clearDirty=*/false), E_FAIL);
  const auto stream = CreateMemoryStream();
  ASSERT_EQ(persist->Save(stream, /*clearDirty=*/false), S_OK);
  Write(stream, std::int16_t{2});  // a later version of the class
  Rewind(stream);
  // Save wrote two bytes and the test added two. The first Load takes only its own two, so the
  // second one meets version 2 and fails.
  EXPECT_EQ(BytesLeft(stream), 4u);
  EXPECT_EQ(persist->Load(stream), S_OK);
  EXPECT_EQ(persist->Load(stream), E_FAIL);
}

TEST(RGB32ToRGBTest, Unpacks) {
  const auto packed = RowOf(rstU32, {{0x80C86432}, {0x00010203}, {hole}});
  const auto rgb = Of("RGB32ToRGBFunction", packed);
  const auto rgba = Apply("RGB32ToRGBFunction", {{u"Raster", ValueOf(packed)}, {u"UseAlpha", true}});
  ExpectConsistentReads(rgb);
  ExpectConsistentReads(rgba);
  // An alpha of 0 makes a hole of the whole pixel, even if the alpha band is not requested.
  EXPECT_EQ(PixelsOf(rgb), (Pixels{{200, 100, 50}, Values(3), Values(3)}));
  EXPECT_EQ(PixelsOf(rgba), (Pixels{{200, 100, 50, 128}, Values(4), Values(4)}));
  EXPECT_EQ(To<String>(rgba->BandProperty(c_name_DatasetTag, 3)), u"MS");
  EXPECT_EQ(ReadAs(rgb, rstS8), E_NOTIMPL);
  EXPECT_EQ(BindTo("RGB32ToRGBFunction", 3, rstU32), E_BAND_COUNT);
  EXPECT_EQ(BindTo("RGB32ToRGBFunction", 1, rstU8), E_PIXEL_TYPE);
}

// ---- palettes

using Palette = std::vector<ColourEntry>;

// The generator counts colours in cells of 4 × 4 × 4 values.
TEST(ColormapGeneratorTest, CutsAtTheMedian) {
  // Each entry is the rounded mean of the pixels in one part. In the tie, red and green both span
  // 0 to 255; the cut along red keeps {255, 255, 255} and {255, 0, 0} together, so green and blue
  // become 127.5, rounded to 128. In the case about volume, pixel counts alone would split 0, 4, 4
  // next and leave 150 for the other two. Instead the wider part is split, and 8 / 3 is rounded to
  // 3.
  const struct {
    const char* what;
    std::int32_t maximumSize;
    Pixels pixels;
    Palette palette;
  } cases[] = {
      {"one cell cannot be split", 2, {{0, 0, 0}, {1, 1, 1}, {3, 3, 3}}, {MakeEntry(1, 1, 1)}},
      {"a half rounds up", 1, {{0, 0, 0}, {255, 255, 255}}, {MakeEntry(128, 128, 128)}},
      {"few colours stay exact, in the order in which they appear",
       2,
       {{9, 9, 9}, {hole, 1, 1}, {0, 0, 1}, {9, 9, 9}},
       {MakeEntry(9, 9, 9), MakeEntry(0, 0, 1)}},
      {"red wins a tie", 2, {{0, 0, 0}, {255, 255, 255}, {255, 0, 0}}, {MakeEntry(0, 0, 0), MakeEntry(255, 128, 128)}},
      {"then green", 2, {{0, 0, 200}, {0, 200, 0}, {0, 200, 200}}, {MakeEntry(0, 0, 200), MakeEntry(0, 200, 100)}},
      // After the first cut, one part has 3 pixels in 2 cells, and the other one has 2 pixels in 26.
      {"volume counts in the second half",
       3,
       {{0, 0, 0}, {4, 0, 0}, {4, 0, 0}, {100, 0, 0}, {200, 0, 0}},
       {MakeEntry(3, 0, 0), MakeEntry(100, 0, 0), MakeEntry(200, 0, 0)}},
      {"no valid pixel", 2, {{hole, 0, 0}}, {}},
  };
  for (const auto& [what, maximumSize, pixels, palette] : cases) {
    CColormapGenerator generator(maximumSize);
    ASSERT_EQ(generator.Generate(*RowOf(rstU8, pixels)), S_OK) << what;
    EXPECT_EQ(generator.Palette(), palette) << what;
  }
}

TEST(ColormapGeneratorTest, FindsTheIndicesOfColours) {
  CColormapGenerator generator(2);
  EXPECT_EQ(generator.GetColorIndex(MakeEntry(0, 0, 0)), -1);
  ASSERT_EQ(generator.Generate(*RowOf(rstU8, {{0, 0, 0}, {255, 255, 255}, {255, 0, 0}})), S_OK);
  // A refused raster leaves the earlier palette in place, and the lookups below rely on that.
  EXPECT_EQ(generator.Generate(*RowOf(rstU16, {{0, 0, 0}})), E_INVALIDARG);
  EXPECT_EQ(generator.GetColorIndex(MakeEntry(1, 2, 3)), 0);
  EXPECT_EQ(generator.GetColorIndex(MakeEntry(255, 60, 100)), 1);
  // Red 2 would fit the first colour, but its part reaches only as far as its pixels, so green 200
  // lies outside. By squared distance black is nearest, with 40085 against 83354.
  EXPECT_EQ(generator.GetColorIndex(MakeEntry(2, 200, 9)), -1);
  EXPECT_EQ(generator.GetNearestIndex(MakeEntry(2, 200, 9)), 0);
}

TEST(RGBToColormapTest, KeepsUpTo255Colours) {
  Pixels pixels;
  // Indices follow the order of appearance, so the last of the 255 colours gets 254, and 255
  // remains free to mark holes.
  for (int i = 0; i < 255; ++i) pixels.push_back({254 - i, i, 7});
  pixels.push_back({1, hole, 1});
  const auto indexed = Of("RGBToColormapFunction", RowOf(rstU8, pixels));
  ExpectConsistentReads(indexed);
  EXPECT_EQ(Read(indexed)[254], 254);
  EXPECT_EQ(To<double>(indexed->view.noData), 255);
  pixels.back() = Values(3);
  EXPECT_EQ(PixelsOf(Of("ColormapToRGBFunction", indexed)), pixels);

  pixels.back() = {1, 1, 1};  // one colour too many, so those in the same cell are merged
  const Pixels reduced = PixelsOf(Of("ColormapToRGBFunction", Of("RGBToColormapFunction", RowOf(rstU8, pixels))));
  EXPECT_NE(reduced, pixels);
  // Values in one cell differ by at most 3, and so does their mean from each of them. These 256
  // colours occupy fewer than 255 cells, so no two cells have to share an entry.
  for (std::size_t i = 0; i < pixels.size(); ++i) ExpectValues(reduced[i], pixels[i], 3);
}

TEST(RGBToColormapTest, AResampledColourGetsTheNearestOfThePalette) {
  // The palette is 0, 200, 90, in this order. With two columns, the first cell averages 0 and 200
  // to 100, which the palette lacks; the nearest entry is 90, with index 2. The second cell is
  // exactly 90.
  const auto picture = RowOf(rstU8, {{0, 0, 0}, {200, 200, 200}, {90, 90, 90}, {90, 90, 90}});
  // If the input computes on its caller's grid, the function does so too.
  const auto sum = Apply("ArithmeticFunction", {{u"Raster", ValueOf(picture)}, {u"Raster2", 0}});
  sum->view.pixelType = rstU8;
  const auto coarse = Of("RGBToColormapFunction", sum);
  coarse->view.grid.columns = 2;
  ExpectValues(Read(coarse), {2, 2});
}

TEST(RGBToColormapTest, Refuses) {
  EXPECT_EQ(BindTo("RGBToColormapFunction", 4, rstU8), E_BAND_COUNT);
  EXPECT_EQ(BindTo("RGBToColormapFunction", 3, rstU16), E_PIXEL_TYPE);
  ComPtr<BasicRasterDataset> dataset;
  // The generator accepts a raster without valid pixels and returns an empty palette, but this
  // function cannot be bound to one.
  EXPECT_EQ(Bind("RGBToColormapFunction", {{u"Raster", ValueOf(RowOf(rstU8, {{hole, 0, 0}}))}}, dataset), E_FAIL);
  EXPECT_EQ(ReadAs(Of("RGBToColormapFunction", RowOf(rstU8, {{1, 2, 3}})), rstU16), E_NOTIMPL);
}

}  // namespace
}  // namespace tovi::test
