/*
 * Tests a raster function that replaces parts of its input's description, such as extent, cell
 * size, pixel type, NoData value or transform, with those of a given info. The same info lets the
 * function open without touching the input, or stand in for an input that is missing. The tests
 * share a fixture with a stored raster of 4 × 2 pixels, a path where no raster exists at first,
 * and a list of the lines sent to the server log. Most tests bind the function, then compare the
 * grid, the pixels, the error text or the log; several bind or update the same function again to
 * see what it keeps between calls.
 */
#include "platform/host/datasets/Names.h"
#include "platform/host/documents/Json.h"
#include "platform/names/Names.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/runtime/Settings.h"
#include "platform/toolkit/arguments/FunctionInterfaces.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "tests/Cameras.h"
#include "tests/Folders.h"
#include "tests/functions/geometry/Grids.h"

namespace tovi::test {
namespace {

// The value 300 does not fit into U8, so it shows whether pixels were clamped. All values differ,
// so a shifted or cropped grid shows in the values that are read.
const Values pixels = {1, 2, 300, 4, 5, 6, 7, 8};
const Picture picture{4, 2, rstS16, {pixels}, 0, 50, 25, "EPSG:32633"};  // 0 … 100 by 0 … 50

ComPtr<IRasterInfo3> Info(const char16_t* json) {
  ComPtr<IRasterInfo3> info;
  EXPECT_EQ(CopyOfRasterInfo(Variant(ParseJSONObject(json)), info), S_OK) << ToUtf8(ErrorText());
  return info;
}

// The log sink is global, so the destructor must remove it before the next test. The constructor
// empties the list, which is static and would otherwise keep the lines of the test before.
class RasterInfoFunctionTest : public FolderTest {
 protected:
  RasterInfoFunctionTest() {
    logged.clear();
    ServerLogger::SetSink([](TextView line) { logged.emplace_back(line); });
  }
  ~RasterInfoFunctionTest() override { ServerLogger::SetSink(nullptr); }

  // Binds a new function, or the given one again, which then keeps the state of its earlier binds.
  // The arguments stay in the fixture, so that a test can change them and bind once more; the next
  // call replaces them.
  ComPtr<IRasterFunction> Bound(const Named& values, ComPtr<IRasterFunction> function = nullptr) {
    if (!function) function = CreateFunction("RasterInfoFunction");
    arguments = CreateArguments("RasterInfoFunction", values);
    EXPECT_EQ(function->Bind(arguments), S_OK) << ToUtf8(ErrorText());
    return function;
  }
  static std::int32_t ColumnsOf(IRasterFunction* function) {
    ComPtr<IRasterInfo3> info;
    std::int32_t columns = 0;
    function->get_RasterInfo(&info);
    info->get_Width(&columns);
    return columns;
  }

