/*
 * Clips small rasters by polygons, boxes, other rasters and layers in files, and compares the
 * results with pixels that can be worked out by hand. A test puts named arguments together, passes
 * them to Apply or Bind, and then checks pixels, the extent, properties or an error code. Several
 * tests share the raster of Square and the pictures that belong to it, so a change to its pixels
 * also changes what these tests expect. The tests of large layers write a chessboard to a file
 * first, because the function gets the path and not the shapes.
 */
#include <cstring>

#include "platform/host/documents/Json.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/names/Names.h"
#include "tests/Folders.h"
#include "tests/Layers.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

Variant Json(const char16_t* text) { return ParseJSONObject(text); }
// Without a reference the box gets a null one, which these tests use for coordinates that are
// already in the raster's reference.
Variant Box(double xmin, double ymin, double xmax, double ymax, const char* reference = nullptr) {
  return MakeEnvelope({xmin, ymin, xmax, ymax}, reference ? MakeSpatialReference(reference) : nullptr);
}

// Makes four by four cells of size 1 from (0, 0) to (4, 4).
ComPtr<Raster> Square(const char* reference = nullptr) {
  // Values run from the upper left, so 1 covers (0, 3) to (1, 4) and 13 covers (0, 0) to (1, 1).
  // The missing seventh pixel covers (2, 2) to (3, 3), inside the area that the tests clip by.
  return MakeRaster({.columns = 4,
                     .rows = 4,
                     .type = rstU8,
                     .bands = {{1, 2, 3, 4, 5, 6, hole, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
                     .top = 4,
                     .reference = reference});
}

const Values everything{1, 2, 3, 4, 5, 6, hole, 8, 9, 10, 11, 12, 13, 14, 15, 16};
// The parentheses matter: braces would make a list of two pixels, 16 and a hole, instead of
// sixteen holes.
const Values nothing(16, hole);
// The cells from (1, 1) to (3, 3) are the second and third of the second and third rows: 6, the
// missing pixel, 10 and 11.
const Values middle{hole, hole, hole, hole, hole, 6, hole, hole, hole, 10, 11, hole, hole, hole, hole, hole};
// The complement of `middle`, except that the seventh pixel is a hole in both because the input
// has no value there.
const Values border{1, 2, 3, 4, 5, hole, hole, 8, 9, hole, hole, 12, 13, 14, 15, 16};

// The clipping type names the part that is removed: toviClippingOutside keeps the pixels within
// the area, toviClippingInside keeps those around it.
TEST(ClipTest, KeepsTheInsideOrTheOutsideOfTheArea) {
  const Variant ring = Json(uR"({"rings":[[[1,1],[1,3],[3,3],[3,1],[1,1]]]})");
  // Both rings run clockwise and neither repeats its first point. The inner one must still count
  // as a hole, so neither the direction nor a closing point may be required.
  const Variant holed = Json(uR"({"rings":[[[-1,-1],[-1,5],[5,5],[5,-1]],[[1,1],[1,3],[3,3],[3,1]]]})");
  const Variant envelope = Json(uR"({"xmin":1,"ymin":1,"xmax":3,"ymax":3})");
  // A shape beyond the raster is not an error. It leaves nothing or everything, depending on the
  // type, whereas an Extent there is refused (see RefusesWhatItCannotClipBy).
  const Variant elsewhere = Json(uR"({"rings":[[[50,50],[50,60],[60,60]]]})");
  const struct {
    Variant geometry;
    std::int32_t type;
    Values expected;
  } cases[] = {{ring, toviClippingOutside, middle},           {ring, toviClippingInside, border},
               {holed, toviClippingOutside, border},          {holed, toviClippingInside, middle},
               {envelope, toviClippingOutside, middle},       {envelope, toviClippingInside, border},
               {elsewhere, toviClippingOutside, nothing},     {elsewhere, toviClippingInside, everything},
               {Box(1, 1, 3, 3), toviClippingOutside, middle}};
  for (const auto& c : cases) {
    const auto clipped = Apply(
        "ClipFunction", {{u"Raster", ValueOf(Square())}, {u"ClippingGeometry", c.geometry}, {u"ClippingType", c.type}});
    ExpectConsistentReads(clipped);
    // Four columns cannot be divided evenly into blocks of 3, so this also covers blocks that are
    // cut off at the edge.
    for (const std::int32_t blockSize : {0, 1, 3}) ExpectValues(Read(clipped, 0, blockSize), c.expected);
  }
}

// The second box contains the first one. Their overlap must stay inside, which it would not if
// overlapping shapes cancelled each other out. The point encloses no area, so the cell with 13 at
// (0, 0) is removed.
TEST(ClipTest, UnitesTheShapesOfABag) {
  const Variant bag = Json(
      uR"({"geometries":[{"xmin":1,"ymin":1,"xmax":3,"ymax":3},)"
      uR"({"xmin":1,"ymin":0,"xmax":3,"ymax":3},{"x":0,"y":0}]})");
  const auto clipped = Apply("ClipFunction", {{u"Raster", ValueOf(Square())}, {u"ClippingGeometry", bag}});
  ExpectValues(Read(clipped), {hole, hole, hole, hole, hole, 6, hole, hole, hole, 10, 11, hole, hole, 14, 15, hole});
}

// Less than a tenth of a cell is ignored at each side.
TEST(ClipTest, ShrinksToTheCellsOfTheExtent) {
  // 0.95 reaches 0.05 into the cell from 0 to 1, which is ignored, but 0.8 reaches 0.2 into it and
  // takes the whole cell. From 1.93 to 1.97, ignoring the small rest would leave nothing, so the
  // cell around it is kept. A point on a corner takes the cell to its right and below, unless the
  // raster ends there: (4, 0) gives the last cell.
  const struct {
    Variant extent;
    WKSEnvelope expected;
  } cases[] = {
      {Box(1.05, 1, 2.95, 3), {1, 1, 3, 3}},
      {Box(0.95, 0.95, 3.05, 3.05), {1, 1, 3, 3}},
      {Box(0.8, 0.8, 3.2, 3.2), {0, 0, 4, 4}},
      {Box(1.2, 1.2, 1.3, 1.3), {1, 1, 2, 2}},
      {Box(-9, 2, 2, 99), {0, 2, 2, 4}},
      // The cell around a point, or around a small box, wherever it lies in the cell.
      {Box(1.05, 1.05, 1.05, 1.05), {1, 1, 2, 2}},
      {Box(1.93, 1.95, 1.97, 1.95), {1, 1, 2, 2}},
      {Box(2, 2, 2, 2), {2, 1, 3, 2}},
      {Box(4, 0, 4, 0), {3, 0, 4, 1}},
  };
  for (const auto& c : cases) {
    const auto clipped = Apply("ClipFunction", {{u"Raster", ValueOf(Square())}, {u"Extent", c.extent}});
    const WKSEnvelope& extent = clipped->view.grid.extent;
    // Compares bytes, so there is no tolerance, and -0.0 in place of 0 would fail too.
    EXPECT_TRUE(std::memcmp(&extent, &c.expected, sizeof extent) == 0)
        << extent.xmin << " " << extent.ymin << " " << extent.xmax << " " << extent.ymax;
    // Saved chains also contain the extent as ClippingGeometry.
    const auto inDocument =
        Apply("ClipFunction", {{u"Raster", ValueOf(Square())}, {u"Extent", c.extent}, {u"ClippingGeometry", c.extent}});
    // The box from 1.2 to 1.3 contains no cell centre. If the geometry were applied as a second
    // clip by cell centres, it would empty the one cell that the extent has kept.
    EXPECT_EQ(Read(inDocument), Read(clipped));
  }
}

// 20 degrees west are 340 degrees east.
TEST(ClipTest, FindsLongitudesThatAreCountedAnotherWay) {
  // The columns start at 0, 90, 180 and 270 degrees. 1 to 4 are the northern row, 5 to 8 the
  // southern one.
  const auto world = MakeRaster({.columns = 4,
                                 .rows = 2,
                                 .type = rstU8,
                                 .bands = {{1, 2, 3, 4, 5, 6, 7, 8}},
                                 .top = 90,
                                 .cellSize = 90,
                                 .reference = "EPSG:4326"});
  // -180 to -90 is the same as 180 to 270, which is the third column.
  const Variant farWest = Box(-180, 0, -90, 90);  // in the raster's reference
  ExpectValues(Read(Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"ClippingGeometry", farWest}})),
               {hole, hole, 3, hole, hole, hole, hole, hole});
  const Variant box = Box(-90, 0, 0, 90, "EPSG:4326");
  ExpectValues(Read(Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"ClippingGeometry", box}})),
               {hole, hole, hole, 4, hole, hole, hole, hole});
  const auto shrunk = Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"Extent", box}});
  // The output counts longitudes like the requested extent, so it starts at -90 and not at 270.
  EXPECT_EQ(shrunk->view.grid.extent, (WKSEnvelope{-90, 0, 0, 90}));
  ExpectValues(Read(shrunk), {4});
  // A full circle that starts elsewhere moves the columns: the cells from 180 on come first, then
  // those from 0.
  const auto turned = Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"Extent", Box(-180, 0, 180, 90)}});
  EXPECT_EQ(turned->view.grid.extent, (WKSEnvelope{-180, 0, 180, 90}));
  ExpectValues(Read(turned), {3, 4, 1, 2});
  // 400 degrees are more than a full circle, so the output falls back to the raster's own
  // longitudes.
  const auto beyond = Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"Extent", Box(-200, 0, 200, 90)}});
  EXPECT_EQ(beyond->view.grid.extent, (WKSEnvelope{0, 0, 360, 90}));  // no cell is there twice
  // Both ends of the raster become neighbours.
  const Variant aroundGreenwich = Box(-90, 0, 90, 90, "EPSG:4326");
  const auto inOnePiece = Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"Extent", aroundGreenwich}});
  EXPECT_EQ(inOnePiece->view.grid.extent, (WKSEnvelope{-90, 0, 90, 90}));
  ExpectConsistentReads(inOnePiece);
  ExpectValues(Read(inOnePiece), {4, 1});
}

