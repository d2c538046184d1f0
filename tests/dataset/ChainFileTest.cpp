// Function chains in files, which are opened again after the files have been moved or changed.
#include <atomic>
#include <thread>

#include "platform/host/datasets/SaveAs.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/names/Names.h"
#include "platform/runtime/FileStream.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Saves function chains to files, moves, overwrites or exports these, and checks by pixel values
// that they still open and read the right data. The fixture stores one raster of two bands in
// old/data, and most tests build a chain over it that adds 10, so band 0 reads 11, 12, 13 and band
// 1 reads 15, 16, 17, with the last cell missing. Tests that rename the folder old in a loop must
// rename it back, because the next round builds or opens its input by the old path. Later tests
// write streams by hand for other document versions, and pass chains through names, JSON and
// threads.
class ChainFile : public FolderTest {
 protected:
  ChainFile() {
    Store(u"old/data/a.tif", {.columns = 2, .rows = 2, .type = rstU8, .bands = {{1, 2, 3, hole}, {5, 6, 7, hole}}});
  }
  // Renames instead of copying, so nothing is left at the old path, and a chain that still looked
  // there would fail to open.
  void Move(TextView from, TextView to) const { std::filesystem::rename(ToNative(PathOf(from)), ToNative(PathOf(to))); }
  // The raster is given by path and not as an open object, so the folder old/data must be in place
  // whenever a chain is made from this.
  Named Sum() const { return {{u"Raster", PathOf(u"old/data/a.tif")}, {u"Raster2", 10}}; }
};

TEST_F(ChainFile, OpensAfterItMovedWithItsData) {
  for (const TextView file : {u"sum.zfr", u"sum.zmd", u"sum.ZFRX"}) {
    SCOPED_TRACE(ToUtf8(file));
    const auto chain = Chain("ArithmeticFunction", Sum());
    // Statistics and the band name are set before saving, because the checks below expect both to
    // come back from the file.
    ASSERT_EQ(chain.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK);
    ASSERT_EQ(chain->SetBandProperty(c_name_BandName, 1, Variant(u"Second")), S_OK);
    SaveChain(chain, u"old/" + String(file));
    Move(u"old", u"new");
    const auto opened = Open(u"new/" + String(file));
    ExpectValues(Read(opened->FullRaster(), 0), {11, 12, 13, hole});
    ExpectValues(Read(opened->FullRaster(), 1), {15, 16, 17, hole});
    // Only band 1 was renamed, so band 0 must still have its default name, which counts from one
    // while the index counts from zero.
    EXPECT_EQ(opened->BandName(0), u"Band_1");
    EXPECT_EQ(opened->BandName(1), u"Second");
    BandStatistics statistics;
    ASSERT_EQ(opened->Statistics(1)->get_Values(&statistics), S_OK);
    // Band 1 holds 15, 16, 17 and a hole: the maximum is 17 and the mean (15 + 16 + 17) / 3 = 16,
    // so the hole must not be counted.
    EXPECT_EQ(statistics.maximum, 17);
    EXPECT_EQ(statistics.mean, 16);
    VARIANT_BOOL isTemporary = VARIANT_FALSE;
    opened.Query<ITemporaryDataset>()->get_IsTemporary(&isTemporary);
    // Whether the opened dataset is temporary depends on the extension of its file alone, as the
    // three rounds are otherwise the same.
    EXPECT_EQ(isTemporary != 0, HasExtension(file, u"zfrx"));
    Move(u"new", u"old");
  }
}

TEST_F(ChainFile, FindsDataThatStayedWhereTheyWere) {
  SaveChain(Chain("ArithmeticFunction", Sum()), u"old/sum.zfr");
  // The folder must exist first, since a rename does not create the parent of its target.
  MakeFolder(PathOf(u"far/away"));
  // Only the chain moves. Seen from its new folder there is no data/a.tif beside it, so the input
  // has to be found at its earlier place.
  Move(u"old/sum.zfr", u"far/away/sum.zfr");
  ExpectValues(Read(Open(u"far/away/sum.zfr")->FullRaster()), {11, 12, 13, hole});
}

