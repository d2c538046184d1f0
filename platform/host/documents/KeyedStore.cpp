#include "platform/host/documents/KeyedStore.h"

#include <list>
#include <map>
#include <memory>
#include <mutex>

#include "platform/runtime/Stream.h"

namespace tovi {
namespace {

// Integers of all types are the same key if they are equal.
using Key = std::pair<VARTYPE, String>;
Key KeyOf(const VARIANT& value) {
  if (IsInteger(value)) return {VT_I8, NumberToText(To<std::int64_t>(value))};
  if (value.vt == VT_BSTR) return {VT_BSTR, String(View(value.bstrVal))};
  if (IsEmpty(value)) return {VT_EMPTY, {}};
  throw ResultError(E_INVALIDARG);
}

class Store {
 public:
  HRESULT Put(const VARIANT& key, IUnknown* object) {
    return WithLock([&] { return Add(KeyOf(key), object); });
  }
  HRESULT Get(const VARIANT& key, IUnknown** out) {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return WithLock([&] { return Find(KeyOf(key), out); });
  }
  HRESULT GetOrPut(const VARIANT& key, IUnknown* object, IUnknown** out) {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return WithLock([&]() -> HRESULT {
      const Key wanted = KeyOf(key);
      if (Find(wanted, out) == S_OK) return S_OK;
      RETURN_IF_FAILED(Add(wanted, object));
      return CopyToOut(object, out);
    });
  }
  HRESULT Remove(const VARIANT& key) {
    return WithLock([&] { return RemoveEntry(KeyOf(key)) ? S_OK : S_FALSE; });
  }
  HRESULT RemoveAll() {
    return WithLock([&] {
      m_places.clear();
      m_dropped.splice(m_dropped.end(), m_entries);
      return S_OK;
    });
  }
  HRESULT GetCount(std::int32_t* out) {
    return WithLock([&] { return SetOut(static_cast<std::int32_t>(m_entries.size()), out); });
  }
  HRESULT PutLimit(std::int32_t count) {
    return WithLock([&] {
      m_limit = count;
      RemoveBeyondLimit();
      return S_OK;
    });
  }
  HRESULT Save(IStream* stream) {
    Entries entries;
    RETURN_IF_FAILED(WithLock([&] {
      entries = m_entries;
      return S_OK;
    }));
    return Guard([&]() -> HRESULT {
      RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(entries.size())));
      for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {  // Load puts the last one first
        const auto& [kind, text] = entry->first;
        RETURN_IF_FAILED(Write(stream, kind));
        RETURN_IF_FAILED(Write(stream, TextView(text)));
        RETURN_IF_FAILED(SaveObject(entry->second, stream));
      }
      return S_OK;
    });
  }
  HRESULT Load(IStream* stream) {
    return Guard([&]() -> HRESULT {
      std::uint32_t count = 0;
      RETURN_IF_FAILED(Read(stream, count));
      RETURN_IF_FAILED(RemoveAll());
      for (; count > 0; --count) {
        Key key;
        ComPtr<IUnknown> object;
        RETURN_IF_FAILED(Read(stream, key.first));
        RETURN_IF_FAILED(Read(stream, key.second));
        RETURN_IF_FAILED(LoadObject(object, stream));
        RETURN_IF_FAILED(WithLock([&] { return Add(key, object); }));
      }
      return S_OK;
    });
  }

 private:
  using Entries = std::list<std::pair<Key, ComPtr<IUnknown>>>;  // most recently used first

  // Releases removed objects after unlocking, because their destructors may use this store.
  template <class Body>
  HRESULT WithLock(Body&& body) {
    Entries dropped;
    return Guard([&]() -> HRESULT {
      const std::lock_guard lock(m_mutex);
      const HRESULT result = body();
      dropped.swap(m_dropped);
      return result;
    });
  }
  HRESULT Add(const Key& key, IUnknown* object) {
    RemoveEntry(key);
    m_entries.emplace_front(key, object);
    m_places[key] = m_entries.begin();
    RemoveBeyondLimit();
    return S_OK;
  }
  HRESULT Find(const Key& key, IUnknown** out) {
    const auto found = m_places.find(key);
    if (found == m_places.end()) return S_FALSE;
    m_entries.splice(m_entries.begin(), m_entries, found->second);
    return CopyToOut(found->second->second, out);
  }
  bool RemoveEntry(const Key& key) {
    const auto found = m_places.find(key);
    if (found == m_places.end()) return false;
    m_dropped.splice(m_dropped.end(), m_entries, found->second);
    m_places.erase(found);
    return true;
  }
  void RemoveBeyondLimit() {
    while (m_limit > 0 && m_entries.size() > static_cast<std::size_t>(m_limit))
      RemoveEntry(Key(m_entries.back().first));
  }