// Invalid pixels of the output contain 0, and each band keeps its own missing pixels.
TEST(ClipTest, ClipsToTheCellsOfARasterThatAreNotZero) {
  const auto input =
      MakeRaster({.columns = 5, .rows = 1, .type = rstS16, .bands = {{1, 2, 3, 4, 5}, {6, hole, 8, 9, 10}}});
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The first band decides. The second and third would keep everything or nothing, so using one of
  // them would show.
  const auto bytes = MakeRaster(
      {.columns = 5, .rows = 1, .type = rstU8, .bands = {{0, 5, hole, 5, 0}, {1, 1, 1, 1, 1}, {0, 0, 0, 0, 0}}});
  // Selects the same pixels as `bytes`: NaN is not zero, 0.1 must not be truncated to 0, and -0.0
  // counts as zero.
  const auto reals = MakeRaster({.columns = 5, .rows = 1, .type = rstF32, .bands = {{0, nan, hole, 0.1, -0.0}}});
  for (const auto& cells : {bytes, reals}) {
    const Named arguments{{u"Raster", ValueOf(input)}, {u"ClippingRaster", ValueOf(cells)}};
    const auto inside = Apply("ClipFunction", arguments);
    ExpectConsistentReads(inside);
    ExpectValues(Read(inside, 0), {hole, 2, hole, 4, hole});
    // The second pixel is inside the area but missing in this band, so 9 alone is left.
    ExpectValues(Read(inside, 1), {hole, hole, hole, 9, hole});
    Named inverse = arguments;
    inverse.emplace_back(u"ClippingType", toviClippingInside);
    // A missing cell of the clipping raster lies outside the area, so the inverse keeps the 3.
    ExpectValues(Read(Apply("ClipFunction", inverse), 0), {1, hole, 3, hole, 5});

    const auto block = PixelBlock::Create(5, 1, 2, rstS16);
    // Five pixels of 2 bytes make 10 bytes. The pattern would show up as 23130 wherever the read
    // leaves a pixel unwritten instead of storing 0.
    std::memset(block->Pixels(0), 0x5A, 10);
    std::memset(block->Pixels(1), 0x5A, 10);
    ASSERT_EQ(inside->Read(0, 0, *block), S_OK);
    EXPECT_EQ(std::vector(block->Pixels<std::int16_t>(0), block->Pixels<std::int16_t>(0) + 5),
              (std::vector<std::int16_t>{0, 2, 0, 4, 0}));
    EXPECT_EQ(std::vector(block->Pixels<std::int16_t>(1), block->Pixels<std::int16_t>(1) + 5),
              (std::vector<std::int16_t>{0, 0, 0, 9, 0}));
  }
}