// Rasters that are passed open are saved as they are: whole datasets, other chains, and views with other bands and
// cells.
TEST_F(ChainFile, KeepsOpenRasters) {
  const auto stored = Open(u"old/data/a.tif")->FullRaster();
  const auto view = stored->Copy();
  // Swaps the bands in the copy, so that the stored raster, which is a case of its own below,
  // keeps its order.
  view->view.bands = {stored->view.bands[1], stored->view.bands[0]};
  // The cell width is taken while extent and column count still agree, so the column count may be
  // changed only after this.
  view->view.grid.extent.xmax -= view->view.grid.CellWidth();  // without the last column
  view->view.grid.columns = 1;
  view->view.resampling = rstNearest;
  const auto nested = Apply("ArithmeticFunction", Sum());
  const struct {
    ComPtr<Raster> raster;
    // Each chain adds 1. The stored raster gives 1 + 1 = 2, and the nested chain 1 + 10 + 1 = 12.
    // The view starts with the second band and keeps the first column, 5 and 7, which gives 6 and
    // 8.
    Values expected;
  } cases[] = {{stored, {2, 3, 4, hole}}, {nested, {12, 13, 14, hole}}, {view, {6, 8}}};
  for (const auto& [raster, expected] : cases) {
    const auto chain = Chain("ArithmeticFunction", {{u"Raster", ValueOf(raster)}, {u"Raster2", 1}});
    SaveChain(chain, u"old/open.zfr");
    Move(u"old", u"new");
    const auto opened = Open(u"new/open.zfr")->FullRaster();
    EXPECT_EQ(opened->BandCount(), 2);
    ExpectValues(Read(opened), expected);
    Move(u"new", u"old");
  }
}

TEST_F(ChainFile, CannotReplaceAFileThatItReads) {
  const auto plusOne = [&](TextView input) {
    return Chain("ArithmeticFunction", {{u"Raster", PathOf(input)}, {u"Raster2", 1}});
  };
  SaveChain(Chain("ArithmeticFunction", Sum()), u"old/sum.zfr");
  SaveChain(plusOne(u"old/sum.zfr"), u"old/more.zfr");
  // The first input is the target itself. The second reads the target through another chain, so a
  // check of direct inputs alone would miss it.
  for (const TextView input : {u"old/sum.zfr", u"old/more.zfr"}) {
    ComPtr<IDataset> saved;
    EXPECT_EQ(plusOne(input).Query<ITemporaryDataset>()->MakePermanentAs(u"sum.zfr", Workspace(u"old"),
                                                                         /*format=*/nullptr, &saved),
              E_FAIL);
    // more.zfr reads sum.zfr, so 1 + 10 + 1 = 12 shows that both files survived the refused save.
    ExpectValues(Read(Open(u"old/more.zfr")->FullRaster()), {12, 13, 14, hole});
  }
  // After files have been swapped, a chain can still read itself.
  std::filesystem::copy_file(ToNative(PathOf(u"old/more.zfr")), ToNative(PathOf(u"old/sum.zfr")),
                             std::filesystem::copy_options::overwrite_existing);
  ComPtr<BasicRasterDataset> dataset;
  // sum.zfr now holds the chain that takes sum.zfr as its input. Opening must end with an error
  // instead of following the files in circles.
  EXPECT_TRUE(Failed(OpenRasterDataset(PathOf(u"old/sum.zfr"), dataset)));
  EXPECT_NE(ToUtf8(ErrorText()).find("reads itself"), std::string::npos);
}

