// Key properties of chains, properties of bands, and the metadata document beside the file.
#include "platform/host/documents/Metadata.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/names/Names.h"
#include "platform/toolkit/arguments/Template.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Each test starts from a file a.tif with three bands of two pixels, opened as `stored`, and from
// `chain`, an identity function that reads this file by its path. Properties are set through
// `stored` and asked through `chain`, so the tests show what passes from an input to a function
// dataset. Band numbers in calls count from 0, so Red is the name of the band with 3 and 4.
class Properties : public FolderTest {
 protected:
  // The chain is made last, when the property and the band name of its input are already set.
  Properties() {
    Store(u"a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}, {3, 4}, {5, 6}}});
    stored = Open(u"a.tif");
    EXPECT_EQ(stored->SetProperty(u"Sensor", Variant(u"file")), S_OK);
    EXPECT_EQ(stored->SetBandProperty(c_name_BandName, 1, Variant(u"Red")), S_OK);
    chain = Chain("IdentityFunction", {{u"Raster", PathOf(u"a.tif")}});
  }
  // Checks the result code as well as fetching the value. A caller that expects S_FALSE ignores
  // the value, because the property does not exist then.
  static Variant Get(BasicRasterDataset& dataset, const char16_t* name, HRESULT expected = S_OK) {
    Variant value;
    EXPECT_EQ(dataset.GetProperty(name, &value), expected);
    return value;
  }

  ComPtr<BasicRasterDataset> stored, chain;
};

TEST_F(Properties, OwnOnesOverrideThoseOfTheInput) {
  // The chain has no Sensor of its own yet, so the value comes from the file. The lower-case name
  // shows that case does not matter.
  EXPECT_EQ(To<String>(Get(*chain, u"sensor")), u"file");
  ASSERT_EQ(chain->SetProperty(u"Sensor", Variant(u"own")), S_OK);
  EXPECT_EQ(To<String>(Get(*chain, u"Sensor")), u"own");
  // Setting the property on the chain must not write through to its input.
  EXPECT_EQ(To<String>(Get(*stored, u"Sensor")), u"file");
  SaveChain(chain, u"chain.zfr");
  EXPECT_EQ(To<String>(Get(*Open(u"chain.zfr"), u"Sensor")), u"own");
  ASSERT_EQ(chain->RemoveProperty(u"Sensor"), S_OK);
  Get(*chain, u"Sensor", S_FALSE);                           // also hides that of the input
  EXPECT_EQ(To<std::int32_t>(Get(*chain, c_name_ABPP)), 8);  // bits per pixel
  const auto sum = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"a.tif")}, {u"Raster2", 0.5}});
  // The expected value follows from the pixel type of the result: a type of 4 bytes would give 32
  // bits. It need not be the 8 of the input.
  EXPECT_EQ(To<std::int32_t>(Get(*sum, c_name_ABPP)), PixelSize(sum->About().pixelType) * 8);
  EXPECT_EQ(chain->SetProperty(u"", Variant(1)), E_INVALIDARG);
}

TEST_F(Properties, NameBandsUnlessTwoNamesAreEqual) {
  const auto names = [](const ComPtr<BasicRasterDataset>& dataset) {
    std::vector<String> all;
    for (std::int32_t band = 0; band < dataset->About().bandCount; ++band) all.push_back(dataset->BandName(band));
    return all;
  };
  EXPECT_EQ(names(chain), (std::vector<String>{u"Band_1", u"Red", u"Band_3"}));
  // RED and Red differ only in case and count as equal. All bands then get their default names,
  // which count from 1, and not only the two that clash.
  stored->SetBandProperty(c_name_BandName, 2, Variant(u"RED"));
  EXPECT_EQ(names(Chain("IdentityFunction", {{u"Raster", PathOf(u"a.tif")}})),
            (std::vector<String>{u"Band_1", u"Band_2", u"Band_3"}));
  Variant value;
  // With three bands, 2 is the last valid index.
  EXPECT_EQ(chain->GetBandProperty(c_name_BandName, 3, &value), E_INVALIDARG);
}

