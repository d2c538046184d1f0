// The bands of a function dataset, used by hosts as small datasets and as members of collections.
#include "dataset/FunctionRasterBand.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/Table.h"
#include "platform/names/Names.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

template <class I>
String TextOf(IUnknown* object, HRESULT (I::*get)(BSTR*)) {
  BString text;
  EXPECT_EQ((Query<I>(object).Get()->*get)(&text), S_OK);
  return String(text.Text());
}

class Bands : public FolderTest {
 protected:
  Bands() {
    Store(u"a.tif", {.columns = 2,
                     .rows = 1,
                     .type = rstU8,
                     .bands = {{1, 2}, {3, 4}, {5, 6}},
                     .left = 100,
                     .top = 50,
                     .cellSize = 10});
    chain = SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"a.tif")}}), u"chain.zfr");
    band = chain->Band(1);
  }
  ComPtr<BasicRasterDataset> chain;
  ComPtr<IRasterBand> band;
};

TEST_F(Bands, HaveNamesThatOpenThem) {
  chain->put_BrowseName(u"ndvi");
  EXPECT_EQ(TextOf(band, &IRasterDataset::get_CompleteName), PathOf(u"chain.zfr") + u"(Band_2)");
  EXPECT_EQ(TextOf(band, &IRasterDataset::get_Format), u"ZFR");
  ComPtr<IName> name;
  ASSERT_EQ(band.Query<IDataset>()->get_FullName(&name), S_OK);
  EXPECT_EQ(TextOf(name, &IDatasetName::get_Name), PathOf(u"chain.zfr") + u"\\Band_2");
  EXPECT_EQ(TextOf(name, &IName::get_NameString), u"Raster Band: Band_2 " + PathOf(u"chain.zfr"));
  EXPECT_EQ(TextOf(name, &IDatasetName::get_Category), u"Raster Band");

  ComPtr<IPropertySet> properties;
  EXPECT_EQ(band.Query<IDataset>()->get_PropertySet(&properties), E_FAIL);
  ASSERT_EQ(chain->SetBandProperty(c_name_BandName, 1, Variant(u"Red")), S_OK);
  ASSERT_EQ(chain->RefreshFromFunction(), S_OK);
  EXPECT_EQ(TextOf(band, &IDataset::get_Name), u"Red");
  EXPECT_EQ(TextOf(band, &IDataset::get_BrowseName), u"ndvi - Band_2");
  ASSERT_EQ(band.Query<IDataset>()->get_PropertySet(&properties), S_OK);
  EXPECT_EQ(To<String>(PropertyOf(properties, c_name_BandName)), u"Red");

  ComPtr<IUnknown> copy, opened;  // the name was saved before the band was renamed
  ASSERT_EQ(CloneThroughStream(name, copy), S_OK);
  ASSERT_EQ(copy.Query<IName>()->Open(&opened), S_OK) << ToUtf8(ErrorText());
  ComPtr<IRaster> raster;
  ASSERT_EQ(opened.Query<IRasterDataset>()->CreateDefaultRaster(&raster), S_OK);
  ExpectValues(Read(raster.Query<Raster>()), {3, 4});
}

TEST_F(Bands, AreInputsOfOtherChainsButNotOfTheirOwn) {
  SaveChain(Chain("ArithmeticFunction", {{u"Raster", Variant(band)}, {u"Raster2", 10}}), u"sum.zfr");
  ExpectValues(Read(Open(u"sum.zfr")->FullRaster()), {13, 14});
  EXPECT_EQ(chain.Query<IFunctionRasterDataset>()->Init(CreateFunction("IdentityFunction"), band), E_INVALIDARG);
}

TEST_F(Bands, ReadTheirPixelsOnTheGridOfTheDataset) {
  const auto props = band.Query<IRasterProps>();
  std::int32_t columns = 0, stillInUse = -1;
  ComPtr<IEnvelope> extent;
  EXPECT_EQ(props->get_Width(&columns), S_OK);
  EXPECT_EQ(columns, 2);
  ASSERT_EQ(band.Query<IGeoDataset>()->get_Extent(&extent), S_OK);
  EXPECT_EQ(CoordsOf(extent).xmax, 120);
  EXPECT_EQ(props->put_NoDataValue(Variant(u"none")), E_INVALIDARG);
  ASSERT_EQ(props->put_NoDataValue(Variant(3)), S_OK);

  const auto pixels = band.Query<IRawPixels>();
  ComPtr<IUnknown> cache;
  ComPtr<IPixelBlock> block;
  ASSERT_EQ(pixels->AcquireCache(&cache), S_OK);
  ASSERT_EQ(pixels->CreatePixelBlock(Make<Pnt>(2, 1), &block), S_OK);
  ASSERT_EQ(pixels->Read(Make<Pnt>(0, 0), block), S_OK);
  const auto read = block.Query<PixelBlock>();
  EXPECT_EQ(read->Bands(), 1);
  EXPECT_FALSE(read->Mask(0).IsValid(0));
  EXPECT_EQ(read->Pixels<std::uint8_t>(0)[1], 4);
  EXPECT_EQ(pixels->ReturnCache(cache, &stillInUse), S_OK);
  EXPECT_EQ(stillInUse, 0);
  EXPECT_EQ(pixels->Write(Make<Pnt>(0, 0), block), E_NOTIMPL);
  EXPECT_EQ(band.Query<IRawBlocks>(), nullptr);
}

