// Inputs that are stored in a template are treated like the arguments that are passed to it.
#include "platform/toolkit/arguments/Template.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Returns the template as a function, so it can be bound like one or be an argument of another
// template, which PlusTen relies on.
ComPtr<IRasterFunction> MakeTemplate(const char* function, const Named& values) {
  const auto made = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  made->put_Function(CreateFunction(function));
  made->put_Arguments(CreateArguments(function, values));
  return made.Query<IRasterFunction>();
}

// Where the template stores its input.
enum class Held { InArguments, InVariable, InNestedTemplate };

// Each test runs once for each value of Held. PlusTen hides the input in the chosen place and
// MakeSum binds the result, so the tests themselves need not know where the input is.
class TemplateInputs : public FolderTest, public ::testing::WithParamInterface<Held> {
 protected:
  TemplateInputs() { StoreSource(u"data/a.tif", 1); }
  // Writes two pixels, value and value + 1. Calling it again with the same name replaces the file,
  // which is how the tests change a source under an existing chain.
  void StoreSource(TextView name, double value) const {
    Store(name, {.columns = 2, .rows = 1, .type = rstU8, .bands = {{value, value + 1}}});
  }

  // Adds 10 to a raster that is stored in the template.
  static ComPtr<IRasterFunction> PlusTen(Variant raster) {
    if (GetParam() == Held::InVariable) {
      const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
      variable->put_Name(u"Input");
      variable->put_Value(raster);
      raster = variable;
    }
    // The identity in between leaves the pixels as they are, so the expected sums are the same for
    // the three places.
    if (GetParam() == Held::InNestedTemplate) raster = MakeTemplate("IdentityFunction", {{u"Raster", raster}});
    return MakeTemplate("ArithmeticFunction", {{u"Raster", raster}, {u"Raster2", 10}});
  }
  // Binds PlusTen.
  static ComPtr<BasicRasterDataset> MakeSum(const Variant& raster) {
    // The property set is empty, so the raster can come only from the template. As this function
    // returns a value it cannot use ASSERT; after a failure it returns what the bind left in the
    // pointer.
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(MakeFunctionDataset(PlusTen(raster), MakePropertySet(), dataset), S_OK) << ToUtf8(ErrorText());
    return dataset;
  }
};
INSTANTIATE_TEST_SUITE_P(All, TemplateInputs,
                         ::testing::Values(Held::InArguments, Held::InVariable, Held::InNestedTemplate));

TEST_P(TemplateInputs, AreNotReplacedByTheChain) {
  SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}}), u"base.zfr");
  SaveChain(MakeSum(PathOf(u"base.zfr")), u"middle.zfr");
  const std::string before = BytesOf(u"base.zfr");
  // The first input is the target itself, the second reads it through another chain. Saving over
  // the target would make the chain its own input in both cases, so it must fail and leave the
  // bytes alone.
  for (const TextView input : {u"base.zfr", u"middle.zfr"}) {
    ComPtr<IDataset> saved;
    EXPECT_EQ(MakeSum(PathOf(input))
                  .Query<ITemporaryDataset>()
                  ->MakePermanentAs(u"base.zfr", Workspace(), /*format=*/nullptr, &saved),
              E_FAIL);
    EXPECT_EQ(BytesOf(u"base.zfr"), before);
  }
}

// The template holds the identity of the chain that it is to be put into. Accepting it would close
// a circle, so Init has to look into the template before it binds.
TEST_P(TemplateInputs, CannotBeTheDatasetItself) {
  const auto chain = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
  EXPECT_EQ(chain.Query<IFunctionRasterDataset>()->Init(PlusTen(Variant(chain->Identity())), MakePropertySet()),
            E_INVALIDARG);
}

