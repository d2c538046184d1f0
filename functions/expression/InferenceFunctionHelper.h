// Prepares the Python function that runs a deep-learning model.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Methods that need the model find and read it first; E_PENDING without a reference.
struct IInferenceFunctionHelper : Interface<> {
  static constexpr GUID iid = "5BB82463-495D-4430-9D00-8CDAE42F0DE0"_guid;
  virtual HRESULT get_Model(BSTR* out) = 0;  // the reference as it was set
  // `reference` is a definition in JSON, its path, or the identifier or URL of a portal's item.
  virtual HRESULT put_Model(const char16_t* reference) = 0;
  virtual HRESULT get_PythonModule(BSTR* out) = 0;
  virtual HRESULT get_ClassName(BSTR* out) = 0;
  virtual HRESULT get_ParameterInfo(IArray** out) = 0;  // the parameters that the class declares
  virtual HRESULT get_AdapterInfo(IUnknown** out) = 0;  // what the class returns from its method function_info
  virtual HRESULT GetModelInfo(BSTR* out) = 0;          // a summary in JSON
  virtual HRESULT GetFunctionArguments(IRasterFunctionArguments** out) = 0;  // the caller owns the copy
  virtual HRESULT get_ModelDefinition(IJSONObject** out) = 0;  // E_PENDING until another method has read the model
};
inline constexpr GUID CLSID_InferenceFunctionHelper = "870ADD49-13D7-4FD9-8DEE-1D144A20161E"_guid;

}  // namespace tovi