  // Static because the sink is a lambda without captures and has no access to the fixture object.
  static inline std::vector<String> logged;
  const String file = Store(u"a.tif", picture), missing = PathOf(u"missing.tif");
  ComPtr<IRasterFunctionArguments> arguments;
};

TEST_F(RasterInfoFunctionTest, PropertiesOfTheInfoReplaceThoseOfTheInput) {
  constexpr WKSEnvelope own{0, 0, 100, 50};
  // A new cell size keeps the upper left corner and rounds the number of cells: 100 / 30 gives 3
  // columns and 50 / 30 gives 2 rows, so the extent ends at x = 90 and y = 50 - 60 = -10. A size
  // with a zero in it is ignored. An extent that reaches beyond the input is filled with holes, as
  // from x = 100 to 125. The native extent counts only with Overwrite.
  const struct {
    const char16_t* info;
    bool overwrites;
    Grid grid;
    std::int32_t code;
    Values expected;
  } cases[] = {
      {uR"({"pixelType": "U8"})", false, {own, 4, 2, {}}, 32633, {1, 2, 255, 4, 5, 6, 7, 8}},
      {uR"({"noData": 5})", false, {own, 4, 2, {}}, 32633, {1, 2, 300, 4, hole, 6, 7, 8}},
      {uR"({"dx": 30, "dy": 30})", false, {{0, -10, 90, 50}, 3, 2, {}}, 32633, {}},
      {uR"({"dx": 30, "dy": 0})", false, {own, 4, 2, {}}, 32633, pixels},
      {uR"({"extent": {"xmin": 50, "ymin": 0, "xmax": 125, "ymax": 25}, "dx": 25, "dy": 25})",
       false,
       {{50, 0, 125, 25}, 3, 1, {}},
       32633,
       {7, 8, hole}},
      // A transform changes only the reference of the coordinates.
      {uR"({"geodataXform": {"type": "GeodataXform", "spatialReference": {"wkid": 3857}}})",
       false,
       {own, 4, 2, {}},
       3857,
       pixels},
      // A reference alone reprojects the extent, here to the same zone with another false northing.
      {uR"({"extent": {"xmin": 0, "ymin": 1e7, "xmax": 100, "ymax": 10000050, "spatialReference": {"wkid": 32733}}})",
       false,
       {{0, 1e7, 100, 1e7 + 50}, 4, 2, {}},
       32733,
       pixels},
      {uR"({"nativeExtent": {"xmin": 10, "ymin": 20, "xmax": 18, "ymax": 24}})",
       true,
       {{10, 20, 18, 24}, 4, 2, {}},
       32633,
       pixels},
      {uR"({"nativeExtent": {"xmin": 10, "ymin": 20, "xmax": 18, "ymax": 24}})", false, {own, 4, 2, {}}, 32633, pixels},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.info));
    const auto info = Info(c.info);
    ComPtr<IMapPoint> origin;
    info->get_Origin(&origin);  // an info stores the origin when it is first asked for
    // The info belongs to the caller, so its saved form must be the same after the function has
    // used it.
    const std::string before = Saved(info);
    const auto output =
        Apply("RasterInfoFunction", {{u"Raster", file}, {u"RasterInfo", info}, {u"Overwrite", c.overwrites}});
    ExpectConsistentReads(output);
    // The grids of the cases have no reference, so the next line compares its code separately.
    ExpectGrid(output->view.grid, c.grid.extent, c.grid.columns, c.grid.rows);
    EXPECT_EQ(CodeOf(output), c.code);
    // The case with cells of size 30 states no values, and only its grid is checked.
    if (!c.expected.empty()) ExpectValues(Read(output), c.expected);
    EXPECT_EQ(Saved(info), before);
  }
}

// Callers of other types get the rounded values too, because the next function may compute in another type.
TEST_F(RasterInfoFunctionTest, APixelTypeOfTheInfoRoundsAndClampsForAllCallers) {
  const Named fractions{
      {u"Raster", ValueOf(MakeRaster({.columns = 3, .rows = 1, .type = rstF32, .bands = {{0.75, 300, -7}}}))}};
  Named stated = fractions;
  stated.emplace_back(u"RasterInfo", Info(uR"({"pixelType": "U8"})"));
  // U8 is set in three ways: by the info, by the info below a host that asks for F32, and by the
  // host alone on a plain function. In each case 0.75 becomes 1, 300 becomes 255 and -7 becomes 0.
  for (const auto& bytes :
       {Apply("RasterInfoFunction", stated), WithPixelTypeSetByHost(Apply("RasterInfoFunction", stated), rstF32),
        WithPixelTypeSetByHost(Apply("IdentityFunction", fractions), rstU8)}) {
    const auto next = Apply("IdentityFunction", {{u"Raster", ValueOf(bytes)}});
    for (const auto& raster : {bytes, next, WithPixelTypeSetByHost(next, rstF64)}) {
      // The caller reads as F64, which could hold the fractions. Whole numbers in the result
      // therefore show that the rounding took place further down and not in the last conversion.
      raster->view.pixelType = rstF64;
      ExpectValues(Read(raster), {1, 255, 0});
    }
  }
}

