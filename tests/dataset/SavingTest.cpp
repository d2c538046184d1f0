// Hosts that store function datasets: saving, loading, copying and exporting them, and working with their names. Files
// with the extensions zfr, zmd and zfrx contain a chain. A .zfrx file is the sidecar file of a product.
#include <fstream>

#include "platform/host/datasets/SaveAs.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/tables/MemoryWorkspace.h"
#include "platform/toolkit/chains/CopyRelocation.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/chains/FunctionDatasetFiles.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Tests begin with a file data/a.tif that contains 1 and 2. Sum() is a chain that adds 10.
class SavedFunctionDataset : public FolderTest {
 protected:
  SavedFunctionDataset() { StorePixels(u"data/a.tif", 1); }
  // The second pixel is one more than the first, so the pixels that a test reads show which file
  // they came from. Returns the full path of the file.
  String StorePixels(TextView name, double first) const { return Store(name, {2, 1, rstU8, {{first, first + 1}}}); }
  // The raster can be a path or a name object. No operation is given, and the function then adds.
  Named SumOf(const Variant& raster) const { return {{u"Raster", raster}, {u"Raster2", 10}}; }
  // Makes a new chain at each call, so a test can change one and still compare it with another.
  ComPtr<BasicRasterDataset> Sum() const { return Chain("ArithmeticFunction", SumOf(PathOf(u"data/a.tif"))); }
};

// Accepts any interface of a dataset, because copies arrive as IDataset and opened names as
// IUnknown.
Values PixelsOf(IUnknown* dataset) { return Read(Query<BasicRasterDataset>(dataset)->FullRaster()); }

// Lists the paths of the data that a dataset refers to. The tests of copies use it to see where
// the data went.
std::vector<String> PathsOf(IUnknown* dataset) {
  ComPtr<IStringArray> paths;
  EXPECT_EQ(Query<IItemPaths>(dataset)->GetPaths(&paths), S_OK);
  return ElementsOf(paths);
}

// The name can be stored or changed apart from the dataset, and opening it gives a dataset again.
ComPtr<IName> NameOf(const ComPtr<BasicRasterDataset>& dataset) {
  ComPtr<IName> name;
  EXPECT_EQ(dataset->get_FullName(&name), S_OK);
  return name;
}

// ---- copies

TEST_F(SavedFunctionDataset, ACopyDoesNotReadADifferentFileAtThePathOfItsData) {
  // This is the path where a copy into `out` would put a.tif. A file with other pixels is placed
  // there before copying, so that the copy finds the path taken.
  const String place = JoinPath(GetNewPath(PathOf(u"out"), PathOf(u"data/a.tif")), u"a.tif");
  MakeFolder(FolderOf(place));
  ASSERT_EQ(CopyFile(StorePixels(u"other.tif", 50), place), S_OK);
  ComPtr<IDataset> copy;
  ASSERT_EQ(Sum()->Copy(u"copy", Workspace(u"out"), &copy), S_OK);
  // The chain gives 1 + 10 and 2 + 10. If the copy read the file that was already there, the
  // result would be 60 and 61.
  ExpectValues(PixelsOf(copy), {11, 12});
  // The file at that path must not be overwritten either.
  ExpectValues(Read(Chain("IdentityFunction", {{u"Raster", place}})->FullRaster()), {50, 51});
  // A file with the same bytes is reused.
  ASSERT_EQ(CopyFile(PathOf(u"data/a.tif"), place), S_OK);
  ASSERT_EQ(Sum()->Copy(u"second", Workspace(u"out"), &copy), S_OK);
  // The data now match, so the copy refers to this very path and not to another one made to avoid
  // a clash.
  EXPECT_EQ(PathsOf(copy), std::vector{place});
}

TEST_F(SavedFunctionDataset, ACopyNeitherReplacesNorUsesASideFileThatIsAlreadyThere) {
  // Makes the side file in which GDAL keeps the scale of a band.
  const auto scaledBy = [](int scale) {
    return "<PAMDataset><PAMRasterBand band='1'><Scale>" + std::to_string(scale) +
           "</Scale></PAMRasterBand></PAMDataset>";
  };
  // The case without a side file has to come first, because the second case writes one beside the
  // original and it stays there.
  for (const bool hasOwn : {false, true}) {
    const String folder = hasOwn ? u"replaces" : u"uses";
    // A copy repeats the full path of its data below the target folder, so this is where the side
    // file of the copied a.tif would be. The raster itself is not there yet.
    const String existing = folder + PathOf(u"data/a.tif.aux.xml");
    MakeFolder(FolderOf(PathOf(existing)));
    std::ofstream(ToNative(PathOf(existing))) << scaledBy(7);
    if (hasOwn) std::ofstream(ToNative(PathOf(u"data/a.tif.aux.xml"))) << scaledBy(2);
    ComPtr<IDataset> copy;
    ASSERT_EQ(Sum()->Copy(u"copy", Workspace(folder), &copy), S_OK) << ToUtf8(ErrorText());
    EXPECT_EQ(BytesOf(existing), scaledBy(7));
    // A foreign side file must not end up beside the copied raster. With its own scale of 2, the
    // pixels are 1 * 2 + 10 = 12 and 2 * 2 + 10 = 14; the foreign scale of 7 would give 17 and 24.
    EXPECT_EQ(FileExists(PathsOf(copy).at(0) + u".aux.xml"), hasOwn);
    // without a side file of its own, a.tif has no scale
    ExpectValues(PixelsOf(copy), hasOwn ? Values{12, 14} : Values{11, 12});
  }
}

