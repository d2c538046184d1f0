// Arguments of the raster set function.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IRastersetFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "16658900-61BC-4EBE-A75D-B9F73DF982DA"_guid;
  // A catalog, a mosaic of one, a raster, or a list of paths.
  ARGUMENT(Variant, Rasterset, .kind = ArgumentKind::Raster)
  ARGUMENT_ROW(IRasterFunction*, ProcessingFunction, .resolves = false)  // a template for every item
  ARGUMENT_GET(IRasterFunction*, get_ProcessingFunction, ProcessingFunction)
  ARGUMENT_PUT(IUnknown*, put_ProcessingFunction, ProcessingFunction)
  ARGUMENT_ROW(IQueryFilter*, QueryFilter, .resolves = false)  // of the catalog's rows
  ARGUMENT_GET(IQueryFilter*, get_QueryFilter, QueryFilter)
  ARGUMENT_PUT(IUnknown*, put_QueryFilter, QueryFilter)
  ARGUMENT(std::int16_t, ImageSpace, .resolves = false, .whenAbsent = S_OK)  // not 0: items have pixel coordinates
  ARGUMENT(String, AttributeName, .resolves = false)  // of a field whose value goes with each item
  ARGUMENT(String, ImageURI, .resolves = false)       // under which the items of the catalog are addressed
  ARGUMENT(String, SceneLayerURI, .resolves = false)  // kept for the host
};

// The getters also make the objects of their JSON. Anything else in their place is E_NOINTERFACE.
class RastersetFunctionArguments final : public FunctionArguments<IRastersetFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ProcessingFunction(IRasterFunction** out) override;
  HRESULT get_QueryFilter(IQueryFilter** out) override;
};

}  // namespace tovi