TEST_F(ChainFile, ItsPixelsCannotReplaceAFileThatItReads) {
  SaveChain(Chain("ArithmeticFunction", Sum()), u"old/sum.zfr");
  const auto chain = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"old/sum.zfr")}, {u"Raster2", 1}});
  ComPtr<IDataset> saved;
  // The target a.tif is two levels down: this chain reads sum.zfr, which reads a.tif. Saving
  // through the dataset and through its raster must both be refused.
  EXPECT_EQ(chain.Query<ISaveAs>()->SaveAs(u"a.tif", Workspace(u"old/data"), u"TIFF", &saved), E_FAIL);
  EXPECT_EQ(chain->FullRaster()->SaveAs(u"a.tif", Workspace(u"old/data"), u"TIFF", &saved), E_FAIL);
  ExpectValues(Read(Open(u"old/sum.zfr")->FullRaster()), {11, 12, 13, hole});
}

TEST_F(ChainFile, ItsCopyCannotReplaceAFileThatItReads) {
  SaveChain(Chain("ArithmeticFunction", Sum()), u"old/sum.zfr");
  const auto chain = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"old/sum.zfr")}, {u"Raster2", 1}});
  ComPtr<IDataset> first, second;
  // The name has no extension here, yet it must be refused just like sum.zfr in the next call.
  EXPECT_EQ(chain->Copy(u"sum", Workspace(u"old"), &first), E_FAIL);
  EXPECT_EQ(chain.Query<ISaveAs>()->SaveAs(u"sum.zfr", Workspace(u"old"), u"ZFR", &second), E_FAIL);
  ExpectValues(Read(Open(u"old/sum.zfr")->FullRaster()), {11, 12, 13, hole});
}

TEST_F(ChainFile, ItsPixelsCannotReplaceAFileBehindVirtualRasters) {
  // Builds two layers over the raster: outer.vrt refers to inner.vrt, which refers to a.tif. The
  // commands are joined by &&, so a failure of any step gives a nonzero status. The GDAL command
  // line tools must be on the path.
  const std::string command = "cd " + ToNative(PathOf(u"old/data")) +
                              " && gdal_translate -q a.tif inner.vrt && gdalbuildvrt -q outer.vrt inner.vrt";
  ASSERT_EQ(std::system(command.c_str()), 0);
  const auto chain = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"old/data/outer.vrt")}, {u"Raster2", 1}});
  ComPtr<IDataset> saved;
  EXPECT_EQ(chain.Query<ISaveAs>()->SaveAs(u"a.tif", Workspace(u"old/data"), u"TIFF", &saved), E_FAIL);
  // Reads the raster itself and not the chain, so the values are the stored 1, 2, 3 without
  // anything added.
  ExpectValues(Read(Open(u"old/data/a.tif")->FullRaster()), {1, 2, 3, hole});
}

TEST_F(ChainFile, PixelsInMemoryCannotBeSaved) {
  const auto chain =
      Chain("ArithmeticFunction",
            {{u"Raster", ValueOf(MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}}))}, {u"Raster2", 1}});
  ComPtr<IDataset> saved;
  // The input has no file that the saved chain could refer to. The save must fail and also leave
  // no file behind, as checked next.
  EXPECT_EQ(chain.Query<ITemporaryDataset>()->MakePermanentAs(u"x.zfr", Workspace(), /*format=*/nullptr, &saved),
            E_NOINTERFACE);
  EXPECT_FALSE(FileExists(PathOf(u"x.zfr")));
}

