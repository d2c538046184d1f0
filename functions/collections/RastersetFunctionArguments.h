// Arguments of the raster set function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

struct IRastersetFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "16658900-61BC-4EBE-A75D-B9F73DF982DA"_guid;
  ARGUMENT(Variant, Rasterset, .kind = ArgumentKind::Raster, .takesOthers = true,
           .help =
               u"The rasters that a host gets one after the other: a mosaic, a table, a list of paths or a single "
               u"raster. The output shows the first; MergeRasters and Mosaic join them.")
  ARGUMENT_ROW(IRasterFunction*, ProcessingFunction, .resolves = false,
               .help = u"Function template that is applied to every raster of the set.")
  ARGUMENT_GET(IRasterFunction*, get_ProcessingFunction, ProcessingFunction)
  ARGUMENT_PUT(IUnknown*, put_ProcessingFunction, ProcessingFunction)
  ARGUMENT_ROW(IQueryFilter*, QueryFilter, .resolves = false,
               .help = u"Selects rows of the catalog; missing: all of them.")
  ARGUMENT_GET(IQueryFilter*, get_QueryFilter, QueryFilter)
  ARGUMENT_PUT(IUnknown*, put_QueryFilter, QueryFilter)
  ARGUMENT(std::int16_t, ImageSpace, .resolves = false, .whenAbsent = S_OK,
           .help = u"0: rasters lie on the map; any other number: they are handled in pixel coordinates.")
  ARGUMENT(String, AttributeName, .resolves = false, .help = u"Field of the catalog whose value goes with each raster.")
  ARGUMENT(String, ImageURI, .resolves = false,
           .help = u"Address of the catalog, from which those of its rasters are made.")
  ARGUMENT(String, SceneLayerURI, .resolves = false, .isIdle = true)
};

// The function may also be given as JSON. Any other value is E_NOINTERFACE.
class RastersetFunctionArguments final : public FunctionArguments<IRastersetFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ProcessingFunction(IRasterFunction** out) override;
};

}  // namespace tovi
