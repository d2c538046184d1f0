// Items of files that contain several rasters: "file.tif\2" is the second raster, "file.tif\container" all of them, and
// "file.tif\Name" the result of a registered template.
#include <fstream>

#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Template.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// The tests expect the pages {1, 2}, {11, 12} and {21, 22}, so the values of a pixel pair tell
// which item was opened.
class Products : public FolderTest {
 protected:
  Products() { StorePages(u"data/pages.tif", 1); }
  // Writes three pages: one with this value and the next, then two with 10 and 20 added.
  void StorePages(TextView name, double value) const {
    const auto page = [](double first) {
      return Picture{.columns = 2, .rows = 1, .type = rstU8, .bands = {{first, first + 1}}};
    };
    // The first page creates the file, and replaces an earlier one of that name. The others are
    // written to page.tif, which is reused, and then appended.
    const std::string pages = ToNative(Store(name, page(value)));
    for (const double more : {10, 20}) {
      const std::string next = ToNative(Store(u"page.tif", page(value + more)));
      // Needs the gdal_translate program on the search path. The option makes it add a page
      // instead of replacing the file, so the order of the loop is the order of the items.
      EXPECT_EQ(std::system(("gdal_translate -q -co APPEND_SUBDATASET=YES " + next + " " + pages).c_str()), 0);
    }
  }
  // Opens the item by the path of the function dataset class, not through Open. A failure is
  // reported but doesn't stop the test, and the dataset is returned anyway.
  ComPtr<BasicRasterDataset> OpenProduct(const char16_t* item) const {
    const auto dataset = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
    EXPECT_EQ(dataset->OpenFromPath((PathOf(u"data/pages.tif\\") + item).c_str()), S_OK) << ToUtf8(ErrorText());
    return dataset;
  }
};

TEST_F(Products, HaveItemsThatOpenByTheirPath) {
  ExpectValues(Read(Open(u"data/pages.tif\\2")->FullRaster()), {11, 12});
  ExpectValues(Read(OpenProduct(u"3")->FullRaster()), {21, 22});
  ComPtr<BasicRasterDataset> none;
  EXPECT_EQ(OpenRasterDataset(PathOf(u"data/pages.tif\\9"), none), E_INVALIDARG);
  const auto dataset = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  // This class demands an item: the plain file and an empty item fail just like a number that is
  // too high or a missing file.
  for (const char16_t* wrong : {u"data/pages.tif", u"data/pages.tif\\", u"data/pages.tif\\9", u"data/none.tif\\2"})
    EXPECT_LT(dataset->OpenFromPath(PathOf(wrong).c_str()), 0) << ToUtf8(wrong);
}

TEST_F(Products, AreContainersOfTheirItems) {
  const auto whole = OpenProduct(u"container");
  const auto container = whole.Query<IRasterDatasetContainer>();
  ASSERT_NE(container, nullptr);
  std::int32_t count = 0;
  container->get_ItemCount(&count);
  ASSERT_EQ(count, 3);
  BString text;
  // Indices start at 0 but the item names at 1, so index 1 belongs to the item "2".
  EXPECT_EQ(container->get_ItemPath(1, &text), S_OK);
  EXPECT_EQ(text.Text(), PathOf(u"data/pages.tif\\2"));
  EXPECT_EQ(container->get_ItemName(3, &text), E_FAIL);  // items are counted from 0
  ComPtr<IRasterDataset> item;
  ASSERT_EQ(container->OpenItemByName(u"3", &item), S_OK);
  ExpectValues(Read(item.Query<BasicRasterDataset>()->FullRaster()), {21, 22});
  // A single page offers no container interface, and further down its subsets succeed with a null
  // enumerator instead of an empty one.
  EXPECT_EQ(item.Query<IRasterDatasetContainer>(), nullptr);
  ComPtr<IEnumDataset> subsets;
  ComPtr<IDataset> subset;
  ASSERT_EQ(whole->get_Subsets(&subsets), S_OK);
  for (const double first : {1, 11, 21}) {
    ASSERT_EQ(subsets->Next(&subset), S_OK);
    ExpectValues(Read(subset.Query<BasicRasterDataset>()->FullRaster()), {first, first + 1});
  }
  EXPECT_EQ(subsets->Next(&subset), S_FALSE);
  EXPECT_EQ(item.Query<IDataset>()->get_Subsets(&subsets), S_OK);
  EXPECT_EQ(subsets, nullptr);
  EXPECT_EQ(container->OpenItemByName(u"4", &item), E_INVALIDARG);
  whole->get_Category(&text);
  EXPECT_EQ(text.Text(), u"Raster Product");
  // The container interface obtained before closing must work again after reopening, with the same
  // items.
  ASSERT_EQ(whole.Query<IRasterDataset4>()->Close(), S_OK);
  ASSERT_EQ(whole.Query<IRasterDataset4>()->Reopen(), S_OK);
  EXPECT_EQ(container->get_ItemCount(&count), S_OK);
  EXPECT_EQ(count, 3);
}