// In Mercator projections, the meridians and parallels around the area stay straight, so the expected cells are known.
TEST(ClipTest, ClipsOnAnyMap) {
  // Metres per degree of longitude in EPSG:3857, about 111319.49.
  const double degree = 6378137 * std::acos(-1.0) / 180;
  const auto georeferenced = Square("EPSG:4326");
  const Variant ring = Json(uR"({"rings":[[[1,1],[1,3],[3,3],[3,1]]]})");  // in the raster's reference
  // Latitudes grow slightly faster than longitudes in this projection: 1 degree north is at about
  // 1.00005 and 3 degrees at about 3.0014 times `degree`. The second box is therefore the same
  // area as the ring.
  const Named cases[] = {
      {{u"ClippingGeometry", ring}},
      {{u"ClippingGeometry", Box(degree, 1.00005 * degree, 3 * degree, 3.0014 * degree, "EPSG:3857")}}};
  for (Named arguments : cases) {
    arguments.emplace_back(u"Raster", ValueOf(georeferenced));
    const auto clipped = Apply("ClipFunction", arguments);
    ExpectValues(Read(clipped), middle);
    const auto mercator = clipped->Copy();
    // Four by four cells of one degree of longitude. Their centres stay in the same cells of the
    // original: 3.5 × `degree` is a latitude of about 3.498. With nearest resampling the values
    // therefore come out unchanged.
    mercator->view.grid = {{0, 0, 4 * degree, 4 * degree}, 4, 4, MakeSpatialReference("EPSG:3857")};
    mercator->view.resampling = rstNearest;
    ExpectValues(Read(mercator), middle);
  }
}

