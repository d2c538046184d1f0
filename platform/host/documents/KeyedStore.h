// Objects kept under keys, for whoever wants to make them only once. One store serves many threads.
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
};
inline constexpr GUID CLSID_KeyedStore = "3A857A42-5EBE-41B0-8AB2-4E6CD573201F"_guid;

// An object that answers as a store of its own does, for the classes that each thread has one of.
class KeyedStoreOwner : public Unknown {
 protected:
  explicit KeyedStoreOwner(std::int32_t limit);
  void* Find(const GUID& iid) noexcept override { return iid == IKeyedStore::iid ? m_interface : nullptr; }

 private:
  ComPtr<IUnknown> m_store;
  IKeyedStore* m_interface = nullptr;
};

}  // namespace tovi