// One variable could be opened directly as a raster, yet the item must still give a container with
// one entry. The capital letter here, against "container" above, shows that both spellings are
// accepted.
TEST_F(Products, ACubeWithOneVariableIsAContainer) {
  Store(u"data/cube.nc", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{5, 6}}});
  const auto whole = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  ASSERT_EQ(whole->OpenFromPath(PathOf(u"data/cube.nc\\Container").c_str()), S_OK) << ToUtf8(ErrorText());
  ComPtr<IRasterDataset> item;
  ASSERT_EQ(whole.Query<IRasterDatasetContainer>()->OpenItem(0, &item), S_OK) << ToUtf8(ErrorText());
  ExpectValues(Read(item.Query<BasicRasterDataset>()->FullRaster()), {5, 6});
}

TEST_F(Products, StatisticsOfAContainerAreStoredWithItsRasters) {
  // For comparison, an ordinary chain over the same file: its statistics must not end up with the
  // raster itself.
  const auto plain = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/pages.tif")}});
  ASSERT_EQ(plain.Query<IRasterDatasetEdit>()->ComputeStatistics(/*level=*/0), S_OK);
  EXPECT_EQ(Open(u"data/pages.tif")->Statistics(0), nullptr);
  // Through the container they do reach the rasters. The first page holds 1 and 2, which gives the
  // mean 1.5.
  ASSERT_EQ(OpenProduct(u"container").Query<IRasterDatasetEdit>()->ComputeStatistics(/*level=*/0), S_OK);
  const auto statistics = Open(u"data/pages.tif")->Statistics(0);
  BandStatistics values;
  ASSERT_NE(statistics, nullptr);
  ASSERT_EQ(statistics->get_Values(&values), S_OK);
  EXPECT_EQ(values.mean, 1.5);
}

TEST_F(Products, KeepStatisticsAndNoDataInASideFile) {
  const std::string before = BytesOf(u"data/pages.tif");
  // Each step opens the product anew, so what one step stored must be found on disk by the next.
  ASSERT_EQ(OpenProduct(u"2").Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK)
      << ToUtf8(ErrorText());
  EXPECT_EQ(BytesOf(u"data/pages.tif"), before);
  // The name of the side file is the item, an underscore and the file name without its extension,
  // in the same folder.
  EXPECT_TRUE(FileExists(PathOf(u"data/2_pages.zfrx")));
  BandStatistics statistics;
  ASSERT_EQ(OpenProduct(u"2")->Statistics(0)->get_Values(&statistics), S_OK);
  EXPECT_EQ(statistics.mean, 11.5);
  // The side file belongs to one item, so the third page stays without statistics.
  EXPECT_EQ(OpenProduct(u"3")->Statistics(0), nullptr);

  ASSERT_EQ(OpenProduct(u"2").Query<IRasterDatasetEdit3>()->DeleteStatsHistograms(), S_OK);
  EXPECT_EQ(OpenProduct(u"2")->Statistics(0), nullptr);
  // The value 11 is the first pixel of the second page, so that pixel becomes a hole. This too
  // must go to the side file and leave the raster's bytes alone.
  ASSERT_EQ(OpenProduct(u"2")->Band(0).Query<IRasterProps>()->put_NoDataValue(Variant(11)), S_OK);
  ExpectValues(Read(OpenProduct(u"2")->FullRaster()), {hole, 12});
  EXPECT_EQ(BytesOf(u"data/pages.tif"), before);

  // A file that differs only in its extension is another product.
  StorePages(u"data/pages.tiff", 100);
  const auto other = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  ASSERT_EQ(other->OpenFromPath(PathOf(u"data/pages.tiff\\2").c_str()), S_OK);
  ExpectValues(Read(other->FullRaster()), {110, 111});
  ASSERT_EQ(other.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK) << ToUtf8(ErrorText());
  // Storing statistics for the second product must not overwrite the side file of the first, which
  // still holds its NoData value.
  ExpectValues(Read(OpenProduct(u"2")->FullRaster()), {hole, 12});
  ASSERT_EQ(other->OpenFromPath(PathOf(u"data/pages.tiff\\2").c_str()), S_OK);
  EXPECT_NE(other->Statistics(0), nullptr);
}

