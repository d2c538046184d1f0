#include "platform/host/documents/KeyedStore.h"

#include "tests/Support.h"

namespace tovi::test {
namespace {

const auto first = Make<PixelBlock>(), second = Make<PixelBlock>();

// Returns whether the store has this object for the key, or has none if `wanted` is null.
template <class Store, class Key>
bool Holds(Store& store, const Key& key, PixelBlock* wanted) {
  ComPtr<IUnknown> found;
  EXPECT_EQ(store.Get(key, &found), wanted ? S_OK : S_FALSE);
  return wanted ? IsSameObject(found.Get(), wanted) : !found;
}

TEST(KeyedStoreTest, TheLeastRecentlyUsedObjectIsRemoved) {
  const auto store = Create<IKeyedStore>(CLSID_KeyedStore);
  EXPECT_EQ(store->put_Limit(2), S_OK);
  store->Put(Variant(u"a"), first->Identity());
  store->Put(Variant(2), second->Identity());
  EXPECT_TRUE(Holds(*store, Variant(u"a"), first));
  store->Put(Variant(), second->Identity());
  EXPECT_TRUE(Holds(*store, Variant(2), nullptr));
  EXPECT_TRUE(Holds(*store, Variant(u"a"), first));
  EXPECT_EQ(store->Remove(Variant(u"a")), S_OK);
  EXPECT_EQ(store->Remove(Variant(u"a")), S_FALSE);
  EXPECT_TRUE(Holds(*store, Variant(), second));

  const auto age = store.Query<IKeyedStoreAge>();
  EXPECT_EQ(age->put_MaximumAge(IKeyedStoreAge::unlimited), S_OK);
  EXPECT_EQ(age->put_MaximumAge(60), E_NOTIMPL);
}

TEST(KeyedStoreTest, DatasetCachesShareTheirObjects) {
  const Variant path(u"/no/such/raster.tif");
  Create<IKeyedStore>(CLSID_DatasetCache)->Put(path, first->Identity());
  const auto other = Create<IKeyedStore>(CLSID_DatasetCache);
  EXPECT_TRUE(Holds(*other, path, first));
  other->Remove(path);
  EXPECT_TRUE(Holds(*Create<IKeyedStore>(CLSID_DatasetCache), path, nullptr));
}

TEST(KeyedStoreTest, TheFirstObjectStaysInTheObjectTable) {
  const Variant name(u"KeyedStoreTest");
  ComPtr<IUnknown> found;
  EXPECT_EQ(GetObjectTable()->GetOrPut(name, first->Identity(), &found), S_OK);
  EXPECT_TRUE(IsSameObject(found.Get(), first.Get()));
  EXPECT_EQ(GetObjectTable()->GetOrPut(name, second->Identity(), &found), S_OK);
  EXPECT_TRUE(IsSameObject(found.Get(), first.Get()));
  GetObjectTable()->Remove(name);
}

TEST(ItemCacheTest, HoldsAsManyAsItsCapacity) {
  const auto cache = Create<IItemCache>(CLSID_ItemCache);
  cache->put_Capacity(1);
  cache->Put(7, first->Identity());
  cache->Put(8, second->Identity());
  EXPECT_TRUE(Holds(*cache, 7, nullptr));
  EXPECT_TRUE(Holds(*cache, 8, second));
  cache->Flush();
  EXPECT_TRUE(Holds(*cache, 8, nullptr));
}

}  // namespace
}  // namespace tovi::test
