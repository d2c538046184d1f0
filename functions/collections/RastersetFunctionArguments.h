// Arguments of the raster set function.
#pragma once

#include "functions/collections/AppliedTemplate.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// The put accessors of ProcessingFunction and QueryFilter take any IUnknown, while their get
// accessors return a specific interface. What was stored may therefore differ from what is
// returned, and for ProcessingFunction the class below does the conversion.
struct IRastersetFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "16658900-61BC-4EBE-A75D-B9F73DF982DA"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  // Skipping user checks allows a list of several rasters.
  ARGUMENT(Variant, Rasterset, .kind = ArgumentKind::Raster, .skipsUserChecks = true,
           .help =
               u"A mosaic, a table, a list of paths or a single raster. Programs read these rasters one by one; the "
               u"output shows the first one. To combine rasters, use MosaicRasters or Mosaic.")
  ARGUMENT_WITHOUT_ACCESSORS(IRasterFunction*, ProcessingFunction,
                             .help = u"A function template that is applied to each raster of the set.")
  ARGUMENT_GET(IRasterFunction*, get_ProcessingFunction, ProcessingFunction)
  ARGUMENT_PUT(IUnknown*, put_ProcessingFunction, ProcessingFunction)
  ARGUMENT_WITHOUT_ACCESSORS(IQueryFilter*, QueryFilter,
                             .help = u"A condition that selects rows of the catalog. Default: all rows.")
  ARGUMENT_GET(IQueryFilter*, get_QueryFilter, QueryFilter)
  ARGUMENT_PUT(IUnknown*, put_QueryFilter, QueryFilter)
  ARGUMENT(std::int16_t, ImageSpace, .codeIfAbsent = S_OK,
           .help = u"0 places the rasters on the map. Any other number uses pixel coordinates.")
  ARGUMENT(String, AttributeName, .help = u"The field of the catalog whose value accompanies each raster.")
  ARGUMENT(String, ImageURI, .help = u"The URL of the catalog, from which the URLs of its rasters are derived.")
  ARGUMENT(String, SceneLayerURI, .hasNoEffect = true)
};

// ProcessingFunction may also be given as JSON. Any other value is E_NOINTERFACE.
class RastersetFunctionArguments final : public FunctionArguments<IRastersetFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Converts the stored value at each call and keeps no result. ReadArguments relies on the three
  // outcomes: a function, S_FALSE without one, or a failure that stops Bind.
  HRESULT get_ProcessingFunction(IRasterFunction** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const Variant value = Value(ProcessingFunction);
      ComPtr<IRasterFunction> function;
      // An absent template is allowed, so this is S_FALSE and not an error. The test comes before
      // ReadTemplate, so that an empty value does not end as E_NOINTERFACE.
      if (IsEmpty(value)) return S_FALSE;
      RETURN_IF_FAILED(ReadTemplate(value, function));
      // ReadTemplate can succeed without setting a function, so success alone is not enough here.
      return function ? CopyToOut(function, out) : E_NOINTERFACE;
    });
  }
};

}  // namespace tovi
