#include "functions/expression/PythonAdapterFunctionArguments.h"

#include <algorithm>

#include "functions/expression/PythonModuleLoading.h"
#include "platform/host/documents/JsonConverter.h"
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

constexpr const char16_t* allowQuickOpen = u"AllowQuickOpen";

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
    RETURN_IF_FAILED(FindPythonModule(*this, path));
    const auto load = [&]() -> HRESULT {
      if (Get<String>(u"model").empty()) return LoadPythonModule(*this, path, m_module);
      NamedValues written;
      RETURN_IF_FAILED(Extended::ConvertValues(true, written));
      return SharePythonModule(*this, written, path, m_module);
    };
    if (const HRESULT result = load(); Failed(result)) {
      DropModule();  // the next request tries again, instead of getting half a module
      return result;
    }
  }
  out = m_module;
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

}  // namespace tovi
