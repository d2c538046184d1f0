/*
 * Tests how a raster function turns pixels into point or square features, while it still passes
 * its pixels on as a raster. Vectorize binds the function and has it fill a record set for a
 * window of pixels, and Describe turns the features into one string, so that each case is a
 * comparison of text. The last test reaches the features through a table instead, filters them,
 * and rasterizes them back to the pixels they came from.
 */
#include <sstream>

#include "platform/host/tables/QueryFilter.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "tests/Support.h"

namespace tovi::test {
namespace pixelToVector {

// Makes cells of size 10, with the upper left corner (100, 50).
ComPtr<Raster> Pixels() {
  // The two bands have their holes at different pixels. Pixel 4 still yields a feature with VALUE
  // 5 in the tests below, so the first band alone decides on validity and value.
  return MakeRaster({3, 2, rstS16, {{-1, hole, 3, 4, 5, 6}, {9, 9, 9, 9, hole, 9}}, 100, 50, 10});
}

constexpr std::int32_t points = toviGeometryPoint, squares = toviGeometryPolygon;

ComPtr<IRasterFunctionArguments> Arguments(std::int32_t geometryType, const Variant& raster = ValueOf(Pixels())) {
  return CreateArguments("P2VFunction", {{u"Raster", raster}, {u"GeometryType", geometryType}});
}

// Describes each feature as "PIXELID=VALUE(envelope)".
std::string Describe(ICursor* features) {
  std::ostringstream text;
  ComPtr<IRow> row;
  while (features->Next(&row) == S_OK) {
    const RowValues& values = row.Query<Row>()->Values();
    ComPtr<IEnvelope> envelope;
    ObjectOf<IGeometry>(values[2])->get_Envelope(&envelope);
    const WKSEnvelope box = CoordsOf(envelope);
    text << To<std::int32_t>(values[0]) << '=' << To<double>(values[1]) << '(' << box.xmin << ' ' << box.ymin;
    // The envelope of a point has no width, so a point prints one corner and a square prints two.
    if (box.Width() > 0) text << ' ' << box.xmax << ' ' << box.ymax;
    text << ')';
  }
  return text.str();
}

std::string Vectorize(IUnknown* arguments, const PixelRectangle& window, const ComPtr<Raster>& reader = Pixels()) {
  const auto function = CreateFunction("P2VFunction");
  ComPtr<IRecordSet> records;
  ComPtr<ICursor> features;
  EXPECT_EQ(function->Bind(arguments), S_OK);
  const HRESULT result = function.Query<IVectorizationFunction>()->Vectorize(window, reader, &records);
  // S_FALSE without a record set means that the window holds no pixel. A window that holds only
  // invalid pixels gives S_OK and an empty set, described as "".
  if (result != S_OK) return result == S_FALSE && !records ? "nothing" : "failure";
  records->get_Cursor(/*recycling=*/VARIANT_TRUE, &features);
  return Describe(features);
}

TEST(PixelToVectorTest, PassesPixelsOn) {
  const auto input = MakeRandomRasterWithHoles(2);
  const auto raster = Apply("P2VFunction", {{u"Raster", ValueOf(input)}});
  ExpectConsistentReads(raster);
  ExpectValues(Read(raster, 1), Read(input, 1));
}

TEST(PixelToVectorTest, GivesAFeatureForEachValidPixel) {
  // A window lists left, top, right and bottom in pixels, and is clipped to the raster. PIXELID is
  // row × columns + column: the cell from (120, 30) to (130, 40) is column 2 of row 1, so 1 × 3 +
  // 2 = 5.
  const std::tuple<std::int32_t, PixelRectangle, const char*> cases[] = {
      {points, {0, 0, 3, 2}, "0=-1(105 45)2=3(125 45)3=4(105 35)4=5(115 35)5=6(125 35)"},
      {squares, {2, 0, 9, 9}, "2=3(120 40 130 50)5=6(120 30 130 40)"},
      {points, {0, 0, 1.4, 1.6}, "0=-1(105 45)3=4(105 35)"},  // rounded to 1 × 2 pixels
      {points, {1, 0, 2, 1}, ""},                             // only an invalid pixel
      {points, {1, 0, 1, 2}, "nothing"},                      // no pixel
      {points, {0, 0, 1e30, 2}, "failure"},
  };
  for (const auto& [type, window, expected] : cases) EXPECT_EQ(Vectorize(Arguments(type), window), expected);
  EXPECT_EQ(Vectorize(Pixels()->Identity(), {0, 0, 1, 1}), "0=-1(105 45)") << "a bare raster";
  // The reader's only pixel has its corner at (110, 40), which is column 1 and row 1 of the bound
  // raster, hence PIXELID 4. VALUE is 5 and not the reader's 1, because it comes from the bound
  // raster.
  const auto part = MakeRaster({1, 1, rstU8, {{1}}, 110, 40, 10});
  EXPECT_EQ(Vectorize(Arguments(points), {0, 0, 1, 1}, part), "4=5(115 35)") << "measured on the input's grid";
}

TEST(PixelToVectorTest, FieldsFollowTheLastBind) {
  const auto function = CreateFunction("P2VFunction");
  const auto finder = function.Query<IVectorizationFunction>();
  const auto square = [](int side) {
    return Variant(FormatString(
        u"<VRTDataset rasterXSize='%d' rasterYSize='%d'><VRTRasterBand dataType='Byte' band='1'/></VRTDataset>", side,
        side));
  };
  ComPtr<IFields> fields;
  // The fields depend on the bound raster and geometry type, so there are none before the first
  // Bind.
  EXPECT_EQ(finder->GetFields(&fields), E_PENDING);
  // 46340² is the largest square below 2^31.
  for (const auto& [side, type, shapeField] : {std::tuple{46340, points, 2}, {46341, squares, 1}}) {
    ASSERT_EQ(function->Bind(Arguments(type, square(side))), S_OK);
    ASSERT_EQ(finder->GetFields(&fields), S_OK);
    const auto list = fields.Query<Fields>();
    ASSERT_EQ(list->IndexOf(u"SHAPE"), shapeField) << "PIXELID exists only if all of them fit into its type";
    EXPECT_EQ((*list)[shapeField].geometryType, type);
  }
  EXPECT_EQ(function->Bind(Arguments(toviGeometryMultipoint)), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"GeometryType"), String::npos);
}

TEST(PixelToVectorTest, IsATableThatCanBeRasterizedAgain) {
  const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
  ASSERT_EQ(table->Init(/*name=*/u"", CreateFunction("P2VFunction"), Arguments(squares), /*properties=*/nullptr), S_OK);
  const auto find = [&](QueryFilter::Terms terms) {
    ComPtr<ICursor> features;
    EXPECT_EQ(table.Query<ITable>()->Search(MakeQueryFilter(std::move(terms)), /*recycling=*/VARIANT_TRUE, &features),
              S_OK);
    return Describe(features);
  };
  EXPECT_EQ(find({.whereClause = u"VALUE < 0"}), "0=-1(100 40 110 50)");
  // The envelope meets pixels 4 and 5, and the clause leaves only the latter: OBJECTID is PIXELID
  // + 1 here.
  EXPECT_EQ(find({.whereClause = u"OBJECTID = 6", .geometry = MakeEnvelope({112, 0, 500, 38})}), "5=6(120 30 130 40)");

  // Pixel 1 has no feature, so it must come back as a hole.
  const auto back = Apply("RasterizeFeatureClassFunction",
                          {{u"Raster", ValueOf(Pixels())}, {u"FeatureClass", table}, {u"ClassIndexField", u"VALUE"}});
  ExpectConsistentReads(back);
  ExpectValues(Read(back), Read(Pixels()));
}

}  // namespace pixelToVector
}  // namespace tovi::test