TEST_P(TemplateInputs, HaveCachesThatAreRefreshedAndCleared) {
  // The location and the base name together determine the file cache/a.tif that is checked below.
  const Named cache{{u"Raster", PathOf(u"data/a.tif")}, {u"CacheLocation", PathOf(u"cache")}, {u"CacheBaseName", u"a"}};
  SaveChain(Chain("CachedRasterFunction", cache), u"cached.zfr");
  // The cached raster is given in three forms: as a function template, as the path of a saved
  // chain and as the result of applying the function.
  for (const Variant& cached : {Variant(MakeTemplate("CachedRasterFunction", cache)), Variant(PathOf(u"cached.zfr")),
                                ValueOf(Apply("CachedRasterFunction", cache))}) {
    // The pass before has left 5 in the source and cleared the cache, so this restores the same
    // start for each form.
    StoreSource(u"data/a.tif", 1);
    const auto chain = MakeSum(cached);
    const auto dataset = chain.Query<IFunctionRasterDataset>();
    const auto isStale = [&] {
      VARIANT_BOOL stale = VARIANT_FALSE;
      EXPECT_EQ(dataset->get_IsCacheStale(&stale), S_OK);
      return stale == VARIANT_TRUE;
    };
    // Stale because no cache has been written yet.
    EXPECT_TRUE(isStale());
    ASSERT_EQ(dataset->RefreshCache(), S_OK) << ToUtf8(ErrorText());
    EXPECT_TRUE(FileExists(PathOf(u"cache/a.tif")));
    EXPECT_FALSE(isStale());
    // Replacing the source after the refresh must be noticed through the template and the cache
    // function.
    StoreSource(u"data/a.tif", 5);
    EXPECT_TRUE(isStale());
    ASSERT_EQ(dataset->RefreshCache(), S_OK);
    // The new pixels 5 and 6 plus 10 give 15 and 16. Values of 11 and 12 would come from the old
    // cache.
    ExpectValues(Read(chain->FullRaster()), {15, 16});
    ASSERT_EQ(dataset->ClearCache(), S_OK);
    EXPECT_FALSE(FileExists(PathOf(u"cache/a.tif")));
  }
}

// The cache is now the outer function and the changed file lies two levels below it, inside the
// template of a saved chain.
TEST_P(TemplateInputs, MakeACacheAboveThemStale) {
  SaveChain(MakeSum(PathOf(u"data/a.tif")), u"sum.zfr");
  const auto dataset =
      Chain("CachedRasterFunction", {{u"Raster", PathOf(u"sum.zfr")}, {u"CacheLocation", PathOf(u"cache")}})
          .Query<IFunctionRasterDataset>();
  ASSERT_EQ(dataset->RefreshCache(), S_OK);
  StoreSource(u"data/a.tif", 5);
  VARIANT_BOOL stale = VARIANT_FALSE;
  EXPECT_EQ(dataset->get_IsCacheStale(&stale), S_OK);
  EXPECT_TRUE(stale);
}

TEST_P(TemplateInputs, AreListedMovedAndGivenPyramids) {
  // The replacement differs in size and values, so reading 1200 pixels of 7 + 10 = 17 proves that
  // the chain is bound to the new file.
  Store(u"new/a.tif", {.columns = 600, .rows = 2, .type = rstU8, .bands = {Values(1200, 7)}});
  const auto chain = MakeSum(PathOf(u"data/a.tif"));
  ComPtr<IStringArray> files;
  ASSERT_EQ(chain.Query<IFunctionRasterDataset>()->GetFiles(/*area=*/nullptr, &files), S_OK);
  EXPECT_EQ(ElementsOf(files), std::vector{PathOf(u"data/a.tif")});
  // The two arrays belong together by index. A folder is enough to replace the beginning of the
  // path.
  const String old[] = {PathOf(u"data")}, replacement[] = {PathOf(u"new")};
  ASSERT_EQ(chain.Query<IItemPaths>()->ReplacePaths(MakeStringArray(old), MakeStringArray(replacement)), S_OK);
  ExpectValues(Read(chain->FullRaster()), Values(1200, 17));
  ASSERT_EQ(chain.Query<IRasterPyramid3>()->Build(/*levels=*/1, rstNearest), S_OK);
  // The pyramid is built for the file that the template holds, and for the one that has replaced
  // the original.
  EXPECT_EQ(Open(u"new/a.tif")->About().overviews.size(), 1u);
}

TEST_P(TemplateInputs, AreReadAgainAfterAnUpdate) {
  const auto arguments = CreateArguments("ArithmeticFunction", {{u"Raster", PathOf(u"data/a.tif")}, {u"Raster2", 1}});
  ComPtr<BasicRasterDataset> inner;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction("ArithmeticFunction"), arguments, inner), S_OK);
  const auto chain = MakeSum(Variant(inner->Identity()));
  // The arguments object is shared with the bound inner dataset. Update must reach that dataset
  // through the template: 1 + 100 + 10 = 111 and 2 + 100 + 10 = 112.
  arguments->PutValue(u"Raster2", Variant(100));
  ASSERT_EQ(chain.Query<IFunctionRasterDataset>()->Update(), S_OK);
  ExpectValues(Read(chain->FullRaster()), {111, 112});
}

}  // namespace
}  // namespace tovi::test
