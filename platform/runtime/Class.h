// Creating objects by class identifier: of the layer's own classes, and of class libraries that the host has loaded.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

// A creatable class.
struct Class {
  GUID clsid;
  const char16_t* name;  // "SlopeFunction"
  Unknown* (*create)();
  bool perThread = false;  // one instance for each thread
};
template <class T>
Unknown* CreateObject() {
  return new T;
}

// A constant of this type, in the class's own file, makes a class of the layer creatable.
struct LayerClass : Class {
  LayerClass(const GUID& identifier, const char16_t* typeName, Unknown* (*createObject)());
};
// The layer's class that documents call by this name; null when there is none.
const Class* FindLayerClass(TextView typeName);
std::vector<TextView> LayerClassNames();  // in no order

struct IClassFactory : Interface<> {
  static constexpr GUID iid = "00000001-0000-0000-C000-000000000046"_guid;
  virtual HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) = 0;
  virtual HRESULT LockServer(bool lock) = 0;
};

// Answered by the factory of a class that gives each thread one instance.
struct ISingleton : Interface<> {
  static constexpr GUID iid = "932AB930-A190-11D1-8467-0000F875B9C6"_guid;
  virtual HRESULT ReleaseInstance() = 0;
};

// A new object of a class as the interface asked for; null after a failure. With an outer object only IUnknown.
HRESULT CreateInstance(const GUID& clsid, IUnknown* outer, const GUID& iid, void** out) noexcept;
template <class T>
ComPtr<T> Create(const GUID& clsid) noexcept {
  void* object = nullptr;
  CreateInstance(clsid, nullptr, T::iid, &object);
  return ComPtr<T>::Attach(static_cast<T*>(object));
}

// "toviDataSourcesRaster.SlopeFunction", without version number.
HRESULT ProgIDFromCLSID(const GUID& clsid, BSTR* out);
// With or without version number, any letter case; also "{…}".
HRESULT CLSIDFromProgID(TextView text, GUID* out);

// Opens a library and lets it register its classes. Libraries stay until the process ends. Only the host's own paths
// belong here, never one from a document.
HRESULT LoadClassLibrary(const std::string& path);

inline constexpr GUID CATID_RasterFunction = "01D1412F-EB0F-4CFB-B9E5-F248BE838131"_guid;
inline constexpr GUID CATID_Programmable = "40FC6ED5-2438-11CF-A3DB-080036F12502"_guid;
// The registered classes of a category, in the order of their identifiers.
std::vector<GUID> ClassesOfCategory(const GUID& category);

}  // namespace tovi