TEST_F(Products, TheNameOfATemplateCannotMoveTheirSideFileToAnotherFolder) {
  ComPtr<IRasterFunctionTemplate> chain;
  ASSERT_EQ(
      LoadRasterFunction(uR"({"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "$$"}})", chain),
      S_OK);
  ComPtr<BasicRasterDataset> shown;
  ASSERT_EQ(
      MakeFunctionDataset(chain.Query<IRasterFunction>(), MakeRasterDatasetName(PathOf(u"data/pages.tif")), shown),
      S_OK);
  // The chain is saved under the name of the side file for the item "T", so opening that item
  // finds it along with this property. Were the property used to build the name when saving, the
  // statistics would go to out_pages.zfrx one folder up.
  shown->SetProperty(u"ParentTemplate", Variant(u"..\\out"));
  SaveChain(shown, u"data/T_pages.zfrx");
  ASSERT_EQ(OpenProduct(u"T").Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK)
      << ToUtf8(ErrorText());
  EXPECT_FALSE(FileExists(PathOf(u"out_pages.zfrx")));
}

TEST_F(Products, AreFoundAfterTheirFileMovedWithTheChain) {
  // The relative path starts from the current directory, so neither form is still right once the
  // folder has moved.
  const String full = PathOf(u"data/pages.tif"), relative = RelativePath(full, FullPath(u"."));
  for (const String& file : {full, relative}) {
    SaveChain(Chain("ArithmeticFunction", {{u"Raster", file + u"\\2"}, {u"Raster2", 100}}), u"data/sum.zfr");
    // Moves the chain and its raster together. The raster must then be found by its place beside
    // the chain, and 11 + 100 gives 111.
    std::filesystem::rename(ToNative(PathOf(u"data")), ToNative(PathOf(u"moved")));
    ExpectValues(Read(Open(u"moved/sum.zfr")->FullRaster()), {111, 112});
    // Moves the folder back, because the next round saves and reads under the first name.
    std::filesystem::rename(ToNative(PathOf(u"moved")), ToNative(PathOf(u"data")));
  }
}

TEST_F(Products, AreListedAndCopiedWithAChainThatReadsThem) {
  const auto chain = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"data/pages.tif\\2")}, {u"Raster2", 100}});
  ComPtr<IStringArray> files;
  ASSERT_EQ(chain.Query<IRasterDatasetInfo>()->get_FileList(&files), S_OK);
  // The list holds the file that must be present, without the item after the backslash.
  EXPECT_EQ(ElementsOf(files), std::vector{PathOf(u"data/pages.tif")});
  ComPtr<IDataset> copy;
  ASSERT_EQ(chain->Copy(u"copy", Workspace(u"out"), &copy), S_OK);
  // Deletes the source, so the copy can be read only if it brought the pages along and still
  // selects the second one.
  std::filesystem::remove_all(ToNative(PathOf(u"data")));
  const auto opened = Open(u"out/copy.zfr");
  ASSERT_NE(opened, nullptr);
  ExpectValues(Read(opened->FullRaster()), {111, 112});
}