TEST_F(Bands, TakeTheirDescriptionFromARasterInfo) {
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  const double noData[] = {-999999999.0, 6};
  info->put_NoData(MakeArray(noData));
  info->put_Statistics(2, MakeStatistics({.isValid = true, .maximum = 9}));
  const std::optional<double> expected[] = {hole, 6, 6};  // the last element also holds for all further bands
  for (const std::int32_t index : {0, 1, 2}) {
    const auto one = chain->Band(index);
    ASSERT_EQ(one.Query<IFunctionRasterBand>()->InitFromRasterInfo(info), S_OK);
    Variant value;
    VARIANT_BOOL hasStatistics = VARIANT_FALSE;
    one.Query<IRasterProps>()->get_NoDataValue(&value);
    one->get_HasStatistics(&hasStatistics);
    EXPECT_EQ(IsEmpty(value) ? hole : std::optional(To<double>(value)), expected[index]);
    EXPECT_EQ(hasStatistics == VARIANT_TRUE, index == 2);
  }
  EXPECT_EQ(band.Query<IFunctionRasterBand>()->InitFromRasterInfo(nullptr), E_INVALIDARG);
}

TEST_F(Bands, ReportTheirKind) {
  const auto kindOf = [](const ComPtr<BasicRasterDataset>& dataset) {
    std::int32_t kind = -1;
    EXPECT_EQ(dataset->Band(0).Query<IFunctionRasterBand>()->get_BandKind(&kind), S_OK);
    return kind;
  };
  EXPECT_EQ(kindOf(chain), 0);                                                   // an ordinary band
  EXPECT_EQ(kindOf(Chain("SAIFunction", {{u"Raster", PathOf(u"a.tif")}})), 33);  // slope aspect index
}

TEST_F(Bands, HaveTheColormapAndTheTableOfTheirDataset) {
  Store(u"classes.tif", {.columns = 5, .rows = 1, .type = rstS16, .bands = {{7, -2, 7, hole, 7}}});
  const auto classes = SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"classes.tif")}}), u"classes.zfr");
  EXPECT_EQ(classes->Band(0)->HasTable(nullptr), S_FALSE);
  EXPECT_EQ(chain.Query<IRasterDatasetImpl>()->BuildAttributeTable(), E_BAND_COUNT);
  ASSERT_EQ(classes.Query<IRasterDatasetImpl>()->BuildAttributeTable(), S_OK) << ToUtf8(ErrorText());
  const auto colormap = Create<IRasterColormap>(CLSID_RasterColormap);
  Variant colours = MakeArray(VT_I4, 8);
  ArrayElements<std::int32_t>(colours, VT_I4)[7] = -1;  // white for the code 7
  colormap->put_Colors(colours);
  ASSERT_EQ(classes->Band(0).Query<IRasterBandColormap>()->AlterColormap(colormap), S_OK);

  const auto opened = Open(u"classes.zfr")->Band(0);
  VARIANT_BOOL hasColormap = VARIANT_FALSE;
  opened.Query<IRasterBandColormap>()->HasColormap(&hasColormap);
  EXPECT_TRUE(hasColormap);
  ComPtr<ITable> table;
  ComPtr<ICursor> rows;
  ASSERT_EQ(opened->get_AttributeTable(&table), S_OK);
  ASSERT_EQ(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &rows), S_OK);
  std::vector<double> found;
  for (ComPtr<IRow> row; rows->Next(&row) == S_OK;)
    for (const char16_t* field : {u"Value", u"Count"}) {
      std::int32_t index = -1;
      Variant value;
      table->FindField(field, &index);
      row->get_Value(index, &value);
      found.push_back(To<double>(value));
    }
  EXPECT_EQ(found, (std::vector<double>{-2, 1, 7, 3}));
}

TEST_F(Bands, AreFoundByNameAndFormNewRasters) {
  ComPtr<IRasterBand> found;
  ASSERT_EQ(chain->get_BandByName(u"Band_2", &found), S_OK);
  EXPECT_EQ(found, band);
  EXPECT_EQ(chain->get_BandByName(u"band_2", &found), E_INVALIDARG);

  const auto raster = Make<Raster>();
  ASSERT_EQ(raster->AppendBands(chain), S_OK);
  ASSERT_EQ(raster->Add(chain->Band(2), /*index=*/0), S_OK);
  ASSERT_EQ(raster->Remove(/*index=*/2), S_OK);
  ComPtr<IEnumRasterBand> walk;
  ASSERT_EQ(raster->get_Bands(&walk), S_OK);
  String names;
  while (walk->Next(&found) == S_OK) names += TextOf(found, &IRasterBand::get_Bandname);
  EXPECT_EQ(names, u"Band_3Band_1Band_3");
  ComPtr<IDataset> saved;
  ASSERT_EQ(raster->SaveAs(u"picked.tif", Workspace(), u"TIFF", &saved), S_OK);
  ExpectValues(Read(Open(u"picked.tif")->FullRaster(), 1), {1, 2});
}

}  // namespace
}  // namespace tovi::test
