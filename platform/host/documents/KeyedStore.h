// Objects kept under keys, for whoever wants to make them only once. One store serves many threads. It persists when
// its objects do.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

// Keys are texts or whole numbers; an empty value is a key of its own.
struct IKeyedStore : Interface<> {
  static constexpr GUID iid = "70E17160-11C3-40F5-87FD-3E58826B3B3A"_guid;
  virtual HRESULT Put(const VARIANT& key, IUnknown* object) = 0;  // adds or replaces
  virtual HRESULT Get(const VARIANT& key, IUnknown** out) = 0;    // absent: null, S_FALSE
  virtual HRESULT Remove(const VARIANT& key) = 0;                 // S_FALSE when absent
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  // Beyond so many objects the one that was asked for the longest ago leaves. 0 or less: no limit.
  virtual HRESULT put_Limit(std::int32_t count) = 0;
  // The object under the key; this one is put there first when there is none. Nobody gets between.
  virtual HRESULT GetOrPut(const VARIANT& key, IUnknown* object, IUnknown** out) = 0;
};
inline constexpr GUID CLSID_KeyedStore = "3A857A42-5EBE-41B0-8AB2-4E6CD573201F"_guid;

struct IKeyedStoreAge : Interface<> {
  static constexpr GUID iid = "AB74228B-3792-4D42-9118-1A1C46A7C2E9"_guid;
  static constexpr std::uint32_t unlimited = 0xFFFFFFFF;
  virtual HRESULT get_MaximumAge(std::uint32_t* out) = 0;
  virtual HRESULT put_MaximumAge(std::uint32_t age) = 0;  // objects do not age: E_NOTIMPL for any limit
};

// Open datasets by their path or address, 64 at most. All objects of the class show the same store.
inline constexpr GUID CLSID_DatasetCache = "A8805EE5-2694-40D8-8008-01935DF017D9"_guid;

// What lives as long as the process and is found by its name.
ComPtr<IKeyedStore> GetObjectTable();

// A store with the identifiers of a table's rows as keys.
struct IItemCache : Interface<> {
  static constexpr GUID iid = "856FF101-1591-4B9D-BB6A-85BCF0617B79"_guid;
  virtual HRESULT Get(std::int32_t key, IUnknown** out) = 0;  // absent: null, S_FALSE
  virtual HRESULT Put(std::int32_t key, IUnknown* object) = 0;
  virtual HRESULT Flush() = 0;
  virtual HRESULT put_Capacity(std::int32_t count) = 0;  // 0 or less: no limit
};
inline constexpr GUID CLSID_ItemCache = "B2A440CB-91E9-40FF-A142-CC46824B4647"_guid;

// An object that answers as a store of its own does, for the classes that each thread has one of.
class KeyedStoreOwner : public Unknown {
 protected:
  explicit KeyedStoreOwner(std::int32_t limit);
  void* Find(const GUID& iid) noexcept override {
    return iid == IKeyedStore::iid ? m_interface : iid == IKeyedStoreAge::iid ? static_cast<void*>(m_age) : nullptr;
  }

 private:
  // The store's interfaces count references of this object, which must not keep itself alive.
  template <class I>
  I* Borrow() const {
    const ComPtr<I> found = m_store.Query<I>();
    return found;
  }

  ComPtr<IUnknown> m_store;
  IKeyedStore* m_interface = nullptr;
  IKeyedStoreAge* m_age = nullptr;
};

}  // namespace tovi