TEST_F(Products, AreFoundBesideATemplate) {
  // The path has no folder and must be resolved against that of the template. The doubled
  // backslash is JSON's escape for a single one.
  std::ofstream(ToNative(PathOf(u"data/second.json")))
      << R"({"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "pages.tif\\2"}})";
  ComPtr<IRasterFunctionTemplate> chain;
  ASSERT_EQ(LoadRasterFunction(PathOf(u"data/second.json"), chain), S_OK);
  ComPtr<BasicRasterDataset> dataset;
  // The arguments stay empty because the template names its raster itself.
  const auto values = Create<IUnknown>(CLSID_RasterFunctionTemplateArguments);
  ASSERT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), values, dataset), S_OK) << ToUtf8(ErrorText());
  ExpectValues(Read(dataset->FullRaster()), {11, 12});
}

// A signature is used to open a file, but never saved or shown.
TEST_F(Products, SignaturesAreNotStored) {
  const String path = u"/vsiaz/store/scene.tif?sv=1&sig=hidden";
  // The name that is saved and the error text after a failed opening are two ways by which the
  // signature could get out, so both are searched for it.
  EXPECT_EQ(Saved(MakeRasterDatasetName(path)).find("hidden"), std::string::npos);
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_LT(OpenRasterDataset(path, dataset), 0);
  EXPECT_EQ(ErrorText().find(u"hidden"), String::npos) << ToUtf8(ErrorText());
}

TEST_F(Products, OnlyTheSignatureIsTakenFromAnAddress) {
  // Each pair holds the given address and the one that must remain. The parameters of the
  // signature go, wherever they stand, while a variable after the address, the quotes and other
  // parameters such as the snapshot stay. An address without a signature is unchanged.
  const std::pair<String, String> cases[] = {
      {u"https://store.invalid/a/b.nc?sv=1&sig=hidden\\wind", u"https://store.invalid/a/b.nc\\wind"},
      {u"NETCDF:\"https://store.invalid/a/b.nc?sig=hidden&sv=1\":wind",
       u"NETCDF:\"https://store.invalid/a/b.nc\":wind"},
      {u"https://store.invalid/a/c.tif?snapshot=5&sv=1&sig=hidden", u"https://store.invalid/a/c.tif?snapshot=5"},
      {u"https://service.invalid/map?layer=2", u"https://service.invalid/map?layer=2"}};
  for (const auto& [given, kept] : cases) {
    BString text;
    MakeRasterDatasetName(given)->get_NameString(&text);
    EXPECT_EQ(text.Text(), kept);
  }
}

TEST_F(Products, CanHaveRegisteredTemplatesAsItems) {
  ComPtr<IRasterFunctionTemplate> chain;
  ASSERT_EQ(
      LoadRasterFunction(
          uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "$$", "Raster2": 100}})", chain),
      S_OK);
  const auto mapper = Create<IRasterJSONTypeMapper>(CLSID_RasterJSONTypeMapper);
  mapper->Register(u"Raised", chain);
  const auto raised = OpenProduct(u"Raised");
  // Clearing the registration after opening shows that the open dataset no longer depends on it.
  // The template adds 100 to the first page, hence {101, 102}.
  mapper->Clear();
  ExpectValues(Read(raised->FullRaster()), {101, 102});
  BString shown;
  raised->get_BrowseName(&shown);
  EXPECT_EQ(shown.Text(), u"Raised_pages");
  EXPECT_EQ(To<String>(raised->FullRaster()->Property(u"ParentTemplate")), u"Raised");
  EXPECT_EQ(To<String>(raised->FullRaster()->Property(u"CatalogPath")), PathOf(u"data/pages.tif\\Raised"));
  // From now on, the side file contains the template.
  ASSERT_EQ(raised.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK) << ToUtf8(ErrorText());
  // The template is no longer registered, so this opening works only through the side file.
  ExpectValues(Read(OpenProduct(u"Raised")->FullRaster()), {101, 102});

  const auto dataset = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  EXPECT_EQ(dataset->OpenFromPath(PathOf(u"data/pages.tif\\Unknown").c_str()), E_INVALIDARG);
  EXPECT_EQ(dataset->OpenFromPath(PathOf(u"data/none.tif\\Raised").c_str()), E_INVALIDARG);
  // This word marks items of STAC catalogs.
  ASSERT_EQ(dataset->OpenFromPath((u"StacItemHref=" + PathOf(u"data/pages.tif\\2")).c_str()), S_OK)
      << ToUtf8(ErrorText());
  ExpectValues(Read(dataset->FullRaster()), {11, 12});
}