TEST_F(SavedFunctionDataset, ACopyOfAVirtualRasterFindsItsOwnSources) {
  // This file has the same name as data/a.tif but other pixels, so a copy that mixes up the two is
  // noticed.
  StorePixels(u"data/tiles/a.tif", 20);
  // The command runs inside the data folder, so the virtual raster refers to its source by a
  // relative path. That path has to work from the place of the copy too.
  ASSERT_EQ(std::system(("cd " + ToNative(PathOf(u"data")) + " && gdalbuildvrt -q all.vrt tiles/a.tif").c_str()), 0);
  const auto chain =
      Chain("ArithmeticFunction", {{u"Raster", PathOf(u"data/a.tif")}, {u"Raster2", PathOf(u"data/all.vrt")}});
  ComPtr<IDataset> copy;
  ASSERT_EQ(chain->Copy(u"copy", Workspace(u"out"), &copy), S_OK) << ToUtf8(ErrorText());
  // Without the originals, the copy can only read the files that were copied with it.
  std::filesystem::remove_all(ToNative(PathOf(u"data")));
  // The sums are 1 + 20 and 2 + 21. If the virtual raster found the other a.tif, they would be 2
  // and 4.
  ExpectValues(PixelsOf(Open(u"out/copy.zfr")->Identity()), {21, 23});
}

TEST_F(SavedFunctionDataset, ACopyContainsTheRastersOfListsAndCatalogs) {
  // The index needs a raster with a position, so b.tif is a.tif with a coordinate system and an
  // extent of 20 by 10, which makes two cells of 10.
  const std::string command = "cd " + ToNative(PathOf(u"data")) +
                              " && gdal_translate -q -a_srs EPSG:32632 -a_ullr 0 10 20 0 a.tif b.tif && "
                              "gdaltindex index.gpkg b.tif > /dev/null";
  ASSERT_EQ(std::system(command.c_str()), 0);
  StorePixels(u"data/c.tif", 5);
  // The first raster of the list becomes the first band, which is the one compared below: 5 and 6
  // from c.tif.
  const ComPtr<IStringArray> list = MakeStringArray(std::vector{PathOf(u"data/c.tif"), PathOf(u"data/a.tif")});
  const struct {
    const char16_t* name;
    ComPtr<BasicRasterDataset> chain;
    Values pixels;
  } cases[] = {{u"list", Chain("CompositeBandFunction", {{u"Rasters", Variant(list)}}), {5, 6}},
               {u"catalog", Chain("MosaicFunction", {{u"Catalog", PathOf(u"data/index.gpkg")}}), {1, 2}}};
  ComPtr<IDataset> copy;
  // All copies are made before the folder with the originals is removed.
  for (const auto& [name, chain, pixels] : cases)
    ASSERT_EQ(chain->Copy(name, Workspace(u"out"), &copy), S_OK) << ToUtf8(name) << ToUtf8(ErrorText());
  copy = nullptr;
  std::filesystem::remove_all(ToNative(PathOf(u"data")));
  // Opens the saved files anew, so nothing that the copying datasets still hold can help.
  for (const auto& [name, chain, pixels] : cases)
    ExpectValues(PixelsOf(Open(String(u"out/") + name + u".zfr")->Identity()), pixels);
  // The first copy is still in the workspace under this name, and a copy does not replace it.
  EXPECT_EQ(cases[0].chain->Copy(u"list", Workspace(u"out"), &copy), E_FILE_EXISTS);
}

TEST_F(SavedFunctionDataset, ACopyStaysInItsFolderWhateverTheOriginalPaths) {
  // The parent of the root folder is the root itself, so this path leads to the same file. Simply
  // appended to `deep/er/out`, it would climb two levels and put the data below `deep`.
  const String pathWithParents = u"/../.." + PathOf(u"data/a.tif");
  ComPtr<IDataset> copy;
  ASSERT_EQ(Chain("ArithmeticFunction", SumOf(pathWithParents))->Copy(u"copy", Workspace(u"deep/er/out"), &copy), S_OK);
  // The parent steps are resolved before the path is appended, so the data stay below the target
  // folder.
  EXPECT_EQ(PathsOf(copy), std::vector{PathOf(u"deep/er/out") + PathOf(u"data/a.tif")});
}

