// The entry points of the library, which hosts call to create and to register its classes.
#include <dlfcn.h>

#include "module/ObjectMap.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Registry.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace tovi {
namespace {

class ClassFactory : public Object<IClassFactory> {
 public:
  explicit ClassFactory(const Class& info) : m_class(info) {}

  HRESULT CreateInstance(IUnknown* outer, const GUID& wanted, void** out) override {
    return Guard([&] { return tovi::CreateInstance(m_class, outer, wanted, out); });
  }
  HRESULT LockServer(bool lock) override {
    Unknown::CountServerLock(lock);
    return S_OK;
  }

 protected:
  const Class& m_class;
};

// Creates one instance for each thread, and releases it when the thread ends.
class SingletonClassFactory final : public Extended<ClassFactory, ISingleton> {
 public:
  using Extended::Extended;

  HRESULT CreateInstance(IUnknown* outer, const GUID& wanted, void** out) override {
    *out = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    return Guard([&]() -> HRESULT {
      const auto known = Instances().find(this);
      if (known != Instances().end()) return known->second->QueryInterface(wanted, out);
      const auto instance = ComPtr<IUnknown>::Attach(m_class.create()->Identity());
      RETURN_IF_FAILED(instance->QueryInterface(wanted, out));
      Instances().emplace(this, instance);
      return S_OK;
    });
  }

  HRESULT ReleaseInstance() override {
    const auto known = Instances().find(this);
    if (known == Instances().end()) return S_OK;
    known->second->AddRef();                        // Release then returns the number of references
    if (known->second->Release() > 1) return S_OK;  // it is also used elsewhere
    const ComPtr<IUnknown> last = known->second;
    Instances().erase(known);
    return S_OK;
  }

 private:
  static std::unordered_map<const void*, ComPtr<IUnknown>>& Instances() {
    thread_local std::unordered_map<const void*, ComPtr<IUnknown>> instances;
    return instances;
  }
};

ComPtr<IClassFactory> MakeClassFactory(const Class& info) {
  if (info.oneInstancePerThread) return Make<SingletonClassFactory>(info);
  return Make<ClassFactory>(info);
}

// Returns a factory for each class, by identifier.
const std::unordered_map<GUID, ComPtr<IClassFactory>>& Factories() {
  static const auto factories = [] {
    std::unordered_map<GUID, ComPtr<IClassFactory>> made;
    for (const ObjectMapEntry* entry : ObjectMap()) made.emplace(entry->info.clsid, MakeClassFactory(entry->info));
    return made;
  }();
  return factories;
}

String ProgID(const Class& info) { return String(u"toviDataSourcesRaster.").append(info.name); }
String VersionedProgID(const Class& info) { return ProgID(info) + u".1"; }
String ClassKey(const GUID& clsid) { return u"CLSID\\" + StringFromGUID(clsid); }
String CategoryKey(const GUID& category) { return u"Implemented Categories\\" + StringFromGUID(category); }

constexpr TextView typeLibrary = u"{41C506B6-F92F-4F6E-BA5B-AFC4AD597ABF}";

// Removes an earlier registration of the class, even if its ProgID had another prefix. False if a part of it cannot be
// removed.
bool RemoveStaleRegistration(const Class& info) {
  BString registered;
  if (Failed(ProgIDFromCLSID(info.clsid, &registered))) return true;
  const std::size_t point = registered.Text().find(u'.');
  if (point == TextView::npos) return true;
  const String stale = String(registered.Text().substr(0, point)) + u"." + info.name;
  return registry::DeleteTree(ClassKey(info.clsid)) && registry::DeleteTree(stale) &&
         registry::DeleteTree(stale + u".1");
}

// The path of the library's file, for registering its classes; empty until the library is attached.
String& OwnPath() {
  static String path;
  return path;
}

// Stores the full path, because a relative one becomes invalid when the process changes its working folder.
HRESULT Attach(void* instance) {
  Dl_info info;
  if (!dladdr(instance, &info)) return E_FAIL;
  OwnPath() = FullPath(FromUtf8(info.dli_fname));
  return S_OK;
}

constexpr std::uint32_t processAttach = 1;

// Compares a class with all registered ones, including those of other libraries.
HRESULT CheckIsUnique(const Class& info, const String& path) {
  if (registry::GetText(ClassKey(info.clsid) + u"\\InprocServer32").value_or(path) != path)
    return RefuseDuplicateClass(info, info.clsid, info.name);
  BString registered;
  if (Succeeded(ProgIDFromCLSID(info.clsid, &registered))) {
    const TextView name = registered.Text().substr(registered.Text().find(u'.') + 1);
    if (name != info.name) return RefuseDuplicateClass(info, info.clsid, name);
  }
  GUID clsid;
  if (Succeeded(CLSIDFromProgID(ProgID(info), &clsid)) && clsid != info.clsid)
    return RefuseDuplicateClass(info, clsid, info.name);
  return S_OK;
}

// If a copied class has kept its name and identifier, the registry cannot tell them apart, but the sorted map has both.
HRESULT CheckNamesDiffer(std::span<const ObjectMapEntry* const> map) {
  const auto duplicate =
      std::ranges::adjacent_find(map, {}, [](const ObjectMapEntry* entry) { return TextView(entry->info.name); });
  return duplicate == map.end()
             ? S_OK
             : RefuseDuplicateClass(duplicate[0]->info, duplicate[1]->info.clsid, duplicate[1]->info.name);
}

// Each of these functions returns the texts of one of the three keys of a class: {subkey, name, text}.
std::vector<registry::KeyText> DescribeClass(const void* subject) {
  const auto& [info, category] = *static_cast<const ObjectMapEntry*>(subject);
  std::vector<registry::KeyText> texts{{{}, {}, ProgID(info)},
                                       {u"InprocServer32", {}, OwnPath()},
                                       {u"InprocServer32", u"ThreadingModel", u"Apartment"},
                                       {u"VersionIndependentProgID", {}, ProgID(info)},
                                       {u"ProgID", {}, VersionedProgID(info)},
                                       {u"TypeLib", {}, String(typeLibrary)},
                                       {CategoryKey(CATID_Programmable), {}, {}}};
  if (category != GUID()) texts.push_back({CategoryKey(category), {}, {}});
  return texts;
}
std::vector<registry::KeyText> DescribeName(const void* subject) {
  const Class& info = static_cast<const ObjectMapEntry*>(subject)->info;
  return {{{}, {}, ProgID(info)}, {u"CLSID", {}, StringFromGUID(info.clsid)}, {u"CurVer", {}, VersionedProgID(info)}};
}
std::vector<registry::KeyText> DescribeVersionedName(const void* subject) {
  const Class& info = static_cast<const ObjectMapEntry*>(subject)->info;
  return {{{}, {}, ProgID(info)}, {u"CLSID", {}, StringFromGUID(info.clsid)}};
}

HRESULT Register(const ObjectMapEntry& entry, const String& path) {
  if (const Class* other = FindSameClass(entry.info))
    return RefuseDuplicateClass(entry.info, other->clsid, other->name);
  const String key = ClassKey(entry.info.clsid), name = ProgID(entry.info);
  if (registry::Exists(key) || registry::Exists(name)) {  // otherwise there is nothing to compare
    RETURN_IF_FAILED(CheckIsUnique(entry.info, path));
    RemoveStaleRegistration(entry.info);
  }
  registry::PutLater(key, DescribeClass, &entry);
  registry::PutLater(name, DescribeName, &entry);
  registry::PutLater(VersionedProgID(entry.info), DescribeVersionedName, &entry);
  return S_OK;
}

}  // namespace
}  // namespace tovi

