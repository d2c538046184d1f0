// If writing fails or the process is killed, the previous files stay intact until the new ones are complete.
#include "tests/dataset/Interruption.h"

#include "platform/toolkit/arguments/FunctionDataset.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// The actions run in a forked child and the checks in the test process, so a check learns what an
// action did only from the files and the outcome.
class Interrupted : public FolderTest {
 protected:
  Interrupted() { StoreSource(1); }
  void StoreSource(double value) const {
    Store(u"a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{value, value + 1}}});
  }
  ComPtr<BasicRasterDataset> Sum(double number) const {
    return Chain("ArithmeticFunction", {{u"Raster", PathOf(u"a.tif")}, {u"Raster2", number}});
  }
  Values Pixels(TextView file) const { return Read(Open(file)->FullRaster()); }
  bool Has(TextView file) const { return FileExists(PathOf(file)); }
};

TEST_F(Interrupted, SaveLeavesTheOldChainOrTheNewOne) {
  // The old chain reads as {11, 12} and the new one as {21, 22}, so the first pixel alone tells
  // which of them is on disk.
  const auto before = Sum(10), after = Sum(20);
  const auto save = [&](const ComPtr<BasicRasterDataset>& chain) {
    ComPtr<IDataset> saved;
    const HRESULT result =
        chain.Query<ITemporaryDataset>()->MakePermanentAs(u"sum.zfr", Workspace(), /*format=*/nullptr, &saved);
    return Succeeded(result);
  };
  // Each run saves the old chain first, so the disturbed save has a file to replace. A failed
  // ASSERT_TRUE leaves only this lambda, but InterruptEachWrite stops at the next fatal failure it
  // sees.
  const int runs = InterruptEachWrite([&] { ASSERT_TRUE(save(before)); }, [&] { return save(after); },
                                      [&](Outcome outcome) {
                                        const Values pixels = Pixels(u"sum.zfr");
                                        if (outcome == Outcome::Success) ExpectValues(pixels, {21, 22});
                                        if (outcome == Outcome::Failure) ExpectValues(pixels, {11, 12});
                                        // A kill may come before or after the new file takes its
                                        // place, so both chains are allowed, but the file must be
                                        // readable.
                                        EXPECT_TRUE(pixels[0] == 11 || pixels[0] == 21);
                                      });
  EXPECT_GT(runs, 6);  // fewer runs would mean that most writes were not interrupted
}

TEST_F(Interrupted, RenameLeavesOneWholeChain) {
  const auto action = [&] { return Open(u"old.zfr")->Rename(u"new") == S_OK; };
  const int runs = InterruptEachWrite(
      [&] {
        // A run killed after the rename leaves new.zfr behind, which would make the check of the
        // next run meaningless.
        DeleteFile(PathOf(u"new.zfr"));
        SaveChain(Sum(10), u"old.zfr");
      },
      action,
      [&](Outcome outcome) {
        EXPECT_TRUE(Has(u"old.zfr") || Has(u"new.zfr"));
        // A process that ended by itself must leave exactly one of the names. After a kill, both
        // may exist.
        if (outcome != Outcome::Killed) {
          EXPECT_EQ(Has(u"new.zfr"), outcome == Outcome::Success);
          EXPECT_EQ(Has(u"old.zfr"), outcome == Outcome::Failure);
        }
        ExpectValues(Pixels(Has(u"old.zfr") ? u"old.zfr" : u"new.zfr"), {11, 12});
      });
  EXPECT_GT(runs, 0);
}

// A copy reuses data that exist already, so it would keep half a file for ever.
TEST_F(Interrupted, CopyCanBeRepeated) {
  const auto chain = Sum(10);
  ComPtr<IWorkspace> folder;
  // Takes the folder by reference because the preparation replaces it before each run.
  const auto copy = [&] {
    ComPtr<IDataset> copied;
    return chain->Copy(u"sum.zfr", folder, &copied) == S_OK;
  };
  const int runs = InterruptEachWrite(
      [&] {
        std::filesystem::remove_all(ToNative(PathOf(u"copy")));
        folder = Workspace(u"copy");
      },
      copy,
      [&](Outcome outcome) {
        // Without the chain file, the copy counts as unfinished and is repeated here in the test
        // process. It must then succeed over whatever the disturbed run left.
        EXPECT_TRUE(outcome == Outcome::Success || Has(u"copy/sum.zfr") || copy());
        // With the source out of the way, the pixels can only come from the copied data. The name
        // is restored below because the next run copies a.tif again.
        std::filesystem::rename(ToNative(PathOf(u"a.tif")), ToNative(PathOf(u"b.tif")));
        ExpectValues(Pixels(u"copy/sum.zfr"), {11, 12});
        std::filesystem::rename(ToNative(PathOf(u"b.tif")), ToNative(PathOf(u"a.tif")));
      });
  EXPECT_GT(runs, 10);
}

TEST_F(Interrupted, RefreshLeavesTheOldCacheOrTheNewOne) {
  const auto cached = [&] {
    return Chain(
        "CachedRasterFunction",
        {{u"Raster", PathOf(u"a.tif")}, {u"CacheLocation", PathOf(u"cache")}, {u"CacheBaseName", Variant(u"a")}});
  };
  const auto refresh = [&] { return cached().Query<IFunctionRasterDataset>()->RefreshCache() == S_OK; };
  const int runs = InterruptEachWrite(
      [&] {
        // The order matters: the cache is filled with {1, 2}, and then the source becomes {2, 3}
        // without a refresh. Reading {1, 2} afterwards therefore proves that the old cache is in
        // use.
        StoreSource(1);
        ASSERT_TRUE(refresh());
        StoreSource(2);
      },
      refresh,
      [&](Outcome outcome) {
        const Values pixels = Read(cached()->FullRaster());
        if (outcome == Outcome::Success) ExpectValues(pixels, {2, 3});
        if (outcome == Outcome::Failure) ExpectValues(pixels, {1, 2});
        // Compares both pixels, so that a mixture such as {1, 3} fails as well.
        EXPECT_TRUE(pixels == Values({1, 2}) || pixels == Values({2, 3}));
      });
  EXPECT_GT(runs, 10);
}

}  // namespace
}  // namespace tovi::test