// Another raster provides only the cells, not its pixel type or NoData value.
TEST_F(RasterInfoFunctionTest, TakesCellsOfAnotherRaster) {
  const auto heights = MakeRaster({.columns = 2, .rows = 1, .type = rstF32, .bands = {{0, 400.5}}});
  const auto bytes = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}});
  // If the NoData value were taken over, the height 0 would become a hole; if the pixel type were,
  // 400.5 would not survive.
  bytes->view.noData = 0;
  const auto output = Apply("RasterInfoFunction", {{u"Raster", ValueOf(heights)}, {u"RasterInfo", ValueOf(bytes)}});
  ExpectValues(Read(output), {0, 400.5});
}

TEST_F(RasterInfoFunctionTest, RefusesAMisspeltPixelType) {
  const auto with = [](const char16_t* info) {
    ComPtr<BasicRasterDataset> dataset;
    return Bind("RasterInfoFunction",
                {{u"Raster", ValueOf(MakeRandomRasterWithHoles())}, {u"RasterInfo", ParseJSONObject(info)}}, dataset);
  };
  // Case does not matter in the name of a pixel type, but an unknown name makes Bind fail instead
  // of being ignored.
  EXPECT_EQ(with(uR"({"pixelType": "s16"})"), S_OK) << ToUtf8(ErrorText());
  EXPECT_LT(with(uR"({"pixelType": "S61"})"), 0);
}

// The input's pixels are placed on those of the camera, whose transform georeferences them.
TEST_F(RasterInfoFunctionTest, OverwriteIsAppliedBeforeTheTransformOfTheInfo) {
  // The native extent has 4 × 2 cells of size 1 with their centers at whole numbers, from 0 to 3
  // and from 0 to -1. Overwrite first moves the input from its own cells of size 25 onto these,
  // and only then does the transform map them. The result is 0.004 wide, or 0.001 for each column.
  const auto info = Info(uR"({"nativeExtent": {"xmin": -0.5, "ymin": -1.5, "xmax": 3.5, "ymax": 0.5}})");
  info->put_GeodataXform(MakeRationalTransform(TiltedCamera()));
  const auto output = Apply("RasterInfoFunction", {{u"Raster", file}, {u"RasterInfo", info}, {u"Overwrite", 1}});
  ExpectGrid(output->view.grid, {1.9995, 48.9985, 2.0035, 49.0005}, 4, 2, 1e-8);
  ExpectValues(Read(output), pixels);
  EXPECT_TRUE(ElevationSettingsOf(output->view.transform)) << "functions on top can still orthorectify it";
}

TEST_F(RasterInfoFunctionTest, AMissingInputBecomesACheckerboard) {
  ComPtr<IRasterInfo3> info;
  // The description is copied from the raster that exists, and is then used for the one that does
  // not.
  ASSERT_EQ(CopyOfRasterInfo(Variant(file), info), S_OK);
  info->put_PixelType(rstU8);
  const auto output = Apply("RasterInfoFunction", {{u"Raster", MakeRasterDatasetName(missing)}, {u"RasterInfo", info}});
  const String text = u"Missing raster: [" + missing + u"]";
  // Binding succeeds here, but the message is still left in the error text for the caller.
  EXPECT_NE(ErrorText().find(text), String::npos);
  EXPECT_EQ(logged, std::vector{u"2 RasterInfoFunction 80020 " + text});  // severity, source, code, text
  ExpectGrid(output->view.grid, {0, 0, 100, 50}, 4, 2);
  ExpectValues(Read(output), Values(8, 170));  // one light square of the checkerboard
  // Without an info there is no grid to draw a checkerboard on, so Bind fails.
  ExpectRefusal("RasterInfoFunction", {{u"Raster", missing}}, E_INVALIDARG, u"RasterInfo:");
  // The checkerboard is only for display, and cannot be saved.
  ClearErrors();
  EXPECT_EQ(SaveRaster(*output, PathOf(u"no.tif")), E_MISSING_RASTER);
  EXPECT_NE(ErrorText().find(text), String::npos);
}

