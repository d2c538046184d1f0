#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Shape.h"

#include <set>

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

ComPtr<IGeometry> Shape(const char16_t* json, toviGeometryType type = toviGeometryPolygon) {
  ComPtr<IGeometry> geometry;
  EXPECT_EQ(ReadGeometry(ParseJSONObject(json), type, geometry), S_OK) << ToUtf8(json);
  return geometry;
}
String TextOf(const ComPtr<IGeometry>& geometry) {
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  String text;
  EXPECT_EQ(WriteGeometry(geometry, json), S_OK);
  EXPECT_EQ(tovi::TextOf(json, text), S_OK);
  return text;
}

TEST(ShapeTest, IsTheSameAfterJsonAndStreams) {
  const struct {
    toviGeometryType type;
    const char16_t *json, *written;
  } cases[] = {
      {toviGeometryMultipoint, uR"({"points":[[1,2],[3.5,4]]})", uR"({"points":[[1.0,2.0],[3.5,4.0]]})"},
      {toviGeometryPolyline, uR"({"paths":[[[0,0,5],[1,1,6]],[[2,2,7],[3,3,8]]]})",
       uR"({"paths":[[[0.0,0.0,5.0],[1.0,1.0,6.0]],[[2.0,2.0,7.0],[3.0,3.0,8.0]]]})"},
      // Input rings may be open and have any direction. Output rings are closed, and the outer one is clockwise.
      {toviGeometryPolygon,
       uR"({"rings":[[[1,1],[8,1],[8,8],[1,1]],[[0,0],[9,0],[9,9],[0,9]]],"spatialReference":{"wkid":4326}})",
       uR"({"rings":[[[0.0,0.0],[0.0,9.0],[9.0,9.0],[9.0,0.0],[0.0,0.0]],[[1.0,1.0],[8.0,1.0],[8.0,8.0],[1.0,1.0]]],)"
       uR"("spatialReference":{"wkid":4326}})"},
      {toviGeometryBag, uR"({"geometries":[{"x":1,"y":2},{"rings":[[[0,0],[0,1],[1,1],[0,0]]]}]})",
       uR"({"geometries":[{"x":1.0,"y":2.0},{"rings":[[[0.0,0.0],[0.0,1.0],[1.0,1.0],[0.0,0.0]]]}]})"},
  };
  for (const auto& c : cases) {
    const ComPtr<IGeometry> shape = Shape(c.json, c.type);
    EXPECT_EQ(TextOf(shape), c.written);
    toviGeometryType type = toviGeometryNull;
    shape->get_GeometryType(&type);
    EXPECT_EQ(type, c.type);
    ComPtr<IUnknown> copy;
    VARIANT_BOOL equal = VARIANT_FALSE;
    ASSERT_EQ(CloneThroughStream(shape, copy), S_OK);
    copy.Query<IClone>()->IsEqual(shape.Query<IClone>(), &equal);
    EXPECT_TRUE(equal) << ToUtf8(c.json);
  }
  ComPtr<IGeometry> none;
  EXPECT_EQ(ReadGeometry(ParseJSONObject(uR"({"rings":[[[0,"a"],[1,1]]]})"), toviGeometryPolygon, none), E_FAIL);
  EXPECT_EQ(ReadGeometry(ParseJSONObject(uR"({"paths":[]})"), toviGeometryPolygon, none), E_FAIL);
}

TEST(ShapeTest, ProjectsWhollyOrNotAtAll) {
  const ComPtr<ISpatialReference> mercator = MakeSpatialReference("EPSG:3857");
  const ComPtr<IGeometry> line =
      Shape(uR"({"paths":[[[0,0],[90,0]]],"spatialReference":{"wkid":4326}})", toviGeometryPolyline);
  ASSERT_EQ(line->Project(mercator), S_OK);
  ComPtr<IEnvelope> envelope;
  line->get_Envelope(&envelope);
  EXPECT_NEAR(CoordsOf(envelope).xmax, 6378137 * 3.14159265358979 / 2, 1e-6);
  const ComPtr<IGeometry> beyond =
      Shape(uR"({"paths":[[[0,0],[0,95]]],"spatialReference":{"wkid":4326}})", toviGeometryPolyline);
  const String before = TextOf(beyond);
  EXPECT_EQ(beyond->Project(mercator), E_FAIL);
  EXPECT_EQ(TextOf(beyond), before);
}

TEST(ShapeTest, UnitesAreas) {
  const ComPtr<IGeometry> bag = Shape(
      uR"({"geometries":[{"rings":[[[0,0],[0,2],[2,2],[2,0]]]},{"x":9,"y":9},)"
      uR"({"xmin":1,"ymin":0,"xmax":3,"ymax":2}]})",
      toviGeometryBag);
  const ComPtr<IGeometry> area = UniteAreas(bag);
  ComPtr<IEnvelope> envelope;
  area->get_Envelope(&envelope);
  EXPECT_EQ(CoordsOf(envelope).xmax, 3);
  std::int32_t cells = 0;
  const Grid grid{{0, 0, 4, 4}, 4, 4, /*reference=*/nullptr};
  PolygonRasterizer(area).ForEachRun(grid, 0, 0, 4, 4, [&](auto, auto first, auto end) { cells += end - first; });
  EXPECT_EQ(cells, 6);
  EXPECT_FALSE(UniteAreas(Shape(uR"({"geometries":[{"x":9,"y":9}]})", toviGeometryBag)));
  EXPECT_FALSE(UniteAreas(Shape(uR"({"paths":[[[0,0],[1,1]]]})", toviGeometryPolyline)));

  const ComPtr<IGeometry> whole = Shape(uR"({"rings":[[[0,0],[0,2],[2,2]]]})");
  EXPECT_TRUE(IsSameObject(UniteAreas(whole).Get(), whole.Get()));
  // A ring that crosses itself encloses two areas.
  const ComPtr<IGeometry> bowTie = UniteAreas(Shape(uR"({"rings":[[[0,0],[2,2],[2,0],[0,2]]]})"));
  EXPECT_NE(TextOf(bowTie).find(u"[1.0,1.0]"), String::npos);
}

