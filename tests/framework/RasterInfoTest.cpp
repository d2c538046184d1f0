/*
 * Checks the description of a raster (IRasterInfo3) and the objects around it: lists of infos,
 * tables of pyramid levels, the function helper and the argument array. Many tests start from an
 * empty info, set members one at a time and compare both the HRESULT and the value that a getter
 * writes. The StoredRasterInfo tests instead let InfoOf fill an info from a raster, and several of
 * them do so for a dataset and for an IdentityFunction chain over it, because both ways must give
 * the same description. Copies are examined after the original has changed or after a trip through
 * a stream, which shows what a copy really holds.
 */
#include "platform/host/rasters/RasterInfo.h"

#include "platform/host/rasters/Colormap.h"
#include "platform/host/stored/Pyramids.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/inputs/FunctionHelper.h"
#include "tests/Folders.h"
#include "tests/Samples.h"

namespace tovi::test {
namespace {

ComPtr<IRasterInfo3> NewInfo() { return Create<IRasterInfo3>(CLSID_RasterInfo); }

// T is deduced from the getter that is passed, so the calls name it only for clarity. The value
// starts as zero, and the check accepts S_FALSE as well as S_OK, because both are non-negative.
template <class T>
T Get(const ComPtr<IRasterInfo3>& info, HRESULT (IRasterInfo3::*getter)(T*)) {
  T value{};
  EXPECT_GE((info.Get()->*getter)(&value), 0);
  return value;
}

// The width divided by the cell size gives 33.33, 99.9 and 10.19 cells. The remainders 0.33 and
// 0.9 are at least 0.2 and add a column, which gives 34 and 100. The remainder 0.19 is smaller and
// is dropped, which gives 10.
TEST(RasterInfoTest, CountsThePartialLastCellIfItIsAtLeastAFifth) {
  const auto info = NewInfo();
  // Both start at -1, which is no possible count, so that the last check can show that a getter
  // that answers E_PENDING leaves its output as it was.
  std::int32_t columns = -1, rows = -1;
  EXPECT_EQ(info->get_Width(&columns), E_PENDING);
  struct Case {
    double width, cell;
    std::int32_t columns;
  };
  for (const auto& [width, cell, expected] : {Case{1000, 30, 34}, Case{99.9, 1, 100}, Case{10.19, 1, 10}}) {
    info->put_Extent(MakeEnvelope({0, 0, width, 10}));
    // The cell has a width but a height of 0, which counts as not known. Columns can therefore be
    // computed while rows stay pending.
    info->put_CellSize(Make<Pnt>(cell, 0));
    EXPECT_EQ(info->get_Width(&columns), S_OK);
    EXPECT_EQ(columns, expected);
    EXPECT_EQ(info->get_Height(&rows), E_PENDING);  // no cell height
  }
  EXPECT_EQ(rows, -1);
}

TEST(RasterInfoTest, HasDefaultsAndRefusesInvalidValues) {
  const auto info = NewInfo();
  EXPECT_EQ(Get<std::int32_t>(info, &IRasterInfo3::get_BlockWidth), 2048);
  EXPECT_EQ(Get<std::int32_t>(info, &IRasterInfo3::get_MaximumPyramidLevel), 30);
  for (const std::int32_t refused : {-1, 23})
    EXPECT_EQ(info->put_PixelType(static_cast<rstPixelType>(refused)), E_INVALIDARG);
  EXPECT_EQ(info->put_PixelType(rstRecord22), S_OK);
  EXPECT_EQ(info->put_PacketSize(0), E_INVALIDARG);

  info->put_Format(u"cache/png32");
  BString compression;
  const auto impl = info.Query<IRasterInfoImpl>();
  impl->get_CompressionType(&compression);
  EXPECT_EQ(compression.Text(), u"PNG");
  info->put_Format(u"TIFF");  // only cache formats determine the compression
  impl->get_CompressionType(&compression);
  EXPECT_EQ(compression.Text(), u"PNG");

  // The info has no bands yet. Setting the statistics with index 3 makes the list grow up to that
  // index, so 2 can be asked for afterwards while 4 is still out of range.
  EXPECT_EQ(info->put_Statistics(3, MakeStatistics({.isValid = true, .maximum = 9})), S_OK);
  ComPtr<IRasterStatistics> statistics;
  BandStatistics values;
  EXPECT_EQ(info->get_Statistics(2, &statistics), S_OK);  // the bands before it have empty ones
  // S_FALSE tells a statistics object without values from a failure: the object exists, but
  // nothing was computed for it.
  EXPECT_EQ(statistics->get_Values(&values), S_FALSE);
  EXPECT_EQ(info->get_Statistics(4, &statistics), E_INVALIDARG);

  // The origin does not change after it was first asked for.
  info->put_Extent(MakeEnvelope({10, 20, 30, 40}));
  // The first call to get_Origin settles the origin, so it has to come before the second extent is
  // set.
  ComPtr<IMapPoint> origin;
  info->get_Origin(&origin);
  info->put_Extent(MakeEnvelope({0, 0, 1, 1}));
  info->get_Origin(&origin);
  double y = 0;
  origin->get_Y(&y);
  // The first extent has a ymax of 40, and the origin is at the top. If the second extent had
  // moved the origin, y would be 1.
  EXPECT_EQ(y, 40);
}

TEST(RasterInfoTest, ACopyHasItsOwnExtentAndEqualsNothingElse) {
  const auto info = NewInfo();
  info->put_Extent(MakeEnvelope({0, 0, 1, 1}));
  info->put_BandCount(3);
  ComPtr<IRasterInfo3> copy;
  ASSERT_EQ(CloneAs<IRasterInfo3>(info.Get(), &copy), S_OK);
  // The original changes after the copy was made. If the two shared one envelope, the copy would
  // now report an xmax of 6 instead of 1.
  info->put_Extent(MakeEnvelope({5, 5, 6, 6}));
  ComPtr<IEnvelope> extent;
  copy->get_Extent(&extent);
  EXPECT_EQ(CoordsOf(extent).xmax, 1);
  EXPECT_EQ(Get<std::int32_t>(copy, &IRasterInfo3::get_BandCount), 3);
  // It starts as true, so the test also notices an IsEqual that answers S_FALSE without writing
  // its output.
  VARIANT_BOOL equal = VARIANT_TRUE;
  EXPECT_EQ(info.Query<IClone>()->IsEqual(copy.Query<IClone>(), &equal), S_FALSE);
  EXPECT_EQ(equal, VARIANT_FALSE);

  const auto full = MakeRasterInfo();
  const std::string saved = Saved(full);
  // An object that clears itself before it reads the source would lose everything here, because
  // the source is the object itself. The saved bytes before and after show that nothing was lost.
  EXPECT_EQ(full.Query<IClone>()->Assign(full.Query<IClone>()), S_OK);
  EXPECT_EQ(Saved(full), saved);
}

TEST(RasterInfoTest, ReturnsTheCodesThatHostsExpect) {
  const auto info = NewInfo();
  const auto persist = info.Query<IPersistStream>();
  const auto document = info.Query<IDocumentVersionSupport>();
  std::uint64_t size = 0;
  VARIANT_BOOL supported = VARIANT_TRUE;
  // The pointer starts with an object in it. That the conversion succeeds and yet leaves it null
  // shows that the call overwrites it, and that S_OK alone does not promise an object.
  ComPtr<IUnknown> older = info;
  // The answer is -1, which is neither the S_OK nor the S_FALSE that IPersistStream defines for
  // this method. As an HRESULT it is negative, so code that tests for failure takes it for one.
  EXPECT_EQ(persist->IsDirty(), -1);
  EXPECT_EQ(persist->GetSizeMax(&size), E_NOTIMPL);
  EXPECT_EQ(document->IsSupportedAtVersion(3, &supported), S_OK);
  EXPECT_EQ(supported, VARIANT_FALSE);
  EXPECT_EQ(document->ConvertToSupportedObject(3, &older), S_OK);
  EXPECT_FALSE(older);
  EXPECT_EQ(document->ConvertToSupportedObject(3, nullptr), E_POINTER);
  EXPECT_EQ(info->get_PixelType(nullptr), E_POINTER);
  EXPECT_EQ(info->get_PacketSize(nullptr), E_POINTER);
}

// Parts of an info, implemented by a host, that have properties to save.
class PartWithProperties final : public Object<IGeodataXform, IRasterStatistics, IItemPaths, IPersistProperties> {
 public:
  HRESULT get_SpatialReference(ISpatialReference** out) override {
    *out = nullptr;
    return S_OK;
  }
  HRESULT put_SpatialReference(ISpatialReference*) override { return S_OK; }
  HRESULT TransformPoints(toviTransformDirection, std::int32_t, WKSPoint*) override { return S_OK; }
  HRESULT TransformExtent(toviTransformDirection, IEnvelope*) override { return S_OK; }
  HRESULT get_Values(BandStatistics*) override { return S_FALSE; }
  HRESULT put_Values(const BandStatistics&) override { return S_OK; }
  HRESULT GetPaths(IStringArray**) override { return S_OK; }
  // S_FALSE differs from the S_OK that an info without parts gives, so the caller can see that the
  // answer came from here.
  HRESULT ReplacePaths(IStringArray*, IStringArray*) override { return S_FALSE; }
  HRESULT SaveProperties(IPropertySet*) override {
    // The call is counted before the result is returned, so failing calls count too.
    ++saves;
    return result;
  }
  HRESULT LoadProperties(IPropertySet*) override {
    ++loads;
    return result;
  }
  int saves = 0, loads = 0;
  HRESULT result = S_OK;
};

TEST(RasterInfoTest, SavesAndLoadsThePropertiesOfItsParts) {
  const auto info = NewInfo();
  const auto properties = info.Query<IPersistProperties>();
  const auto paths = info.Query<IItemPaths2>();
  const auto transform = Make<PartWithProperties>(), statistics = Make<PartWithProperties>();
  const auto set = MakePropertySet();
  // Without a transform or statistics there is nothing to ask, and the answer is S_OK.
  EXPECT_EQ(paths->ReplacePaths(/*old=*/nullptr, /*replacements=*/nullptr), S_OK);
  info->put_GeodataXform(transform);
  info->put_Statistics(1, statistics);
  EXPECT_EQ(paths->ReplacePaths(/*old=*/nullptr, /*replacements=*/nullptr), S_FALSE) << "the transform's answer";
  EXPECT_EQ(properties->SaveProperties(nullptr), E_INVALIDARG);
  statistics->result = E_FAIL;  // failures of statistics are ignored, since they can be computed again
  EXPECT_EQ(properties->SaveProperties(set), S_OK);
  EXPECT_EQ(properties->LoadProperties(set), S_OK);
  transform->result = E_FAIL;
  EXPECT_EQ(properties->LoadProperties(set), E_FAIL);
  // The save with a null set is refused before it reaches the parts, so only one save is counted.
  // Both loads reach the transform, including the one that it fails.
  EXPECT_EQ(std::make_pair(transform->saves, transform->loads), std::make_pair(1, 2));
  // The statistics see one load only: in the second, the transform fails first, and the load ends
  // before it gets to them. Their own E_FAIL did not stop the first load.
  EXPECT_EQ(std::make_pair(statistics->saves, statistics->loads), std::make_pair(1, 1));
}

ComPtr<IRasterInfo3> InfoOf(const ComPtr<Raster>& raster) {
  const auto info = NewInfo();
  // EXPECT is used because the ASSERT macros return without a value and so cannot stand in a
  // function that returns one.
  EXPECT_EQ(info->InitFromRaster(raster->Identity()), S_OK);
  return info;
}

class StoredRasterInfo : public FolderTest {};

TEST_F(StoredRasterInfo, HasTheLevelsOfItsPyramid) {
  const String path = Store(u"a.tif", {.columns = 600, .rows = 300, .type = rstU8, .bands = {Values(180000, 1)}});
  ASSERT_EQ(BuildPyramids(path, /*levels=*/2, rstNearest), S_OK);
  const auto chain = Chain("IdentityFunction", {{u"Raster", path}});
  // The first info comes from the file and the second from a function over it. The function has to
  // pass on the pyramid levels of its input, so the same numbers are expected for both.
  for (const auto& info : {InfoOf(Open(u"a.tif")->FullRaster()), InfoOf(chain->FullRaster())}) {
    EXPECT_EQ(Get<std::int32_t>(info, &IRasterInfo3::get_FirstPyramidLevel), 1);
    EXPECT_EQ(Get<std::int32_t>(info, &IRasterInfo3::get_MaximumPyramidLevel), 2);
    ComPtr<IRasterLODInfos> levels;
    info->get_LODInfos(&levels);
    ASSERT_TRUE(levels && levels.Query<IRasterLODInfos3>());
    // The level with the largest cells that are not larger than requested.
    for (const auto& [size, expected] : {std::pair(0.5, 0), {1, 0}, {1.9, 0}, {2, 1}, {3.9, 1}, {4, 2}, {100, 2}}) {
      std::int32_t level = -1;
      // A size below that of the finest cells still gives level 0, as for 0.5, and a size beyond
      // the coarsest gives the last level, as for 100. Between them a level starts exactly at its
      // own cell size: 1.9 is still level 0, and 2 is level 1.
      EXPECT_EQ(levels->GetLevel(size, size, &level), S_OK);
      EXPECT_EQ(level, expected) << size;
    }
    double x = 0, y = 0;
    // Each level doubles the cell size, from 1 to 2 to 4, so level 2 has cells of 4 by 4. Only two
    // levels were built, and level 3 therefore fails instead of being extrapolated.
    EXPECT_EQ(levels->GetCellSize(2, &x, &y), S_OK);
    EXPECT_EQ(std::make_pair(x, y), std::make_pair(4.0, 4.0));
    EXPECT_EQ(levels->GetCellSize(3, &x, &y), E_FAIL);
  }
}

// Columns run north and rows east; cells are 10 m wide.
TEST_F(StoredRasterInfo, OfARotatedRasterLiesOnTheMap) {
  const Values pixels{1, 2, 3, 4, 5, 6, 7, 8};
  // By the GeoTransform, x is 500000 + 10 · row and y is 5000000 + 10 · column. Two rows and four
  // columns thus cover 20 m to the east and 40 m to the north, which is where the ymax of 5000040
  // comes from.
  const String rotated =
      u"<VRTDataset rasterXSize='4' rasterYSize='2'><SRS>EPSG:32633</SRS>"
      u"<GeoTransform>500000, 0, 10, 5000000, 10, 0</GeoTransform><VRTRasterBand "
      u"dataType='Byte'><SimpleSource><SourceFilename>" +
      Store(u"a.tif", {4, 2, rstU8, {pixels}}) + u"</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>";
  ComPtr<BasicRasterDataset> file;
  ASSERT_EQ(OpenRasterDataset(rotated, file), S_OK);
  const auto chain = Chain("IdentityFunction", {{u"Raster", rotated}});
  ComPtr<IRasterInfo3> info;
  ComPtr<IEnvelope> extent, native;
  ComPtr<IPnt> cell;
  chain.Query<IFunctionRasterDataset>()->get_RasterInfo(&info);
  info->get_Extent(&extent);
  info->get_NativeExtent(&native);
  info->get_CellSize(&cell);
  EXPECT_NEAR(CoordsOf(extent).xmin, 500000, 1e-6);
  EXPECT_NEAR(CoordsOf(extent).ymax, 5000040, 1e-6);
  EXPECT_NEAR(CoordsOf(cell).x * CoordsOf(cell).y, 100, 1e-6);
  // The native extent counts the stored cells before the rotation and is 4 columns wide, although
  // the raster covers only 20 m from west to east on the map.
  EXPECT_EQ(CoordsOf(native).Width(), 4);
  EXPECT_EQ(chain->About().native.columns, 4);
  ExpectValues(Read(chain->FullRaster()), Read(file->FullRaster()));
  // Without the rotation, the function returns its original cells.
  const auto upright = MakeIdentityTransform(file->About().reference);
  ASSERT_EQ(chain.Query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(upright), S_OK);
  ExpectValues(Read(chain->FullRaster()), pixels);
}

TEST_F(StoredRasterInfo, HasTheColoursOfItsFile) {
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(OpenRasterDataset(u"<VRTDataset rasterXSize='1' rasterYSize='1'><VRTRasterBand dataType='Byte' band='1'>"
                              u"<ColorInterp>Palette</ColorInterp><ColorTable><Entry c1='0' c2='0' c3='0' c4='0'/>"
                              u"<Entry c1='16' c2='32' c3='48' c4='255'/></ColorTable></VRTRasterBand></VRTDataset>",
                              dataset),
            S_OK);
  const auto raster = dataset->FullRaster();
  const auto chain = Chain("IdentityFunction", {{u"Raster", ValueOf(raster)}});
  for (const auto& info : {InfoOf(raster), InfoOf(chain->FullRaster())}) {
    ComPtr<IUnknown> colormap;
    Variant colours;
    info->get_Colormap(&colormap);
    ASSERT_TRUE(colormap);
    colormap.Query<IRasterColormap>()->get_Colors(&colours);
    // The array has signed elements. They are read as unsigned because an opaque colour has its
    // highest bit set and would otherwise be negative.
    const auto elements = ArrayElements<std::uint32_t>(colours, VT_I4);
    ASSERT_EQ(elements.size(), 2u);
    EXPECT_EQ(elements[0], 0u);
    // Red is in the lowest byte and alpha in the highest: 16, 32, 48 and 255 are 0x10, 0x20, 0x30
    // and 0xFF, which makes 0xFF302010.
    EXPECT_EQ(elements[1], 0xFF302010u);
  }
}

TEST_F(StoredRasterInfo, HasDefaultsIfTheBandsComeFromDifferentDatasets) {
  const auto small = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}});
  const auto large = MakeRaster({.columns = 3, .rows = 1, .type = rstU8, .bands = {{1, 2, 3}}});
  // The view now has two bands from datasets that are 2 and 3 cells wide. The band count is that
  // of the view, but no single dataset could supply the block size, so the info keeps its default.
  small->view.bands.push_back(large->view.bands[0]);
  const auto info = InfoOf(small);
  EXPECT_EQ(Get<std::int32_t>(info, &IRasterInfo3::get_BandCount), 2);
  EXPECT_EQ(Get<std::int32_t>(info, &IRasterInfo3::get_BlockWidth), 2048) << "the default";
  EXPECT_EQ(Get<VARIANT_BOOL>(info, &IRasterInfo3::get_ComputesOnAnyGrid), VARIANT_TRUE);
}

