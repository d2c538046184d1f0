/*
 * Runs lists of raster functions as if they were one function. Binding hands the raster to the
 * first element and each output to the next, and the collection then reports the raster info of
 * its last element. The tests cover this chain of binds, the states before binding and when empty,
 * and the editing, searching and saving of the list.
 */
#include "platform/toolkit/arguments/FunctionCollection.h"

#include "tests/Support.h"

namespace tovi::test {
namespace {

// Adds the functions in the given order, which is the order in which they are applied. The same
// object may occur more than once.
ComPtr<IRasterFunctionCollection> MakeCollection(std::initializer_list<ComPtr<IRasterFunction>> functions) {
  const auto collection = Create<IRasterFunctionCollection>(CLSID_RasterFunctionCollection);
  for (const auto& function : functions) EXPECT_EQ(collection->Add(function), S_OK);
  return collection;
}

TEST(FunctionCollectionTest, HandsEachOutputToTheNextFunction) {
  const auto raster = MakeRaster({.columns = 2, .rows = 1, .bands = {{3, hole}}});
  const auto identity = CreateFunction("IdentityFunction");
  // The same object twice must not read its own output.
  const auto collection = MakeCollection({CreateFunction("IdentityFunction"), identity, identity});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(collection.Query<IRasterFunction>(), static_cast<IRaster*>(raster), dataset), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {3, hole});
  // A later bind of the function must not affect this dataset.
  ComPtr<BasicRasterDataset> other;
  const auto four = MakeRaster({.columns = 1, .rows = 1, .bands = {{4}}});
  // Binds the shared function object alone, to a raster with another size and value, while the
  // first dataset is still in use.
  ASSERT_EQ(MakeFunctionDataset(identity, static_cast<IRaster*>(four), other), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {3, hole});
  ExpectValues(Read(other->FullRaster()), {4});
}

TEST(FunctionCollectionTest, GivesTheOutputOfItsLastFunction) {
  const auto raster = MakeRaster({.columns = 1, .rows = 1, .bands = {{3}}});
  const auto first = CreateFunction("IdentityFunction"), last = CreateFunction("AspectFunction");
  const auto collection = MakeCollection({first, last});
  const auto function = collection.Query<IRasterFunction>();
  VARIANT_BOOL isValid = VARIANT_TRUE;
  EXPECT_EQ(function->get_Valid(&isValid), S_OK);
  // The call succeeds and the answer is false, unlike for an empty collection below, where the
  // call itself returns E_PENDING.
  EXPECT_FALSE(isValid) << "not bound yet";
  ASSERT_EQ(function->Bind(raster->Identity()), S_OK) << ToUtf8(ErrorText());
  // The first pass expects the info of `last`. Removing index 1 leaves `first` alone, and the
  // second pass expects its info without another bind. The pointers are compared, so it must be
  // the very same object.
  for (const auto& expected : {last, first}) {
    ComPtr<IRasterInfo3> info, own;
    EXPECT_EQ(function->get_RasterInfo(&info), S_OK);
    EXPECT_EQ(expected->get_RasterInfo(&own), S_OK);
    EXPECT_EQ(info, own);
    collection->Remove(1);  // so that `first` becomes the last one
  }
  collection->RemoveAll();
  // Binding an empty collection succeeds, so success does not mean that there is an output.
  EXPECT_EQ(function->Bind(raster->Identity()), S_OK);
  EXPECT_EQ(function->get_Valid(&isValid), E_PENDING);
  // A collection that contains itself fails instead of recursing endlessly.
  collection->Add(function);
  EXPECT_TRUE(Failed(function->Bind(raster->Identity())));
  EXPECT_EQ(SaveObject(collection, CreateMemoryStream()), E_FAIL);
  // Breaks the circle of references: a collection that holds itself would never be released.
  collection->RemoveAll();
}

TEST(FunctionCollectionTest, KeepsAnOrderedList) {
  const auto a = CreateFunction("IdentityFunction"), b = CreateFunction("ArithmeticFunction");
  const auto collection = MakeCollection({a, b, a});
  std::int32_t index = 0, count = 0;
  ComPtr<IRasterFunction> element;
  // The list is a, b, a, and the search returns the first match. Inserting b in front makes it b,
  // a, b, a and moves that match to 1.
  EXPECT_EQ(collection->Find(a, &index), S_OK);
  EXPECT_EQ(index, 0);
  EXPECT_EQ(collection->Insert(0, b), S_OK);
  EXPECT_EQ(collection->Find(a, &index), S_OK);
  EXPECT_EQ(index, 1);
  // With four elements the last index is 3, so 4 is out of range for Remove, and 5 lies beyond the
  // end for Insert.
  EXPECT_EQ(collection->Remove(4), E_INVALIDARG);
  EXPECT_EQ(collection->Insert(5, a), E_INVALIDARG);
  EXPECT_EQ(collection->put_Element(0, nullptr), E_INVALIDARG);
  // Reading out of range is milder than changing: it gives S_FALSE and a null element.
  EXPECT_EQ(collection->get_Element(4, &element), S_FALSE);
  EXPECT_EQ(element, nullptr);
  // Loading appends, in order.
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(collection, copy), S_OK);
  const auto loaded = copy.Query<IRasterFunctionCollection>();
  loaded->get_Count(&count);
  EXPECT_EQ(count, 4);
  // Equal bytes show that order and repeated elements survive saving and loading.
  EXPECT_EQ(Saved(loaded), Saved(collection));
  collection->RemoveAll();
  EXPECT_EQ(collection->Find(a, &index), S_FALSE);
  // A failed search also overwrites the index, which was 1, with -1.
  EXPECT_EQ(index, -1);
}

}  // namespace
}  // namespace tovi::test