TEST(ClipTest, ARasterWithoutAReferenceHasThatOfTheArea) {
  ExpectValues(Read(Apply("ClipFunction",
                          {{u"Raster", ValueOf(Square())}, {u"ClippingGeometry", Box(1, 1, 3, 3, "EPSG:4326")}})),
               middle);
}

TEST(ClipTest, StoresBooleansFromJsonAsShortNumbers) {
  const auto arguments = CreateArguments("ClipFunction", {}).Query<IRasterFunctionArguments2>();
  const Variant json = Json(uR"({"UseInputFeatureGeometry": true, "ComputeExtent": false})");
  ASSERT_EQ(arguments->FromJSON(ObjectOf<IJSONObject>(json), /*mapper=*/nullptr), S_OK);
  // True becomes -1, the number of VARIANT_TRUE, but with the type of a short number instead of
  // VT_BOOL.
  for (const auto& [name, expected] : {std::pair(u"UseInputFeatureGeometry", -1), {u"ComputeExtent", 0}}) {
    Variant value;
    arguments->GetValue(name, &value);
    EXPECT_EQ(value.vt, VT_I2);
    EXPECT_EQ(value.iVal, expected);
  }
}

TEST(ClipTest, ReadsConsistently) {
  // The slanted edges of the triangle cut cells at many different places, so a result that
  // depended on how the raster is split into blocks would show.
  const Named areas{{u"ClippingGeometry", Json(uR"({"rings":[[[1.2,-15.1],[9.3,-0.7],[21.6,-11.4]]]})")},
                    {u"ClippingRaster", ValueOf(MakeRandomRasterWithHoles(1, rstU8, /*seed=*/2))}};
  for (const auto& area : areas)
    for (const std::int32_t type : {toviClippingOutside, toviClippingInside})
      ExpectConsistentReads(
          Apply("ClipFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles(2))}, area, {u"ClippingType", type}}));
}

TEST(ClipTest, DescribesItsOutput) {
  ComPtr<BasicRasterDataset> input, clipped;
  // The identity function supplies a dataset whose statistics and properties can be set before it
  // is clipped.
  ASSERT_EQ(Bind("IdentityFunction", {{u"Raster", ValueOf(Square())}}, input), S_OK);
  const auto known = input.Query<IFunctionRasterDataset>();
  ComPtr<IRasterInfo3> info;
  known->get_RasterInfo(&info);
  info->put_Statistics(0, MakeStatistics());
  const auto properties = MakePropertySet();
  properties->SetProperty(c_name_CloudCover, Variant(0.5));
  known->putref_Properties(properties);

  for (const std::int32_t type : {toviClippingOutside, toviClippingInside}) {
    // Serves as both the argument and the expectation. Tying it to the type covers both values
    // without another loop.
    const bool keep = type == toviClippingInside;
    ASSERT_EQ(Bind("ClipFunction",
                   {{u"Raster", Variant(static_cast<IRasterDataset*>(input))},
                    {u"Extent", Box(1, 1, 3, 3)},
                    {u"ClippingType", type},
                    {u"KeepStatistics", keep}},
                   clipped),
              S_OK);
    EXPECT_EQ(clipped->Statistics(0) != nullptr, keep);
    Variant cloudCover, footprint;
    clipped->GetProperty(c_name_CloudCover, &cloudCover);
    clipped->GetProperty(c_name_Footprint, &footprint);
    // A cloud cover of the whole image says nothing about a part of it, so it is not passed on,
    // whatever the type.
    EXPECT_TRUE(IsEmpty(cloudCover));
    // The footprint is declared only if the inside is kept.
    EXPECT_EQ(ObjectOf<IGeometry>(footprint) != nullptr, type == toviClippingOutside);
  }
}

// A mosaic reads a raster only inside the area that it declares.
TEST(ClipTest, PassesItsAreaToLaterSteps) {
  const auto whole = Square();
  const auto clipped = Apply("ClipFunction", {{u"Raster", ValueOf(whole)}, {u"ClippingGeometry", Box(1, 1, 3, 3)}});
  // The empty name is irrelevant: NamedArgument is used here just to turn the vector into a
  // Variant.
  const Variant both = NamedArgument(/*argument=*/u"", std::vector{clipped, whole}).value;
  const struct {
    const char* function;
    Named arguments;
    // The area survives steps that add no pixels outside it. Here `whole` adds pixels,
    // FillNoDataOnly fills missing ones, and IsNull has a result where its input has none.
    bool isStillThere;
  } steps[] = {
      {"IdentityFunction", {{u"Raster", ValueOf(clipped)}}, true},
      {"ExtractBandFunction", {{u"Raster", ValueOf(clipped)}, {u"BandIDs", Variant(u"1")}}, true},
      {"CompositeBandFunction", {{u"Rasters", both}}, false},
      {"MergeRastersFunction", {{u"Rasters", both}}, false},
      {"StatisticsFunction", {{u"Raster", ValueOf(clipped)}, {u"FillNoDataOnly", true}}, false},
      {"LocalOperationFunction",
       {{u"Rasters", NamedArgument(/*argument=*/u"", std::vector{clipped}).value}, {u"Operation", u"IsNull"}},
       false},
  };
  for (const auto& [function, arguments, isStillThere] : steps) {
    const auto area = Apply(function, arguments)->Property(c_name_Footprint);
    EXPECT_EQ(ObjectOf<IGeometry>(area) != nullptr, isStillThere) << function;
  }
}

TEST(ClipTest, ResolveAddsMissingArgumentsFromTheRaster) {
  const auto arguments = CreateArguments(
      "ClipFunction", {{u"Raster", ValueOf(Square("EPSG:4326"))}, {u"ClippingGeometry", Box(1, 1, 3, 3)}});
  ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->Resolve(/*row=*/nullptr, /*properties=*/nullptr), S_OK);
  Variant extent, area;
  arguments->GetValue(u"Extent", &extent);
  arguments->GetValue(u"ClippingGeometry", &area);
  // The missing Extent becomes that of the whole raster, up to 4. The given area keeps its 3 and
  // receives the raster's reference.
  EXPECT_EQ(CoordsOf(ObjectOf<IEnvelope>(extent)).xmax, 4);
  EXPECT_EQ(CoordsOf(ObjectOf<IEnvelope>(area)).xmax, 3);
  EXPECT_TRUE(IsGeographic(ReferenceOf(ObjectOf<IGeometry>(area))));

  // A path to a file that does not exist is not a missing argument.
  arguments->PutValue(u"ClippingGeometry", Variant(u"/no/such.shp"));
  EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->Resolve(/*row=*/nullptr, /*properties=*/nullptr),
            E_FILE_NOT_FOUND);
}