TEST_F(ChainFile, ChoosesTheFormatByName) {
  const auto chain = Chain("ArithmeticFunction", Sum());
  const auto temporary = chain.Query<ITemporaryDataset>();
  ComPtr<IDataset> saved;
  // The case of the format name does not matter. The result is still a chain, whereas saving as
  // TIFF below writes computed pixels, which have no function to query.
  ASSERT_EQ(temporary->MakePermanentAs(u"copy.zmd", Workspace(), u"zMd", &saved), S_OK);
  EXPECT_NE(saved.Query<IFunctionRasterDataset>(), nullptr);
  ASSERT_EQ(temporary->MakePermanentAs(u"pixels.tif", Workspace(), u"TIFF", &saved), S_OK);
  EXPECT_EQ(saved.Query<IFunctionRasterDataset>(), nullptr);
  ExpectValues(Read(Open(u"pixels.tif")->FullRaster(), 1), {15, 16, 17, hole});
  // An extension that contradicts the format is an invalid argument, and so is a file name that
  // leads out of the workspace.
  EXPECT_EQ(temporary->MakePermanentAs(u"copy.zmd", Workspace(), u"TIFF", &saved), E_INVALIDARG);
  EXPECT_EQ(temporary->MakePermanentAs(u"../x.zfr", Workspace(), /*format=*/nullptr, &saved), E_INVALIDARG);
  // Any failure will do here: HRESULT values below zero are errors.
  EXPECT_LT(temporary->MakePermanentAs(u"x.zfr", /*workspace=*/nullptr, /*format=*/nullptr, &saved), 0);
}

TEST_F(ChainFile, IsExportedWithItsDataOrAsPixels) {
  const auto chain = Chain("ArithmeticFunction", Sum()).Query<ISaveAs2>();
  const struct {
    const char16_t *format, *file;
    bool isKnown, isChain;
  } cases[] = {{u"zfr", u"a.zfr", true, true},
               {u"Zmd", u"a.zmd", true, true},
               {u"TIFF", u"a.tif", true, false},
               {u"No such", u"a", false, false}};
  for (const auto& [format, file, isKnown, isChain] : cases) {
    SCOPED_TRACE(ToUtf8(format));
    VARIANT_BOOL can = VARIANT_FALSE;
    ComPtr<IRasterDataset> saved;
    // The call succeeds for unknown formats too; the answer is in the flag.
    EXPECT_EQ(chain->CanSaveAs(format, &can), S_OK);
    EXPECT_EQ(can == VARIANT_TRUE, isKnown);
    EXPECT_EQ(Succeeded(chain->SaveAsRasterDataset(file, Workspace(u"out"), format, /*storage=*/nullptr, &saved)),
              isKnown);
    if (!isKnown) continue;
    EXPECT_EQ(saved.Query<IFunctionRasterDataset>() != nullptr, isChain);
    ExpectValues(Read(saved.Query<BasicRasterDataset>()->FullRaster()), {11, 12, 13, hole});
  }
  // Without the original folder, the exported chain can read only what was exported with it. The
  // value 11 also shows that its input is not the a.tif exported beside it, which already holds 11
  // and would give 21.
  std::filesystem::remove_all(ToNative(PathOf(u"old")));
  ExpectValues(Read(Open(u"out/a.zfr")->FullRaster()), {11, 12, 13, hole});
}

// ---- versions

TEST_F(ChainFile, RefusesDocumentsThatAreTooOldOrTooNew) {
  const auto chain = Chain("ArithmeticFunction", Sum());
  const auto stream = CreateMemoryStream();
  EXPECT_EQ(
      chain.Query<IPersistStream>()->Save(CreateObjectStream(stream, /*documentVersion=*/3), /*clearDirty=*/false),
      E_FAIL);
  // The version must be refused before anything is written, so that the stream is not left with
  // half an object.
  EXPECT_EQ(BytesLeft(stream), 0u);
  // The type matters, because the stream begins with a version of 16 bits. These two values lie
  // just outside what the test expects to be readable.
  for (const std::int16_t version : {939, 945}) {
    const auto other = CreateMemoryStream();
    Write(other, version);
    Rewind(other);
    EXPECT_EQ(Create<IPersistStream>(CLSID_FunctionRasterDataset)->Load(other), E_FAIL);
  }
}