TEST_F(SavedFunctionDataset, ADatasetThatIsItsOwnCatalogIsCopied) {
  const auto chain = Sum();
  // The catalog is the file into which the chain itself is saved. Copying thus has to deal with a
  // catalog that is also the dataset being copied.
  chain->SetProperty(u"CatalogPath", Variant(PathOf(u"data/cat.zfrx")));
  ComPtr<IDataset> copy;
  ASSERT_EQ(SaveChain(chain, u"data/cat.zfrx")->Copy(u"copy", Workspace(u"out"), &copy), S_OK) << ToUtf8(ErrorText());
  ExpectValues(PixelsOf(copy), {11, 12});
  // As a catalog, the file is also copied byte for byte, below its full path. This is separate
  // from the new dataset named `copy`.
  EXPECT_EQ(BytesOf(u"out" + PathOf(u"data/cat.zfrx")), BytesOf(u"data/cat.zfrx"));
}

TEST_F(SavedFunctionDataset, BandsOfSeveralFilesReplaceNoneOfThem) {
  StorePixels(u"data/b.tif", 7);
  // The raster has bands from two files and still reads from both while it is saved. Writing to
  // either path would destroy pixels that are yet to be read, so a check of the first band's file
  // alone is not enough.
  const auto both = Open(u"data/a.tif")->FullRaster();
  ASSERT_EQ(both->AppendBand(Open(u"data/b.tif")->Band(0)), S_OK);
  ComPtr<IDataset> saved;
  for (const char16_t* name : {u"a.tif", u"b.tif"})
    EXPECT_EQ(both->SaveAs(name, Workspace(u"data"), u"TIFF", &saved), E_FAIL);
}

// A host's service that relocates copied files while `isActive` is set.
class Packer final : public Object<ICopyRelocation> {
 public:
  // Static, because objects of this class are created through its registration and a test has no
  // access to them.
  static inline std::optional<String> replacement;  // empty if it declines all files
  // The registration holds for the whole program, so the service stays off except in the tests
  // that need it.
  static inline bool isActive = false;

  HRESULT get_UsesCacheFolder(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(isActive), out); }
  // An empty replacement still takes the file, which differs from declining it. The old and new
  // texts are set in either case; only `isTaken` tells the two apart.
  HRESULT OfferPath(const char16_t* path, VARIANT_BOOL* isTaken, BSTR* old, BSTR* other) override {
    CopyToOut(View(path), old);
    CopyToOut(replacement.value_or(u""), other);
    return SetOut(ToVariantBool(replacement.has_value()), isTaken);
  }
  // Works like OfferPath, with the folder of the workspace as the old path.
  HRESULT OfferWorkspace(IWorkspaceName* workspace, VARIANT_BOOL* isTaken, BSTR* old, BSTR* other) override {
    workspace->get_PathName(old);
    CopyToOut(replacement.value_or(u""), other);
    return SetOut(ToVariantBool(replacement.has_value()), isTaken);
  }
};
// Registered under the class id of the relocation service, through which the code that copies can
// create it.
const ClassRegistration packerClass{CLSID_CopyRelocation, u"Packer", CreateObject<Packer>};

TEST_F(SavedFunctionDataset, AHostsServiceCanRelocateTheDataOfACopy) {
  // Packer only answers with paths and copies nothing, so the files that it claims to have placed
  // must exist beforehand. Their pixels tell the cases apart: 30 + 10 = 40 and 40 + 10 = 50.
  StorePixels(u"packed/a.tif", 30);
  StorePixels(u"three.Cache/a.tif", 40);
  const struct {
    std::optional<String> replacement;
    // The first folder ends with a slash, and its data still go to one.Cache beside it and not to
    // a folder inside it.
    const char16_t *folder, *data;
    double first;
  } cases[] = {{std::nullopt, u"one/", u"one.Cache/a.tif", 11},  // the usual folder for copies
               {PathOf(u"packed"), u"two", u"packed/a.tif", 40},
               // without a new folder, the service has put the file into the usual one
               {u"", u"three", u"three.Cache/a.tif", 50}};
  for (const auto& [replacement, folder, data, first] : cases) {
    Packer::replacement = replacement;
    Packer::isActive = true;
    ComPtr<IDataset> copy;
    // The result is kept and checked only after the service is switched off. A failing ASSERT
    // leaves the test at once and would otherwise leave the service on for the tests that follow.
    const HRESULT result =
        Sum().Query<IRasterDatasetImpl>()->CopyToFolder(PathOf(folder).c_str(), /*reserved=*/VARIANT_FALSE, &copy);
    Packer::isActive = false;
    ASSERT_EQ(result, S_OK) << ToUtf8(ErrorText());
    EXPECT_EQ(PathsOf(copy), std::vector{PathOf(data)});
    ExpectValues(PixelsOf(copy), {first, first + 1});
  }
}

