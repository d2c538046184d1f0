// Arguments of the merge function.
#pragma once

#include "platform/host/tables/Fields.h"
#include "platform/pelmora/function/RasterInfo.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IMergeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "472DB62F-82ED-4EBC-9F2C-AA47ADA12F80"_guid;
  ARGUMENT(IUnknown*, Catalog)  // a mosaic of rasters whose functions find features, or a table of them
  ARGUMENT(Variant, Fields, .objectClass = u"Fields")  // of the merged features; without it those of the first item
  ARGUMENT(IRasterInfo*, RasterInfo)
};

class MergeFunctionArguments final : public FunctionArguments<IMergeFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // A path is opened.
  HRESULT get_Catalog(IUnknown** out) override;
  // Nothing in them refers to the row of a catalog.
  HRESULT Resolve(IRow*, IPropertySet*) override { return S_FALSE; }
  HRESULT Update(IRow*, IPropertySet*, IRasterFunctionArguments*) override { return S_FALSE; }

 protected:
  void* Find(const GUID& wanted) noexcept override {
    return wanted == IRasterFunctionArguments2::iid ? nullptr : FunctionArguments::Find(wanted);
  }
};

}  // namespace tovi