// An item with this name takes too long to read as a whole, so it has no statistics of its own.
TEST_F(Products, StatisticsOfAPansharpenedItemAreStoredWithItsRasters) {
  ComPtr<IRasterFunctionTemplate> chain;
  ASSERT_EQ(
      LoadRasterFunction(
          uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "$$", "Raster2": 1}})", chain),
      S_OK);
  const auto mapper = Create<IRasterJSONTypeMapper>(CLSID_RasterJSONTypeMapper);
  // The template only adds 1, so it is the name and not the function that leads to the special
  // treatment.
  mapper->Register(u"panSharpen", chain);
  const auto item = OpenProduct(u"panSharpen");
  mapper->Clear();
  ASSERT_EQ(item.Query<IRasterDatasetEdit3>()->ComputeStatsHistograms(/*skipX=*/1, /*skipY=*/1, /*ignored=*/Variant(),
                                                                      /*secondPass=*/VARIANT_TRUE),
            S_OK);
  EXPECT_EQ(item->Statistics(0), nullptr);
  // The side file is written even though the item itself has no statistics. They are found with
  // the raster instead.
  EXPECT_TRUE(FileExists(PathOf(u"data/panSharpen_pages.zfrx")));
  EXPECT_NE(Open(u"data/pages.tif")->Statistics(0), nullptr);
}

TEST_F(Products, AreNotContainersWhileTheyAreClosed) {
  const auto whole = OpenProduct(u"Container");
  // The interface depends on the state of the dataset: while it is closed, the query gives null
  // and the category is that of a plain raster. Reopening brings the interface back.
  ASSERT_EQ(whole.Query<IRasterDataset4>()->Close(), S_OK);
  BString category;
  whole->get_Category(&category);
  EXPECT_EQ(category.Text(), u"Raster Dataset");
  EXPECT_EQ(whole.Query<IRasterDatasetContainer>(), nullptr);
  ASSERT_EQ(whole.Query<IRasterDataset4>()->Reopen(), S_OK);
  EXPECT_NE(whole.Query<IRasterDatasetContainer>(), nullptr);
}

TEST_F(Products, TheirNamesListTheirItems) {
  ComPtr<IName> whole, item;
  ComPtr<IEnumDatasetName> names;
  OpenProduct(u"Container")->get_FullName(&whole);
  OpenProduct(u"2")->get_FullName(&item);
  // S_FALSE says that a single page has no subsets, in contrast to the whole file.
  EXPECT_EQ(item.Query<IDatasetName>()->get_SubsetNames(&names), S_FALSE);
  // The name of the container and that of the plain file must list the same three items in page
  // order, and each listed name must open the right page.
  for (const auto& name : {whole, MakeRasterDatasetName(PathOf(u"data/pages.tif"))}) {
    ASSERT_EQ(name.Query<IDatasetName>()->get_SubsetNames(&names), S_OK);
    ComPtr<IDatasetName> next;
    for (const double first : {1, 11, 21}) {
      ComPtr<IUnknown> opened;
      ASSERT_EQ(names->Next(&next), S_OK);
      ASSERT_EQ(next.Query<IName>()->Open(&opened), S_OK);
      ExpectValues(Read(opened.Query<BasicRasterDataset>()->FullRaster()), {first, first + 1});
    }
    EXPECT_EQ(names->Next(&next), S_FALSE);
  }
}

}  // namespace
}  // namespace tovi::test
