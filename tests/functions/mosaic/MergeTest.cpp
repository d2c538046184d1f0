// The merge function joins the features of all items of a catalog.
#include "platform/host/tables/RecordSet.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace {

// Features of one item: a depth each, and a field that cannot be written.
ComPtr<BasicTable> Features(const std::vector<double>& depths) {
  const auto fields = MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                                  {.name = u"Depth", .type = toviFieldDouble},
                                  {.name = u"Fixed", .type = toviFieldDouble, .isEditable = false},
                                  {.name = u"TrajectoryID", .type = toviFieldInteger}});
  RowMap rows;
  for (const double depth : depths)
    rows.emplace(std::ssize(rows) + 1,
                 std::make_shared<const RowValues>(RowValues{Variant(), Variant(depth), Variant(7.0), Variant()}));
  return MakeMemoryTable(fields, u"Features", rows);
}

class MergeTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_EQ(LoadClassLibrary(BuiltFile("libquarnel_test_functions.so")), S_OK); }

  MergeTest() {
    const std::vector<double> depths[] = {{10, 20}, {30}};
    std::vector<CatalogItem> items;
    for (std::int32_t i = 0; i < 2; ++i) {
      const auto shown =
          MakeRaster({.columns = 2, .rows = 2, .type = rstU8, .bands = {Values(4, i + 1)}, .left = 2.0 * i, .top = 2});
      items.push_back(
          {Apply("TestQueryFunction", {{u"Raster", ValueOf(shown)}, {u"Table", ValueOf(Features(depths[i]))}}),
           {{u"Category", Variant(/*primary=*/1)},
            {u"Count", Variant(static_cast<std::int32_t>(depths[i].size()))},
            {u"StartTime", Variant(5.0 - i)},
            {u"EndTime", Variant(8.0 + i)}}});
    }
    catalog = MakeCatalog(items);
    function = CreateFunction("MergeFunction");
    features = function.Query<IVectorizationFunction2>();
  }
  HRESULT BindAll() { return function->Bind(CreateArguments("MergeFunction", {{u"Catalog", ValueOf(catalog)}})); }

  ComPtr<BasicTable> catalog;
  ComPtr<IRasterFunction> function;
  ComPtr<IVectorizationFunction2> features;
};

// The function of these items returns features tile by tile, and cannot run queries.
TEST_F(MergeTest, JoinsTheFeaturesOfAnyFunction) {
  const auto areas = [](double value) {
    return CatalogItem{Apply("P2VFunction", {{u"Raster", ValueOf(MakeRaster({2, 1, rstU8, {{value, 9}}}))}})};
  };
  catalog = MakeCatalog({areas(1), areas(2)});
  ASSERT_EQ(BindAll(), S_OK) << ToUtf8(ErrorText());
  ComPtr<IFields> fields;
  ASSERT_EQ(features->GetFields(&fields), S_OK);
  const auto row = Make<Row>(fields.Query<Fields>());
  ASSERT_EQ(features->BeginQuery(/*filter=*/nullptr, /*properties=*/nullptr), S_OK);
  int count = 0;
  while (features->NextRow(static_cast<IFeatureRow*>(row)) == S_OK) ++count;
  EXPECT_EQ(count, 4);
}

TEST_F(MergeTest, WalksTheFeaturesOfAllItems) {
  EXPECT_EQ(features->NextRow(nullptr), E_PENDING);
  ASSERT_EQ(BindAll(), S_OK) << ToUtf8(ErrorText());
  ASSERT_EQ(features->BeginQuery(/*filter=*/nullptr, /*properties=*/nullptr), S_OK);
  const auto row = Make<Row>(Features({})->TableFields());
  std::vector<std::pair<double, std::int32_t>> found;  // depth and TrajectoryID, which is the number of the item
  HRESULT result = S_OK;
  while ((result = features->NextRow(static_cast<IFeatureRow*>(row))) == S_OK)
    found.emplace_back(To<double>(row->Values()[1]), To<std::int32_t>(row->Values()[3]));
  EXPECT_EQ(result, S_FALSE);
  EXPECT_EQ(found, (std::vector<std::pair<double, std::int32_t>>{{10, 1}, {20, 1}, {30, 2}}));
  EXPECT_EQ(features->NextRow(nullptr), E_PENDING);
}

TEST_F(MergeTest, CountingEndsTheQuery) {
  std::int64_t count = 0;
  ASSERT_EQ(BindAll(), S_OK);
  EXPECT_EQ(features->get_Count(&count), E_INVALIDARG);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(features->BeginQuery(/*filter=*/nullptr, /*properties=*/nullptr), S_OK);
    EXPECT_EQ(features->get_Count(&count), S_OK);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(features->NextRow(nullptr), E_PENDING);
  }
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(function, copy), S_OK);
  EXPECT_EQ(Saved(copy), Saved(function));
}

TEST_F(MergeTest, CopiesOnlyFieldsThatCanBeWritten) {
  ComPtr<IRecordSet> merged;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  const auto merge = function.Query<IMergeFunction>();
  ASSERT_EQ(BindAll(), S_OK);
  ASSERT_EQ(features->GetRecords(/*filter=*/nullptr, /*properties=*/nullptr, &merged), S_OK);
  ASSERT_EQ(merged->get_Cursor(/*recycling=*/VARIANT_FALSE, &rows), S_OK);
  int count = 0;
  for (; rows->Next(&row) == S_OK; ++count) {
    Variant fixed;
    row->get_Value(2, &fixed);
    EXPECT_TRUE(IsEmpty(fixed));
  }
  EXPECT_GT(count, 0);
}

TEST_F(MergeTest, DescribesItsCatalog) {
  const auto merge = function.Query<IMergeFunction>();
  ComPtr<IFeatureClass> footprints;
  EXPECT_EQ(merge->get_FootprintFeatureClass(&footprints), S_FALSE);
  const auto block = PixelBlock::Create(4, 2, 1, rstU8);
  EXPECT_EQ(function->Read(/*topLeft=*/Make<Pnt>(), /*output=*/nullptr, block), E_PENDING);
  ASSERT_EQ(BindAll(), S_OK);
  EXPECT_EQ(merge->get_FootprintFeatureClass(&footprints), S_OK);
  double start = 0, end = 0;
  EXPECT_EQ(merge->GetTimeExtent(nullptr, &start, &end), S_OK);
  EXPECT_EQ(start, 4);
  EXPECT_EQ(end, 9);
  ASSERT_EQ(function->Read(/*topLeft=*/Make<Pnt>(), /*output=*/nullptr, block), S_OK);
  EXPECT_EQ(block->Pixels(0)[0], 1);
  EXPECT_EQ(block->Pixels(0)[3], 2);
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind("MergeFunction", {{u"Catalog", ValueOf(MakeRandomRasterWithHoles())}}, dataset), E_INVALIDARG);

  const auto imageOf = [](double time) {
    return CatalogItem{MakeRaster({2, 1, rstU8, {{1, 2}}}), {{u"StartTime", Variant(time)}}};
  };
  catalog = MakeCatalog({imageOf(4), imageOf(5), imageOf(3)});
  ASSERT_EQ(BindAll(), S_OK);
  EXPECT_EQ(merge->GetTimeExtent(nullptr, &start, &end), S_OK);
  EXPECT_EQ(start, 3);
  EXPECT_EQ(end, 5);
}

}  // namespace
}  // namespace tovi::test
