// A function dataset as a file: its events, and what happens to the file, its side file and its data.
#include <fstream>
#include <stdexcept>

#include "platform/runtime/ConnectionPoint.h"
#include "platform/toolkit/arguments/PathManagers.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Records each event with the dataset's name at that moment.
class Listener final : public Object<IFunctionRasterDatasetEvents> {
 public:
  // Entries look like "CLOSE sum.zfr": the event, then the file name without its folder.
  std::vector<std::string> heard;
  bool throws = false;  // neither this nor the returned error may affect the dataset and other listeners

  HRESULT OnDatasetEvent(const char16_t* event, const VARIANT& value) override {
    BString name;
    // An event carries either a name object or a dataset, so both are tried. If it is neither, the
    // name stays empty.
    if (const auto full = ObjectOf<IName>(value)) full->get_NameString(&name);
    else if (const auto dataset = ObjectOf<IRasterDataset>(value)) dataset->get_CompleteName(&name);
    // Recorded before the exception or the error, so the event counts as heard in either case.
    heard.push_back(ToUtf8(event) + " " + ToUtf8(FileOf(name.Text())));
    if (throws) throw std::runtime_error("no");
    return E_FAIL;
  }
};

class DatasetIdentity : public FolderTest {
 protected:
  // The file sum.zfr adds 10 to the pixels 1 and 2 of a.tif, so an intact chain reads 11 and 12 in
  // the tests below.
  DatasetIdentity() {
    Store(u"data/a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}});
    chain = SaveChain(Chain("ArithmeticFunction", {{u"Raster", PathOf(u"data/a.tif")}, {u"Raster2", 10}}), u"sum.zfr");
    EXPECT_EQ(chain->Synchronize(), S_OK);  // creates the side file
    ComPtr<IConnectionPoint> point;
    chain.Query<IConnectionPointContainer>()->FindConnectionPoint(IFunctionRasterDatasetEvents::iid, &point);
    // Registered after the chain was saved and synchronized, so the lists begin with the events
    // that a test causes.
    for (const auto& listener : {first, second}) {
      std::uint32_t cookie = 0;
      EXPECT_EQ(point->Advise(listener->Identity(), &cookie), S_OK);
    }
  }
  bool Has(TextView file) const { return FileExists(PathOf(file)); }
  // Both lists must be equal to the expected one, which also shows that a failure in the first
  // listener did not cut off the second.
  void ExpectHeard(const std::vector<std::string>& events) const {
    EXPECT_EQ(first->heard, events);
    EXPECT_EQ(second->heard, events);
  }

  ComPtr<BasicRasterDataset> chain;
  const ComPtr<Listener> first = Make<Listener>(), second = Make<Listener>();
};

TEST_F(DatasetIdentity, ClosesAndOpensAgain) {
  first->throws = true;
  const auto dataset = chain.Query<IRasterDataset4>();
  ASSERT_EQ(dataset->Close(), S_OK);
  // The closed dataset still gives out a raster, but reading it fails with a code.
  EXPECT_LT(chain->FullRaster()->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstU8)), 0);
  std::int32_t bands = -1;
  ComPtr<IRasterBand> band;
  EXPECT_EQ(chain->get_Count(&bands), S_OK);
  EXPECT_EQ(bands, 0);
  // With 0 bands, even the first index is out of range.
  EXPECT_EQ(chain->Item(0, &band), E_INVALIDARG);
  ASSERT_EQ(dataset->Reopen(), S_OK);
  // The same object works again, with the chain that it had before.
  ExpectValues(Read(chain->FullRaster()), {11, 12});
  ExpectHeard({"CLOSE sum.zfr", "REOPEN sum.zfr"});
}

TEST_F(DatasetIdentity, IsRenamedWithItsSideFile) {
  // A name without an extension keeps the present one, here .zfr.
  ASSERT_EQ(chain->Rename(u"total"), S_OK);
  EXPECT_TRUE(Has(u"total.zfr") && Has(u"total.zfr.xml"));
  EXPECT_FALSE(Has(u"sum.zfr") || Has(u"sum.zfr.xml"));
  ExpectValues(Read(chain->FullRaster()), {11, 12});
  // A name with an extension changes it, and the side file follows with .xml added.
  ASSERT_EQ(chain->Rename(u"total.zmd"), S_OK);
  EXPECT_TRUE(Has(u"total.zmd") && Has(u"total.zmd.xml"));
  BString name;
  chain->get_BrowseName(&name);
  EXPECT_EQ(name.Text(), u"total.zmd");
  // The first event of each pair still has the old name, and the second has the new one.
  ExpectHeard(
      {"RENAME_BEGIN sum.zfr", "RENAME_SUCCEEDED total.zfr", "RENAME_BEGIN total.zfr", "RENAME_SUCCEEDED total.zmd"});
}