// Cell centres on a left or lower border belong to the area, others do not.
TEST(PolygonRasterizerTest, SharesNoCellBetweenNeighbours) {
  const Grid grid{{0, 0, 4, 4}, 4, 4, /*reference=*/nullptr};
  const auto cellsOf = [&](const char16_t* json) {
    std::vector<int> cells(16);
    const PolygonRasterizer area(Shape(json));
    for (int row = 0; row < 4; ++row)  // a separate window for each row
      area.ForEachRun(grid, 1, row, 3, 1, [&](int r, int first, int end) {
        for (int c = first; c < end; ++c) cells[static_cast<std::size_t>((row + r) * 4 + 1 + c)] = 1;
      });
    return cells;
  };
  EXPECT_EQ(cellsOf(uR"({"rings":[[[1.5,0.5],[1.5,2.5],[3.5,2.5],[3.5,0.5]]]})"),
            (std::vector{0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 0, 0, 1, 1, 0}));
  // Cells with their centre on a diagonal belong to the area on the right.
  EXPECT_EQ(cellsOf(uR"({"rings":[[[0,0],[4,4],[4,0]]]})"),
            (std::vector{0, 0, 0, 1, 0, 0, 1, 1, 0, 1, 1, 1, 0, 1, 1, 1}));
  EXPECT_EQ(cellsOf(uR"({"rings":[[[0,0],[4,4],[0,4]]]})"),
            (std::vector{0, 1, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST(PolygonRasterizerTest, CoversTheUnionOfItsPartsAroundTheWorld) {
  const Grid world{{0, -90, 360, 90}, 8, 2, MakeSpatialReference("EPSG:4326")};
  const auto cellsOf = [&](const char16_t* json) {
    std::set<int> cells;
    const auto add = [&](int row, int first, int end) {
      for (int c = first; c < end; ++c) cells.insert(8 * row + c);
    };
    PolygonRasterizer(Shape(json)).ForEachRun(world, 0, 0, 8, 2, add);
    return cells;
  };
  // Longitudes from -90 to 0 are the same as 270 to 360.
  EXPECT_EQ(cellsOf(uR"({"rings":[[[-90,0],[-90,90],[45,90],[45,0]]]})"), (std::set{0, 6, 7}));
  EXPECT_EQ(cellsOf(uR"({"rings":[[[0,0],[0,90],[90,90],[90,0],[0,0]],[[45,0],[45,90],[135,90],[135,0],[45,0]]]})"),
            (std::set{0, 1, 2}));
}

// An orthographic image shows the earth as a disk, so its corners are empty. Most of the area's border is on the far
// side.
TEST(GeometryClipFilterTest, CutsMapsThatEndWithinTheArea) {
  constexpr double radius = 6378137;
  const auto image = MakeRaster({.columns = 4,
                                 .rows = 4,
                                 .bands = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
                                 .left = -radius,
                                 .top = radius,
                                 .cellSize = radius / 2,
                                 .reference = "+proj=ortho +lat_0=0 +lon_0=0 +datum=WGS84"});
  const ComPtr<IGeometry> north = MakePolygon({-180, 0, 180, 90}, MakeSpatialReference("EPSG:4326"));
  image->view.filter = std::make_shared<GeometryClipFilter>(north, toviClippingOutside);
  ExpectValues(Read(image), {hole, 2, 3, hole, 5, 6, 7, 8, hole, hole, hole, hole, hole, hole, hole, hole});
}

TEST(GeometryClipFilterTest, WorksOnEveryReadOfARaster) {
  const auto raster = MakeRaster({.columns = 3, .rows = 1, .bands = {{1, 2, 3}}, .top = 1});
  const ComPtr<IGeometry> area = MakePolygon({1, 0, 2, 1}, /*reference=*/nullptr);
  raster->view.filter = std::make_shared<GeometryClipFilter>(area, toviClippingOutside);
  ExpectValues(Read(raster), {hole, 2, hole});
  raster->view.filter = std::make_shared<GeometryClipFilter>(area, toviClippingInside);
  ExpectValues(Read(raster, /*band=*/0, /*blockSize=*/1), {1, hole, 3});
}

TEST(CommonCellsTest, ImagesOfTheSamePlaceShareHalfOfTheirArea) {
  const WKSEnvelope image{0, 0, 4, 4};
  EXPECT_TRUE(ShowSamePlace(image, {1, 0, 5, 4}));
  for (const WKSEnvelope& other : {WKSEnvelope{3, 0, 7, 4}, {8, 0, 12, 4}, {8, 8, 12, 12}})
    EXPECT_FALSE(ShowSamePlace(image, other)) << other.xmin << ' ' << other.ymin;
}

}  // namespace
}  // namespace tovi::test
