#include "functions/expression/PythonAdapterFunctionArguments.h"

#include <algorithm>

#include "functions/expression/PythonAdapterFunctionMemoizer.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/KeyedStore.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/function/ArgumentArray.h"
#include "platform/pelmora/function/ArgumentValues.h"
#include "platform/pelmora/function/Naming.h"
#include "platform/pelmora/function/Resolving.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

constexpr const char16_t* errorContext = u"PAFArguments";
constexpr const char16_t* allowQuickOpen = u"AllowQuickOpen";

// The 64-bit hash of Fowler, Noll and Vo (FNV-1a), over the text's bytes.
std::uint64_t HashOf(TextView text) {
  std::uint64_t hash = 0xCBF29CE484222325;
  for (const char16_t unit : text)
    for (const int shift : {0, 8}) hash = (hash ^ (unit >> shift & 0xFF)) * 0x100000001B3;
  return hash;
}

bool IsPath(const VARIANT& value) {
  return value.vt == VT_BSTR && View(value.bstrVal).size() > 2 && IsFullPath(View(value.bstrVal));
}

}  // namespace

// ---- values

HRESULT PythonAdapterFunctionArguments::put_PythonModule(const char16_t* path) {
  return View(path).empty() ? E_INVALIDARG : PutValue(PythonModule, Variant(path));
}
HRESULT PythonAdapterFunctionArguments::put_ClassName(const char16_t* name) {
  return name ? PutValue(ClassName, Variant(name)) : E_INVALIDARG;
}

HRESULT PythonAdapterFunctionArguments::GetValue(const char16_t* name, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantClear(out);
  if (EqualNoCase(View(name), cachedProperties)) {
    const std::lock_guard lock(m_mutex);
    return m_cachedProperties ? VariantCopy(out, Variant(m_cachedProperties)) : S_FALSE;
  }
  if (!EqualNoCase(View(name), pyModule)) return Extended::GetValue(name, out);
  return Guard([&]() -> HRESULT {
    ComPtr<IPyModule> module;
    RETURN_IF_FAILED(GetPythonModule(module));
    *out = Variant(module).Detach();
    return S_OK;
  });
}

HRESULT PythonAdapterFunctionArguments::PutValue(const char16_t* name, const VARIANT& value) {
  if (EqualNoCase(View(name), cachedProperties)) {
    const std::lock_guard lock(m_mutex);
    m_cachedProperties = ObjectOf<IPropertySet>(value);
    return S_OK;
  }
  if (!View(name).empty() && !View(name).starts_with(u'_')) DropModule();
  return Extended::PutValue(name, value);
}

HRESULT PythonAdapterFunctionArguments::put_BasePath(const char16_t* text) {
  if (EqualNoCase(m_basePath, View(text))) return S_OK;
  m_basePath = View(text);
  DropModule();
  return S_OK;
}

void PythonAdapterFunctionArguments::DropModule() {
  const std::lock_guard lock(m_mutex);
  m_module = nullptr;
  m_functionInfo = nullptr;
}

// ---- the module

HRESULT PythonAdapterFunctionArguments::GetPythonModule(ComPtr<IPyModule>& out) {
  const std::lock_guard lock(m_mutex);
  if (!m_module) {
    String path;
    if (const HRESULT result = GetAbsoluteModulePath(*this, path); Failed(result))
      return ChainError(result, errorContext, path, u"Only modules of this installation may run here.");
    if (path.empty()) return ChainError(E_FAIL, errorContext, PythonModule, u"No module is given.");
    const bool isModule = std::ranges::any_of(std::initializer_list<const char16_t*>{u"py", u"pyc", u"pyd"},
                                              [&](const char16_t* known) { return HasExtension(path, known); });
    if (!isModule || !FileExists(path))
      return ChainError(E_PYTHON_MODULE, errorContext, FormatString(u"%s: %s", PythonModule.name, path));
    const HRESULT result = Get<String>(u"model").empty() ? LoadPythonModule(path) : LoadOnce(path);
    if (Failed(result)) {
      DropModule();  // the next request tries again, instead of getting half a module
      return result;
    }
  }
  out = m_module;
  return S_OK;
}

