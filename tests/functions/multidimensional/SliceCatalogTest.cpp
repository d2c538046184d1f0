#include "functions/multidimensional/MultidimensionalRasterFunction.h"
#include "platform/host/tables/BasicTable.h"
#include "tests/functions/multidimensional/SwathFiles.h"

namespace tovi::test {
namespace {

constexpr const char* function = "MultidimensionalRasterFunction";

class SliceCatalogTest : public FolderTest {
 protected:
  // Longitudes from `left` on, latitudes 50 to 48, so many days; each adds 100 to the values.
  String Write(const char16_t* name, double left, int days, double first = 0) const {
    return WriteSwath(PathOf(name), {.columns = 4,
                                     .rows = 3,
                                     .longitude = [=](int c, int) { return left + c; },
                                     .latitude = [](int, int r) { return 50 - r; },
                                     .value = [=](int c, int r) { return first + 10 * r + c; },
                                     .times = days});
  }
  static Named Arguments(const String& path) { return {{u"Raster", Variant(path)}, {u"DisableND", Variant(true)}}; }
  static Values On(const ComPtr<Raster>& raster, double day) {
    const auto slice = raster->Copy();
    slice->view.slices.entries = {{u"v", u"StdTime", {{day, day}}}};
    return Read(slice);
  }
  static constexpr double newYear = 43831;  // of 2020
};

TEST_F(SliceCatalogTest, EachSliceIsAnItem) {
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(Bind(function, Arguments(Write(u"a.vrt", 10, 3)), dataset), S_OK) << ToUtf8(ErrorText());
  const auto raster = dataset->FullRaster();
  EXPECT_EQ(raster->SliceCount(), 3);
  for (int day = 0; day < 3; ++day) {
    const double more = 100 * day;
    ExpectValues(On(raster, newYear + day), {more, more + 1, more + 2, more + 10, more + 11, more + 12});
  }

  ComPtr<IRasterFunction> bound;
  ComPtr<IUnknown> catalog, mosaic;
  dataset.Query<IFunctionRasterDataset>()->get_Function(&bound);
  const auto owner = bound.Query<IMultidimensionalRasterFunctionImpl>();
  ASSERT_EQ(owner->get_Catalog(&catalog), S_OK);
  EXPECT_EQ(owner->get_MosaicFunction(&mosaic), S_OK);
  const auto table = catalog.Query<BasicTable>();
  std::string fields;
  for (const Field& field : table->TableFields()->List()) fields += ToUtf8(field.name) + " ";
  EXPECT_EQ(fields, "OBJECTID SHAPE GroupName Path Variable Raster StdTime ");
  std::int64_t rows = 0;
  table->RowCount(nullptr, &rows);
  EXPECT_EQ(rows, 3);
}

TEST_F(SliceCatalogTest, SeveralFilesAreOneRaster) {
  const String east = Write(u"east.vrt", 13, 2, 500), west = Write(u"west.vrt", 10, 2);
  const auto raster = Apply(function, Arguments(west + u";" + east));
  EXPECT_EQ(raster->SliceCount(), 2);
  ExpectValues(On(raster, newYear + 1), {100, 101, 102, 600, 601, 602, 110, 111, 112, 610, 611, 612});
}

TEST_F(SliceCatalogTest, SeesFilesThatWereWrittenAnew) {
  const auto object = CreateFunction(function);
  ASSERT_EQ(object->Bind(CreateArguments(function, Arguments(Write(u"a.vrt", 10, 3)))), S_OK);
  const String path = Write(u"a.vrt", 10, 2);
  ASSERT_EQ(object->Update(), S_OK);
  EXPECT_EQ(Apply(function, Arguments(path))->SliceCount(), 2);
}

TEST_F(SliceCatalogTest, SaysWhyThereIsNone) {
  ComPtr<BasicRasterDataset> none;
  EXPECT_EQ(Bind(function, Arguments(PathOf(u"none.nc")), none), E_MDIM_CATALOG);
  Named arguments = Arguments(Write(u"a.vrt", 10, 1));
  arguments.push_back({u"Variables", Variant(u"w")});
  EXPECT_LT(Bind(function, arguments, none), 0);
}

}  // namespace
}  // namespace tovi::test