TEST(RasterFunctionHelperTest, InventedLevelsDistinguishCellSizes) {
  // A function that computes on any grid assigns level numbers to the cell sizes that are requested: 43 … 49, 42, 43 …
  const auto raster = MakeRaster({.columns = 2, .rows = 2, .bands = {{1, 2, 3, 4}}, .cellSize = 10});
  const auto helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  helper->put_ComputesOnAnyGrid(VARIANT_TRUE);
  ASSERT_EQ(helper->Init(static_cast<IRaster*>(raster)), S_OK);
  ComPtr<IRasterInfo3> info;
  ComPtr<IRasterLODInfos> levels;
  helper->get_RasterInfo(&info);
  info->get_LODInfos(&levels);
  std::int32_t level = 0;
  // The lambda writes to the variable outside it, which is why the last level is still there after
  // the loop further down, where the returned values are ignored.
  const auto levelOf = [&](double size) {
    EXPECT_EQ(levels->GetLevel(size, size, &level), S_OK);
    return level;
  };
  // A size of 5 is raised to the 10 of the raster, so this request and the next one are for the
  // same cell size and get the same number.
  EXPECT_EQ(levelOf(5), 43);  // never finer than the raster's own cells
  EXPECT_EQ(levelOf(10), 43);
  EXPECT_EQ(levelOf(20), 44);
  double x = 0, y = 0;
  EXPECT_EQ(levels->GetCellSize(44, &x, &y), S_OK);
  EXPECT_EQ(x, 20);
  EXPECT_EQ(levels->GetCellSize(43, &x, &y), E_FAIL);  // only the last level is known
  // The sizes 30 to 70 get the numbers 45 to 49. The sixth size, 80, goes past the end of the
  // range and starts again at 42.
  for (int i = 3; i < 9; ++i) levelOf(i * 10);
  EXPECT_EQ(level, 42);
  EXPECT_TRUE(levels.Query<IRasterLODInfos2>() && levels.Query<IRasterLODInfos3>());
  EXPECT_EQ(levels.Query<ISimpleRasterLODInfoImpl>()->SetSourceValue(1), S_FALSE) << "there is no source";
}

