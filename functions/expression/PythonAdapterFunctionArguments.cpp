#include "functions/expression/PythonAdapterFunctionArguments.h"

#include "functions/expression/PythonModuleLoading.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/parallel/HeldLock.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/ArgumentValues.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/Resolving.h"

namespace tovi {

constexpr const char16_t* allowQuickOpen = u"AllowQuickOpen";  // a setting of the host, which is not saved

// Returns the argument kind for the data type of a declared parameter. All other types are texts.
static ArgumentKind KindOf(TextView dataType) {
  if (EqualNoCase(dataType, c_value_PAF_Parameter_DataType_Raster)) return ArgumentKind::Raster;
  if (EqualNoCase(dataType, c_value_PAF_Parameter_DataType_Rasters)) return ArgumentKind::Rasters;
  if (EqualNoCase(dataType, c_value_PAF_Parameter_DataType_Numeric)) return ArgumentKind::Double;
  if (EqualNoCase(dataType, c_value_PAF_Parameter_DataType_Boolean)) return ArgumentKind::Boolean;
  return ArgumentKind::Text;
}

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
  // Loads the class again, because it gets its arguments then. Names of internal values begin with an underscore.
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
  const HeldLock lock(m_mutex);
  if (!m_module) {
    String path;
    RETURN_IF_FAILED(FindPythonModule(*this, path));
    const auto load = [&]() -> HRESULT {
      // A class with the parameter "model" probably loads a trained model, which takes long.
      if (Get<String>(u"model").empty()) return LoadPythonModule(*this, path, m_module);
      NamedValues written;
      RETURN_IF_FAILED(Extended::ConvertValues(/*inDocument=*/true, written));
      return LoadOrSharePythonModule(*this, written, path, m_module);
    };
    if (const HRESULT result = load(); Failed(result)) {
      DropModule();  // so that the next request tries again
      return result;
    }
  }
  out = m_module;
  return S_OK;
}

// ---- declarations of the class

// Returns the cached object. At the first call, gets it from the class.
template <class I>
HRESULT PythonAdapterFunctionArguments::GetDeclared(ComPtr<I>& cached, HRESULT (IPyModule::*getter)(I**), I** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ClearErrors();
    const HeldLock lock(m_mutex);
    if (!cached) {
      ComPtr<IPyModule> module;
      RETURN_IF_FAILED(GetPythonModule(module));
      RETURN_IF_FAILED((module.Get()->*getter)(&cached));
    }
    return CopyToOut(cached, out);
  });
}
HRESULT PythonAdapterFunctionArguments::get_ParameterInfo(IArray** out) {
  return GetDeclared(m_parameterInfo, &IPyModule::GetParameterInfo, out);
}
HRESULT PythonAdapterFunctionArguments::get_FunctionInfo(IPropertySet** out) {
  return GetDeclared(m_functionInfo, &IPyModule::GetFunctionInfo, out);
}

HRESULT PythonAdapterFunctionArguments::AddDeclaredRows(std::vector<ArgumentRow>& out) {
  ComPtr<IArray> records;
  RETURN_IF_FAILED(get_ParameterInfo(&records));
  const std::lock_guard lock(m_mutex);
  for (const ComPtr<IUnknown>& element : ElementsOf(records.Get())) {
    const auto record = element.Query<IPropertySet>();
    String name, dataType;
    bool isRequired = false;
    GetPropertyText(record, c_name_PAF_Parameter_Name, name);
    GetPropertyText(record, c_name_PAF_Parameter_DataType, dataType);
    GetBoolProperty(record, c_name_PAF_Parameter_Required, isRequired);
    if (name.empty()) continue;
    std::erase_if(out, [&](const ArgumentRow& earlier) { return EqualNoCase(earlier.name, name); });
    const bool isNeeded = isRequired && IsEmpty(PropertyOf(record, c_name_PAF_Parameter_Value));
    out.push_back({.name = m_parameterNames.insert(name).first->c_str(),
                   .kind = KindOf(dataType),
                   .need = isNeeded ? Need::Always : Need::Never,
                   .separator = nullptr});  // the class gets lists as JSON texts
  }
  return S_OK;
}

HRESULT PythonAdapterFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  return Guard([&]() -> HRESULT {
    ComPtr<IStringArray> names;
    if (Failed(get_Names(&names)) || ElementsOf(names.Get()).empty()) return S_OK;
    std::vector<ArgumentRow> parameters;
    RETURN_IF_FAILED(AddDeclaredRows(parameters));
    for (const String& name : ElementsOf(names.Get())) {
      if (name.starts_with(u'_')) continue;
      const auto declared = std::ranges::find_if(
          parameters, [&](const ArgumentRow& parameter) { return EqualNoCase(parameter.name, name); });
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
      RETURN_IF_FAILED(GetAbsoluteModulePath(ResolveDataPath(module), /*allowsOtherFolders=*/true, path));
      RETURN_IF_FAILED(put_PythonModule(path.c_str()));
    } else if (module.starts_with(View(c_value_PAF_HomePrefix))) {
      RETURN_IF_FAILED(put_PythonModule(module.c_str()));
    } else {
      RETURN_IF_FAILED(UpdateFromJSON(PythonModule, json, mapper));
    }
    for (const ArgumentRow& row : About().rows)
      if (row.name != PythonModule.name) RETURN_IF_FAILED(UpdateFromJSON(row.name, json, mapper));
    if (Variant stored; TryGet(json, parameterInfo, stored)) m_parameterInfo = ObjectOf<IArray>(ValueFromJSON(stored));

    Variant given;
    if (!m_parameterInfo && GetValue(PythonModule.name, &given) == S_OK && Get<String>(PythonModule).empty()) {
      // The module is a variable without a value, so any member may be a parameter.
      for (const auto& [name, value] : MembersOf(json))
        if (!FindRow(name)) RETURN_IF_FAILED(PutValue(name.c_str(), GetPlainValue(ArgumentKind::Raster, value)));
      return S_OK;
    }
    std::vector<ArgumentRow> parameters;
    RETURN_IF_FAILED(AddDeclaredRows(parameters));
    for (const ArgumentRow& parameter : parameters) {
      Variant member, value;
      if (!TryGet(json, parameter.name, member)) continue;
      RETURN_IF_FAILED(ReadMember(About().name, parameter, member, mapper, value));
      RETURN_IF_FAILED(PutValue(parameter.name, value));
    }
    return S_OK;
  });
}

// ---- documents

// Documents contain what the class declares, and the module's path: relative to the base path, or like
// "$modules/name.py" if it is in the installation. If the module is missing or may not run here, they contain only its
// path.
HRESULT PythonAdapterFunctionArguments::ConvertValues(bool inDocument, NamedValues& out) const {
  RETURN_IF_FAILED(Extended::ConvertValues(inDocument, out));
  out.Remove(allowQuickOpen);
  out.Remove(pyModule);
  String path;
  RETURN_IF_FAILED(GetRelativeModulePath(*this, path));
  const bool isMovable = path.starts_with(View(c_value_PAF_HomePrefix)) || !m_basePath.empty();
  const Variant module = isMovable ? Variant(path) : ToMovablePath(Variant(path), PathsOf::Files, inDocument);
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

HRESULT PythonAdapterFunctionArguments::FinishLoading(HRESULT loaded) {
  RETURN_IF_FAILED(loaded);
  return Guard([&]() -> HRESULT {
    DropModule();
    m_parameterInfo = nullptr;
    // A relative path without a base path is kept, since the host may set the base path later.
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