// The chain reads a.tif while it is written out, so the target has to be refused before it is
// opened for writing. Comparing the bytes shows that it was not even truncated.
TEST_F(SavedFunctionDataset, PixelsDoNotReplaceTheFileThatTheyAreReadFrom) {
  const std::string before = BytesOf(u"data/a.tif");
  EXPECT_LT(SaveRaster(*Sum()->FullRaster(), PathOf(u"data/a.tif")), 0);
  EXPECT_EQ(BytesOf(u"data/a.tif"), before);
}

TEST_F(SavedFunctionDataset, AHostsServiceCanRelocateTheCacheOfACopy) {
  // Packer does not move files, so the raster has to be in the new folder already.
  StorePixels(u"packed/a.tif", 1);
  // The cache of this chain is never filled before copying, so its folder does not exist unless
  // the copy or its refresh creates it.
  const auto chain =
      Chain("CachedRasterFunction",
            {{u"Raster", PathOf(u"data/a.tif")}, {u"CacheLocation", PathOf(u"cache")}, {u"CacheBaseName", u"kept"}});
  Packer::replacement = PathOf(u"packed");
  Packer::isActive = true;
  ComPtr<IDataset> copy;
  const HRESULT result =
      chain.Query<IRasterDatasetImpl>()->CopyToFolder(PathOf(u"out").c_str(), /*reserved=*/VARIANT_FALSE, &copy);
  Packer::isActive = false;
  ASSERT_EQ(result, S_OK) << ToUtf8(ErrorText());
  // Makes the copy write its cache, which shows the folder that it really uses: the replacement,
  // with the base name `kept` unchanged.
  ASSERT_EQ(copy.Query<IFunctionRasterDataset>()->RefreshCache(), S_OK);
  EXPECT_TRUE(FileExists(PathOf(u"packed/kept.tif")));
  // Neither copying nor refreshing the copy may write to the cache of the original.
  EXPECT_FALSE(FileExists(PathOf(u"cache")));
}

TEST_F(SavedFunctionDataset, AnExportIncludesTheCatalogAndAProduct) {
  std::ofstream(ToNative(PathOf(u"data/scene.txt"))) << "sensor";
  const auto chain = Sum();
  // The catalog path goes on after the file with the name of an item. Only the part before it is a
  // file to copy, and the item has to follow the new path again.
  chain->SetProperty(u"CatalogPath", Variant(PathOf(u"data/scene.txt\\T1")));
  // The product is an array of names, stored in a stream. It contains b.tif, which the chain does
  // not use, so that file can only be exported because of the product.
  const auto names = MakeObjectArray();
  names->Add(MakeRasterDatasetName(PathOf(u"data/a.tif")));
  names->Add(MakeRasterDatasetName(StorePixels(u"data/b.tif", 7)));
  const auto stream = CreateMemoryStream();
  ASSERT_EQ(SaveObject(names, stream), S_OK);
  Variant product(stream), none;
  ComPtr<IDataset> copy;
  const auto exporter = chain.Query<IRasterDatasetImpl>();
  // An export needs a product; an empty value is refused.
  EXPECT_EQ(exporter->ExportToFolder(PathOf(u"out").c_str(), /*reserved=*/VARIANT_FALSE, &none, &copy), E_FAIL);
  // The product is passed in and out: after the call it contains a stream with the names of the
  // exported files.
  ASSERT_EQ(
      exporter->ExportToFolder(PathOf(u"out").c_str(), /*reserved=*/VARIANT_FALSE, std::addressof(product), &copy),
      S_OK)
      << ToUtf8(ErrorText());

  const String there = PathOf(u"out") + PathOf(u"data/");
  ComPtr<IUnknown> exported;
  std::vector<String> paths;
  // Reads the names back from the returned stream, to see that they refer to the copies and not to
  // the originals.
  ASSERT_EQ(LoadObject(exported, ObjectOf<IStream>(product)), S_OK);
  QueryDatasetPaths(exported, paths);
  EXPECT_EQ(paths, (std::vector{there + u"a.tif", there + u"b.tif"}));
  for (const char16_t* file : {u"a.tif", u"b.tif", u"scene.txt"}) EXPECT_TRUE(FileExists(there + file)) << ToUtf8(file);
  EXPECT_EQ(To<String>(copy.Query<BasicRasterDataset>()->FullRaster()->Property(u"CatalogPath")),
            there + u"scene.txt\\T1");
}

