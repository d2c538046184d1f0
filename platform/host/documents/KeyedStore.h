// A thread-safe store of objects by key, which avoids creating them again. It can be persisted if its objects can.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

// Keys are texts or whole numbers; an empty value is also a valid key.
struct IKeyedStore : Interface<> {
  static constexpr GUID iid = "70E17160-11C3-40F5-87FD-3E58826B3B3A"_guid;
  virtual HRESULT Put(const VARIANT& key, IUnknown* object) = 0;  // adds or replaces
  virtual HRESULT Get(const VARIANT& key, IUnknown** out) = 0;    // null and S_FALSE if absent
  virtual HRESULT Remove(const VARIANT& key) = 0;                 // S_FALSE if absent
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  // Sets the maximum number of objects, beyond which the least recently used one is removed. 0 or less: no limit.
  virtual HRESULT put_Limit(std::int32_t count) = 0;
  // Returns the object with this key. If there is none, adds `object` first, as one atomic operation.
  virtual HRESULT GetOrPut(const VARIANT& key, IUnknown* object, IUnknown** out) = 0;
};
inline constexpr GUID CLSID_KeyedStore = "3A857A42-5EBE-41B0-8AB2-4E6CD573201F"_guid;

struct IKeyedStoreAge : Interface<> {
  static constexpr GUID iid = "AB74228B-3792-4D42-9118-1A1C46A7C2E9"_guid;
  static constexpr std::uint32_t unlimited = 0xFFFFFFFF;
  virtual HRESULT get_MaximumAge(std::uint32_t* out) = 0;
  virtual HRESULT put_MaximumAge(std::uint32_t age) = 0;  // objects never expire, so any limit is E_NOTIMPL
};

// Caches up to 64 open datasets by path or URL. All instances of the class share one store.
inline constexpr GUID CLSID_DatasetCache = "A8805EE5-2694-40D8-8008-01935DF017D9"_guid;

// Returns the store of named objects that exist until the process ends.
ComPtr<IKeyedStore> GetObjectTable();

// A store whose keys are the identifiers of a table's rows.
struct IItemCache : Interface<> {
  static constexpr GUID iid = "856FF101-1591-4B9D-BB6A-85BCF0617B79"_guid;
  virtual HRESULT Get(std::int32_t key, IUnknown** out) = 0;  // null and S_FALSE if absent
  virtual HRESULT Put(std::int32_t key, IUnknown* object) = 0;
  virtual HRESULT Flush() = 0;
  virtual HRESULT put_Capacity(std::int32_t count) = 0;  // 0 or less: no limit
};
inline constexpr GUID CLSID_ItemCache = "B2A440CB-91E9-40FF-A142-CC46824B4647"_guid;

// Base of the caches of functions, which implement IKeyedStore. Each thread has one object of such a class, which
// aggregates a store of its own.
class KeyedStoreOwner : public Unknown {
 protected:
  explicit KeyedStoreOwner(std::int32_t limit);
  void* Find(const GUID& iid) noexcept override {
    return iid == IKeyedStore::iid ? m_interface : iid == IKeyedStoreAge::iid ? static_cast<void*>(m_age) : nullptr;
  }

 private:
  // Returns a pointer without a reference: the store's interfaces count references to this object, which would
  // otherwise keep itself alive.
  template <class I>
  I* QueryWithoutReference() const {
    const ComPtr<I> found = m_store.Query<I>();
    return found;
  }

  ComPtr<IUnknown> m_store;
  IKeyedStore* m_interface = nullptr;
  IKeyedStoreAge* m_age = nullptr;
};

}  // namespace tovi