TEST_F(DatasetIdentity, RefusesANameThatIsTaken) {
  Store(u"b.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{9}}});
  SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"b.tif")}}), u"other.zfr");
  // The bytes are compared, since a file that was replaced would still exist.
  const std::string other = BytesOf(u"other.zfr");
  EXPECT_EQ(chain->Rename(u"other"), E_FAIL);
  EXPECT_EQ(BytesOf(u"other.zfr"), other);
  EXPECT_TRUE(Has(u"sum.zfr") && Has(u"sum.zfr.xml"));
  ExpectValues(Read(chain->FullRaster()), {11, 12});
  // After the failure the dataset goes by its old name again.
  ExpectHeard({"RENAME_BEGIN sum.zfr", "RENAME_FAILED sum.zfr"});
  // A new name must not lead into another folder.
  EXPECT_EQ(chain->Rename(u"../sum"), E_INVALIDARG);
}

TEST_F(DatasetIdentity, IsRenamedBeforeItHasAFile) {
  const auto name = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  // Gives the dataset a path without writing a file.
  ASSERT_EQ(name->put_Path(PathOf(u"first.zfr").c_str()), S_OK);
  const auto unsaved = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
  ASSERT_EQ(unsaved.Query<IFunctionRasterDataset>()->putref_DatasetName(name), S_OK);
  // The name is taken by the fixture's file, which counts even if the dataset itself has no file
  // to move.
  EXPECT_EQ(unsaved->Rename(u"sum"), E_FAIL);
  ASSERT_EQ(unsaved->Rename(u"second"), S_OK);
  ASSERT_EQ(unsaved.Query<ITemporaryDataset>()->MakePermanent(), S_OK);
  // The file is created under the name given last, and the first name leaves no trace.
  EXPECT_TRUE(Has(u"second.zfr"));
  EXPECT_FALSE(Has(u"first.zfr"));
}

TEST_F(DatasetIdentity, IsDeletedWithoutItsData) {
  ASSERT_EQ(chain->Delete(), S_OK);
  EXPECT_FALSE(Has(u"sum.zfr") || Has(u"sum.zfr.xml"));
  // Deleting removes the chain and its side file, but not the raster that it reads.
  EXPECT_TRUE(Has(u"data/a.tif"));
  ExpectHeard({"DELETE sum.zfr"});
  const auto unsaved = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
  // A dataset that was not saved has no file to delete.
  EXPECT_EQ(unsaved->Delete(), E_DELETE_DATASET);
}

// A dataset that is no longer permanent deletes its file, but never one that it was saved to later.
TEST_F(DatasetIdentity, ATemporaryDatasetDeletesItsOwnFileOnly) {
  // First case: a temporary dataset is saved under a second name and then released. Both files
  // stay.
  chain.Query<IRasterDatasetPrivate>()->put_IsPermanent(VARIANT_FALSE);
  SaveChain(chain, u"kept.zfr");
  chain = nullptr;
  EXPECT_TRUE(Has(u"sum.zfr") && Has(u"kept.zfr"));
  auto dataset = Open(u"sum.zfr");
  dataset.Query<IRasterDatasetPrivate>()->put_IsPermanent(VARIANT_FALSE);
  // Second case: the temporary dataset opens another file before it is released. The mark must not
  // pass to kept.zfr, nor may sum.zfr go.
  dataset->OpenFromPath(PathOf(u"kept.zfr").c_str());
  dataset = nullptr;
  EXPECT_TRUE(Has(u"sum.zfr") && Has(u"kept.zfr"));
  // Third case: nothing happens between the mark and the release, so the dataset's own file is
  // deleted.
  dataset = Open(u"sum.zfr");
  dataset.Query<IRasterDatasetPrivate>()->put_IsPermanent(VARIANT_FALSE);
  dataset = nullptr;
  EXPECT_FALSE(Has(u"sum.zfr"));
}

