// Arguments of the merge function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IMergeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "472DB62F-82ED-4EBC-9F2C-AA47ADA12F80"_guid;
  ARGUMENT(IUnknown*, Catalog,
           .help =
               u"A mosaic or table of rasters whose functions return features, such as detected objects. The column "
               u"location, URI, Path or ImagePath has the paths of the rasters.")
  ARGUMENT(
      Variant, Fields, .kind = ArgumentKind::Table,
      .help = u"A table with the fields of the merged features. Default: the fields of the first raster's features.")
  ARGUMENT(IRasterInfo*, RasterInfo, .hasNoEffect = true)
};

class MergeFunctionArguments final : public FunctionArguments<IMergeFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Opens the catalog if it is a path.
  HRESULT get_Catalog(IUnknown** out) override;
  // The arguments do not refer to the row of a catalog.
  HRESULT Resolve(IRow*, IPropertySet*) override { return S_FALSE; }
  HRESULT Update(IRow*, IPropertySet*, IRasterFunctionArguments*) override { return S_FALSE; }

 protected:
  // Hides IRasterFunctionArguments2 from hosts, because its methods resolve references to the row of a catalog.
  void* Find(const GUID& wanted) noexcept override {
    return wanted == IRasterFunctionArguments2::iid ? nullptr : FunctionArguments::Find(wanted);
  }
};

}  // namespace tovi
