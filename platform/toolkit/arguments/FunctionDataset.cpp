/*
 * Wraps a function and its arguments in a new, bound dataset; `out` stays null if creation or Init
 * fails.
 */
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {

HRESULT MakeFunctionDataset(IRasterFunction* function, IUnknown* arguments, ComPtr<BasicRasterDataset>& out,
                            IPropertySet* properties) {
  out = nullptr;
  const auto dataset = Create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
  if (!dataset) return REGDB_E_CLASSNOTREG;
  // Set first, so that the properties are present when Init binds the function.
  if (properties) dataset->putref_Properties(properties);
  RETURN_IF_FAILED(dataset->Init(function, arguments));
  out = dataset.Query<BasicRasterDataset>();
  return S_OK;
}

}  // namespace tovi
