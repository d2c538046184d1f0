/*
 * Finds classes by identifier or name and creates their objects. ClassRegistration constants enter
 * the layer's own classes into two tables, while LoadClassLibrary records the entry point of a
 * library and lets it register. CreateInstance looks in the layer's table first; otherwise the
 * registry gives the library's path, and the path gives the entry point that returns the factory.
 * A library must therefore be loaded here before its classes can be created, even if the registry
 * already lists them.
 */
#include "platform/runtime/Class.h"

#include <dlfcn.h>
#include <sys/random.h>

#include <mutex>
#include <unordered_map>

#include "platform/runtime/ClassIdentity.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Registry.h"

namespace tovi {
namespace {

using GetClassObject = HRESULT (*)(const GUID& clsid, const GUID& iid, void** out);

struct Libraries {
  std::mutex mutex;
  std::unordered_map<String, GetClassObject> byPath;
};
Libraries& TheLibraries() {
  static Libraries libraries;
  return libraries;
}

String ClassKey(const GUID& clsid) { return u"CLSID\\" + StringFromGUID(clsid); }

// Written only while the layer is loaded, and read-only afterwards.
struct LayerClasses {
  std::unordered_map<GUID, const Class*> byIdentifier;
  // The keys are views and own no text, so the names passed to ClassRegistration must outlive this
  // table.
  std::unordered_map<TextView, const Class*> byName;
  const Class* duplicates[2] = {};  // the last two classes found with the same identifier or name
};
// A local static is built at its first use, so registration constants in other files can use it in
// whatever order they are initialized.
LayerClasses& TheLayerClasses() {
  static LayerClasses classes;
  return classes;
}

const Class* FindLayerClass(const GUID& clsid) {
  const auto& classes = TheLayerClasses().byIdentifier;
  const auto found = classes.find(clsid);
  return found == classes.end() ? nullptr : found->second;
}

// Finds the factory of a library's class. Each thread caches the factories until the registry changes.
HRESULT FindFactory(const GUID& clsid, ComPtr<IClassFactory>& out) {
  struct CachedFactories {
    std::uint64_t generation = ~std::uint64_t{0};
    std::unordered_map<GUID, ComPtr<IClassFactory>> factories;
  };
  // Being per thread, the cache needs no lock. A changed registry generation empties it, since an
  // identifier may then lead to another library.
  thread_local CachedFactories cache;
  if (const std::uint64_t generation = registry::Generation(); cache.generation != generation) {
    cache.factories.clear();
    cache.generation = generation;
  }
  if (const auto found = cache.factories.find(clsid); found != cache.factories.end()) {
    out = found->second;
    return S_OK;
  }
  const std::optional<String> path = registry::GetText(ClassKey(clsid) + u"\\InprocServer32");
  if (!path) return REGDB_E_CLASSNOTREG;
  GetClassObject getClassObject = nullptr;
  {
    // The lock covers only the lookup. The library's code is called after its release, because a
    // call back into this function would otherwise lock the same mutex twice.
    Libraries& libraries = TheLibraries();
    const std::lock_guard lock(libraries.mutex);
    const auto library = libraries.byPath.find(*path);
    if (library == libraries.byPath.end()) return REGDB_E_CLASSNOTREG;
    getClassObject = library->second;
  }
  void* factory = nullptr;
  RETURN_IF_FAILED(getClassObject(clsid, IClassFactory::iid, &factory));
  // Attach takes over the reference that the library returned, without adding one.
  out = ComPtr<IClassFactory>::Attach(static_cast<IClassFactory*>(factory));
  cache.factories.emplace(clsid, out);
  return S_OK;
}

}  // namespace

ClassRegistration::ClassRegistration(const GUID& identifier, const char16_t* typeName, Unknown* (*createObject)())
    : Class{identifier, typeName, createObject} {
  LayerClasses& classes = TheLayerClasses();
  // A constructor that runs before main has no caller to tell, so the pair is only noted here and
  // LoadClassLibrary reports it.
  if (const Class* same = FindSameClass(*this)) {
    classes.duplicates[0] = this;
    classes.duplicates[1] = same;
  }
  // emplace keeps an existing entry: of two classes with the same key, the first one registered
  // stays in the table.
  classes.byIdentifier.emplace(clsid, this);
  classes.byName.emplace(name, this);
}

const Class* FindLayerClass(TextView typeName) {
  const auto& classes = TheLayerClasses().byName;
  const auto found = classes.find(typeName);
  return found == classes.end() ? nullptr : found->second;
}

// A match by identifier takes precedence over one by name.
const Class* FindSameClass(const Class& wanted) {
  const Class* const same = FindLayerClass(wanted.clsid);
  return same ? same : FindLayerClass(wanted.name);
}

HRESULT RefuseDuplicateClass(const Class& first, const GUID& clsidOfOther, TextView nameOfOther) {
  const String clsid = StringFromGUID(first.clsid);
  return ChainError(
      E_FAIL, {}, {},
      first.name == nameOfOther
          ? FormatString(u"Two classes have the name %s: %s and %s.", first.name, clsid, StringFromGUID(clsidOfOther))
          : FormatString(u"The classes %s and %s have the same identifier, %s.", first.name, nameOfOther, clsid));
}

std::vector<TextView> LayerClassNames() {
  std::vector<TextView> names;
  for (const auto& [name, about] : TheLayerClasses().byName) names.push_back(name);
  return names;
}

HRESULT CreateInstance(const Class& info, IUnknown* outer, const GUID& iid, void** out) {
  // The outer object needs the inner object's own IUnknown to control it, so a request for another
  // interface is refused.
  if (outer && iid != IUnknown::iid) return CLASS_E_NOAGGREGATION;
  Unknown* object = info.create();
  if (outer) {
    object->JoinAggregate(outer);
    *out = object->Identity();  // with the reference from its creation
    return S_OK;
  }
  const HRESULT result = object->Identity()->QueryInterface(iid, out);
  // The object starts with one reference, and QueryInterface adds the caller's. Releasing the
  // first leaves the caller as the only owner, or destroys the object if the interface is not
  // supported.
  object->Identity()->Release();
  return result;
}

HRESULT CreateInstance(const GUID& clsid, IUnknown* outer, const GUID& iid, void** out) noexcept {
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    if (const Class* layerClass = FindLayerClass(clsid)) return CreateInstance(*layerClass, outer, iid, out);
    ComPtr<IClassFactory> factory;
    RETURN_IF_FAILED(FindFactory(clsid, factory));
    return factory->CreateInstance(outer, iid, out);
  });
}