TEST(ClipTest, ReadsItsArgumentsFromJson) {
  const auto arguments = CreateArguments("ClipFunction", {{u"Raster", ValueOf(Square())}});
  const auto json = ParseJSONObject(uR"({"Extent":{"xmin":1,"ymin":1,"xmax":3,"ymax":3},"ClippingType":2})");
  ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), S_OK);
  Variant area, type;
  arguments->GetValue(u"ClippingGeometry", &area);
  arguments->GetValue(u"ClippingType", &type);
  // The JSON text contains no ClippingGeometry, so the Extent takes its place.
  EXPECT_EQ(CoordsOf(ObjectOf<IEnvelope>(area)).xmax, 3);
  EXPECT_EQ(To<std::int32_t>(type), 2);
}

TEST(ClipTest, RefusesWhatItCannotClipBy) {
  // A box from 4 to 6 shares just an edge with the raster and is refused, and a line encloses no
  // area. A file that cannot be found is an error even if a usable Extent is given, so there is no
  // silent fallback.
  const struct {
    Named arguments;
    HRESULT code;
    const char16_t* argument;
  } cases[] = {
      {{}, E_INVALIDARG, u"ClippingGeometry"},
      {{{u"Extent", Box(50, 50, 60, 60)}}, E_INVALIDARG, u"Extent: It does not overlap the raster."},
      {{{u"Extent", Box(4, 0, 6, 4)}}, E_INVALIDARG, u"Extent: It does not overlap the raster."},
      {{{u"ClippingGeometry", Json(uR"({"paths":[[[0,0],[1,1]]]})")}}, E_INVALIDARG, u"ClippingGeometry"},
      {{{u"ClippingGeometry", u"/no/such.shp"}, {u"Extent", Box(1, 1, 3, 3)}}, E_FILE_NOT_FOUND, u"ClippingGeometry"},
      {{{u"ClippingRaster", u"/no/such.tif"}, {u"Extent", Box(1, 1, 3, 3)}}, E_FILE_NOT_FOUND, u"ClippingRaster"},
  };
  for (const auto& c : cases) {
    Named arguments = c.arguments;
    arguments.emplace_back(u"Raster", ValueOf(Square()));
    ComPtr<BasicRasterDataset> clipped;
    EXPECT_EQ(Bind("ClipFunction", arguments, clipped), c.code);
    EXPECT_NE(ErrorText().find(String(u"Clip Function: ") + c.argument), String::npos) << ToUtf8(ErrorText());
  }
}