// In version 942, statistics follow the properties, and there is no browse name.
TEST_F(ChainFile, ReadsEarlierVersions) {
  const auto chain = Chain("ArithmeticFunction", Sum());
  chain->put_BrowseName(u"Sum");
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
  chain.Query<IFunctionRasterDataset>()->get_Function(&function);
  chain.Query<IFunctionRasterDataset>()->get_Arguments(&arguments);
  for (const std::int16_t version : {942, 943}) {
    const auto stream = CreateMemoryStream();
    Write(stream, version);
    // From here on, the order and width of each write are the format itself. Load reads them in
    // the same order, and a wrong width would shift everything after it.
    SaveObject(function, stream);
    Write(stream, std::int32_t{0});  // the arguments are an object, and not a list
    SaveObject(arguments, stream);
    SaveObject(nullptr, stream);           // no properties
    Write(stream, std::uint16_t{0xFFFF});  // there are statistics
    Write(stream, std::int32_t{1});        // for one band
    SaveObject(MakeStatistics({.isValid = true, .minimum = 3, .maximum = 4}), stream);
    SaveObject(MakeHistogram(), stream);
    // The later version ends with one more field, and the earlier one stops after the histogram.
    if (version == 943) Write(stream, TextView(u"Older"));
    Rewind(stream);
    const auto loaded = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
    ASSERT_EQ(loaded.Query<IPersistStream>()->Load(stream), S_OK);
    // Nothing may be left over, which would mean that a field was skipped or read with the wrong
    // width.
    EXPECT_EQ(BytesLeft(stream), 0u);
    BandStatistics statistics;
    EXPECT_EQ(loaded->Statistics(0)->get_Values(&statistics), S_OK);
    // The maximum 4 must come from the stream: computed from the pixels of band 0, it would be 13.
    EXPECT_EQ(statistics.maximum, 4);
    BString name, browseName;
    loaded->get_Name(&name);
    loaded->get_BrowseName(&browseName);
    // Without a stored browse name, the dataset falls back to its ordinary name.
    EXPECT_EQ(browseName.Text(), version == 943 ? u"Older" : name.Text());
  }
}

// ---- names

ComPtr<BasicRasterDataset> OpenName(IUnknown* name) {
  ComPtr<IUnknown> opened;
  // This is EXPECT because the ASSERT macros of GoogleTest work only in functions that return
  // void. The error text is added to the message, as the result code alone says little.
  EXPECT_EQ(Query<IName>(name)->Open(&opened), S_OK) << ToUtf8(ErrorText());
  return opened.Query<BasicRasterDataset>();
}

TEST_F(ChainFile, NamesOpenANewChain) {
  const auto chain = Chain("ArithmeticFunction", Sum());
  ComPtr<IName> name;
  ASSERT_EQ(chain->get_FullName(&name), S_OK);
  ComPtr<IUnknown> copy;
  // Going through a stream ensures that the name opens from what it stores, and not from a link to
  // the live chain.
  ASSERT_EQ(CloneThroughStream(name, copy), S_OK);
  const auto first = OpenName(copy), second = OpenName(copy);
  EXPECT_NE(first, second);
  second.Query<IRasterDataset4>()->Close();  // does not affect the other one
  ExpectValues(Read(first->FullRaster()), {11, 12, 13, hole});
}

TEST_F(ChainFile, NamesKeepTheExtensionsOfChains) {
  const auto name = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  // Sets a path and returns the file name as a copy of the name reports it, so the extension must
  // be both chosen by put_Path and kept by the stream. Extensions of chains stay as written,
  // including their case; a.img and a both become a.zfr.
  const auto pathAfter = [&](TextView file) {
    BString path;
    EXPECT_EQ(name->put_Path(PathOf(file).c_str()), S_OK);
    name->get_Path(&path);
    ComPtr<IUnknown> copy;  // the copy went through a stream
    EXPECT_EQ(CloneThroughStream(name, copy), S_OK);
    copy.Query<IFunctionRasterDatasetName>()->get_Path(&path);
    return String(FileOf(path.Text()));
  };
  EXPECT_EQ(pathAfter(u"a.ZMD"), u"a.ZMD");
  EXPECT_EQ(pathAfter(u"a.zfrx"), u"a.zfrx");
  EXPECT_EQ(pathAfter(u"a.img"), u"a.zfr");
  EXPECT_EQ(pathAfter(u"a"), u"a.zfr");
  // The folder does not exist, so the path is refused as soon as it is set.
  EXPECT_EQ(name->put_Path(PathOf(u"missing/a.zfr").c_str()), E_FAIL);
}

