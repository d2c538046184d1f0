// Arguments of the simple collection function.
#pragma once

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ISimpleCollectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "5929501D-EF75-4999-84AB-0804511A53C3"_guid;
  ARGUMENT(IUnknown*, Raster)
  // An object or its JSON.
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo", .resolves = false,
               .help = u"Variables and dimensions of the output; missing: as the collection describes itself.")
  virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) = 0;  // S_FALSE and null when there is none
  ARGUMENT_PUT(Variant, put_MultidimensionalInfo, MultidimensionalInfo)
};

class SimpleCollectionFunctionArguments final : public FunctionArguments<ISimpleCollectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) override;
};

}  // namespace tovi