class ClipLayerTest : public FolderTest {};

// The shapes are the dark squares of a chessboard. One format has a spatial index, the other one has none.
TEST_F(ClipLayerTest, ReadsALargeLayerWhereItIsNeeded) {
  // The raster reaches two cells beyond the board at each side, so that cells outside the layer
  // are checked too.
  constexpr int side = 150, around = 2;
  constexpr std::size_t width = side + 2 * around;
  const auto input = MakeRaster({.columns = width,
                                 .rows = width,
                                 .type = rstU8,
                                 .bands = {Values(width * width, 1)},
                                 .left = -around,
                                 .top = side + around,
                                 .reference = "EPSG:32632"});
  // The lower left square is dark. Rows of the board count from below but pixels from the top, so
  // square (0, 0) is at index 151 × 154 + 2.
  Values dark(width * width, hole);
  for (std::size_t row = 0; row < side; ++row)  // rows of the board, from below
    for (std::size_t column = row % 2; column < side; column += 2)
      dark[(around + side - 1 - row) * width + around + column] = 1;
  for (const auto& [name, format] : {std::pair(u"board.gpkg", "GPKG"), {u"board.shp", "ESRI Shapefile"}}) {
    WriteBoard(PathOf(name), format, side);
    const Named arguments{{u"Raster", ValueOf(input)}, {u"ClippingGeometry", PathOf(name)}};
    const auto clipped = Apply("ClipFunction", arguments);
    ExpectConsistentReads(clipped);
    for (const std::int32_t blockSize : {0, 40}) ExpectValues(Read(clipped, 0, blockSize), dark);

    Named shrinking = arguments;
    shrinking.emplace_back(u"ComputeExtent", true);
    // The board has dark squares in opposite corners, so the layer spans 0 to 150 and the margin
    // of two cells disappears.
    EXPECT_EQ(Apply("ClipFunction", shrinking)->view.grid.extent, (WKSEnvelope{0, 0, side, side}));
  }
}