TEST_F(SavedFunctionDataset, AChainWithPixelsInMemoryListsAndChangesItsPaths) {
  // One input leads to a file through another function, and the other consists of pixels in
  // memory, which have no path. The lists of files and paths must skip the latter without failing.
  const auto passed = Apply("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
  const auto chain = Chain("ArithmeticFunction", {{u"Raster", ValueOf(passed)},
                                                  {u"Raster2", ValueOf(MakeRaster({2, 1, rstU8, {{10, 20}}}))}});
  ComPtr<IStringArray> files;
  ASSERT_EQ(chain.Query<IFunctionRasterDataset>()->GetFiles(/*area=*/nullptr, &files), S_OK);
  EXPECT_EQ(ElementsOf(files), std::vector{PathOf(u"data/a.tif")});
  EXPECT_EQ(PathsOf(chain->Identity()), std::vector{PathOf(u"data/a.tif")});
  EXPECT_EQ(chain.Query<IFunctionRasterDataset>()->Simplify(), S_OK);
  // Simplifying must not change the result, which is 1 + 10 and 2 + 20.
  ExpectValues(Read(chain->FullRaster()), {11, 22});
  const String old[] = {PathOf(u"data/a.tif")}, other[] = {StorePixels(u"b.tif", 5)};
  EXPECT_EQ(chain.Query<IItemPaths>()->ReplacePaths(MakeStringArray(old), MakeStringArray(other)), S_OK);
  // Only the input with a path changes: 5 + 10 and 6 + 20. The pixels in memory remain as they
  // were.
  ExpectValues(Read(chain->FullRaster()), {15, 26});
}

// ---- files and streams

TEST_F(SavedFunctionDataset, IsSavedInTheRequestedFormatAndStorage) {
  // Index 41 is the second pixel of the second row, since a row has 40. The hole has to survive
  // both layouts below.
  Values pixels(40 * 40, 3);
  pixels[41] = hole;
  const auto chain = Chain("IdentityFunction", {{u"Raster", Store(u"b.tif", {40, 40, rstU8, {pixels}})}});
  ComPtr<IDataset> other;
  // The name has no extension; the format decides that it becomes .zmd.
  ASSERT_EQ(chain.Query<ISaveAs>()->SaveAs(u"chain", Workspace(u"out"), u"ZMD", &other), S_OK);
  EXPECT_TRUE(FileExists(PathOf(u"out/chain.zmd")));

  const auto storage = Create<IRasterStorageDef2>(CLSID_RasterStorageDef);
  const auto notes = MakePropertySet();
  notes->SetProperty(u"Author", Variant(u"me"));
  storage->put_CompressionType(toviStoreLossless);
  // Width and height differ, so a mix-up of the two would show in the block size.
  storage->put_TileWidth(32);
  storage->put_TileHeight(16);
  storage->put_PyramidLevel(1);
  // A quality of 0 is out of range.
  EXPECT_EQ(storage->put_CompressionQuality(0), E_INVALIDARG);
  // Both passes write p.tif, so the second has to replace the file of the first.
  for (const bool isTiled : {true, false}) {
    storage->put_Tiled(ToVariantBool(isTiled));
    ComPtr<IRasterDataset> saved;
    ASSERT_EQ(
        chain.Query<ISaveAsImpl>()->SaveAsRasterDatasetEx(u"p.tif", Workspace(u"out"), u"TIFF", storage, notes, &saved),
        S_OK)
        << ToUtf8(ErrorText());
    const auto file = saved.Query<BasicRasterDataset>();
    EXPECT_EQ(file->About().compression, u"DEFLATE");
    // Without tiles, a block is a strip across the full width of 40, and the tile height gives its
    // number of rows.
    EXPECT_EQ(std::pair(file->About().blockWidth, file->About().blockHeight), std::pair(isTiled ? 32 : 40, 16));
    // The single pyramid level that was requested gives one overview.
    EXPECT_EQ(file->About().overviews.size(), 1u);
    EXPECT_EQ(To<String>(file->FullRaster()->Property(u"Author")), u"me");
    ExpectValues(Read(file->FullRaster()), pixels);
  }
}

TEST_F(SavedFunctionDataset, IsSavedToWorkspacesWithItsMetadata) {
  const auto isTemporary = [](const ComPtr<BasicRasterDataset>& dataset) {
    VARIANT_BOOL answer = 1;
    dataset.Query<ITemporaryDataset>()->get_IsTemporary(&answer);
    return answer == VARIANT_TRUE;
  };
  // Saving to a workspace in memory is enough to make a dataset permanent.
  const auto inMemory = Sum();
  EXPECT_EQ(inMemory.Query<IFunctionRasterDatasetImpl>()->SaveToWorkspace(u"x.zfr", MakeMemoryWorkspace(/*name=*/{})),
            S_OK);
  EXPECT_FALSE(isTemporary(inMemory));
  const auto sum = Sum().Query<IFunctionRasterDatasetImpl>();
  // The workspace is obtained while its folder exists, and the folder is removed afterwards.
  // Saving thus meets a workspace object whose folder has gone.
  const auto gone = Workspace(u"gone");
  std::filesystem::remove(ToNative(PathOf(u"gone")));
  EXPECT_EQ(sum->SaveToWorkspace(u"x.zfr", gone), E_FAIL);
  EXPECT_NE(ErrorText().find(u"Invalid file system workspace"), String::npos);
  ASSERT_EQ(sum->SaveToWorkspace(u"/elsewhere/x.zfr", Workspace()), S_OK);  // only uses the name of the file
  EXPECT_EQ(sum->put_LODInfoValue(-0.5), E_INVALIDARG);  // a value for levels of detail is not negative
  EXPECT_EQ(sum->put_LODInfoValue(0), S_OK);

  const auto saved = Open(u"x.zfr");
  ComPtr<IDataset> other;
  // Writes x.zfr.xml, which has to exist before the metadata can be saved along with the copy.
  ASSERT_EQ(saved->Synchronize(), S_OK);
  ASSERT_EQ(saved.Query<IFunctionRasterDatasetImpl>()->SaveAsWithMetadata(u"y", Workspace(), &other), S_OK);
  EXPECT_EQ(BytesOf(u"y.zfr.xml"), BytesOf(u"x.zfr.xml"));

  const auto stream = CreateMemoryStream();
  const auto loaded = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  ASSERT_EQ(saved.Query<IPersistStream>()->Save(stream, /*clearDirty=*/true), S_OK);
  // Saving leaves the position of the stream at its end, and loading reads from the current
  // position.
  Rewind(stream);
  // The stream is read into an empty dataset, with the name of the saved one beside it. The
  // dataset then has to report the path x.zfr and count as permanent, although it was not opened
  // from the file.
  ASSERT_EQ(
      loaded.Query<IFunctionRasterDatasetImpl>()->LoadFromStream(stream, NameOf(saved), /*isPermanent=*/VARIANT_TRUE),
      S_OK);
  EXPECT_FALSE(isTemporary(loaded));
  EXPECT_EQ(loaded->About().path, PathOf(u"x.zfr"));
  ExpectValues(Read(loaded->FullRaster()), {11, 12});
}

TEST_F(SavedFunctionDataset, BuildsPyramidsAsAStorageDefinitionSays) {
  // An identity function changes no pixels, so its pyramids can be built in the file that it
  // reads, where the test looks for them.
  const auto chain = Chain("IdentityFunction", {{u"Raster", Store(u"b.tif", {8, 8, rstU8, {Values(64, 3)}})}});
  ComPtr<IRasterStorageDef> storage = MakeStorageDef();
  storage->put_PyramidLevel(2);
  ASSERT_EQ(chain.Query<IRasterPyramid4>()->BuildAs(storage), S_OK);
  // Two levels were requested; 8 by 8 pixels can be halved to 4 by 4 and then to 2 by 2.
  EXPECT_EQ(Open(u"b.tif")->About().overviews.size(), 2u);
  std::int32_t levels = 0;
  // The variable is filled with the definition that the dataset returns, so the level read from it
  // is not simply the one set above.
  ASSERT_EQ(chain.Query<IRasterDatasetInfo>()->get_StorageDef(&storage), S_OK);
  storage->get_PyramidLevel(&levels);
  EXPECT_EQ(levels, 2);
}

// The stream was not written for a file, so it contains full paths. The old path of its catalog shows which folder was
// moved.
TEST_F(SavedFunctionDataset, ASideFileFindsDataThatMovedWithItsCatalog) {
  const auto chain = Chain("ArithmeticFunction", SumOf(MakeRasterDatasetName(StorePixels(u"old/data/a.tif", 1))));
  chain->SetProperty(u"CatalogPath", Variant(PathOf(u"old/cat.zfrx\\T1")));
  chain->SetProperty(u"ParentTemplate", Variant(u"t1"));  // so T1 in the path is a template, and not a file
  const auto stream = CreateMemoryStream();
  ASSERT_EQ(chain.Query<IPersistStream>()->Save(stream, /*clearDirty=*/true), S_OK);
  Rewind(stream);
  std::vector<char> bytes(BytesLeft(stream));
  ReadRaw(stream, bytes.data(), bytes.size());
  // The folder is renamed after saving, so the paths in the stream no longer exist.
  std::filesystem::rename(ToNative(PathOf(u"old")), ToNative(PathOf(u"new")));
  // Both files get the same bytes, and only their extensions differ. In the .zfrx file, the
  // catalog path old/cat.zfrx is compared with the real new/cat.zfrx, so old/data/a.tif is looked
  // for in new/data. A .zfr file is not a side file and gets no such help, so opening it fails.
  for (const char16_t* file : {u"new/cat.zfrx", u"new/cat.zfr"}) ASSERT_EQ(WriteFile(PathOf(file), bytes), S_OK);
  ExpectValues(Read(Open(u"new/cat.zfrx")->FullRaster()), {11, 12});
  ComPtr<BasicRasterDataset> none;
  EXPECT_LT(OpenRasterDataset(PathOf(u"new/cat.zfr"), none), 0);
}

// A function with a result that it wants to save.
class Learner final : public Extended<BasicFunction, IPersistProperties> {
 public:
  // Passes the pixels on unchanged and publishes, as a key property, the value that the function
  // had when it was bound. This shows whether saved results were loaded before binding, and not
  // only at some later time.
  class PassThrough final : public RasterFunction {
    HRESULT Bind(Binding& binding) override {
      RETURN_IF_FAILED(binding.Open(u"Raster", m_input));
      binding.DefineKeyProperty(u"KnownAtBind", binding.FunctionAs<Learner>().known);
      return binding.Describe(m_input);
    }
    HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
    Input m_input;
  };
  static constexpr FunctionClass about{"6F0C2A61-1B7D-4C8E-9E55-0A3D7C4B2E19"_guid,
                                       u"Learner",
                                       /*title=*/u"",
                                       /*description=*/u"",
                                       /*help=*/u"",
                                       MakeFunction<PassThrough>};

  Learner() : Extended(about) {}
  // Writes the value under the same key that LoadProperties reads.
  HRESULT SaveProperties(IPropertySet* set) override { return set->SetProperty(u"Learnt", Variant(known)); }
  HRESULT LoadProperties(IPropertySet* set) override {
    known = To<std::int32_t>(PropertyOf(set, u"Learnt"));
    return S_OK;
  }
  // The initial 0 cannot be mistaken for the 42 of the test, so a value that was not restored is
  // noticed.
  std::int32_t known = 0;
};
// Loading a saved chain has to create the function from its class id, which needs this
// registration.
const ClassRegistration learnerClass{Learner::about.clsid, u"Learner", CreateObject<Learner>};

TEST_F(SavedFunctionDataset, ResultsOfAFunctionAreSavedWithItsDatasetAndItsName) {
  const auto learner = Make<Learner>();
  ComPtr<BasicRasterDataset> chain;
  ASSERT_EQ(MakeFunctionDataset(learner, MakeRasterDatasetName(PathOf(u"data/a.tif")), chain), S_OK);
  // Set after the dataset was made, so the value has to be collected when the dataset or its name
  // is saved, and not when the chain is built.
  learner->known = 42;
  ComPtr<IUnknown> name, opened;
  // The clone knows only what went through the stream, so opening it uses a function object other
  // than `learner`.
  ASSERT_EQ(CloneThroughStream(NameOf(chain), name), S_OK);
  ASSERT_EQ(name.Query<IName>()->Open(&opened), S_OK);
  // Tests both ways of storing: the name through a stream and the dataset through a file.
  for (const auto& loaded : {opened.Query<BasicRasterDataset>(), SaveChain(chain, u"x.zfr")})
    EXPECT_EQ(To<std::int32_t>(loaded->FullRaster()->Property(u"KnownAtBind")), 42);
}

// ---- names

TEST_F(SavedFunctionDataset, ArgumentsOfANameReplaceThoseInItsFile) {
  const auto name = NameOf(SaveChain(Sum(), u"x.zfr"));
  const std::string before = BytesOf(u"x.zfr");
  const auto other = CreateArguments("ArithmeticFunction", SumOf(StorePixels(u"b.tif", 5)));
  // Changes the name object only; the file x.zfr keeps its arguments, as the last line checks.
  ASSERT_EQ(name.Query<IFunctionRasterDatasetName>()->putref_Arguments(other), S_OK);
  // The first pass shows that the new arguments win while both files exist, the second that the
  // old data are not even needed. Both give 5 + 10 and 6 + 10.
  for (int time = 0; time < 2; ++time) {
    ComPtr<IUnknown> opened;
    ASSERT_EQ(name->Open(&opened), S_OK) << ToUtf8(ErrorText());
    ExpectValues(PixelsOf(opened), {15, 16});
    DeleteFile(PathOf(u"data/a.tif"));  // the second time, the data of the file's own arguments are missing
  }
  EXPECT_EQ(BytesOf(u"x.zfr"), before);
}

TEST_F(SavedFunctionDataset, ANameReadsAndWritesTheMetadataOfItsDataset) {
  const auto metadata = NameOf(SaveChain(Sum(), u"x.zfr")).Query<IMetadata>();
  // The new document contains just the author. Synchronizing has to add the entries about the
  // dataset without dropping this one.
  ComPtr<IMetadataDocument> document = MakeMetadataDocument();
  document->SetValue(u"Author", Variant(u"me"));
  ASSERT_EQ(metadata->put_Metadata(document), S_OK);
  ASSERT_EQ(metadata->Synchronize(), S_OK);
  // Replaces the local document with the one that the name returns, so the checks do not look at
  // the object that was passed in.
  ASSERT_EQ(metadata->get_Metadata(&document), S_OK);
  Variant author, function;
  document->GetValue(u"Author", &author);
  document->GetValue(u"Tovi/DataProperties/RasterProperties/Functions/Function/Name", &function);
  EXPECT_EQ(To<String>(author), u"me");
  EXPECT_EQ(To<String>(function), u"Arithmetic Function");
}

TEST_F(SavedFunctionDataset, DocumentsOfANameContainItsExtentAndMetadata) {
  const auto chain = Chain(
      "IdentityFunction",
      {{u"Raster", Store(u"b.tif", {2, 1, rstU8, {{1, 2}}, /*left=*/7, /*top=*/50, /*cellSize=*/1, "EPSG:4326"})}});
  String xml;
  ComPtr<IUnknown> read, copy, json;
  ASSERT_EQ(SaveAsXmlString(NameOf(chain), u"Name", xml), S_OK);
  ASSERT_EQ(LoadFromXmlString(xml, read), S_OK);
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  read.Query<IFunctionRasterDatasetNameImpl>()->get_Extent(&extent);
  read.Query<IFunctionRasterDatasetNameImpl>()->get_SpatialReference(&reference);
  // The left edge is 7, and two columns of size 1 end at 9. The extent comes from the XML of the
  // name, and the test never opens a dataset for it.
  EXPECT_EQ(CoordsOf(extent).xmax, 9);
  EXPECT_TRUE(IsGeographic(reference));

  // The object has nothing but a type and metadata. It goes from JSON to an object, through a
  // stream and back to JSON, and the text must arrive unchanged.
  const auto given = ParseJSONObject(uR"({"type": "FunctionRasterDatasetName", "metadata": "<metadata/>"})");
  String text;
  ASSERT_EQ(ObjectFromJSON(given, /*typeName=*/nullptr, read), S_OK);
  ASSERT_EQ(CloneThroughStream(read, copy), S_OK);
  ASSERT_EQ(ObjectToJSON(copy, json), S_OK);
  TryGet(json.Query<IJSONObject>().Get(), u"metadata", text);
  EXPECT_EQ(text, u"<metadata/>");

  // A dataset without a function cannot be loaded.
  ASSERT_EQ(SaveAsXmlString(Create<IUnknown>(CLSID_FunctionRasterDataset), u"Dataset", xml), S_OK);
  EXPECT_EQ(LoadFromXmlString(xml, read), E_INVALIDARG);
}

TEST_F(SavedFunctionDataset, SignedConnectionsOfACatalogAreRegistered) {
  // The part after the question mark is the signature. The second catalog has a path without one,
  // so there is nothing to register and the result is S_FALSE, which is not an error.
  std::ofstream(ToNative(PathOf(u"signed.zstac"))) << R"({"connections": [{"path": "/vsiaz/scenes?sv=1&sig=open"}]})";
  std::ofstream(ToNative(PathOf(u"plain.zstac"))) << R"({"connections": [{"path": "/vsiaz/scenes"}]})";
  EXPECT_EQ(RegisterConnectionsInZSTAC(PathOf(u"signed.zstac")), S_OK);
  EXPECT_EQ(RegisterConnectionsInZSTAC(PathOf(u"plain.zstac")), S_FALSE);
}

TEST_F(SavedFunctionDataset, OpeningANameReadsTheSignaturesOfItsCatalog) {
  std::ofstream(ToNative(PathOf(u"all.zstac"))) << R"({"path": "https://store.invalid/listed?sv=1&sig=open"})";
  const auto chain = Sum();
  // The catalog path names an item inside the catalog file, and the file has to be found all the
  // same.
  chain->SetProperty(u"CatalogPath", Variant(PathOf(u"all.zstac\\item")));
  ComPtr<IUnknown> opened;
  // The signature is known only after this call, so it has to come before the checks.
  ASSERT_EQ(NameOf(chain)->Open(&opened), S_OK);
  // The file is below the listed folder. The signature belongs at the end of the whole address and
  // not after the folder.
  EXPECT_EQ(WithSignature(u"https://store.invalid/listed/a.tif"), u"https://store.invalid/listed/a.tif?sv=1&sig=open");
  // The first address begins with the same characters but lies in a different folder, and the
  // second differs in its scheme. Neither may receive the signature, so comparing only the start
  // of the text would not do.
  for (const String other : {u"https://store.invalid/listed2/a.tif", u"http://store.invalid/listed/a.tif"})
    EXPECT_EQ(WithSignature(other), other);
}

}  // namespace
}  // namespace tovi::test