  std::mutex m_mutex;
  Entries m_entries, m_dropped;  // dropped ones are released after unlocking
  std::map<Key, Entries::iterator> m_places;
  std::int32_t m_limit = 0;  // no limit
};

class KeyedStore : public Object<IKeyedStore, IKeyedStoreAge, IPersistStream> {
 public:
  KeyedStore() : m_store(std::make_shared<Store>()) {}
  explicit KeyedStore(std::shared_ptr<Store> shared) : m_store(std::move(shared)) {}

  HRESULT Put(const VARIANT& key, IUnknown* object) override { return m_store->Put(key, object); }
  HRESULT Get(const VARIANT& key, IUnknown** out) override { return m_store->Get(key, out); }
  HRESULT Remove(const VARIANT& key) override { return m_store->Remove(key); }
  HRESULT RemoveAll() override { return m_store->RemoveAll(); }
  HRESULT get_Count(std::int32_t* out) override { return m_store->GetCount(out); }
  HRESULT put_Limit(std::int32_t count) override { return m_store->PutLimit(count); }
  HRESULT GetOrPut(const VARIANT& key, IUnknown* object, IUnknown** out) override {
    return m_store->GetOrPut(key, object, out);
  }
  HRESULT get_MaximumAge(std::uint32_t* out) override { return SetOut(unlimited, out); }
  HRESULT put_MaximumAge(std::uint32_t age) override { return age == unlimited ? S_OK : E_NOTIMPL; }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_KeyedStore, out); }
  HRESULT Load(IStream* stream) override { return stream ? m_store->Load(stream) : E_POINTER; }
  HRESULT Save(IStream* stream, bool) override { return stream ? m_store->Save(stream) : E_POINTER; }

 private:
  const std::shared_ptr<Store> m_store;
};

// The stores of the whole process are never destroyed, because the static objects that their contents need might be
// destroyed before them.
class DatasetCache final : public KeyedStore {
 public:
  DatasetCache() : KeyedStore(SharedStore()) {}
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_DatasetCache, out); }

 private:
  static const std::shared_ptr<Store>& SharedStore() {
    static const auto* const store = [] {
      auto* const made = new std::shared_ptr<Store>(std::make_shared<Store>());
      (*made)->PutLimit(64);
      return made;
    }();
    return *store;
  }
};

class ItemCache final : public Object<IItemCache> {
 public:
  HRESULT Get(std::int32_t key, IUnknown** out) override { return m_store.Get(Variant(key), out); }
  HRESULT Put(std::int32_t key, IUnknown* object) override { return m_store.Put(Variant(key), object); }
  HRESULT Flush() override { return m_store.RemoveAll(); }
  HRESULT put_Capacity(std::int32_t count) override { return m_store.PutLimit(count); }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_ItemCache, out); }

 private:
  Store m_store;
};

const ClassRegistration keyedStore(CLSID_KeyedStore, u"KeyedStore", CreateObject<KeyedStore>);
const ClassRegistration datasetCache(CLSID_DatasetCache, u"DatasetCache", CreateObject<DatasetCache>);
const ClassRegistration itemCache(CLSID_ItemCache, u"ItemCache", CreateObject<ItemCache>);

}  // namespace

ComPtr<IKeyedStore> GetObjectTable() {
  static const auto* const table = new ComPtr<IKeyedStore>(Make<KeyedStore>());
  return *table;
}

KeyedStoreOwner::KeyedStoreOwner(std::int32_t limit) {
  void* store = nullptr;
  CreateInstance(CLSID_KeyedStore, Identity(), IUnknown::iid, &store);
  m_store = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(store));
  if (!m_store) throw ResultError(REGDB_E_CLASSNOTREG);
  m_interface = QueryWithoutReference<IKeyedStore>();
  m_age = QueryWithoutReference<IKeyedStoreAge>();
  m_interface->put_Limit(limit);
  m_age->put_MaximumAge(IKeyedStoreAge::unlimited);
}

}  // namespace tovi