// Each cell centre is on the lower left corner of a dark square.
TEST_F(ClipLayerTest, FindsTheShapesOfALargeLayerOnCoarseMapsOfOtherLongitudes) {
  constexpr std::size_t columns = 180, rows = 40;
  const auto world = MakeRaster({.columns = columns,
                                 .rows = rows,
                                 .type = rstU8,
                                 .bands = {Values(columns * rows, 1)},
                                 .left = -360,
                                 .top = 80,
                                 .cellSize = 2,
                                 .reference = "EPSG:4326"});
  // The upper left cell has its centre at (-359, 79), which is 1 degree east. 1 + 79 is even, so
  // the square there is dark. Centres are odd in both directions, so the same holds for the other
  // cells on the board, and 150 degrees fill 75 cells per row.
  Values east(columns * rows, hole);
  // The board is at 0 to 150 degrees, which is -360 to -210 in this raster.
  for (std::size_t row = 0; row < rows; ++row) std::fill_n(east.begin() + row * columns, 75, 1);
  WriteBoard(PathOf(u"board.gpkg"), "GPKG", 150, 4326);
  ExpectValues(Read(Apply("ClipFunction", {{u"Raster", ValueOf(world)}, {u"ClippingGeometry", PathOf(u"board.gpkg")}})),
               east);
}

}  // namespace
}  // namespace tovi::test