TEST(RasterInfosTest, AreAListWithCheckedIndices) {
  const auto infos = Create<IRasterInfos>(CLSID_RasterInfos);
  const auto objects = infos.Query<IXMLObjectArrayImpl>();
  const auto persist = infos.Query<IPersistStream>();
  const auto a = NewInfo(), b = NewInfo(), c = NewInfo();
  // A new list answers S_OK, and after the insertions below the answer is -1, the same number that
  // a single info gives.
  EXPECT_EQ(persist->IsDirty(), S_OK);
  // -1 appends.
  for (const auto& [index, info, expected] :
       {std::tuple(-1, a, S_OK), {1, c, S_OK}, {1, b, S_OK}, {4, a, E_INVALIDARG}, {-2, a, E_INVALIDARG}})
    EXPECT_EQ(infos->Insert(index, info), expected) << index;
  EXPECT_EQ(persist->IsDirty(), -1);
  ComPtr<IRasterInfo> element;
  ComPtr<IUnknown> object;
  // The first insertion gives a, the second a, c, and the third puts b before c. The two refused
  // indices changed nothing, so the order is a, b, c.
  for (const auto& [index, info] : {std::pair(0, a), {1, b}, {2, c}}) {
    EXPECT_EQ(infos->get_Element(index, &element), S_OK);
    EXPECT_TRUE(IsSameObject(element.Get(), info.Get())) << index;
  }
  EXPECT_EQ(objects->get_Object(3, &object), E_INVALIDARG);
  // Removing b leaves a and c. Removing it again finds nothing, which is S_FALSE and no error.
  // Index 2 is then just past the end and is refused.
  EXPECT_EQ(objects->RemoveObject(b), S_OK);
  EXPECT_EQ(objects->RemoveObject(b), S_FALSE);
  EXPECT_EQ(infos->Remove(2), E_INVALIDARG);

  // Assign replaces the elements, but loading appends to them.
  const auto copy = Create<IRasterInfos>(CLSID_RasterInfos);
  std::int32_t count = 0;
  // This element makes the difference visible: if Assign appended, the copy would have three
  // elements instead of two.
  copy->Add(a);
  EXPECT_EQ(copy.Query<IClone>()->Assign(infos.Query<IClone>()), S_OK);
  copy->get_Count(&count);
  EXPECT_EQ(count, 2);
  const auto stream = CreateMemoryStream();
  ASSERT_EQ(persist->Save(stream, /*clearDirty=*/false), S_OK);
  // Saving leaves the position behind the data that were written, so without this the load would
  // find nothing to read.
  Rewind(stream);
  EXPECT_EQ(copy.Query<IPersistStream>()->Load(stream), S_OK);
  copy->get_Count(&count);
  EXPECT_EQ(count, 4);

  // The list accepts a null element, but it can be neither saved nor copied. The refused Assign
  // must leave its target with the four elements that it had.
  infos->Add(nullptr);
  EXPECT_EQ(persist->Save(CreateMemoryStream(), /*clearDirty=*/false), E_UNEXPECTED);
  EXPECT_EQ(copy.Query<IClone>()->Assign(infos.Query<IClone>()), E_UNEXPECTED);
  copy->get_Count(&count);
  EXPECT_EQ(count, 4);
}

