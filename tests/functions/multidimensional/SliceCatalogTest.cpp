#include "platform/host/documents/KeyedStore.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"
#include "platform/toolkit/catalogs/MultidimensionalRasterFunction.h"
#include "tests/functions/multidimensional/SwathFiles.h"

namespace tovi::test {
namespace sliceCatalog {

constexpr const char* function = "MultidimensionalRasterFunction";

class SliceCatalogTest : public FolderTest {
 protected:
  // Writes longitudes from `left` on, latitudes 50 to 48, and this number of days, each of which adds 100 to the
  // values.
  String Write(const char16_t* name, double left, int days, double first = 0) const {
    return WriteSwath(PathOf(name), {.columns = 4,
                                     .rows = 3,
                                     .longitude = [=](int c, int) { return left + c; },
                                     .latitude = [](int, int r) { return 50 - r; },
                                     .value = [=](int c, int r) { return first + 10 * r + c; },
                                     .times = days});
  }
  // Returns all cells of such a file.
  static Values CellsWith(double more) {
    Values cells;
    for (int row = 0; row < 3; ++row)
      for (int column = 0; column < 4; ++column) cells.emplace_back(more + 10 * row + column);
    return cells;
  }
  // DisableND: the file is read through a catalog of its slices.
  static Named Arguments(const String& path) { return {{u"Raster", Variant(path)}, {u"DisableND", Variant(true)}}; }
  static Values On(const ComPtr<Raster>& raster, double day) {
    const auto slice = raster->Copy();
    slice->view.slices.entries = {{u"v", u"StdTime", {{day, day}}}};
    return Read(slice);
  }
  static constexpr double newYear = 43831;  // of 2020
};

TEST_F(SliceCatalogTest, EachSliceIsARowOfTheCatalog) {
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(Bind(function, Arguments(Write(u"a.vrt", 10, 3)), dataset), S_OK) << ToUtf8(ErrorText());
  const auto raster = dataset->FullRaster();
  EXPECT_EQ(raster->SliceCount(), 3);
  for (int day = 0; day < 3; ++day) ExpectValues(On(raster, newYear + day), CellsWith(100 * day));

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

// The rasters in the rows of the catalog have unpacked values, although their files contain packed ones.
TEST_F(SliceCatalogTest, RastersOfTheCatalogAreUnpacked) {
  const auto axis = [](const std::string& name, const char* unit, const char* numbers) {
    return "<Array name='" + name + "'><DataType>Float64</DataType><DimensionRef ref='" + name + "'/><Unit>" + unit +
           "</Unit><InlineValues>" + numbers + "</InlineValues></Array>";
  };
  std::string text = "<VRTDataset><Group name='/'>";
  for (const char* name : {"x", "y", "time"})
    text += std::string("<Dimension name='") + name + "' size='2' indexingVariable='" + name + "'/>";
  text += axis("x", "degrees_east", "10 11") + axis("y", "degrees_north", "50 49") +
          axis("time", "days since 2020-01-01", "0 1") +
          "<Array name='v'><DataType>Int16</DataType><DimensionRef ref='time'/><DimensionRef ref='y'/>"
          "<DimensionRef ref='x'/><Offset>100</Offset><Scale>0.5</Scale>"
          "<InlineValues>1 2 3 4 5 6 7 8</InlineValues></Array></Group></VRTDataset>";
  const String path = PathOf(u"packed.vrt");
  ASSERT_EQ(WriteFile(path, text), S_OK);
  const auto raster = Apply(function, Arguments(path));
  ExpectValues(On(raster, newYear + 1), {102.5, 103, 103.5, 104});

  const auto catalog = Query<IImageCatalog>(raster->view.Dataset()->Identity());
  ASSERT_TRUE(catalog);
  ComPtr<IVariantArray> items;
  const auto filter = MakeQueryFilter({.whereClause = u"StdTime > 43831"});
  ASSERT_EQ(catalog->GetFieldValues(filter, u"Raster", 0, &items), S_OK) << ToUtf8(ErrorText());
  ASSERT_EQ(ElementsOf(items).size(), 1u);
  ComPtr<Raster> item;
  ASSERT_EQ(OpenRaster(ElementsOf(items)[0], item), S_OK);
  ExpectValues(Read(item), {102.5, 103, 103.5, 104});

  const auto selected =
      Apply("RasterCollectionFunction",
            {{u"RasterCollection", Variant(static_cast<IRaster*>(raster))}, {u"WhereClause", u"StdTime > 43831"}});
  EXPECT_EQ(selected->SliceCount(), 1);
  ExpectValues(Read(selected), {102.5, 103, 103.5, 104});
  EXPECT_EQ(raster->SliceCount(), 2);
}

// Slices that are read together share the mapping from pixels to cells. Each of them lacks another cell.
TEST_F(SliceCatalogTest, SeriesHaveThePixelsOfTheirSlices) {
  constexpr int days = 4;
  const SwathFile turned{
      .columns = 9,
      .rows = 7,
      .longitude = [](int c, int r) { return 175 + c + 0.3 * r - (c + 0.3 * r >= 5 ? 360 : 0); },
      .latitude = [](int c, int r) { return 40 - r - 0.4 * c; },
      .value = [](int c, int r) { return 100 * (c % 4) + 10 * r + c; },
      .times = days,
      .attributes = "<NoDataValue>322</NoDataValue>",
  };
  SwathFile even = turned;
  even.hasAxisCoordinates = true;
  even.longitude = [](int c, int) { return 10 + c; };
  even.latitude = [](int, int r) { return 50 - r - 0.05 * r * r; };
  for (const SwathFile& file : {turned, even})
    for (const std::int32_t method : {0, 1}) {  // nearest neighbour, bilinear
      SCOPED_TRACE(method);
      Named arguments = Arguments(WriteSwath(PathOf(u"days.vrt"), file));
      arguments.push_back({u"InterpolationMethod", method});
      arguments.push_back({u"InterpolationCellsize", 0.7});
      const auto raster = Apply(function, arguments);
      raster->view.missingSlicesAreNaN = true;
      ASSERT_TRUE(raster->view.Dataset()->ReadsSeries(raster->view, rstF64));
      const std::int32_t width = raster->view.grid.columns - 1, height = raster->view.grid.rows - 2;
      const auto series = PixelBlock::Create(width, height, 1, rstF64, days);
      ASSERT_EQ(raster->Read(1, 2, *series), S_OK);
      int gaps = 0;
      for (int day = 0; day < days; ++day) {
        const auto slice = raster->Copy();
        slice->view.slices.entries = {{u"v", u"StdTime", {{newYear + day, newYear + day}}}};
        const auto plain = PixelBlock::Create(width, height, 1, rstF64);
        ASSERT_EQ(slice->Read(1, 2, *plain), S_OK);
        for (std::int64_t i = 0; i < plain->Count(); ++i) {
          const double value = series->Pixels<double>(0)[i * days + day];
          if (plain->Mask(0).IsValid(i)) EXPECT_EQ(value, plain->Pixels<double>(0)[i]) << day << " " << i;
          else if (series->Mask(0).IsValid(i)) EXPECT_TRUE(std::isnan(value)) << day << " " << i;
          gaps += !plain->Mask(0).IsValid(i) && series->Mask(0).IsValid(i);
        }
      }
      if (method == 1) EXPECT_GT(gaps, 0);  // interpolation leaves a gap next to a missing cell
    }
}

TEST_F(SliceCatalogTest, SeveralFilesAreOneRaster) {
  const String east = Write(u"east.vrt", 14, 2, 500), west = Write(u"west.vrt", 10, 2);
  const auto raster = Apply(function, Arguments(west + u";" + east));
  EXPECT_EQ(raster->SliceCount(), 2);
  ExpectValues(On(raster, newYear + 1), {100, 101, 102, 103, 600, 601, 602, 603, 110, 111, 112, 113,
                                         610, 611, 612, 613, 120, 121, 122, 123, 620, 621, 622, 623});
}

// The date may be that of a forecast, of a scalar coordinate, or of the whole file. Without dates, only the first file
// would be visible.
TEST_F(SliceCatalogTest, FilesOfOneDateEachAreASeries) {
  const auto write = [this](const char16_t* name, double left, double value, const std::string& ofFile,
                            const std::string& ofArray = {}) {
    const auto axis = [](const std::string& side, const char* unit, double first, double second) {
      return "<Array name='" + side + "'><DataType>Float64</DataType><DimensionRef ref='" + side + "'/><Unit>" + unit +
             "</Unit><InlineValues>" + std::to_string(first) + " " + std::to_string(second) + "</InlineValues></Array>";
    };
    const std::string number = std::to_string(value) + " ";
    const String path = PathOf(name);
    EXPECT_EQ(WriteFile(path,
                        "<VRTDataset><Group name='/'><Dimension name='x' size='2' indexingVariable='x'/>"
                        "<Dimension name='y' size='2' indexingVariable='y'/>" +
                            ofFile + axis("x", "degrees_east", left, left + 1) + axis("y", "degrees_north", 50, 49) +
                            "<Array name='v'><DataType>Float32</DataType><DimensionRef ref='y'/>"
                            "<DimensionRef ref='x'/><InlineValues>" +
                            number + number + number + number + "</InlineValues>" + ofArray +
                            "</Array></Group></VRTDataset>"),
              S_OK);
    return path;
  };
  const auto attribute = [](const std::string& name, const std::string& type, const std::string& value) {
    return "<Attribute name='" + name + "'><DataType>" + type + "</DataType><Value>" + value + "</Value></Attribute>";
  };
  const String files =
      write(u"whole.vrt", 10, 7, attribute("time_coverage_start", "String", "2020-01-03T00:00:00Z")) + u";" +
      write(u"lone.vrt", 10, 8,
            "<Array name='time'><DataType>Float64</DataType><Unit>days since 2020-01-01</Unit>"
            "<InlineValues>1</InlineValues></Array>") +
      u";" +
      write(u"forecast.vrt", 10, 9, {},
            attribute("validity_time", "Float64", "1577836800") + attribute("validity_time_unit", "String", "sec UTC"));
  const auto series = Apply(function, Arguments(files));
  EXPECT_EQ(series->SliceCount(), 3);
  for (int day = 0; day < 3; ++day) ExpectValues(On(series, newYear + day), Values(4, 9 - day));

  const String undated = write(u"a.vrt", 10, 1, {}), beside = write(u"b.vrt", 12, 2, {});
  ExpectValues(Read(Apply(function, Arguments(undated + u";" + beside))), {1, 1, 2, 2, 1, 1, 2, 2});
  ComPtr<BasicRasterDataset> none;
  EXPECT_EQ(Bind(function, Arguments(undated + u";" + write(u"c.vrt", 10, 3, {})), none), E_MDIM_CATALOG);
  EXPECT_NE(ErrorText().find(u"show v at the same place"), String::npos) << ToUtf8(ErrorText());
}

TEST_F(SliceCatalogTest, NoticesFilesThatWereReplaced) {
  const auto object = CreateFunction(function);
  ASSERT_EQ(object->Bind(CreateArguments(function, Arguments(Write(u"a.vrt", 10, 3)))), S_OK);
  const String path = Write(u"a.vrt", 10, 2);
  ASSERT_EQ(object->Update(), S_OK);
  EXPECT_EQ(Apply(function, Arguments(path))->SliceCount(), 2);
}

// Without attributes, the range is that of the only slice. With several slices, a single one would not be sufficient.
TEST_F(SliceCatalogTest, TheOnlySliceDeterminesTheRangeOfAVariable) {
  const auto axis = [](const std::string& name, int size, const char* unit, const char* numbers) {
    return "<Dimension name=\"" + name + "\" size=\"" + std::to_string(size) + "\" indexingVariable=\"" + name +
           "\"/><Array name=\"" + name + "\"><DataType>Float64</DataType><DimensionRef ref=\"" + name + "\"/><Unit>" +
           unit + "</Unit><InlineValues>" + numbers + "</InlineValues></Array>";
  };
  const auto bind = [&](int times, const char* days, const std::string& values) {
    const String path = PathOf(times == 1 ? u"one.vrt" : u"two.vrt");
    EXPECT_EQ(WriteFile(path, "<VRTDataset><Group name=\"/\">" + axis("time", times, "days since 2020-01-01", days) +
                                  axis("lat", 1, "degrees_north", "50") + axis("lon", 3, "degrees_east", "1 2 3") +
                                  "<Array name=\"v\"><DataType>Int16</DataType><DimensionRef ref=\"time\"/>"
                                  "<DimensionRef ref=\"lat\"/><DimensionRef ref=\"lon\"/><InlineValues>" +
                                  values +
                                  "</InlineValues><NoDataValue>-9</NoDataValue><Offset>1</Offset><Scale>-2</Scale>"
                                  "</Array></Group></VRTDataset>"),
              S_OK);
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind(function, Arguments(path), dataset), S_OK) << ToUtf8(ErrorText());
    return dataset;
  };
  const auto statistics = bind(1, "0", "4 6 -9")->Statistics(0);
  ASSERT_TRUE(statistics);
  BandStatistics found;
  EXPECT_EQ(statistics->get_Values(&found), S_OK);
  EXPECT_EQ(found.minimum, -11);
  EXPECT_EQ(found.maximum, -7);
  EXPECT_EQ(found.mean, -9);
  EXPECT_FALSE(bind(2, "0 1", "4 6 -9 70 80 90")->Statistics(0));
}

// Only the pixels of the second raster are read from the source, because the thread has cached the catalog.
TEST_F(SliceCatalogTest, IsCachedByItsThread) {
  const auto threadCache = Create<IKeyedStore>("14D9A956-8D1D-48F2-A248-6228196B2612"_guid);
  threadCache->RemoveAll();
  const String path = Write(u"remembered.vrt", 10, 2);
  std::string rows[2];
  for (std::string& found : rows) {
    ComPtr<BasicRasterDataset> dataset;
    ASSERT_EQ(Bind(function, Arguments(path), dataset), S_OK);
    ExpectValues(On(dataset->FullRaster(), newYear + 1), CellsWith(100));
    ComPtr<IRasterFunction> bound;
    ComPtr<IUnknown> catalog;
    dataset.Query<IFunctionRasterDataset>()->get_Function(&bound);
    bound.Query<IMultidimensionalRasterFunctionImpl>()->get_Catalog(&catalog);
    const auto table = catalog.Query<BasicTable>();
    for (std::int64_t id = 1; id <= 2; ++id) {
      ComPtr<IRow> row;
      ASSERT_EQ(table->GetRow(id, &row), S_OK);
      for (std::int32_t i = 0; i < table->TableFields()->Count(); ++i) {
        Variant value;
        row->get_Value(i, &value);
        found +=
            value.vt == VT_UNKNOWN ? std::string(value.punkVal ? "object " : "null ") : ToUtf8(To<String>(value)) + " ";
      }
    }
  }
  EXPECT_EQ(rows[0], rows[1]);
  std::int32_t count = 0;
  threadCache->get_Count(&count);
  EXPECT_EQ(count, 1);
}

TEST_F(SliceCatalogTest, RefusesMissingFilesAndVariables) {
  ComPtr<BasicRasterDataset> none;
  EXPECT_EQ(Bind(function, Arguments(PathOf(u"none.nc")), none), E_MDIM_CATALOG);
  Named arguments = Arguments(Write(u"a.vrt", 10, 1));
  arguments.push_back({u"Variables", Variant(u"w")});
  EXPECT_LT(Bind(function, arguments, none), 0);
}

}  // namespace sliceCatalog
}  // namespace tovi::test