HRESULT PythonAdapterFunctionArguments::LoadPythonModule(const String& path) {
  m_module = Create<IPyModule>(CLSID_PyModule);
  if (!m_module) return ChainError(REGDB_E_CLASSNOTREG, errorContext, path, u"Python is not installed.");
  const String given = Get<String>(ClassName), name = given.empty() ? String(BaseNameOf(path)) : given;
  RETURN_IF_FAILED(m_module->Load(Variant(path), name.c_str(), 0));
  const HRESULT result = m_module->Initialize(this);
  return Failed(result) ? ChainError(result == E_PYTHON ? result : E_PYTHON_INITIALIZE, errorContext, path) : S_OK;
}

// A model takes long to load, so functions with equal arguments share it, until the module's file changes.
HRESULT PythonAdapterFunctionArguments::LoadOnce(const String& path) {
  const auto store = Create<IKeyedStore>(CLSID_PythonAdapterFunctionMemoizer);
  String key;
  double time = 0;
  RETURN_IF_FAILED(MemoKey(key));
  RETURN_IF_FAILED(GetTimeStamp(path, time));
  ComPtr<IUnknown> found;
  if (store) store->Get(Variant(key), &found);
  if (const std::vector<Variant> entry = ElementsOf(found.Query<IVariantArray>().Get());
      entry.size() == 2 && entry[0].vt == VT_DATE && entry[0].date >= time)
    m_module = ObjectOf<IPyModule>(entry[1]);
  if (m_module) return S_OK;
  RETURN_IF_FAILED(LoadPythonModule(path));
  const ComPtr<IVariantArray> entry = MakeVariantArray();
  entry->Add(Variant::Date(time));
  entry->Add(Variant(m_module));
  return store ? store->Put(Variant(key), entry) : S_OK;
}

// All arguments but the datasets.
HRESULT PythonAdapterFunctionArguments::MemoKey(String& out) const {
  NamedValues values;
  RETURN_IF_FAILED(Extended::ConvertValues(true, values));
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  for (const auto& [name, value] : values) {
    if (const auto object = ObjectOf<IUnknown>(value);
        object && !object.Query<IArray>() && !object.Query<IPropertySet>())
      continue;
    Variant written;
    RETURN_IF_FAILED(ValueToJSON(value, written));
    bool isDataset = false;
    if (TryGet(ObjectOf<IJSONObject>(written).Get(), u"isDataset", isDataset) && isDataset) continue;
    json->AddValue(name.c_str(), written);
  }
  BString text;
  RETURN_IF_FAILED(json->ToText(0, &text));
  out = NumberToText(HashOf(text.Text()));
  return S_OK;
}

// ---- what the class declares

// Asks the class once, and then hands out what it said.
template <class I>
HRESULT PythonAdapterFunctionArguments::GetDeclared(ComPtr<I>& kept, HRESULT (IPyModule::*ask)(I**), I** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ClearErrors();
  return Guard([&]() -> HRESULT {
    const std::lock_guard lock(m_mutex);
    if (!kept) {
      ComPtr<IPyModule> module;
      RETURN_IF_FAILED(GetPythonModule(module));
      RETURN_IF_FAILED((module.Get()->*ask)(&kept));
    }
    return HandOut(kept, out);
  });
}
HRESULT PythonAdapterFunctionArguments::get_ParameterInfo(IArray** out) {
  return GetDeclared(m_parameterInfo, &IPyModule::GetParameterInfo, out);
}
HRESULT PythonAdapterFunctionArguments::get_FunctionInfo(IPropertySet** out) {
  return GetDeclared(m_functionInfo, &IPyModule::GetFunctionInfo, out);
}

HRESULT PythonAdapterFunctionArguments::GetParameters(std::vector<Parameter>& out) {
  ComPtr<IArray> records;
  RETURN_IF_FAILED(get_ParameterInfo(&records));
  for (const ComPtr<IUnknown>& record : ElementsOf(records.Get())) {
    const auto set = record.Query<IPropertySet>();
    String name, dataType;
    GetPropertyText(set, c_name_PAF_Parameter_Name, name);
    GetPropertyText(set, c_name_PAF_Parameter_DataType, dataType);
    if (name.empty() || dataType.empty()) continue;
    std::erase_if(out, [&](const Parameter& earlier) { return EqualNoCase(earlier.name, name); });
    out.push_back({name, KindOfPythonParameter(dataType)});
  }
  return S_OK;
}

