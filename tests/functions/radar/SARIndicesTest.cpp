/*
 * Tests the indices computed from the polarisation bands of radar images. Polarised builds an
 * image of one row with named bands, and IndexOf applies the function to it, so that each column
 * is one case with its own expected value. Where the status codes or the pixel type of the output
 * matter, the tests create the function themselves and call Bind and then Read.
 */
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char* indices = "SARIndicesFunction";
constexpr std::int32_t vegetation = 0, degradation = 1, difference = 2;

// Names and bands run in parallel: names[i] becomes the name of band i. There must be at least one
// band, because the first one sets the number of columns.
ComPtr<Raster> Polarised(const std::vector<const char16_t*>& names, const std::vector<Values>& bands,
                         rstPixelType type = rstF32) {
  const auto columns = static_cast<std::int32_t>(bands[0].size());
  const auto image =
      MakeProduct(MakeRaster({.columns = columns, .rows = 1, .type = type, .bands = bands}), /*keys=*/{});
  for (std::size_t i = 0; i < names.size(); ++i)
    image->view.Dataset()->SetBandProperty(c_name_BandName, static_cast<std::int32_t>(i), Variant(names[i]));
  return image;
}

ComPtr<Raster> IndexOf(const ComPtr<Raster>& image, std::int32_t index) {
  return Apply(indices, {{u"Raster", ValueOf(image)}, {u"Index", index}});
}

// The bands are stored in another order than the formulas use, so picking them by position would
// give wrong values. In column 0 the vegetation index is 8 × 2 / (10 + 6 + 2 + 2) = 0.8. In column
// 1 the sums are 0, and the result is 0 instead of a failed division.
TEST(SARIndicesTest, EachIndexTakesItsPolarisationsByName) {
  const Values hh{10, 0, 0, 1, hole, 1, 3}, hv{2, 0, 3, 1, 1, hole, 1}, vv{6, 0, 0, 1, 1, 1, 5},
      vh{2, 0, 0, 1, 1, 1, 1};
  const auto all = Polarised({u"VH", u"VV", u"HV", u"HH"}, {vh, vv, hv, hh});
  const auto ofAll = IndexOf(all, vegetation);
  ExpectConsistentReads(ofAll);
  // 8 HV / (HH + VV + HV + VH), (HH - HV) / (HH + HV), and (HH - VV) / (HH + VV).
  ExpectValues(Read(ofAll), {0.8, 0, 8, 2, hole, hole, 0.8}, 1e-7);
  // Only the bands that an index needs must be valid.
  ExpectValues(Read(IndexOf(all, degradation)), {8.0 / 12, 0, -1, 0, hole, hole, 0.5}, 1e-7);
  // Column 5 lacks only HV, which this index does not use, so it has a value here but not above.
  ExpectValues(Read(IndexOf(all, difference)), {0.25, 0, 0, 0, hole, 0, -0.25}, 1e-7);

  // Without all four bands, a co-polarised one and its cross-polarised one are used: 4 VH / (VV + VH).
  ExpectValues(Read(IndexOf(Polarised({u"x", u"vh", u"vv"}, {{9}, {1}, {3}}), vegetation)), {1});
  // (1 - 9) / (1 + 9) = -0.8.
  ExpectValues(Read(IndexOf(Polarised({u"HVHV", u"HHHH"}, {{9}, {1}}), degradation)), {-0.8}, 1e-7);
  // The longer names are used only if none of the short ones exists.
  EXPECT_THROW(IndexOf(Polarised({u"HH", u"HVHV"}, {{9}, {1}}), vegetation), std::exception);
}

// 4 × 1² / (3² + 1²) = 0.4; without squaring it would be 4 × 1 / (3 + 1) = 1.
TEST(SARIndicesTest, SquaresAmplitudes) {
  const auto amplitudes = Polarised({u"VV", u"VH"}, {{3}, {1}});
  amplitudes->view.Dataset()->SetProperty(c_name_Unit, Variant(u"Amplitude"));
  ExpectValues(Read(IndexOf(amplitudes, vegetation)), {4.0 / 10}, 1e-7);
}

