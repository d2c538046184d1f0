#include "platform/host/documents/KeyedStore.h"

#include <list>
#include <map>
#include <mutex>

namespace tovi {
namespace {

// Numbers of all kinds are one key when they are equal.
using Key = std::pair<VARTYPE, String>;
Key KeyOf(const VARIANT& value) {
  if (IsInteger(value)) return {VT_I8, NumberToText(To<std::int64_t>(value))};
  if (value.vt == VT_BSTR) return {VT_BSTR, String(View(value.bstrVal))};
  if (IsEmpty(value)) return {VT_EMPTY, {}};
  throw ResultError(E_INVALIDARG);
}

class KeyedStore final : public Object<IKeyedStore> {
 public:
  HRESULT Put(const VARIANT& key, IUnknown* object) override {
    return WithLock([&]() -> HRESULT {
      const Key found = KeyOf(key);
      Drop(found);
      m_entries.emplace_front(found, object);
      m_places[found] = m_entries.begin();
      KeepToLimit();
      return S_OK;
    });
  }
  HRESULT Get(const VARIANT& key, IUnknown** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    return WithLock([&]() -> HRESULT {
      const auto found = m_places.find(KeyOf(key));
      if (found == m_places.end()) return S_FALSE;
      m_entries.splice(m_entries.begin(), m_entries, found->second);
      return HandOut(found->second->second, out);
    });
  }
  HRESULT Remove(const VARIANT& key) override {
    return WithLock([&] { return Drop(KeyOf(key)) ? S_OK : S_FALSE; });
  }
  HRESULT RemoveAll() override {
    return WithLock([&] {
      m_places.clear();
      m_dropped.splice(m_dropped.end(), m_entries);
      return S_OK;
    });
  }
  HRESULT get_Count(std::int32_t* out) override {
    return WithLock([&] { return Answer(static_cast<std::int32_t>(m_entries.size()), out); });
  }
  HRESULT put_Limit(std::int32_t count) override {
    return WithLock([&] {
      m_limit = count;
      KeepToLimit();
      return S_OK;
    });
  }
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_KeyedStore, out); }

 private:
  using Entries = std::list<std::pair<Key, ComPtr<IUnknown>>>;  // the one that was asked for last in front

  // Objects that leave are released without the lock, since their end may lead back here.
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
  bool Drop(const Key& key) {
    const auto found = m_places.find(key);
    if (found == m_places.end()) return false;
    m_dropped.splice(m_dropped.end(), m_entries, found->second);
    m_places.erase(found);
    return true;
  }
  void KeepToLimit() {
    while (m_limit > 0 && m_entries.size() > static_cast<std::size_t>(m_limit)) Drop(Key(m_entries.back().first));
  }

  std::mutex m_mutex;
  Entries m_entries, m_dropped;
  std::map<Key, Entries::iterator> m_places;
  std::int32_t m_limit = 0;
};

const LayerClass keyedStore(CLSID_KeyedStore, u"KeyedStore", CreateObject<KeyedStore>);

}  // namespace

KeyedStoreOwner::KeyedStoreOwner(std::int32_t limit) {
  void* store = nullptr;
  CreateInstance(CLSID_KeyedStore, Identity(), IUnknown::iid, &store);
  m_store = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(store));
  if (!m_store) throw ResultError(REGDB_E_CLASSNOTREG);
  // The store's interface counts references of this object, which must not keep itself alive.
  void* found = nullptr;
  if (Failed(m_store->QueryInterface(IKeyedStore::iid, &found))) return;
  m_interface = static_cast<IKeyedStore*>(found);
  m_interface->put_Limit(limit);
  m_interface->Release();
}

}  // namespace tovi