TEST_F(ChainFile, NamesContainTheChainInJson) {
  const auto chain = Chain("ArithmeticFunction", Sum());
  ComPtr<IName> name;
  chain->get_FullName(&name);
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  ASSERT_EQ(name.Query<IJSONRasterSerialize>()->SerializeJSONObject(/*options=*/nullptr, json), S_OK);
  BString text;
  json->ToText(/*reserved=*/0, &text);
  // Users write function names without "Function".
  const String written = ReplaceNoCase(text, u"\"ArithmeticFunction\"", u"\"Arithmetic\"");
  // Makes sure that something was replaced; otherwise the test would pass without trying the short
  // name.
  EXPECT_NE(written, text.Text());
  const auto read = Create<IJSONRasterSerialize>(CLSID_FunctionRasterDatasetName);
  ASSERT_EQ(read->DeserializeJSONObject(/*options=*/nullptr, ParseJSONObject(written)), S_OK);
  ExpectValues(Read(OpenName(read)->FullRaster()), {11, 12, 13, hole});
}

TEST_F(ChainFile, ThreadsOpenOneName) {
  ComPtr<IName> name;
  SaveChain(Chain("ArithmeticFunction", Sum()), u"sum.zfr")->get_FullName(&name);
  // The second count must equal the number of threads started below, since the loop of this thread
  // runs until it reaches zero.
  std::atomic<int> wrong{0}, opening{8};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 200; ++i) {
        ComPtr<IUnknown> opened;
        // Failures are counted in an atomic and checked once at the end, after 8 * 200 = 1600
        // opens.
        wrong += name->Open(&opened) != S_OK;
      }
      --opening;
    });
  // Opening replaces the chain of the name while this thread reads it.
  const auto chain = name.Query<IFunctionRasterDatasetName>();
  while (opening > 0) wrong += !CallGetter(chain, &IFunctionRasterDatasetName::get_Function);
  // The threads use local variables by reference, so they must end before these go away.
  // Destroying a thread that was not joined would also terminate the program.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST_F(ChainFile, ADatasetRefusesItselfAsItsInput) {
  const auto chain = Chain("ArithmeticFunction", Sum());
  // The dataset is passed as its own raster. If Init accepted this, reading a pixel would need the
  // same pixel first.
  const auto own = CreateArguments("ArithmeticFunction", {{u"Raster", Variant(chain->Identity())}, {u"Raster2", 1}});
  EXPECT_EQ(chain.Query<IFunctionRasterDataset>()->Init(CreateFunction("ArithmeticFunction"), own), E_INVALIDARG);
}

// A raster of floats with missing pixels has NaN as its NoData value, which JSON cannot represent.
TEST_F(ChainFile, WritesTheNameOfARasterIntoJsonEvenIfNoDataIsNaN) {
  Store(u"holes.tif", {.columns = 2, .rows = 1, .type = rstF32, .bands = {{1, hole}}});
  // The raster is passed open and not by path as in Sum(), so the name has to describe the raster
  // itself.
  const auto chain = Chain("IdentityFunction", {{u"Raster", ValueOf(Open(u"holes.tif")->FullRaster())}});
  ComPtr<IName> name;
  chain->get_FullName(&name);
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  EXPECT_EQ(name.Query<IJSONRasterSerialize>()->SerializeJSONObject(/*options=*/nullptr, json), S_OK);
}

}  // namespace
}  // namespace tovi::test
