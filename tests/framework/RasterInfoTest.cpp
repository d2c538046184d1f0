#include "platform/pelmora/RasterInfo.h"

#include "platform/host/MemoryTable.h"
#include "platform/pelmora/ArgumentArray.h"
#include "platform/pelmora/FunctionHelper.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

ComPtr<IRasterInfo3> NewInfo() { return Create<IRasterInfo3>(CLSID_RasterInfo); }

template <class T>
T Get(const ComPtr<IRasterInfo3>& info, HRESULT (IRasterInfo3::*getter)(T*)) {
  T value{};
  EXPECT_GE((info.Get()->*getter)(&value), 0);
  return value;
}

TEST(RasterInfoTest, CountsALastCellFromAFifthOn) {
  const auto info = NewInfo();
  std::int32_t columns = -1, rows = -1;
  EXPECT_EQ(info->get_Width(&columns), E_PENDING);
  struct Case {
    double width, cell;
    std::int32_t columns;
  };
  for (const auto& [width, cell, expected] : {Case{1000, 30, 34}, Case{99.9, 1, 100}, Case{10.19, 1, 10}}) {
    info->put_Extent(MakeEnvelope({0, 0, width, 10}));
    info->put_CellSize(Make<Pnt>(cell, 0));
    EXPECT_EQ(info->get_Width(&columns), S_OK);
    EXPECT_EQ(columns, expected);
    EXPECT_EQ(info->get_Height(&rows), E_PENDING);  // no cell height
  }
  EXPECT_EQ(rows, -1);
}

TEST(RasterInfoTest, KeepsItsRules) {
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
  info->put_Format(u"TIFF");
  impl->get_CompressionType(&compression);
  EXPECT_EQ(compression.Text(), u"PNG");

  EXPECT_EQ(info->put_Statistics(3, MakeStatistics({.isValid = true, .maximum = 9})), S_OK);
  ComPtr<IRasterStatistics> statistics;
  BandStatistics values;
  EXPECT_EQ(info->get_Statistics(2, &statistics), S_OK);
  EXPECT_EQ(statistics->get_Values(&values), S_FALSE);
  EXPECT_EQ(info->get_Statistics(4, &statistics), E_INVALIDARG);

  // The origin stays where it was first asked for.
  info->put_Extent(MakeEnvelope({10, 20, 30, 40}));
  ComPtr<IMapPoint> origin;
  info->get_Origin(&origin);
  info->put_Extent(MakeEnvelope({0, 0, 1, 1}));
  info->get_Origin(&origin);
  double y = 0;
  origin->get_Y(&y);
  EXPECT_EQ(y, 40);
}

TEST(RasterInfoTest, ACopyHasItsOwnExtentAndEqualsNothingElse) {
  const auto info = NewInfo();
  info->put_Extent(MakeEnvelope({0, 0, 1, 1}));
  info->put_BandCount(3);
  ComPtr<IRasterInfo3> copy;
  ASSERT_EQ(CloneAs<IRasterInfo3>(info.Get(), &copy), S_OK);
  info->put_Extent(MakeEnvelope({5, 5, 6, 6}));
  ComPtr<IEnvelope> extent;
  copy->get_Extent(&extent);
  EXPECT_EQ(CoordsOf(extent).xmax, 1);
  EXPECT_EQ(Get<std::int32_t>(copy, &IRasterInfo3::get_BandCount), 3);
  VARIANT_BOOL equal = VARIANT_TRUE;
  EXPECT_EQ(info.Query<IClone>()->IsEqual(copy.Query<IClone>(), &equal), S_FALSE);
  EXPECT_EQ(equal, VARIANT_FALSE);
}

TEST(RasterFunctionHelperTest, MadeUpLevelsTellCellSizesApart) {
  // A function that computes on any grid numbers the cell sizes that readers ask for: 43 … 49, 42, 43 …
  const auto raster = MakeRaster({.columns = 2, .rows = 2, .bands = {{1, 2, 3, 4}}, .cellSize = 10});
  const auto helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  helper->put_KeepTransform(VARIANT_TRUE);
  ASSERT_EQ(helper->Init(static_cast<IRaster*>(raster)), S_OK);
  ComPtr<IRasterInfo3> info;
  ComPtr<IRasterLODInfos> levels;
  helper->get_RasterInfo(&info);
  info->get_LODInfos(&levels);
  std::int32_t level = 0;
  const auto levelOf = [&](double size) {
    EXPECT_EQ(levels->GetLevel(size, size, &level), S_OK);
    return level;
  };
  EXPECT_EQ(levelOf(5), 43);  // never finer than the raster
  EXPECT_EQ(levelOf(10), 43);
  EXPECT_EQ(levelOf(20), 44);
  double x = 0, y = 0;
  EXPECT_EQ(levels->GetCellSize(44, &x, &y), S_OK);
  EXPECT_EQ(x, 20);
  EXPECT_EQ(levels->GetCellSize(43, &x, &y), E_FAIL);
  for (int i = 3; i < 9; ++i) levelOf(i * 10);
  EXPECT_EQ(level, 42);
}

TEST(RasterInfoTest, AttributeTablesPersistUpToALimit) {
  const auto table = MakeMemoryTable(MakeFields({{.name = u"Value", .type = toviFieldInteger}}));
  for (int i = 0; i < 500; ++i) {
    ComPtr<IRow> row;
    table->CreateRow(&row);
    row->put_Value(0, Variant(i));
    row->Store();
  }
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
    EXPECT_EQ(count, 500);
    EXPECT_EQ(read->get_AttributeTable(&stored), expected ? S_OK : S_FALSE);
    if (stored) stored.Query<ITable>()->RowCount(nullptr, &kept);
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
  EXPECT_FALSE(IsSameObject(bound.Get(), raster->Identity()));

  // Bands that a reader asks for, by their index; one that the source lacks is left out.
  const auto asked = raster->Copy();
  asked->view.bands = {raster->view.bands[1], raster->view.bands[0], {raster->view.bands[0].dataset, 7}};
  ComPtr<IRaster> matched;
  ComPtr<ILongArray> indices;
  EXPECT_EQ(helper->MatchBands(nullptr, raster, nullptr, &matched), S_FALSE);
  EXPECT_EQ(helper->MatchBands(nullptr, asked, &indices, &matched), S_OK);
  EXPECT_EQ(ElementsOf(indices.Get()), (std::vector<std::int32_t>{1, 0, 7}));
  ExpectValues(Read(matched.Query<Raster>(), 0), {3, 4});
  EXPECT_EQ(matched.Query<Raster>()->BandCount(), 2);
}

TEST(ArgumentArrayTest, ShowsItsListAndTravelsWithItsElements) {
  const auto array = Create<IArgumentArray>(CLSID_ArgumentArray);
  const auto list = array.Query<IArray>();
  ASSERT_TRUE(list);
  EXPECT_TRUE(IsSameObject(array.Get(), list.Get()));
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  scalar->put_Value(Variant(2.5));
  list->Add(scalar);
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