TEST(RasterInfosTest, HandTheirOptionsToEachElement) {
  const auto infos = Create<IRasterInfos>(CLSID_RasterInfos);
  const auto json = infos.Query<IJSONArraySerialize>();
  const auto options = MakePropertySet();
  const auto written = MakeJSONArray();
  // The option is given to the list and not to the info. That the type is written as the text S16
  // shows that the list passes its options on.
  options->SetProperty(u"pixelTypeXMLString", Variant(true));
  infos->Add(MakeRasterInfo());
  ASSERT_EQ(json->SerializeJSONArray(options, written), S_OK);
  String type;
  ASSERT_TRUE(TryGet(ObjectOf<IJSONObject>(ElementsOf(written)[0]).Get(), u"pixelType", type));
  EXPECT_EQ(type, u"S16");

  // One unreadable element makes the whole list fail, unless elements may be missing.
  written->AddValue(Variant(3));
  std::int32_t count = 0;
  EXPECT_EQ(json->DeserializeJSONArray(/*options=*/nullptr, written), E_FAIL);
  options->SetProperty(u"IgnoreMissingArrayElements", Variant(true));
  EXPECT_EQ(json->DeserializeJSONArray(options, written), S_OK);
  infos->get_Count(&count);
  // The second element was skipped. The list also held one info before it was read, so a count of
  // 1 shows that reading JSON replaces the elements, unlike loading from a stream.
  EXPECT_EQ(count, 1);
}

