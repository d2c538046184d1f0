// Arguments of the merge rasters function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/catalogs/MosaicOperators.h"

namespace tovi {

// The typed getters return arrays of objects, in whichever form a list was given, and replace the value by them.
struct IMergeRastersFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8223C812-31C2-4BFD-8C4E-D8E4D53F6A94"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters)
  ARGUMENT(IUnknown*, Footprints, .kind = ArgumentKind::Geometry,
           .help = u"A polygon for each raster, in the order of Rasters. The raster is hidden outside it.")
  ARGUMENT_WITHOUT_ACCESSORS(rstMosaicOperatorType, MosaicOperator, .fallback = rstMosaicFirst,
                             .choices = mosaicOperators, .acceptsUnknownNames = true, .help = helpOfMosaicOperators)
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, WithoutDimensions, .name = u"_NonMDim",
      .help =
          u"Whether the first slices of multidimensional rasters are merged, regardless of their variables and dates.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, RenewsSources, .name = u"_ReinitSourcesOnRead",
                             .help = u"Whether the files are checked for changes before they are read.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, Statistics, .kind = ArgumentKind::Statistics,
      .help = u"The statistics of the output, one object per band. Default: they follow from those of the rasters.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, Histogram, .kind = ArgumentKind::Statistics, .objectClass = u"RasterHistogram",
      .help = u"The histograms of the output, one per band. Default: they follow from those of the rasters.")
};

class MergeRastersFunctionArguments final : public FunctionArguments<IMergeRastersFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_Rasters(IUnknown** out) override;
  HRESULT get_Footprints(IUnknown** out) override;
  HRESULT GetValue(const char16_t* name, VARIANT* out) override;
  HRESULT get_Values(IVariantArray** out) override;
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  // A stream contains the two lists separately from the other values, and compressed.
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;

 private:
  HRESULT ConvertLists();  // replaces both lists by arrays of objects
};

}  // namespace tovi