TEST_F(RasterInfoFunctionTest, QuickOpenWaitsForTheFirstRead) {
  const auto info = Info(
      uR"({"pixelType": "S16", "bandCount": 1, "dx": 2, "dy": 2, "noData": 5,
      "extent": {"xmin": 10, "ymin": 20, "xmax": 18, "ymax": 24},
      "nativeExtent": {"xmin": 10, "ymin": 20, "xmax": 18, "ymax": 24}})");
  const Named values{{u"Raster", missing}, {u"RasterInfo", info}, {u"Overwrite", true}, {u"AllowQuickOpen", true}};
  // Both are bound while the input is missing. The info describes the raster completely, so
  // nothing is opened or logged yet.
  const auto never = Apply("RasterInfoFunction", values), late = Apply("RasterInfoFunction", values);
  EXPECT_TRUE(logged.empty());
  // This read is the first to need the input, so the missing raster is noticed and logged here.
  ExpectConsistentReads(never, Blocks::Matter);  // the checkerboard begins anew in each block
  EXPECT_EQ(logged.size(), 1u) << "once for all reads";
  // The path named missing holds a raster from here on. The function in "late" has not been read
  // yet, so it finds the pixels, and NoData 5 turns the fifth one into a hole.
  Store(u"missing.tif", picture);
  ExpectConsistentReads(late);
  ExpectValues(Read(late), {1, 2, 300, 4, hole, 6, 7, 8});
  // The first read has settled that the input is missing. Update makes the function look again,
  // and the raster is then taken anew from the dataset.
  ASSERT_EQ(Query<IFunctionRasterDataset>(never->view.Dataset())->Update(), S_OK);
  ExpectValues(Read(never->view.Dataset()->FullRaster()), Read(late));
}

// Ground at a height of 200 m shows the pixels from column 2 on.
TEST_F(RasterInfoFunctionTest, QuickOpenKeepsTheSensorModel) {
  const auto pixelsOfSensor = MakeRaster({4, 1, rstF32, {{10, 11, 12, 13}}, -0.5, 0.5});
  const Variant image = ValueOf(Apply("GeometricFunction", {{u"Raster", ValueOf(pixelsOfSensor)},
                                                            {u"GeodataXform", MakeRationalTransform(TiltedCamera())}}));
  ComPtr<IRasterInfo3> info;
  // The copied info has to carry the camera's transform, because a quick open does not ask the
  // image for it.
  ASSERT_EQ(CopyOfRasterInfo(image, info), S_OK);
  const Named quick{{u"RasterInfo", info}, {u"AllowQuickOpen", true}};
  const auto described = Apply("RasterInfoFunction", quick + Named{{u"Raster", image}});
  // The window is two cells of 0.001 wide and starts at 1.9995, where the grid of the tilted
  // camera begins in the test of Overwrite above. The values 12 and 13 instead of 10 and 11 come
  // from the height, which only a sensor model can take into account.
  const auto rectified = Apply("GeometricFunction", {{u"Raster", ValueOf(described)},
                                                     {u"ConstantZ", 200.0},
                                                     {u"Extent", MakeEnvelope({1.9995, 48.9995, 2.0015, 49.0005})},
                                                     {u"XCellsize", 0.001},
                                                     {u"YCellsize", 0.001}});
  ExpectValues(Read(rectified), {12, 13}, 1e-3);

  // The missing image goes unnoticed, as nothing is read.
  Apply("RasterInfoFunction", quick + Named{{u"Raster", missing}});
  EXPECT_EQ(ErrorText(), u"");
  EXPECT_TRUE(logged.empty());
}

TEST_F(RasterInfoFunctionTest, RawBlocksHaveTheCellsOfTheInfo) {
  const auto info = Info(uR"({"extent": {"xmin": 50, "ymin": 0, "xmax": 100, "ymax": 25}, "dx": 25, "dy": 25})");
  // The info leaves the two lower right cells, so the first pixel of the first raw block is 7.
  // Blocks passed on from the file unchanged would start with 1.
  const auto blocks = Chain("RasterInfoFunction", {{u"Raster", file}, {u"RasterInfo", info}}).Query<IRawBlocks>();
  ComPtr<IPixelBlock> block;
  ASSERT_EQ(blocks->CreatePixelBlock(&block), S_OK);
  ASSERT_EQ(blocks->ReadBlock(0, 0, /*level=*/0, block), S_OK);
  EXPECT_EQ(block.Query<PixelBlock>()->Pixels<std::int16_t>(0)[0], 7);
}

