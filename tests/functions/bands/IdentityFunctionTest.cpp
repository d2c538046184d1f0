/*
 * Checks that pixel values and pixel type come out as they went in, while other arguments change
 * what surrounds the pixels. An extent places an image that has no spatial reference, a catalog
 * item takes the place of the plain raster, and dimensions are attached to the raster info. The
 * first two tests look at the output of Apply; the last one binds the function itself, because it
 * queries interfaces of the bound function.
 */
#include "platform/toolkit/catalogs/SimpleCollectionFunction.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

TEST(IdentityFunctionTest, PassesOnItsInput) {
  for (const rstPixelType type : {rstU8, rstS16, rstF64}) {
    const auto input = MakeRandomRasterWithHoles(3, type);
    const auto output = Apply("IdentityFunction", {{u"Raster", ValueOf(input)}});
    ExpectConsistentReads(output);
    EXPECT_EQ(output->view.pixelType, type);
    for (const std::int32_t band : {0, 1, 2}) ExpectValues(Read(output, band), Read(input, band));
  }
}

TEST(IdentityFunctionTest, AnExtentIsOnlyForImagesWithoutGeoreferencing) {
  constexpr double millimetre = 8.983152841195215e-9;  // in degrees; the cell size if the extent is a point
  struct Case {
    const char* reference;  // of the image
    WKSEnvelope given, expected;
  };
  // The image has 4 by 4 pixels. In the first case, 100 / 4 = 25 and 20 / 4 = 5, and the smaller
  // size counts, so the box becomes 20 by 20. In the last case the image has a reference, so it
  // keeps its own box.
  const Case cases[] = {
      {nullptr, {0, 0, 100, 20}, {0, 0, 20, 20}},  // cells are squares
      {nullptr, {7, 50, 7, 50}, {7 - 2 * millimetre, 50 - 2 * millimetre, 7 + 2 * millimetre, 50 + 2 * millimetre}},
      {"EPSG:32633", {0, 0, 100, 20}, {0, -4, 4, 0}},
  };
  for (const Case& c : cases) {
    const auto image = MakeRaster({.columns = 4, .rows = 4, .bands = {Values(16, 1)}, .reference = c.reference});
    const auto extent = MakeEnvelope(c.given, MakeSpatialReference("EPSG:4326"));
    const WKSEnvelope box = Apply("IdentityFunction", With(image, {{u"Extent", extent}}))->view.grid.extent;
    ExpectValues({box.xmin, box.ymin, box.xmax, box.ymax},
                 {c.expected.xmin, c.expected.ymin, c.expected.xmax, c.expected.ymax}, 1e-13);
  }
}

TEST(IdentityFunctionTest, PrefersTheItemOfACatalogAndAttachesItsDimensions) {
  const auto function = CreateFunction("IdentityFunction");
  const auto dimensions = Make<MultidimensionalInfo>(CubeInfo{.variables = {{.name = u"sst"}}});
  const Named values{{u"$$RasterValue", ValueOf(NumberedBands(2))},
                     {u"MultidimensionalInfo", Variant(dimensions->Identity())}};
  // The plain raster has five bands and the item of the catalog has two, so the band count below
  // tells which one was bound.
  ASSERT_EQ(function->Bind(CreateArguments("IdentityFunction", With(NumberedBands(5), values))), S_OK);
  ComPtr<IRasterInfo3> info;
  ComPtr<IUnknown> attached;
  std::int32_t bands = 0;
  function->get_RasterInfo(&info);
  info->get_BandCount(&bands);
  info->get_MdInfo(&attached);
  EXPECT_EQ(bands, 2);
  EXPECT_TRUE(IsSameObject(attached.Get(), dimensions->Identity()));
  IImageCatalog* catalog = nullptr;
  EXPECT_EQ(function.Query<ISimpleCollectionFunction>()->get_Catalog(&catalog), S_FALSE);
  // The path came in as $$RasterValue, but the error names Raster.
  ExpectRefusal("IdentityFunction", {{u"$$RasterValue", u"/no/such.tif"}}, E_FILE_NOT_FOUND, "Raster");
}

}  // namespace
}  // namespace tovi::test