TEST(SARIndicesTest, IntegersAreRoundedAndWrap) {
  // Returns the two pixels, or nothing if the function does not support the request. Binding must
  // succeed in either case, since types and index are judged only by Read.
  const auto read = [](rstPixelType input, rstPixelType output, std::int32_t index) -> std::optional<Values> {
    const auto image = Polarised({u"HH", u"HV"}, {{1, 3}, {9, 1}}, input);
    const auto function = CreateFunction(indices);
    const auto arguments = CreateArguments(indices, {{u"Raster", ValueOf(image)}, {u"Index", index}});
    EXPECT_EQ(function->Bind(arguments), S_OK);
    // The type of this block decides in which type the function has to write.
    const auto block = PixelBlock::Create(2, 1, 1, output);

    const HRESULT result = function->Read(Make<Pnt>(0, 0), /*output=*/nullptr, block);
    if (Failed(result)) {
      EXPECT_EQ(result, E_NOTIMPL);
      return std::nullopt;
    }
    Values values;
    for (std::int32_t column = 0; column < 2; ++column) {
      Variant value;
      block->get_Value(0, column, 0, &value);
      values.push_back(To<double>(value));
    }
    return values;
  };
  // The exact results are (1 - 9) / 10 = -0.8 and (3 - 1) / 4 = 0.5. They round to -1 and 1, and
  // -1 wraps around to 255 in an unsigned byte.
  EXPECT_EQ(read(rstU8, rstU8, degradation), (Values{255, 1}));
  EXPECT_EQ(read(rstF64, rstS16, degradation), (Values{-1, 1}));
  EXPECT_EQ(read(rstF64, rstF64, degradation), (Values{-0.8, 0.5}));
  EXPECT_EQ(read(rstS8, rstF32, degradation), std::nullopt);
  EXPECT_EQ(read(rstF32, rstS32, degradation), std::nullopt);
  EXPECT_EQ(read(rstF32, rstF32, 5), std::nullopt);  // an index that does not exist
}

TEST(SARIndicesTest, ARasterInsteadOfArgumentsGivesTheVegetationIndex) {
  const auto function = CreateFunction(indices);
  // The image is a temporary that ends with this statement, so the function must itself hold on to
  // what the later Read needs.
  ASSERT_EQ(function->Bind(static_cast<IRaster*>(Polarised({u"HH", u"HV"}, {{3}, {1}}))), S_OK) << ToUtf8(ErrorText());
  const auto block = PixelBlock::Create(1, 1, 1, rstF32);
  ASSERT_EQ(function->Read(Make<Pnt>(0, 0), /*output=*/nullptr, block), S_OK);
  // 4 × 1 / (3 + 1) = 1, whereas the degradation index would be 0.5.
  EXPECT_EQ(*block->Pixels<float>(0), 1);
}

// Each reason has its own code, and the message has to name the argument Raster.
TEST(SARIndicesTest, RefusesUnsuitableImages) {
  const auto refused = [](const ComPtr<Raster>& image, std::int32_t index, HRESULT code) {
    ExpectRefusal(indices, {{u"Raster", ValueOf(image)}, {u"Index", index}}, code, u"Raster");
  };
  refused(Polarised({u"HH"}, {{1}}), vegetation, E_TOO_FEW_BANDS);
  refused(Polarised({u"HH", u"HV"}, {{1}, {1}}, rstComplexF32), vegetation, E_COMPLEX_REFUSED);
  // These bands would do for the vegetation index, but the difference needs HH and VV.
  refused(Polarised({u"VV", u"VH"}, {{1}, {1}}), difference, E_POLARIZATION);
  const auto decibels = Polarised({u"HH", u"HV"}, {{1}, {1}});
  decibels->view.Dataset()->SetProperty(c_name_Unit, Variant(u"Sigma (db)"));
  refused(decibels, vegetation, E_DECIBEL_REFUSED);
  // One band in decibels is enough for a refusal, even if the dataset itself states no unit.
  const auto bandInDecibels = Polarised({u"HH", u"HV"}, {{1}, {1}});
  bandInDecibels->view.Dataset()->SetBandProperty(c_name_ValueUnit, 1, Variant(u"dB"));
  refused(bandInDecibels, vegetation, E_DECIBEL_REFUSED);
}

TEST(SARIndicesTest, AnIndexIsNotARadarImage) {
  const auto index = IndexOf(Polarised({u"HH", u"HV"}, {{1}, {1}}), vegetation);
  EXPECT_EQ(To<String>(index->Property(c_name_DataType)), c_value_Generic);
  const auto function = CreateFunction(indices).Query<IRadarRasterFunction>();
  ComPtr<IRadarAdapter> product;
  // S_FALSE counts as success, so callers must also check the pointer, which stays empty.
  EXPECT_EQ(function->GetRadarProperties(&product), S_FALSE);
  EXPECT_FALSE(product);
  EXPECT_EQ(function->GetRadarProperties(nullptr), E_INVALIDARG);
}

}  // namespace
}  // namespace tovi::test