TEST_F(Properties, BandsHaveTheirOwnNoData) {
  // Sets the value through a band object, while the tests read through the raster of the dataset.
  // The change therefore has to reach the dataset and not stay in the object.
  const auto put = [&](std::int32_t band, double value) {
    return chain->Band(band).Query<IRasterProps>()->put_NoDataValue(Variant(value));
  };
  ASSERT_EQ(put(0, 1), S_OK);
  ASSERT_EQ(put(2, 6), S_OK);
  // Band 0 contains 1 and 2 and loses the 1; band 2 contains 5 and 6 and loses the 6. Band 1 has
  // no such value and keeps both pixels.
  ExpectValues(Read(chain->FullRaster(), 0), {hole, 2});
  ExpectValues(Read(chain->FullRaster(), 1), {3, 4});
  ExpectValues(Read(chain->FullRaster(), 2), {5, hole});
  ASSERT_EQ(put(0, -999999999.0), S_OK);  // this value removes the NoData value
  ExpectValues(Read(chain->FullRaster(), 0), {1, 2});
  // Removing the value of band 0 leaves that of band 2 in place.
  ExpectValues(Read(chain->FullRaster(), 2), {5, hole});
  SaveChain(chain, u"chain.zfr");
  ExpectValues(Read(Open(u"chain.zfr")->FullRaster(), 2), {5, hole});
}

TEST_F(Properties, ACacheKeepsTheNoDataValueOfASingleBand) {
  // Both bands of the virtual raster read band 1 of a.tif, so they have the same pixels and differ
  // only in their NoData value. The relative source name is looked up beside b.vrt.
  const auto band = [](const char* number, const char* noData) {
    return std::string("<VRTRasterBand dataType='Byte' band='") + number + "'>" + noData +
           "<SimpleSource><SourceFilename relativeToVRT='1'>a.tif</SourceFilename><SourceBand>1</SourceBand>"
           "</SimpleSource></VRTRasterBand>";
  };
  const std::string xml = "<VRTDataset rasterXSize='2' rasterYSize='1'>" + band("1", "<NoDataValue>1</NoDataValue>") +
                          band("2", "") + "</VRTDataset>";
  ASSERT_EQ(WriteFile(PathOf(u"b.vrt"), xml), S_OK);
  const auto cached =
      Chain("CachedRasterFunction", {{u"Raster", PathOf(u"b.vrt")}, {u"CacheLocation", PathOf(u"cache")}});
  ASSERT_EQ(cached.Query<IFunctionRasterDataset>()->RefreshCache(), S_OK);
  ExpectValues(Read(cached->FullRaster(), 0), {hole, 2});
  // If the cache applied one NoData value to all its bands, this band would be read as a hole and
  // 2 too.
  ExpectValues(Read(cached->FullRaster(), 1), {1, 2});
}