HRESULT PythonAdapterFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  return Guard([&]() -> HRESULT {
    ComPtr<IStringArray> names;
    if (Failed(get_Names(&names)) || ElementsOf(names.Get()).empty()) return S_OK;
    std::vector<Parameter> parameters;
    RETURN_IF_FAILED(GetParameters(parameters));
    for (const String& name : ElementsOf(names.Get())) {
      if (name.starts_with(u'_')) continue;
      const auto declared = std::ranges::find_if(
          parameters, [&](const Parameter& parameter) { return EqualNoCase(parameter.name, name); });
      const ArgumentRow* own = FindRow(name);
      const ArgumentKind kind = declared != parameters.end() ? declared->kind : own ? own->kind : ArgumentKind::Text;
      ResolveArgument(*this, {.name = name.c_str(), .kind = kind}, row, properties);
    }
    return S_OK;
  });
}

HRESULT PythonAdapterFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    String module;
    if (TryGet(json, PythonModule, module) && !module.starts_with(u'$')) {
      String path;
      RETURN_IF_FAILED(GetAbsoluteModulePath(FindData(module), true, path));
      RETURN_IF_FAILED(put_PythonModule(path.c_str()));
    } else if (module.starts_with(View(c_value_PAF_HomePrefix))) {
      RETURN_IF_FAILED(put_PythonModule(module.c_str()));
    } else {
      RETURN_IF_FAILED(UpdateFromJSON(PythonModule, json, mapper));
    }
    for (const ArgumentRow& row : About().rows)
      if (row.name != PythonModule.name) RETURN_IF_FAILED(UpdateFromJSON(row.name, json, mapper));
    if (Variant stored; TryGet(json, parameterInfo, stored)) m_parameterInfo = ObjectOf<IArray>(ValueFromJSON(stored));

    std::vector<Parameter> parameters;
    RETURN_IF_FAILED(GetParameters(parameters));
    for (const Parameter& parameter : parameters) {
      Variant member, value;
      if (!TryGet(json, parameter.name.c_str(), member)) continue;
      const ArgumentRow row{.name = parameter.name.c_str(), .kind = parameter.kind};
      RETURN_IF_FAILED(ReadMember(About().name, row, member, mapper, value));
      RETURN_IF_FAILED(PutValue(parameter.name.c_str(), value));
    }
    return S_OK;
  });
}

// ---- documents

// The path is stored in its short form, and with it what the class declares. A module that may not run here, or that is
// gone, leaves only its path.
HRESULT PythonAdapterFunctionArguments::ConvertValues(bool inDocument, NamedValues& out) const {
  RETURN_IF_FAILED(Extended::ConvertValues(inDocument, out));
  out.Remove(allowQuickOpen);
  out.Remove(pyModule);
  String path;
  RETURN_IF_FAILED(GetRelativeModulePath(*this, path));
  const bool isShort = path.starts_with(View(c_value_PAF_HomePrefix)) || !m_basePath.empty();
  const Variant module = isShort ? Variant(path) : PlaceInDocument(Variant(path), PathsOf::Files, inDocument);
  if (!path.empty()) out.Put(PythonModule, module);
  if (!path.empty() && Get<String>(ClassName).empty()) out.Put(ClassName, Variant(BaseNameOf(path)));

  const auto self = const_cast<PythonAdapterFunctionArguments*>(this);
  Variant properties, converted;
  if (self->GetValue(cachedProperties, &properties) == S_OK) {
    RETURN_IF_FAILED(ConvertFunctionArgument(properties, inDocument, converted));
    out.Put(cachedProperties, converted);
  }
  ComPtr<IArray> records;
  self->get_ParameterInfo(&records);
  ClearErrors();
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  if (!records || !list) return S_OK;
  for (const ComPtr<IUnknown>& record : ElementsOf(records.Get())) list->Add(record);
  RETURN_IF_FAILED(ConvertFunctionArgument(Variant(list), inDocument, converted));
  out.Put(parameterInfo, converted);
  return S_OK;
}