TEST_F(RasterInfoFunctionTest, ASavedChainContainsTheListOfFiles) {
  SaveChain(Chain("RasterInfoFunction", {{u"Raster", file}, {u"Caching", true}}), u"chain.zfr");
  // With the raster gone, the list can only come from the saved chain.
  std::filesystem::remove(ToNative(file));
  ComPtr<IRasterFunction> function;
  ComPtr<IStringArray> files;
  ASSERT_EQ(Open(u"chain.zfr").Query<IFunctionRasterDataset>()->get_Function(&function), S_OK);
  ASSERT_EQ(function.Query<IRasterFunctionImpl>()->get_FileList(&files), S_OK);
  EXPECT_EQ(ElementsOf(files.Get()), std::vector{file});
}

TEST_F(RasterInfoFunctionTest, ANewTransformReplacesTheOneStoredInTheDataset) {
  const auto info = Info(uR"({"pixelType": "S16"})");
  const auto movedTo = [](double left) {
    return MakeRectangleTransform({0, 0, 100, 50}, {left, 0, left + 100, 50}, MakeSpatialReference("EPSG:32633"));
  };
  info->put_GeodataXform(movedTo(1000));
  const auto chain = Chain("RasterInfoFunction", {{u"Raster", file}, {u"RasterInfo", info}});
  // This stores a transform in the dataset itself, on top of the one in the info.
  ASSERT_EQ(chain.Query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(movedTo(5000)), S_OK);
  EXPECT_NE(chain->About().extent.xmin, 1000);
  // The chain shares this info, so the change reaches it at the next Update, and the new transform
  // wins over the stored one that moves to 5000.
  info->put_GeodataXform(movedTo(2000));
  ASSERT_EQ(chain.Query<IFunctionRasterDataset>()->Update(), S_OK);
  EXPECT_EQ(chain->About().extent.xmin, 2000);
  ExpectValues(Read(chain->FullRaster()), pixels);
}

TEST_F(RasterInfoFunctionTest, TheHostsSettingOverrulesQuickOpenWhichIsNotSaved) {
  ScopedRasterEnvironmentSetting setting;
  setting.put(u"AllowQuickOpen", Variant(false));
  EXPECT_EQ(ColumnsOf(Bound({{u"Raster", file}, {u"AllowQuickOpen", true}})), 4);
  ComPtr<IUnknown> copy;
  Variant value;
  // The copy lacks AllowQuickOpen, while the arguments that were saved still have it.
  ASSERT_EQ(CloneThroughStream(arguments, copy), S_OK);
  EXPECT_EQ(copy.Query<IRasterFunctionArguments>()->GetValue(u"AllowQuickOpen", &value), S_FALSE);
  EXPECT_EQ(arguments->GetValue(u"AllowQuickOpen", &value), S_OK);
}

TEST_F(RasterInfoFunctionTest, TheCachedDescriptionOutlivesTheInput) {
  const Named gone{{u"Raster", missing}, {u"Caching", true}};
  // The description is cached while the input still exists. The copies made from a stream and from
  // XML must both contain it, since they are bound to a missing raster below.
  const auto caching = Bound({{u"Raster", file}, {u"Caching", true}});
  ComPtr<IUnknown> fromStream, fromXml;
  String xml;
  ASSERT_EQ(CloneThroughStream(caching, fromStream), S_OK);
  ASSERT_EQ(SaveAsXmlString(caching, u"Function", xml), S_OK);
  ASSERT_EQ(LoadFromXmlString(xml, fromXml), S_OK);
  EXPECT_EQ(ColumnsOf(Bound(gone, fromXml.Query<IRasterFunction>())), 4);
  // The info states only the cell size. The extent of 100 comes from the cache, which gives 100 /
  // 10 = 10 columns.
  const Named finer{{u"RasterInfo", Info(uR"({"dx": 10, "dy": 10})")}};
  EXPECT_EQ(ColumnsOf(Bound(gone + finer, fromStream.Query<IRasterFunction>())), 10)
      << "missing members come from the cache";

  // Update marks the cached description as outdated, but it is still used if the input is missing.
  Bound(gone, caching);
  ASSERT_EQ(caching->Update(), S_OK);
  EXPECT_EQ(ColumnsOf(caching), 4);
  // The first Bind did not ask for caching, so the second one has nothing to fall back on, even
  // though it does ask.
  EXPECT_EQ(Bound({{u"Raster", file}})->Bind(CreateArguments("RasterInfoFunction", gone)), E_INVALIDARG);
}