// A raster can have only some of a dataset's bands, or bands of several datasets.
TEST_F(Properties, NoDataStaysWithItsBand) {
  // The XML text is itself opened as a dataset and has no folder, so the source needs its full
  // path. Source bands count from 1.
  const auto band = [&](int source, const char16_t* noData) {
    return u"<VRTRasterBand dataType='Byte'>" + String(noData) + u"<SimpleSource><SourceFilename>" + PathOf(u"a.tif") +
           FormatString(u"</SourceFilename><SourceBand>%d</SourceBand></SimpleSource></VRTRasterBand>", source);
  };
  ComPtr<BasicRasterDataset> mixed;
  ASSERT_EQ(
      OpenRasterDataset(u"<VRTDataset rasterXSize='2' rasterYSize='1'>" + band(1, u"<NoDataValue>4</NoDataValue>") +
                            band(2, u"") + band(3, u"<NoDataValue>5</NoDataValue>") + u"</VRTDataset>",
                        mixed),
      S_OK);
  // The NoData value 4 belongs to the first band, which does not contain it, while the second band
  // does contain a 4 and has no NoData value. If the value moved to a neighbouring band, the
  // second would become {3, hole}. Only the third band has a hole, for its own 5.
  const Values expected[] = {{1, 2}, {3, 4}, {hole, 6}};
  const auto identity = Chain("IdentityFunction", {{u"Raster", ValueOf(mixed->FullRaster())}});
  const auto buffered = Chain("BufferedRasterFunction", {{u"Raster", ValueOf(identity->FullRaster())}});
  for (const auto& dataset : {mixed, identity, buffered})
    for (const std::int32_t i : {0, 1, 2}) {
      // In a raster with a single chosen band, that band has position 0 whatever its number in the
      // dataset. A NoData value looked up by position would be that of the dataset's first band.
      const std::int32_t bands[] = {i};
      ExpectValues(Read(dataset->FullRaster(), i), expected[i]);
      ExpectValues(Read(dataset->FullRaster()->WithBands(bands)), expected[i]);
    }
  // The first band comes with the NoData value 4, and the others come from the plain file. Their 4
  // and 5 must remain pixels, although `mixed` treats a 5 in its own third band as missing.
  const auto joined = Make<Raster>();
  for (const auto& [dataset, i] : {std::pair(identity, 0), std::pair(stored, 1), std::pair(stored, 2)})
    ASSERT_EQ(joined->AppendBand(dataset->Band(i)), S_OK);
  ExpectValues(Read(joined, 1), {3, 4});
  ExpectValues(Read(joined, 2), {5, 6});
  ASSERT_EQ(identity->Band(1).Query<IRasterBandEdit2>()->ComputeStatsHistograms(/*skipX=*/1, /*skipY=*/1, Variant(),
                                                                                /*secondPass=*/VARIANT_FALSE),
            S_OK);
  BandStatistics statistics;
  ASSERT_EQ(identity->Statistics(1)->get_Values(&statistics), S_OK);
  // The band contains 3 and 4. With the NoData value 4 of the band before it, only one pixel would
  // be counted.
  EXPECT_EQ(statistics.pixelCount, 2);
}

TEST_F(Properties, ABandObjectStaysValidUntilTheDatasetHasFewerBands) {
  const auto band = chain->Band(2);
  // The same object is used for both calls, and the second value replaces the first: the 5 is a
  // pixel again and the 6 becomes the hole.
  for (const double noData : {5, 6}) ASSERT_EQ(band.Query<IRasterProps>()->put_NoDataValue(Variant(noData)), S_OK);
  ExpectValues(Read(chain->FullRaster(), 2), {5, hole});
  const auto cell = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}});
  // The dataset now has a single band, so the object for band 2 no longer refers to anything. It
  // has to report an error instead of reading past the end.
  ASSERT_EQ(chain.Query<IFunctionRasterDataset>()->Init(CreateFunction("IdentityFunction"), cell->Identity()), S_OK);
  BString name;
  EXPECT_EQ(band->get_Bandname(&name), E_FAIL);
}

TEST_F(Properties, AreInTheMetadata) {
  const auto sum = Chain("ArithmeticFunction", {{u"Raster", ValueOf(chain->FullRaster())}, {u"Raster2", 2.5}});
  // Characters that an XML element name cannot contain become underscores. The space and the
  // opening parenthesis give two in a row, and the closing one gives the last: Sensor_Name__1_.
  sum->SetProperty(u"Sensor Name (1)", Variant(u"A < B"));
  // XML 1.0 does not allow the character U+0001, so it is left out of the document; the tab is
  // allowed and stays.
  sum->SetProperty(u"Tag", Variant(u"a\u0001\tb"));
  sum->SetProperty(u"1/a:b", Variant(7));  // would be a path in XML
  const auto saved = SaveChain(sum, u"chain.zfr");
  for (int i = 0; i < 2; ++i) ASSERT_EQ(saved->Synchronize(), S_OK);  // the second time, entries are replaced
  ComPtr<IMetadataDocument> document;
  ASSERT_EQ(saved->get_Metadata(&document), S_OK);
  // A path that does not exist gives an empty text, which is how the tests find the end of a list.
  const auto text = [&](const char16_t* path) {
    Variant value;
    document->GetValue((u"Tovi/DataProperties/RasterProperties/" + String(path)).c_str(), &value);
    return To<String>(value);
  };
  EXPECT_EQ(text(u"Properties/Sensor_Name__1_"), u"A < B");
  // Functions are numbered from 1, starting with the one that produces the result and going on to
  // its inputs.
  EXPECT_EQ(text(u"Functions/Function[1]/Name"), u"Arithmetic Function");
  // An input that is itself a function is written as the name of that function's output, while a
  // file is written as its path.
  EXPECT_EQ(text(u"Functions/Function[1]/Arguments/Raster"), u"IdentityFunction.OutputRaster");
  EXPECT_EQ(text(u"Functions/Function[1]/Arguments/Raster2"), u"2.5");
  EXPECT_EQ(text(u"Functions/Function[2]/Name"), u"Identity Function");
  EXPECT_EQ(text(u"Functions/Function[2]/Arguments/Raster"), PathOf(u"a.tif"));
  // The chain has two functions. A third entry would mean that the second call of Synchronize had
  // appended to the list.
  EXPECT_EQ(text(u"Functions/Function[3]/Name"), u"");
  const std::string xml = BytesOf(u"chain.zfr.xml");
  // The slash and the colon become underscores, and one more is put in front, since an element
  // name cannot start with a digit.
  EXPECT_NE(xml.find("<_1_a_b>7</_1_a_b>"), xml.npos) << xml;
  EXPECT_NE(xml.find("<Tag>a\tb</Tag>"), xml.npos) << xml;
}