HRESULT PythonAdapterFunctionArguments::Restored(HRESULT loaded) {
  RETURN_IF_FAILED(loaded);
  return Guard([&]() -> HRESULT {
    DropModule();
    m_parameterInfo = nullptr;
    // Without a base path a relative path stays: the host may say later where it begins.
    const bool isRelative = !IsFullPath(Get<String>(PythonModule)) && !Get<String>(PythonModule).starts_with(u'$');
    String path;
    if (!(isRelative && m_basePath.empty()) && Succeeded(GetAbsoluteModulePath(*this, path)) && !path.empty())
      put_PythonModule(path.c_str());
    Variant stored;
    if (Extended::GetValue(parameterInfo, &stored) == S_OK) {
      m_parameterInfo = ObjectOf<IArray>(stored);
      Remove(parameterInfo);
    }
    Variant properties;
    Extended::GetValue(cachedProperties, &properties);
    m_cachedProperties = ObjectOf<IPropertySet>(properties);
    Remove(cachedProperties);
    return S_OK;
  });
}

// ---- paths

HRESULT PythonAdapterFunctionArguments::GetPaths(IStringArray** out) {
  const auto options = Create<IItemPathOptions>(CLSID_ItemPathOptions);
  return options ? GetPathsEx(options, out) : REGDB_E_CLASSNOTREG;
}

HRESULT PythonAdapterFunctionArguments::GetPathsEx(IItemPathOptions* options, IStringArray** out) {
  if (!options) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    VARIANT_BOOL onlyMissing = VARIANT_FALSE, folders = VARIANT_FALSE;
    RETURN_IF_FAILED(options->get_OnlyMissing(&onlyMissing));
    RETURN_IF_FAILED(options->get_Folders(&folders));
    std::vector<String> paths, listed;
    if (String module; Succeeded(GetAbsoluteModulePath(*this, module)) && !module.empty()) paths.push_back(module);
    ComPtr<IStringArray> names;
    get_Names(&names);
    for (const String& name : ElementsOf(names.Get())) {
      Variant value;
      if (EqualNoCase(name, PythonModule) || name.starts_with(u'_') || Extended::GetValue(name.c_str(), &value) != S_OK)
        continue;
      if (IsPath(value)) paths.emplace_back(View(value.bstrVal));
      else if (const auto object = ObjectOf<IUnknown>(value)) QueryDatasetPaths(object, paths);
    }
    for (const String& path : paths) {
      if (onlyMissing && FileExists(ContainerOf(path))) continue;
      const String shown = folders ? String(FolderOf(path)) : path;
      if (std::ranges::find(listed, shown) == listed.end()) listed.push_back(shown);
    }
    return HandOut(MakeStringArray(listed), out);
  });
}

HRESULT PythonAdapterFunctionArguments::ReplacePaths(IStringArray* old, IStringArray* replacements) {
  return Guard([&]() -> HRESULT {
    const std::vector<String> from = ElementsOf(old), to = ElementsOf(replacements);
    if (from.size() != to.size()) return E_INVALIDARG;
    bool isChanged = false;
    const auto replace = [&](String path) {
      for (std::size_t i = 0; i < from.size(); ++i)
        if (ReplacePath(from[i], to[i], path)) {
          isChanged = true;
          break;
        }
      return path;
    };
    String module;
    RETURN_IF_FAILED(GetAbsoluteModulePath(*this, module));
    if (!module.empty()) RETURN_IF_FAILED(put_PythonModule(replace(module).c_str()));
    ComPtr<IStringArray> names;
    get_Names(&names);
    for (const String& name : ElementsOf(names.Get())) {
      Variant value;
      if (EqualNoCase(name, PythonModule) || name.starts_with(u'_') || Extended::GetValue(name.c_str(), &value) != S_OK)
        continue;
      ComPtr<IUnknown> moved;
      if (IsPath(value)) PutValue(name.c_str(), Variant(replace(String(View(value.bstrVal)))));
      else if (const auto object = ObjectOf<IUnknown>(value);
               object && Succeeded(CopyWithPlaces(object, replace, moved)) && moved)
        PutValue(name.c_str(), Variant(moved));
    }
    return isChanged ? S_OK : S_FALSE;
  });
}

}  // namespace tovi
