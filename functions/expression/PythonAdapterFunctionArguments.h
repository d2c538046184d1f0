// Arguments of the Python function: the module, the class in it, and the parameters that the class declares itself.
#pragma once

#include "platform/python/PyModule.h"
#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/SlowArguments.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct IPythonAdapterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C9F2F0EB-F6FE-4816-BA9D-92C10F659D87"_guid;
  ARGUMENT(String, PythonModule, .codeIfAbsent = S_OK, .need = Need::Always,
           .help = u"The path of the Python file with the class.")
  ARGUMENT(String, ClassName, .codeIfAbsent = S_OK, .need = Need::Depends,
           .help = u"The class that computes the pixels. Default: the class with the name of the file.")
  // The parameters that the class declares: an array with one property set for each. Documents contain it, so that a
  // stored function can be opened without Python.
  virtual HRESULT get_ParameterInfo(IArray** out) = 0;
  virtual HRESULT get_FunctionInfo(IPropertySet** out) = 0;  // what the class returns from function_info()

  ARGUMENT_WITHOUT_ACCESSORS(toviExtentType, ExtentType, .choices = extentTypes)
  ARGUMENT_WITHOUT_ACCESSORS(toviCellsizeType, CellsizeType, .choices = cellsizeTypes)
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, ImageSpace,
      .help = u"Whether the features that the class returns are in pixel coordinates, instead of map coordinates.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, ProcessFullImage,
      .help = u"Whether the class gets all requested pixels at once, instead of tiles of its preferred size.")
};

inline constexpr GUID CLSID_PythonAdapterFunctionArguments = "146185AA-EF5D-4C84-87FC-C38021245ED0"_guid;

inline constexpr const char16_t* pyModule = u"_PyModule";            // reading it loads the module
inline constexpr const char16_t* parameterInfo = u"_ParameterInfo";  // the declared parameters, in documents
// The key properties of the last successful Bind, for opening a stored function whose module cannot run.
inline constexpr const char16_t* cachedProperties = u"_CachedProperties";

class PythonAdapterFunctionArguments final : public Extended<FunctionArguments<IPythonAdapterFunctionArguments>,
                                                             IRelativePathSupport, IItemPaths2, ISlowArguments> {
 public:
  using Extended::Extended;

  HRESULT put_PythonModule(const char16_t* path) override;
  HRESULT put_ClassName(const char16_t* name) override;
  HRESULT get_ParameterInfo(IArray** out) override;
  HRESULT get_FunctionInfo(IPropertySet** out) override;
  HRESULT Prepare() override {
    ComPtr<IPyModule> module;
    return GetPythonModule(module);
  }

  HRESULT GetValue(const char16_t* name, VARIANT* out) override;
  HRESULT PutValue(const char16_t* name, const VARIANT& value) override;
  HRESULT AddDeclaredRows(std::vector<ArgumentRow>& out) override;
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

  HRESULT get_BasePath(BSTR* out) override { return CopyToOut(m_basePath, out); }
  HRESULT put_BasePath(const char16_t* text) override;
  HRESULT GetPaths(IStringArray** out) override;
  HRESULT ReplacePaths(IStringArray* old, IStringArray* replacements) override;
  HRESULT GetPathsEx(IItemPathOptions* options, IStringArray** out) override;

  HRESULT Load(IStream* stream) override { return FinishLoading(Extended::Load(stream)); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return FinishLoading(Extended::Deserialize(data)); }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return FinishLoading(Extended::DeserializeJSONObject(options, json));
  }

 protected:
  HRESULT ConvertValues(bool inDocument, NamedValues& out) const override;

 private:
  // All access to Python code goes through this method.
  HRESULT GetPythonModule(ComPtr<IPyModule>& out);
  template <class I>
  HRESULT GetDeclared(ComPtr<I>& cached, HRESULT (IPyModule::*getter)(I**), I** out);
  // Visits each argument that is a path, or an object that may contain paths, except the module and internal values.
  void VisitDataPaths(const std::function<void(const String& name, const String& path, IUnknown* object)>& visit);
  // Called after the arguments were loaded: moves stored values to their members, and makes the module's path absolute.
  HRESULT FinishLoading(HRESULT loaded);
  void DropModule();

  std::recursive_mutex m_mutex;  // several functions may be bound with these arguments at the same time
  ComPtr<IPyModule> m_module;
  ComPtr<IArray> m_parameterInfo;
  std::set<String> m_parameterNames;  // to which the rows that callers got refer
  ComPtr<IPropertySet> m_functionInfo, m_cachedProperties;
  String m_basePath;
};

}  // namespace tovi
