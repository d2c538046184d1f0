#include "functions/expression/InferenceFunctionHelper.h"

#include "functions/expression/DeepLearningModelManager.h"
#include "functions/expression/PythonAdapterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Definitions.h"

namespace tovi {
namespace {

constexpr const char16_t* errorContext = u"InferenceFunctionHelper";

// The modules of this installation, for definitions that name none.
constexpr struct {
  const char16_t *modelType, *module;
} ownModules[] = {
    {u"ObjectDetection", u"%sSystem/DeepLearning/ObjectDetector.py"},
    {u"ImageClassification", u"%sSystem/DeepLearning/ImageClassifier.py"},
    {u"ObjectClassification", u"%sSystem/DeepLearning/ObjectClassifier.py"},
};

String TextIn(IJSONObject* json, const char16_t* name) {
  String text;
  TryGet(json, name, text);
  return text;
}

// Returns the module that the definition names, or the one for its type of model. `folder` is that of the definition.
HRESULT FindModule(IJSONObject* definition, TextView folder, String& out) {
  constexpr bool allowsOtherFolders = true;
  const String named = TextIn(definition, u"InferenceFunction");
  if (named.empty()) {
    const String type = TextIn(definition, u"ModelType");
    if (type.empty()) return ChainError(E_INVALIDARG, errorContext, {}, u"Missing 'ModelType'");
    for (const auto& [modelType, module] : ownModules) {
      if (!EqualNoCase(type, modelType)) continue;
      return GetAbsoluteModulePath(FormatString(module, c_value_PAF_HomePrefix), allowsOtherFolders, out);
    }
    return ChainError(E_NOTIMPL, errorContext, type, u"There is no module for models of this type.");
  }
  if (named.find(u"://") != String::npos)
    return ChainError(E_ACCESSDENIED, errorContext, GetSecurePath(named), u"Modules are not run from the web.");
  const bool isInHome = FindNoCase(named, c_value_PAF_HomePrefix) == 0;
  const bool isBesideDefinition = !isInHome && !folder.empty() && !IsFullPath(named) && !FileExists(named);
  return GetAbsoluteModulePath(isBesideDefinition ? JoinPath(folder, named) : named, allowsOtherFolders, out);
}

class InferenceFunctionHelper final : public Object<IInferenceFunctionHelper> {
 public:
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_InferenceFunctionHelper, out); }

  HRESULT get_Model(BSTR* out) override {
    if (!out) return E_POINTER;
    return m_model.empty() ? E_PENDING : CopyToOut(m_model, out);
  }
  HRESULT put_Model(const char16_t* reference) override {
    return Guard([&] {
      m_model = View(reference);
      m_arguments = nullptr;
      m_definition = nullptr;
    });
  }

  HRESULT get_PythonModule(BSTR* out) override { return GetText(IPythonAdapterFunctionArguments::PythonModule, out); }
  HRESULT get_ClassName(BSTR* out) override { return GetText(IPythonAdapterFunctionArguments::ClassName, out); }
  HRESULT get_ParameterInfo(IArray** out) override {
    RETURN_IF_FAILED(LoadInferenceFunction());
    return m_arguments->get_ParameterInfo(out);
  }
  HRESULT get_AdapterInfo(IUnknown** out) override {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    RETURN_IF_FAILED(LoadInferenceFunction());
    ComPtr<IPropertySet> info;
    RETURN_IF_FAILED(m_arguments->get_FunctionInfo(&info));
    return CopyToOut(info.Query<IUnknown>(), out);
  }
  HRESULT GetFunctionArguments(IRasterFunctionArguments** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      RETURN_IF_FAILED(LoadInferenceFunction());
      ComPtr<IUnknown> copy;
      RETURN_IF_FAILED(CloneThroughStream(m_arguments, copy));
      return CopyToOut(copy.Query<IRasterFunctionArguments>(), out);
    });
  }
  HRESULT get_ModelDefinition(IJSONObject** out) override {
    if (!out) return E_POINTER;
    return m_definition ? CopyToOut(m_definition, out) : E_PENDING;
  }
  HRESULT GetModelInfo(BSTR* out) override;

 private:
  HRESULT LoadInferenceFunction() {
    if (m_arguments) return S_OK;
    return m_model.empty() ? E_PENDING : Guard([&] { return Load(); });
  }
  HRESULT Load();
  HRESULT GetText(const char16_t* name, BSTR* out) {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    RETURN_IF_FAILED(LoadInferenceFunction());
    Variant value;
    RETURN_IF_FAILED(m_arguments.Query<IRasterFunctionArguments>()->GetValue(name, &value));
    return CopyToOut(To<String>(value), out);
  }

  String m_model;
  ComPtr<IPythonAdapterFunctionArguments> m_arguments;
  ComPtr<IJSONObject> m_definition;
};

HRESULT InferenceFunctionHelper::Load() {
  const auto manager = Create<IDeepLearningModelManager>(CLSID_DeepLearningModelManager);
  if (!manager) return REGDB_E_CLASSNOTREG;
  BString resolved;
  RETURN_IF_FAILED(manager->ResolveModel(m_model.c_str(), &resolved));
  const bool isFile = FileExists(resolved);
  ComPtr<IJSONObject> definition;
  if (isFile) RETURN_IF_FAILED(CreateSerializerObject(resolved.Get(), &definition));
  else definition = ParseJSONObject(resolved);
  if (!definition) return ChainError(E_FAIL, errorContext, {}, u"The model's definition is not a JSON object.");

  String module;
  RETURN_IF_FAILED(FindModule(definition, isFile ? FolderOf(resolved) : TextView(), module));
  const String name = TextIn(definition, u"PythonClass");
  const auto arguments = Create<IPythonAdapterFunctionArguments>(CLSID_PythonAdapterFunctionArguments);
  if (!arguments) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(arguments->put_PythonModule(module.c_str()));
  RETURN_IF_FAILED(arguments->put_ClassName(name.empty() ? String(BaseNameOf(module)).c_str() : name.c_str()));
  RETURN_IF_FAILED(arguments.Query<IRasterFunctionArguments>()->PutValue(u"model", Variant(resolved.Text())));
  m_arguments = arguments;
  m_definition = definition;
  return S_OK;
}

HRESULT InferenceFunctionHelper::GetModelInfo(BSTR* out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IArray> parameters;
    RETURN_IF_FAILED(get_ParameterInfo(&parameters));
    const ComPtr<IJSONObjectEx> summary = MakeJSONObject();
    for (const char16_t* name : {u"Framework", u"ModelType"})
      if (String text; TryGet(m_definition.Get(), name, text)) RETURN_IF_FAILED(summary->AddValue(name, Variant(text)));
    const ComPtr<IJSONArrayEx> described = MakeJSONArray();
    for (const ComPtr<IUnknown>& parameter : ElementsOf(parameters.Get())) {
      ComPtr<IUnknown> written;
      const auto json = Succeeded(ObjectToJSON(parameter, written)) ? written.Query<IJSONObject>() : nullptr;
      if (!json) continue;
      json->Remove(u"type");  // which ObjectToJSON adds
      RETURN_IF_FAILED(described->AddValue(Variant(json)));
    }
    RETURN_IF_FAILED(summary->AddValue(u"ParameterInfo", Variant(described)));
    return summary->ToText(/*reserved=*/0, out);
  });
}

const ObjectMapEntry entry({.clsid = CLSID_InferenceFunctionHelper,
                            .name = u"InferenceFunctionHelper",
                            .create = CreateObject<InferenceFunctionHelper>});

}  // namespace
}  // namespace tovi