TEST_F(DatasetIdentity, ATemporaryDatasetLeavesTheFileOfItsNewNameAlone) {
  ComPtr<IName> other;
  SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}}), u"other.zfr")->get_FullName(&other);
  chain.Query<IRasterDatasetPrivate>()->put_IsPermanent(VARIANT_FALSE);
  // The dataset takes over the name of a file that another chain wrote. Releasing it must not
  // delete that file.
  ASSERT_EQ(chain.Query<IFunctionRasterDataset>()->putref_DatasetName(other), S_OK);
  chain = nullptr;
  ASSERT_TRUE(Has(u"other.zfr"));
  // The content is checked as well: 1 and 2 come from the other chain, while this one would give
  // 11 and 12.
  ExpectValues(Read(Open(u"other.zfr")->FullRaster()), {1, 2});
}

TEST_F(DatasetIdentity, ATemporaryDatasetBelongsToTheFileThatItIsSavedAs) {
  const std::string before = BytesOf(u"sum.zfr");
  ComPtr<IName> taken;
  Open(u"sum.zfr")->get_FullName(&taken);
  auto plain = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
  // The new dataset is given the name of sum.zfr, but has not written that file.
  ASSERT_EQ(plain.Query<IFunctionRasterDataset>()->putref_DatasetName(taken), S_OK);
  // From here on it belongs to plain.zfr: the statistics go there, and so does the deletion at the
  // end.
  SaveChain(plain, u"plain.zfr");
  ASSERT_EQ(plain.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK);
  // Computing the statistics must not write to the file whose name was set before.
  EXPECT_TRUE(BytesOf(u"sum.zfr") == before);
  EXPECT_NE(Open(u"plain.zfr")->Statistics(0), nullptr);
  plain.Query<IRasterDatasetPrivate>()->put_IsPermanent(VARIANT_FALSE);
  plain = nullptr;
  EXPECT_TRUE(Has(u"sum.zfr"));
  EXPECT_FALSE(Has(u"plain.zfr"));
}

TEST_F(DatasetIdentity, KeepsUnsavedChangesIfItCannotBeRenamedOrDeleted) {
  SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}}), u"other.zfr");
  // The note exists in memory only, so loading the dataset from its file again would lose it.
  ASSERT_EQ(chain->SetProperty(u"Note", Variant(u"unsaved")), S_OK);
  EXPECT_EQ(chain->Rename(u"other"), E_FAIL);
  // The failed rename must leave the open dataset as it was, and not fall back to the saved state.
  EXPECT_EQ(To<String>(chain->FullRaster()->Property(u"Note")), u"unsaved");
  // Removes the file behind the dataset's back, so that deleting it has to fail.
  ASSERT_EQ(DeleteFile(PathOf(u"sum.zfr")), S_OK);
  EXPECT_EQ(chain->Delete(), E_DELETE_DATASET);
  // Checked first, because the read below needs a band.
  ASSERT_EQ(chain->About().bandCount, 1);
  ExpectValues(Read(chain->FullRaster()), {11, 12});
}

TEST_F(DatasetIdentity, IsNotReplacedByAChainThatReadsItsBandByName) {
  const std::string before = BytesOf(u"sum.zfr");
  ComPtr<IName> band;
  ASSERT_EQ(chain->Band(0).Query<IDataset>()->get_FullName(&band), S_OK);
  // The input is a band of sum.zfr, held by name and not as a raster, so the link to that file is
  // easy to miss.
  const auto outer = Chain("IdentityFunction", {{u"Raster", Variant(band)}});
  ComPtr<IDataset> saved;
  // Saving over sum.zfr would make the new chain its own input and destroy the one that it reads.
  EXPECT_EQ(outer.Query<ITemporaryDataset>()->MakePermanentAs(u"sum.zfr", Workspace(), /*format=*/nullptr, &saved),
            E_FAIL);
  EXPECT_TRUE(BytesOf(u"sum.zfr") == before);
}