TEST(RasterInfoTest, AttributeTablesPersistUpToALimit) {
  const auto table = MakeMemoryTable(MakeFields({{.name = u"Value", .type = toviFieldInteger}}));
  for (int i = 0; i < 500; ++i) {
    ComPtr<IRow> row;
    table->CreateRow(&row);
    row->put_Value(0, Variant(i));
    row->Store();
  }
  // If the table has more rows than the limit, the first 200 are stored. A limit of 0 stores none.
  for (const auto& [limit, expected] : {std::pair(0, 0), {100, 200}, {1000, 500}}) {
    const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
    info->put_AttributeTable(table->Identity());
    info->put_AttributeTableRowLimit(limit);
    ComPtr<IUnknown> copy, stored;
    std::int32_t count = 0;
    std::int64_t kept = 0;
    ASSERT_EQ(CloneThroughStream(info.Query<IUnknown>(), copy), S_OK);
    const auto read = copy.Query<IRasterInfo3>();
    EXPECT_EQ(read->get_AttributeTableRowCount(&count), S_OK);
    // The number of rows is stored apart from the rows. It stays 500 even where only 200 rows or
    // none were kept, so it must not be used to loop over the stored table.
    EXPECT_EQ(count, 500);
    EXPECT_EQ(read->get_AttributeTable(&stored), expected ? S_OK : S_FALSE);
    // Without a stored table the pointer is null, and the count stays at 0, as the first case
    // expects.
    if (stored) stored.Query<ITable>()->RowCount(/*filter=*/nullptr, &kept);
    EXPECT_EQ(kept, expected);
  }
}

