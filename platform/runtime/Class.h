// Creates objects by class identifier: classes of this platform layer, and of class libraries that the host has loaded.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

struct Class {
  GUID clsid;
  const char16_t* name;  // "SlopeFunction"
  Unknown* (*create)();
  bool oneInstancePerThread = false;  // CreateInstance returns the thread's instance instead of a new one
};
template <class T>
Unknown* CreateObject() {
  return new T;
}

// Registers a class of the layer. Define a constant of this type in the class's own file.
struct ClassRegistration : Class {
  ClassRegistration(const GUID& identifier, const char16_t* typeName, Unknown* (*createObject)());
};
// Returns the layer's class with this name in documents; null if there is none.
const Class* FindLayerClass(TextView typeName);
std::vector<TextView> LayerClassNames();  // in no particular order

struct IClassFactory : Interface<> {
  static constexpr GUID iid = "00000001-0000-0000-C000-000000000046"_guid;
  virtual HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) = 0;
  virtual HRESULT LockServer(bool lock) = 0;
};

// Implemented by the factory of a class that has one instance per thread.
struct ISingleton : Interface<> {
  static constexpr GUID iid = "932AB930-A190-11D1-8467-0000F875B9C6"_guid;
  virtual HRESULT ReleaseInstance() = 0;  // that of the calling thread, unless it is still used
};

// Creates an object and returns the interface `iid`; null after a failure. With an outer object, only IUnknown is
// allowed.
HRESULT CreateInstance(const GUID& clsid, IUnknown* outer, const GUID& iid, void** out) noexcept;
HRESULT CreateInstance(const Class& info, IUnknown* outer, const GUID& iid, void** out);  // for class factories
template <class T>
ComPtr<T> Create(const GUID& clsid) noexcept {
  void* object = nullptr;
  CreateInstance(clsid, /*outer=*/nullptr, T::iid, &object);
  return ComPtr<T>::Attach(static_cast<T*>(object));
}

// Returns e.g. "toviDataSourcesRaster.SlopeFunction", without a version number.
HRESULT ProgIDFromCLSID(const GUID& clsid, BSTR* out);
// Accepts a ProgID with or without version number, in any letter case, and also "{…}".
HRESULT CLSIDFromProgID(TextView text, GUID* out);

// Opens a library and lets it register its classes. Libraries stay loaded until the process ends. Pass only the host's
// own paths, never one from a document.
HRESULT LoadClassLibrary(const std::string& path);

inline constexpr GUID CATID_RasterFunction = "01D1412F-EB0F-4CFB-B9E5-F248BE838131"_guid;
inline constexpr GUID CATID_Programmable = "40FC6ED5-2438-11CF-A3DB-080036F12502"_guid;
// Returns the registered classes of a category, ordered by identifier.
std::vector<GUID> ClassesOfCategory(const GUID& category);

}  // namespace tovi
