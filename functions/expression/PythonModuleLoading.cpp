/*
 * Turns a function's arguments into a loaded Python class object. FindPythonModule settles which
 * file holds the class, LoadPythonModule creates the object and initialises it with the arguments,
 * and LoadOrSharePythonModule puts a store in front of that step. The two loaders take the path as
 * given, so FindPythonModule has to run first. A shared object is found under a hash of the
 * arguments, and a new one is loaded once the module's file has a later time.
 */
#include "functions/expression/PythonModuleLoading.h"

#include "functions/expression/PythonAdapterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/KeyedStore.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

using Args = IPythonAdapterFunctionArguments;

constexpr const char16_t* moduleContext = u"PAFArguments";

constexpr GUID CLSID_PythonAdapterFunctionMemoizer = "2C15AD58-9702-4AD3-9C1A-9822B53BFB61"_guid;

// Caches loaded Python objects, which functions on the same thread share.
class PythonAdapterFunctionMemoizer final : public KeyedStoreOwner {
 public:
  PythonAdapterFunctionMemoizer() : KeyedStoreOwner(/*limit=*/1000) {}
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_PythonAdapterFunctionMemoizer, out); }
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.PythonAdapterFunctionMemoizer\"";
  }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }
};

// With one instance per thread, Create in LoadOrSharePythonModule returns the same store at each
// call on a thread. So entries outlive a call, and an object is only shared on the thread that
// loaded it.
const ObjectMapEntry memoizer({.clsid = CLSID_PythonAdapterFunctionMemoizer,
                               .name = u"PythonAdapterFunctionMemoizer",
                               .create = CreateObject<PythonAdapterFunctionMemoizer>,
                               .oneInstancePerThread = true});

// Returns the 64-bit FNV-1a hash (Fowler, Noll and Vo) of the text's bytes.
std::uint64_t HashOf(TextView text) {
  std::uint64_t hash = 0xCBF29CE484222325;
  // Each code unit counts as two bytes, the low one first, whatever the machine's byte order. The
  // unsigned product wraps around, as the algorithm requires.
  for (const char16_t unit : text)
    for (const int shift : {0, 8}) hash = (hash ^ (unit >> shift & 0xFF)) * 0x100000001B3;
  return hash;
}

// Creates a key from all arguments except datasets.
HRESULT MakeKey(const NamedValues& written, String& out) {
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  for (const auto& [name, value] : written) {
    // Objects other than arrays and property sets are skipped before the conversion, and datasets
    // that only show in their JSON form after it. Functions that differ in nothing else get the
    // same key.
    if (const auto object = ObjectOf<IUnknown>(value);
        object && !object.Query<IArray>() && !object.Query<IPropertySet>())
      continue;
    Variant member;
    RETURN_IF_FAILED(ValueToJSON(value, member));
    bool isDataset = false;
    if (TryGet(ObjectOf<IJSONObject>(member).Get(), u"isDataset", isDataset) && isDataset) continue;
    json->AddValue(name.c_str(), member);
  }
  BString text;
  RETURN_IF_FAILED(json->ToText(/*reserved=*/0, &text));
  out = NumberToText(HashOf(text.Text()));
  return S_OK;
}

}  // namespace

HRESULT FindPythonModule(BasicFunctionArguments& arguments, String& path) {
  if (const HRESULT result = GetAbsoluteModulePath(arguments, path); Failed(result))
    return ChainError(result, moduleContext, path, u"Only modules of this installation may run here.");
  if (path.empty()) return ChainError(E_FAIL, moduleContext, Args::PythonModule, u"No module is given.");
  const bool isModule = std::ranges::any_of(std::initializer_list<const char16_t*>{u"py", u"pyc", u"pyd"},
                                            [&](const char16_t* known) { return HasExtension(path, known); });
  if (isModule && FileExists(path)) return S_OK;
  // The chained error tells the two cases apart, while the caller gets E_PYTHON_MODULE for both: a
  // missing tool.py is reported as not found, and tool.txt gets the hint about the ending, even if
  // it exists.
  ChainError({.code = isModule ? E_FILE_NOT_FOUND : E_PYTHON_MODULE,
              .context = moduleContext,
              .argument = Args::PythonModule.name,
              .file = path,
              .message = isModule ? u"" : u"The name of a Python file ends in .py."});
  return E_PYTHON_MODULE;
}

HRESULT LoadPythonModule(BasicFunctionArguments& arguments, const String& path, ComPtr<IPyModule>& out) {
  // If Load or Initialize fails, `out` still holds the object, so callers must go by the result.
  out = Create<IPyModule>(CLSID_PyModule);
  if (!out) return ChainError(REGDB_E_CLASSNOTREG, moduleContext, path, u"Python is not installed.");
  const String given = arguments.Get<String>(Args::ClassName), name = given.empty() ? String(BaseNameOf(path)) : given;
  RETURN_IF_FAILED(out->Load(Variant(path), name.c_str(), /*reserved=*/0));
  const HRESULT result = out->Initialize(&arguments);
  return Failed(result) ? ChainError(result == E_PYTHON ? result : E_PYTHON_INITIALIZE, moduleContext, path) : S_OK;
}

// `out` must be empty on entry, because an object in it would be returned as if it had been found.
// A shared object is not initialised again: it has seen the arguments of the function that loaded
// it.
HRESULT LoadOrSharePythonModule(BasicFunctionArguments& arguments, const NamedValues& written, const String& path,
                                ComPtr<IPyModule>& out) {
  const auto store = Create<IKeyedStore>(CLSID_PythonAdapterFunctionMemoizer);
  String key;
  double time = 0;
  RETURN_IF_FAILED(MakeKey(written, key));
  // The time is read before the module is loaded. If the file changes during the load, the entry
  // has the older time, and the next call loads the module again.
  RETURN_IF_FAILED(GetTimeStamp(path, time));
  ComPtr<IUnknown> found;
  if (store) store->Get(Variant(key), &found);  // the time of the module's file, and the object
  if (const std::vector<Variant> entry = ElementsOf(found.Query<IVariantArray>().Get());
      entry.size() == 2 && entry[0].vt == VT_DATE && entry[0].date >= time)
    out = ObjectOf<IPyModule>(entry[1]);
  if (out) return S_OK;
  RETURN_IF_FAILED(LoadPythonModule(arguments, path, out));
  // A failed load has returned by now, so only initialised objects are stored. Without a store,
  // the object is still returned, but not shared.
  const ComPtr<IVariantArray> entry = MakeVariantArray();
  entry->Add(Variant::Date(time));
  entry->Add(Variant(out));
  return store ? store->Put(Variant(key), entry) : S_OK;
}

}  // namespace tovi
