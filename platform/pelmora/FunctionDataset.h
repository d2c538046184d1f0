// A function's result as a dataset. The class belongs to the class library.
#pragma once

#include "platform/pelmora/RasterFunction.h"

namespace tovi {

struct IFunctionRasterDataset : Interface<> {
  static constexpr GUID iid = "8ACCD1A4-1F81-42A8-AC88-B27564EB84DD"_guid;
  // Binds the function and takes over its output's description. A failure is the inner Bind's.
  virtual HRESULT Init(IRasterFunction* function, IUnknown* arguments) = 0;
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT putref_Function(IRasterFunction* function) = 0;  // without binding
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT putref_Arguments(IUnknown* arguments) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;
};

inline constexpr GUID CLSID_FunctionRasterDataset = "D0CC7770-AA1A-4FE3-BD82-1D8BB7B3781F"_guid;

// A new dataset over a function and its arguments.
HRESULT MakeFunctionDataset(IRasterFunction* function, IUnknown* arguments, ComPtr<BasicRasterDataset>& out);

}  // namespace tovi