// The file may come from a later version, or be damaged, so it is not replaced.
TEST_F(DatasetIdentity, LeavesAFileAloneThatItCannotOpen) {
  // The stream is a temporary, so the file is complete and closed before its bytes are read.
  std::ofstream(ToNative(PathOf(u"new.zfr"))) << "\xb1\x03, a version to come";
  const std::string before = BytesOf(u"new.zfr");
  for (const VARIANT_BOOL isPermanent : {VARIANT_TRUE, VARIANT_FALSE}) {
    // Starts from a dataset that works, with sum.zfr as its file, and then points it at the one
    // that it cannot read.
    auto dataset = Open(u"sum.zfr");
    dataset.Query<IRasterDatasetPrivate>()->put_IsPermanent(isPermanent);
    EXPECT_LT(dataset->OpenFromPath(PathOf(u"new.zfr").c_str()), 0);
    // The results of this call and the next are left unchecked: what counts is that neither writes
    // to new.zfr.
    dataset.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0);
    dataset.Query<ITemporaryDataset>()->MakePermanent();
    // For the temporary dataset, this release is the moment when a file could be deleted.
    dataset = nullptr;
    EXPECT_EQ(BytesOf(u"new.zfr"), before);
  }
}

TEST_F(DatasetIdentity, AClosedDatasetDoesNotReplaceItsFile) {
  const std::string before = BytesOf(u"sum.zfr");
  chain.Query<IRasterDataset4>()->Close();
  ComPtr<IDataset> saved;
  // A closed dataset has no chain to write, so saving fails and the file keeps its content.
  EXPECT_LT(chain.Query<ITemporaryDataset>()->MakePermanentAs(u"sum.zfr", Workspace(), /*format=*/nullptr, &saved), 0);
  EXPECT_EQ(BytesOf(u"sum.zfr"), before);
}

TEST_F(DatasetIdentity, IsCopiedWithItsStatistics) {
  ASSERT_EQ(chain.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK);
  ComPtr<IDataset> copy;
  ASSERT_EQ(chain->Copy(u"copy.zfr", Workspace(u"copies"), &copy), S_OK);
  const auto statistics = copy.Query<BasicRasterDataset>()->Statistics(0);
  BandStatistics values;
  ASSERT_NE(statistics, nullptr);
  EXPECT_EQ(statistics->get_Values(&values), S_OK);
  // The mean of 11 and 12.
  EXPECT_EQ(values.mean, 11.5);
  EXPECT_NE(copy.Query<BasicRasterDataset>()->Histogram(0), nullptr);
}

TEST_F(DatasetIdentity, ACopyOfAStoredRasterReplacesNoFile) {
  Store(u"other.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{9}}});
  ComPtr<BasicRasterDataset> stored;
  ASSERT_EQ(OpenRasterDataset(PathOf(u"data/a.tif"), stored), S_OK);
  ComPtr<IDataset> copy;
  // The name is taken by another raster. The copy fails and returns no dataset.
  EXPECT_EQ(stored->Copy(u"other.tif", Workspace(), &copy), E_FILE_EXISTS);
  EXPECT_EQ(copy, nullptr);
  ASSERT_EQ(stored->Copy(u"new.tif", Workspace(), &copy), S_OK);
  ExpectValues(Read(copy.Query<BasicRasterDataset>()->FullRaster()), {1, 2});
}

TEST_F(DatasetIdentity, IsCopiedWithItsData) {
  const auto outer = Chain("ArithmeticFunction", {{u"Raster", ValueOf(chain->FullRaster())}, {u"Raster2", 100}});
  const auto copies = Create<ICopyToPathManager>(CLSID_CopyToPathManager);
  copies->AddCopy(u"/old/a.tif", u"/new/a.tif", u"/new");  // left from an earlier copy
  ComPtr<IDataset> copy;
  ASSERT_EQ(outer->Copy(u"copy.zfr", Workspace(u"copies"), &copy), S_OK) << ToUtf8(ErrorText());
  BString earlier;
  // Copying starts with an empty list, so the entry made above is no longer found.
  EXPECT_EQ(copies->GetCopiedPath(u"/old/a.tif", &earlier), S_FALSE);
  // The original data are deleted and the folder of the copy is moved. The copy can then be read
  // only if it has its own data and finds them from its new place.
  std::filesystem::remove_all(ToNative(PathOf(u"data")));
  std::filesystem::rename(ToNative(PathOf(u"copies")), ToNative(PathOf(u"moved")));
  ExpectValues(Read(Open(u"moved/copy.zfr")->FullRaster()), {111, 112});
}

TEST_F(DatasetIdentity, IsCopiedWithTheChainsThatItReadsFromFiles) {
  // The inner chain is given as a path, so both sum.zfr and the raster that it reads must be
  // copied along.
  const auto outer = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"sum.zfr")}, {u"Raster2", 100}});
  ComPtr<IDataset> copy;
  ASSERT_EQ(outer->Copy(u"copy.zfr", Workspace(u"copies"), &copy), S_OK) << ToUtf8(ErrorText());
  std::filesystem::remove_all(ToNative(PathOf(u"data")));
  std::filesystem::remove(ToNative(PathOf(u"sum.zfr")));
  std::filesystem::rename(ToNative(PathOf(u"copies")), ToNative(PathOf(u"moved")));
  ExpectValues(Read(Open(u"moved/copy.zfr")->FullRaster()), {111, 112});
}