using namespace tovi;

// `instance` is any address inside the library. Titles and messages are part of the library itself, so there is no
// translated module to load or to free. Nothing here can make loading fail.
EXPORTED std::int32_t DllMain(void* instance, std::uint32_t reason, void*) {
  if (reason == processAttach) Guard([&] { return Attach(instance); });
  return true;
}

// The system's loader does not know DllMain.
[[gnu::constructor]] static void OnLoad() { DllMain(reinterpret_cast<void*>(&OnLoad), processAttach, nullptr); }

EXPORTED HRESULT DllGetClassObject(const GUID& clsid, const GUID& iid, void** out) {
  return Guard([&]() -> HRESULT {
    const auto& factories = Factories();
    const auto factory = factories.find(clsid);
    return factory == factories.end() ? CLASS_E_CLASSNOTAVAILABLE : factory->second->QueryInterface(iid, out);
  });
}

// The library stays loaded. This only releases the calling thread's instances that are not used elsewhere.
EXPORTED HRESULT DllCanUnloadNow() {
  return Guard([&] {
    for (const auto& [clsid, factory] : Factories())
      if (const auto singleton = factory.Query<ISingleton>()) singleton->ReleaseInstance();
    return S_FALSE;
  });
}

// These do nothing, because hosts register the classes by the two functions below.
EXPORTED HRESULT DllRegisterServer() { return S_OK; }
EXPORTED HRESULT DllUnregisterServer() { return S_OK; }

EXPORTED HRESULT toviDllRegisterServer() {
  return Guard([&]() -> HRESULT {
    const String path = OwnPath();
    if (path.empty()) return SELFREG_E_CLASS;
    RETURN_IF_FAILED(CheckNamesDiffer(ObjectMap()));
    for (const ObjectMapEntry* entry : ObjectMap()) RETURN_IF_FAILED(Register(*entry, path));
    return S_OK;
  });
}

EXPORTED HRESULT toviDllUnregisterServer() {
  return Guard([&] {
    for (const ObjectMapEntry* entry : ObjectMap()) {
      registry::DeleteTree(ClassKey(entry->info.clsid) + u"\\" +
                           CategoryKey(entry->category));  // even if the class has lost its name
      if (!RemoveStaleRegistration(entry->info)) return SELFREG_E_CLASS;
    }
    return S_OK;
  });
}