HRESULT ProgIDFromCLSID(const GUID& clsid, BSTR* out) {
  const std::optional<String> text = registry::GetText(ClassKey(clsid) + u"\\VersionIndependentProgID");
  return text ? CopyToOut(*text, out) : REGDB_E_CLASSNOTREG;
}

HRESULT CLSIDFromProgID(TextView text, GUID* out) {
  if (text.starts_with(u'{')) return GUIDFromString(text, *out) ? S_OK : CO_E_CLASSSTRING;
  // A backslash would make the text a path to a deeper key instead of the name of one class.
  if (text.find(u'\\') != TextView::npos) return CO_E_CLASSSTRING;
  const std::optional<String> clsid = registry::GetText(String(text) + u"\\CLSID");
  return clsid && GUIDFromString(*clsid, *out) ? S_OK : CO_E_CLASSSTRING;
}

HRESULT LoadClassLibrary(const std::string& path) {
  ClearErrors();
  // Refuses to load any library while two of the layer's classes clash.
  if (const auto [one, other] = TheLayerClasses().duplicates; one)
    return RefuseDuplicateClass(*one, other->clsid, other->name);
  // The library registers itself under its full path.
  void* library = dlopen(ToNative(FullPath(FromUtf8(path))).c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    const char* reason = dlerror();
    return ChainError(E_FAIL, u"", u"", FromUtf8(reason ? reason : "The library cannot be loaded."));
  }
  const auto getClassObject = reinterpret_cast<GetClassObject>(dlsym(library, "DllGetClassObject"));
  const auto registerServer = reinterpret_cast<HRESULT (*)()>(dlsym(library, "toviDllRegisterServer"));
  if (!getClassObject || !registerServer) return E_FAIL;
  Dl_info info;
  // Asks the loader for the file name of the library that contains the function. This name becomes
  // the key, and FindFactory compares it with the registry's InprocServer32 text, so both must be
  // spelled alike.
  if (!dladdr(reinterpret_cast<void*>(getClassObject), &info)) return E_FAIL;
  {
    Libraries& libraries = TheLibraries();
    const std::lock_guard lock(libraries.mutex);
    libraries.byPath[FromUtf8(info.dli_fname)] = getClassObject;
  }
  // Runs after the entry is stored and the lock released, so the library can already create its
  // own classes while it registers.
  return registerServer();
}

std::vector<GUID> ClassesOfCategory(const GUID& category) {
  std::vector<GUID> classes;
  const String key = u"\\Implemented Categories\\" + StringFromGUID(category);
  for (const String& name : registry::Subkeys(u"CLSID")) {
    GUID clsid;
    // Subkeys whose names are not identifiers are skipped.
    if (GUIDFromString(name, clsid) && registry::Exists(String(u"CLSID\\").append(name).append(key)))
      classes.push_back(clsid);
  }
  return classes;
}

// Does not use FormatString, because each process formats the identifiers of all classes when it starts.
String StringFromGUID(const GUID& g) {
  // Each half holds 16 hexadecimal digits, the first in the highest bits. Digit 17 is in the
  // second half, shifted right by 60 - 1 * 4 = 56. Only zeros of the pattern are replaced, which
  // leaves braces and hyphens in place.
  std::uint64_t halves[2] = {std::uint64_t{g.Data1} << 32 | std::uint64_t{g.Data2} << 16 | g.Data3, 0};
  for (const std::uint8_t byte : g.Data4) halves[1] = halves[1] << 8 | byte;
  String text = u"{00000000-0000-0000-0000-000000000000}";
  int digit = 0;
  for (char16_t& c : text)
    if (c == u'0') {
      c = u"0123456789ABCDEF"[halves[digit / 16] >> (60 - digit % 16 * 4) & 15];
      ++digit;
    }
  return text;
}

GUID CreateGuid() {
  GUID guid;
  // A short read and the error value -1 both differ from the size, so a partly filled identifier
  // is never returned.
  if (getrandom(&guid, sizeof guid, 0) != sizeof guid) throw ResultError(E_FAIL);
  // Replaces the top four bits and keeps the other twelve random: 0xABCD becomes 0x4BCD. The next
  // line sets the two variant bits in the same way: 0xFF becomes 0xBF.
  guid.Data3 = static_cast<std::uint16_t>((guid.Data3 & 0x0FFF) | 0x4000);  // version 4: random
  guid.Data4[0] = static_cast<std::uint8_t>((guid.Data4[0] & 0x3F) | 0x80);
  return guid;
}

}  // namespace tovi