TEST_F(DatasetIdentity, EachCopyHasTheDataFromTheTimeOfCopying) {
  ComPtr<IDataset> copy;
  // The name has no extension, and the file gets .zfr.
  ASSERT_EQ(chain->Copy(u"first", Workspace(u"copies"), &copy), S_OK);
  Store(u"data/a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{7, 8}}});
  ASSERT_EQ(chain->Copy(u"second", Workspace(u"copies"), &copy), S_OK);
  ExpectValues(Read(Open(u"copies/first.zfr")->FullRaster()), {11, 12});
  // The second copy has data of its own, 7 + 10 and 8 + 10, and has not overwritten those of the
  // first, although both come from a file called a.tif in the same folder.
  ExpectValues(Read(Open(u"copies/second.zfr")->FullRaster()), {17, 18});
}

TEST_F(DatasetIdentity, ReadsFromReplacedPaths) {
  Store(u"new/a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{5, 6}}});
  const auto paths = chain.Query<IItemPaths>();
  ComPtr<IStringArray> found;
  ASSERT_EQ(paths->GetPaths(&found), S_OK);
  EXPECT_EQ(ElementsOf(found), std::vector<String>{PathOf(u"data/a.tif")});
  // Works on chain only. The nested chain below makes its own call.
  const auto replace = [&](TextView from, TextView to) {
    const String old[] = {PathOf(from)}, replacement[] = {PathOf(to)};
    return paths->ReplacePaths(MakeStringArray(old), MakeStringArray(replacement));
  };
  EXPECT_EQ(replace(u"dat", u"new"), S_FALSE);  // only whole names of folders are replaced
  ASSERT_EQ(replace(u"data", u"new"), S_OK);
  // 5 + 10 and 6 + 10, from the raster in the new folder.
  ExpectValues(Read(chain->FullRaster()), {15, 16});
  // Paths are also replaced inside a nested chain. Its own file does not change.
  SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}}), u"plain.zfr");
  const auto outer =
      Chain("ArithmeticFunction", {{u"Raster", ValueOf(Open(u"plain.zfr")->FullRaster())}, {u"Raster2", 100}});
  const String old[] = {PathOf(u"data")}, replacement[] = {PathOf(u"new")};
  ASSERT_EQ(outer.Query<IItemPaths>()->ReplacePaths(MakeStringArray(old), MakeStringArray(replacement)), S_OK);
  // 5 + 100 and 6 + 100. Had the path inside the nested chain been left alone, the result would be
  // 101 and 102.
  ExpectValues(Read(outer->FullRaster()), {105, 106});
  ExpectValues(Read(Open(u"plain.zfr")->FullRaster()), {1, 2});
  // The new folder has no such raster, so the call fails and the chain goes back to the paths that
  // it had.
  EXPECT_LT(replace(u"new", u"missing"), 0);
  ExpectValues(Read(chain->FullRaster()), {15, 16});
}

TEST_F(DatasetIdentity, FindsMovedDataAfterTheirPathWasReplaced) {
  std::filesystem::rename(ToNative(PathOf(u"data")), ToNative(PathOf(u"elsewhere")));
  const auto dataset = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  // The chain's file can be read, but its input is gone. Opening fails, yet the dataset keeps what
  // it read, so its paths can still be replaced.
  ASSERT_LT(dataset->OpenFromPath(PathOf(u"sum.zfr").c_str()), 0);
  const String old[] = {PathOf(u"data")}, replacement[] = {PathOf(u"elsewhere")};
  ASSERT_EQ(dataset.Query<IItemPaths>()->ReplacePaths(MakeStringArray(old), MakeStringArray(replacement)), S_OK);
  // Unlike a file that cannot be read at all, this one may be written again, now with the new
  // path.
  ASSERT_EQ(dataset.Query<ITemporaryDataset>()->MakePermanent(), S_OK);
  ExpectValues(Read(Open(u"sum.zfr")->FullRaster()), {11, 12});
}

}  // namespace
}  // namespace tovi::test