TEST_F(RasterInfoFunctionTest, CachedKeyPropertiesOutliveTheInput) {
  const auto input = Chain("IdentityFunction", {{u"Raster", file}});
  input->SetProperty(c_name_CloudCover, Variant(12.5));
  input->SetBandProperty(c_name_BandName, 0, Variant(u"Red"));
  const auto function = Bound({{u"Raster", Variant(input->Identity())}, {u"Caching", true}});
  // The same function is bound again with the same arguments, now pointing to a missing raster.
  // The properties read below can thus only come from its cache.
  arguments->PutValue(u"Raster", Variant(missing));
  ASSERT_EQ(function->Bind(arguments), S_OK);
  const auto keys = function.Query<IRasterKeyProperties>();
  Variant value;
  keys->GetProperty(c_name_CloudCover, &value);
  EXPECT_EQ(To<double>(value), 12.5);
  keys->GetBandProperty(c_name_BandName, 0, &value);
  EXPECT_EQ(To<String>(value), u"Red");

  EXPECT_EQ(keys->SetBandProperty(c_name_BandName, 0, Variant(u"Blue")), S_OK);
  // The raster has one band, so index 1 is out of range. This gives S_FALSE, while an empty name
  // is an error.
  EXPECT_EQ(keys->SetBandProperty(c_name_BandName, 1, Variant(u"Blue")), S_FALSE);
  EXPECT_EQ(keys->SetProperty(u"", value), E_INVALIDARG);
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  ASSERT_EQ(keys->GetAllBandProperties(0, &names, &values), S_OK);
  EXPECT_EQ(To<String>(*ValuesOf(names, values).Find(c_name_BandName)), u"Blue");
  // Setting a property on the function must not write through to the input.
  input->GetBandProperty(c_name_BandName, 0, &value);
  EXPECT_EQ(To<String>(value), u"Red") << "properties that are set are kept by the function";
  EXPECT_EQ(CreateFunction("RasterInfoFunction").Query<IRasterKeyProperties>()->GetAllProperties(&names, &values),
            S_FALSE);
}

// No TIFF file can have 42 overview levels. If it states so, RealPyramidLevel is 0.
TEST_F(RasterInfoFunctionTest, ManyLevelsOfATiffAreNotARealPyramid) {
  for (const auto& [level, hasNone] : {std::pair(41, false), std::pair(42, true)}) {
    ComPtr<IRasterInfo3> info;
    CopyOfRasterInfo(Variant(file), info);
    info->put_MaximumPyramidLevel(level);
    // The raster is missing, so the number of levels can only come from the info.
    const auto function = Bound({{u"Raster", missing}, {u"RasterInfo", info}, {u"Overwrite", 1}, {u"Caching", true}});
    Variant value;
    function.Query<IRasterKeyProperties>()->GetProperty(c_name_RealPyramidLevel, &value);
    // The type is checked as well, because an empty variant may not count as a level of 0.
    EXPECT_EQ(value.vt == VT_I4 && To<std::int32_t>(value) == 0, hasNone) << level;
  }
}