TEST(RasterFunctionHelperTest, TakesTheFirstOfAnArrayAndLeavesTheCallersRasterAlone) {
  const auto raster = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}, {3, 4}}});
  const auto array = MakeObjectArray();
  const auto helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  EXPECT_EQ(helper->Init(nullptr), E_INVALIDARG);
  EXPECT_EQ(helper->Init(array), E_INVALIDARG);
  array->Add(static_cast<IRaster*>(raster));
  ASSERT_EQ(helper->Init(array), S_OK);
  ComPtr<IRaster> bound;
  helper->get_Raster(&bound);
  // The helper works on a raster object of its own, so changes that a function makes to it do not
  // reach the caller.
  EXPECT_FALSE(IsSameObject(bound.Get(), raster->Identity()));

  // Selects the requested bands by index, and omits bands that the source lacks.
  const auto asked = raster->Copy();
  // The bands are asked for in reverse order, followed by index 7, which a dataset with two bands
  // does not have.
  asked->view.bands = {raster->view.bands[1], raster->view.bands[0], {raster->view.bands[0].dataset, 7}};
  ComPtr<IRaster> matched;
  ComPtr<ILongArray> indices;
  // The raster already has the bands in the order asked for, so there is nothing to match, and the
  // answer is S_FALSE.
  EXPECT_EQ(helper->MatchBands(/*source=*/nullptr, raster, /*indices=*/nullptr, &matched), S_FALSE);
  EXPECT_EQ(helper->MatchBands(/*source=*/nullptr, asked, &indices, &matched), S_OK);
  // The indices still contain the 7 that was asked for, although the matched raster has only two
  // bands. The two lists can therefore differ in length.
  EXPECT_EQ(ElementsOf(indices.Get()), (std::vector<std::int32_t>{1, 0, 7}));
  ExpectValues(Read(matched.Query<Raster>(), 0), {3, 4});
  EXPECT_EQ(matched.Query<Raster>()->BandCount(), 2);
}

TEST(ArgumentArrayTest, ReturnsItsListAndIsStoredWithItsElements) {
  const auto array = Create<IArgumentArray>(CLSID_ArgumentArray);
  const auto list = array.Query<IArray>();
  ASSERT_TRUE(list);
  // Both interfaces belong to one object, so an element that is added through the list is an
  // element of the arguments.
  EXPECT_TRUE(IsSameObject(array.Get(), list.Get()));
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  scalar->put_Value(Variant(2.5));
  list->Add(scalar);
  // An empty array has nothing to offer. The scalar added before is still there, as the copy below
  // shows.
  EXPECT_EQ(array->PutFromArray(MakeObjectArray()), S_FALSE);

  ComPtr<IArray> copy;
  ASSERT_EQ(CloneAs<IArray>(array.Get(), &copy), S_OK);
  ComPtr<IUnknown> element;
  ASSERT_EQ(copy->get_Element(0, &element), S_OK);
  Variant value;
  element.Query<IScalar>()->get_Value(&value);
  EXPECT_EQ(To<double>(value), 2.5);
}

}  // namespace
}  // namespace tovi::test