TEST_F(Properties, ListTheEntriesOfAColormap) {
  const String classes = Store(u"classes.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{1}}});
  const auto coloured =
      Chain("ColormapFunction", {{u"Raster", classes}, {u"Colormap", MakeColormap({0, 0x01000002, 0xFFFFFFFF})}});
  const auto saved = SaveChain(coloured, u"coloured.zfr");
  ASSERT_EQ(saved->Synchronize(), S_OK);
  ComPtr<IMetadataDocument> document;
  ASSERT_EQ(saved->get_Metadata(&document), S_OK);
  Variant text;
  document->GetValue(u"Tovi/DataProperties/RasterProperties/Functions/Function[1]/Arguments/Colormap", &text);
  // Entries are written as signed 32-bit numbers: 0x01000002 is 16777216 + 2, and 0xFFFFFFFF is
  // -1.
  EXPECT_EQ(To<String>(text), u"0 16777218 -1");
}

TEST_F(Properties, NameTheFunctionsInsideTemplates) {
  // Returns the template as a function, so that it can be the raster argument of another template.
  const auto makeTemplate = [](const Variant& raster, double added) {
    const auto made = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    made->put_Function(CreateFunction("ArithmeticFunction"));
    made->put_Arguments(CreateArguments("ArithmeticFunction", {{u"Raster", raster}, {u"Raster2", added}}));
    made.Query<IRasterFunction>()->put_Name(u"Sum");
    return made.Query<IRasterFunction>();
  };
  ComPtr<BasicRasterDataset> sum;
  // The outer template adds 100 to the result of the inner one, which adds 10 to the file. The
  // property set is empty because the templates bring their own arguments.
  ASSERT_EQ(MakeFunctionDataset(makeTemplate(Variant(makeTemplate(PathOf(u"a.tif"), 10)), 100), MakePropertySet(), sum),
            S_OK);
  const auto saved = SaveChain(sum, u"sum.zfr");
  ASSERT_EQ(saved->Synchronize(), S_OK);
  ComPtr<IMetadataDocument> document;
  ASSERT_EQ(saved->get_Metadata(&document), S_OK);
  // The outer template comes first under its own name and without a value for Raster2. The
  // functions inside follow, from the last applied to the first. The inner template has no entry
  // of its own, and the empty pair shows that the list ends after three.
  const std::pair<const char16_t*, const char16_t*> expected[] = {
      {u"Sum", u""}, {u"Arithmetic Function", u"100"}, {u"Arithmetic Function", u"10"}, {u"", u""}};
  int position = 0;
  for (const auto& [name, added] : expected) {
    const String path = FormatString(u"Tovi/DataProperties/RasterProperties/Functions/Function[%ld]/", ++position);
    Variant values[2];
    document->GetValue((path + u"Name").c_str(), &values[0]);
    document->GetValue((path + u"Arguments/Raster2").c_str(), &values[1]);
    EXPECT_EQ(To<String>(values[0]), name);
    EXPECT_EQ(To<String>(values[1]), added);
  }
}

}  // namespace
}  // namespace tovi::test