TEST_F(RasterInfoFunctionTest, TheListOfFilesIsStoredInAPropertySet) {
  const auto set = MakePropertySet();
  Bound({{u"Raster", file}}).Query<IPersistProperties>()->SaveProperties(set);
  EXPECT_EQ(To<String>(PropertyOf(set, u"_FileList")), file);
  const auto fresh = CreateFunction("RasterInfoFunction");
  ComPtr<IStringArray> files;
  EXPECT_EQ(fresh.Query<IRasterFunctionImpl>()->get_FileList(&files), S_FALSE);
  // Several paths are stored as one string, separated by semicolons.
  set->SetProperty(u"_FileList", Variant(u"a;b;c"));
  EXPECT_EQ(fresh.Query<IPersistProperties>()->LoadProperties(set), S_FALSE) << "there was no cached info to load";
  // A set without a list leaves the list that was loaded before.
  fresh.Query<IPersistProperties>()->LoadProperties(MakePropertySet());
  ASSERT_EQ(fresh.Query<IRasterFunctionImpl>()->get_FileList(&files), S_OK);
  EXPECT_EQ(ElementsOf(files.Get()), (std::vector<String>{u"a", u"b", u"c"}));
}

TEST_F(RasterInfoFunctionTest, AnotherTransformInvalidatesTheStoredOne) {
  // One function is bound four times, since the flag results from comparing a transform with that
  // of the Bind before.
  const auto function = CreateFunction("RasterInfoFunction");
  const auto info = Info(uR"({"pixelType": "U8"})");
  // The flag 1 stands for the transform. The first one, and one like before, do not set it.
  for (const auto& [right, expected] : {std::pair(10, 0), std::pair(10, 0), std::pair(20, 1), std::pair(20, 0)}) {
    // Each pass makes a new object, so the second and fourth pass show that transforms are
    // compared by content and not by identity.
    info->put_GeodataXform(MakeRectangleTransform({0, 0, 100, 50}, {0, 0, right + 0.0, 5}, nullptr));
    std::int32_t flags = -1;
    Bound({{u"Raster", file}, {u"RasterInfo", info}}, function)
        .Query<IRasterFunction2>()
        ->get_InvalidDatasetProperties(&flags);
    EXPECT_EQ(flags, expected);
  }
}

// By an integer in "Overview", hosts request that the input's pixels are rounded and clamped to their type.
TEST_F(RasterInfoFunctionTest, AnIntegerOverviewSetsAPixelConverterOnTheInput) {
  // The type of the value decides, not the number: the text "3" sets no converter, while the
  // integer 0 does.
  for (const auto& [overview, expected] : {std::pair(Variant(u"3"), false), std::pair(Variant(0), true)}) {
    const auto input = Chain("IdentityFunction", {{u"Raster", file}});
    Bound({{u"Raster", Variant(input->Identity())}, {u"Overview", overview}});
    ComPtr<IPixelConverter> converter;
    // The converter is looked up on the input's own dataset, which Bind reached through its
    // identity.
    input.Query<IPixelConversion>()->get_PixelConverter(&converter);
    EXPECT_EQ(converter != nullptr, expected);
  }
}

TEST_F(RasterInfoFunctionTest, ResolveAddsTheInfoOfTheRaster) {
  const auto resolving = CreateArguments("RasterInfoFunction", {}).Query<IRasterFunctionArguments2>();
  // Without a raster there is nothing to describe, and Resolve reports S_FALSE rather than an
  // error.
  EXPECT_EQ(resolving->Resolve(/*row=*/nullptr, /*properties=*/nullptr), S_FALSE);
  resolving->PutValue(u"Raster", Variant(file));
  ASSERT_EQ(resolving->Resolve(/*row=*/nullptr, /*properties=*/nullptr), S_OK);
  Variant info;
  resolving->GetValue(u"RasterInfo", &info);
  ASSERT_TRUE(ObjectOf<IRasterInfo3>(info));
  // The added info describes the raster as it is, so applying it must leave the pixels unchanged.
  ExpectValues(Read(Apply("RasterInfoFunction", {{u"Raster", file}, {u"RasterInfo", info}})), pixels);
}

}  // namespace
}  // namespace tovi::test
