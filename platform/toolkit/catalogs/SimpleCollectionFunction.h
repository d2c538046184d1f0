// Functions through which a dataset accesses the catalog of its rasters.
#pragma once

#include "platform/host/rasters/VariableRasters.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"

namespace tovi {

struct ISimpleCollectionFunction : Interface<> {
  static constexpr GUID iid = "4CEDFCFF-C264-4C18-BF62-CFDA3FCB1063"_guid;
  virtual HRESULT get_Catalog(IImageCatalog** out) = 0;     // S_FALSE and no change to `out` if there is none
  virtual HRESULT get_QueryFilter(IQueryFilter** out) = 0;  // what the function selects from it; null for all
};

// The object of a function that passes on its input's pixels and catalog. The function must have a method
// InputDataset().
template <class Function>
class CatalogFunctionObject : public FunctionObject<Function, ISimpleCollectionFunction, IVariableRasters> {
 public:
  using FunctionObject<Function, ISimpleCollectionFunction, IVariableRasters>::FunctionObject;

  HRESULT get_Catalog(IImageCatalog** out) override {
    if (!out) return E_POINTER;
    const auto bound = this->Bound();
    BasicRasterDataset* const dataset = bound ? bound->InputDataset() : nullptr;
    const auto catalog = dataset ? Query<IImageCatalog>(dataset->Identity()) : nullptr;
    return catalog ? CopyToOut(catalog, out) : S_FALSE;
  }
  HRESULT get_QueryFilter(IQueryFilter** out) override { return SetOut(nullptr, out, S_FALSE); }
  HRESULT OpenVariable(const char16_t* name, IRaster** out) override {
    const auto bound = this->Bound();
    BasicRasterDataset* const dataset = bound ? bound->InputDataset() : nullptr;
    const auto variables = dataset ? Query<IVariableRasters>(dataset->Identity()) : nullptr;
    return variables ? variables->OpenVariable(name, out) : SetOut(nullptr, out, S_FALSE);
  }
};

}  // namespace tovi
