#include "functions/collections/RastersetFunction.h"
#include "functions/collections/RastersetFunctionArguments.h"
#include "platform/host/documents/Json.h"
#include "platform/host/tables/Attachments.h"
#include "platform/runtime/Files.h"
#include "tests/Folders.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace {

ComPtr<Raster> Pixel(double value) {
  return MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{value}}, .reference = "EPSG:32633"});
}

// Returns a line for each item with its first pixel and its properties, like "1 http://a/1 north".
std::string Walk(const ComPtr<IRastersetFunction>& set) {
  std::string lines;
  ComPtr<IPropertySet> about;
  ComPtr<IRasterDataset> item;
  while (set->Next(&about, &item) == S_OK) {
    const Values values = Read(item.Query<BasicRasterDataset>()->FullRaster());
    lines += std::to_string(static_cast<int>(values[0].value_or(-1)));
    for (const char16_t* name : {u"ImageURI", u"Name", u"Place"})
      if (const Variant value = PropertyOf(about, name); !IsEmpty(value)) lines += " " + ToUtf8(To<String>(value));
    lines += "\n";
  }
  return lines;
}

ComPtr<IRastersetFunction> BindSet(const Named& values) {
  const auto function = CreateFunction("RastersetFunction");
  EXPECT_EQ(function->Bind(CreateArguments("RastersetFunction", values)), S_OK) << ToUtf8(ErrorText());
  return function.Query<IRastersetFunction>();
}

TEST(RastersetTest, WalksTheRowsOfACatalog) {
  const auto catalog = MakeCatalog({{Pixel(1), {{u"Place", u"north"}, {u"Name", u"first"}}},
                                    {Pixel(2), {{u"Place", u"south"}, {u"Name", u"second"}}}});
  const auto set = BindSet({{u"Rasterset", ValueOf(catalog)},
                            {u"AttributeName", u"place"},
                            {u"ImageURI", u"https://host/images?token=secret"}});
  std::int32_t count = 0;
  EXPECT_EQ(set->get_Count(&count), S_OK);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(Walk(set), "2 https://host/images/2 second south\n");  // Bind has already consumed the first item
  EXPECT_EQ(set->Reset(), S_OK);
  EXPECT_EQ(Walk(set), "1 https://host/images/1 first north\n2 https://host/images/2 second south\n");

  const auto selected = BindSet(
      {{u"Rasterset", ValueOf(catalog)},
       {u"ImageURI", u"images"},
       {u"QueryFilter", Variant(static_cast<IQueryFilter*>(MakeQueryFilter({.whereClause = u"Place = 'south'"})))}});
  selected->Reset();
  EXPECT_EQ(Walk(selected), "2 images/RASTER.OBJECTID=2 second\n");  // not a URL of the web
  ExpectConsistentReads(Apply("RastersetFunction", {{u"Rasterset", ValueOf(MakeRandomRasterWithHoles())}}));

  // Each item is processed, here by a template in JSON.
  const Variant tenfold(ParseJSONObject(
      uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "$$", "Raster2": 10, "Operation": 3}})"));
  const Named processed{{u"Rasterset", ValueOf(catalog)}, {u"ImageURI", u"images"}, {u"ProcessingFunction", tenfold}};
  ExpectValues(Read(Apply("RastersetFunction", processed)), {10});
  EXPECT_EQ(Walk(BindSet(processed)), "20 images/RASTER.OBJECTID=2 second\n");
}

TEST(RastersetTest, ArgumentsSayWhatIsMissing) {
  const auto arguments = CreateArguments("RastersetFunction", {}).Query<IRastersetFunctionArguments>();
  ComPtr<IRasterFunction> function;
  ComPtr<IQueryFilter> filter;
  std::int16_t imageSpace = 7;
  BString name;
  EXPECT_EQ(arguments->get_ProcessingFunction(&function), S_FALSE);
  EXPECT_EQ(arguments->get_QueryFilter(&filter), S_FALSE);
  EXPECT_EQ(arguments->get_ImageSpace(&imageSpace), S_OK);
  EXPECT_EQ(imageSpace, 0);
  EXPECT_GE(arguments->get_AttributeName(&name), 0);
  EXPECT_EQ(name.Get(), nullptr);
  arguments->put_ProcessingFunction(MakePropertySet().Query<IUnknown>());
  EXPECT_EQ(arguments->get_ProcessingFunction(&function), E_NOINTERFACE);
  arguments->put_QueryFilter(ParseJSONObject(uR"({"WhereClause": "A = 1"})").Query<IUnknown>());
  ASSERT_EQ(arguments->get_QueryFilter(&filter), S_OK);
  filter->get_WhereClause(&name);
  EXPECT_EQ(name.Text(), u"A = 1");
  Variant stored;
  arguments->put_ImageSpace(-1);
  arguments.Query<IRasterFunctionArguments>()->GetValue(u"ImageSpace", &stored);
  EXPECT_EQ(stored.vt, VT_I2);
}

// If a row has no raster, its attached images are used.
TEST(RastersetTest, RowsMayHaveAttachments) {
  const ComPtr<Raster> pixel = Pixel(1);
  const auto catalog =
      MakeCatalog({{pixel}, {nullptr, {}, MakePolygon(WKSEnvelope{0, 0, 4, 4}, pixel->view.grid.reference)}});
  ComPtr<IAttachmentManager> manager;
  ASSERT_EQ(catalog.Query<IAttachmentTable>()->get_AttachmentManager(&manager), S_OK);
  for (const int value : {7, 8}) {
    const std::string text = "P5 1 1 255\n" + std::string(1, static_cast<char>(value));
    Variant bytes = MakeArray(VT_UI1, text.size());
    std::ranges::copy(text, ArrayElements<std::uint8_t>(bytes, VT_UI1).begin());
    const String name = u"photo" + NumberToText(std::int64_t{value}) + u".pgm";
    ASSERT_EQ(manager->AddAttachment(2, name.c_str(), u"image/x-portable-graymap", bytes, nullptr), S_OK);
  }
  const auto set = BindSet({{u"Rasterset", ValueOf(catalog)}, {u"ImageURI", u"https://host/FeatureServer/0"}});
  std::int32_t count = 0;
  EXPECT_EQ(set->get_Count(&count), S_OK);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(Walk(set),
            "7 https://host/FeatureServer/0/2/attachments/1\n8 https://host/FeatureServer/0/2/attachments/2\n");
}

using RastersetFolderTest = FolderTest;

TEST_F(RastersetFolderTest, WalksAListOfPaths) {
  const String paths[] = {Store(u"a.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{97}}}),
                          Store(u"b.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{98}}})};
  const auto set = BindSet({{u"Rasterset", Variant(MakeStringArray(paths))}});
  EXPECT_EQ(Walk(set), "97 " + ToUtf8(paths[0]) + " a\n98 " + ToUtf8(paths[1]) + " b\n");
  // A single path is a raster for display, but not a set of items.
  EXPECT_EQ(Walk(BindSet({{u"Rasterset", Variant(paths[0])}})), "");
}

}  // namespace
}  // namespace tovi::test
