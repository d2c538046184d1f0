// Arguments of the clip function.
#pragma once

#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Declares the arguments for clipping a raster by a geometry, an extent or the pixels of a second
// raster. Gaps are filled in steps: FromJSON uses a lone extent as the area, and Resolve takes
// what is still missing from the raster. Resolve relies on both getters, and reading the area can
// replace the stored argument with the geometry that was read.
inline constexpr Choice clippingTypes[] = {{u"Outside", toviClippingOutside}, {u"Inside", toviClippingInside}};

struct IClipFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "79B3DEB7-E147-4233-B3C2-5C69AA3555CD"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IGeometry*, ClippingGeometry, .need = Need::Depends, .onlyWithout = u"ClippingRaster",
           .help =
               u"The area to cut along; without it Extent. The output keeps the raster's extent, unless "
               u"ComputeExtent=true shrinks it to the area.")
  ARGUMENT(toviClippingType, ClippingType, .fallback = toviClippingOutside, .choices = clippingTypes,
           .whenAbsent = S_OK, .help = u"Whether what lies outside the area is cut off, or what lies inside.")
  ARGUMENT(IEnvelope*, Extent, .need = Need::Depends,
           .help =
               u"The extent of the output, which ends where the raster does; without it that of the raster. RasterInfo "
               u"with extent, dx and dy gives the whole of an extent that the raster covers in part.")
};
struct IClipFunctionArguments2 : Interface<IClipFunctionArguments> {
  static constexpr GUID iid = "6C38E640-980E-4076-9751-ABDBDB87D4B3"_guid;
  // If it is given, Resolve leaves the extent and the area as they are.
  ARGUMENT(IUnknown*, ClippingRaster, .resolves = false, .need = Need::Never,
           .help = u"A raster whose pixels other than 0 are the area, in place of ClippingGeometry.")
  ARGUMENT_ROW(bool, UseInputFeatureGeometry, .resolves = false,
               .help = u"Whether the output shrinks to the extent of ClippingGeometry, as with ComputeExtent.")
  ARGUMENT_ROW(bool, ComputeExtent, .resolves = false,
               .help = u"Whether the output shrinks to the extent of ClippingGeometry when Extent is missing.")
  ARGUMENT_ROW(bool, KeepStatistics, .resolves = false,
               .help = u"Whether the output keeps the statistics of the whole raster.")
};

class ClipFunctionArguments final : public FunctionArguments<IClipFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // The area, whatever form it was given in: a geometry, JSON, or a file whose shapes come out as a bag. S_FALSE when
  // there is none.
  HRESULT get_ClippingGeometry(IGeometry** out) override;
  // A given Extent comes first; otherwise either of the two shrink flags selects the envelope of
  // the area. If the area cannot be read, the result is S_FALSE, not the error.
  HRESULT get_Extent(IEnvelope** out) override;  // of the output; S_FALSE: that of the input
  // A geometry without a spatial reference is cloned before it gets that of the raster, so the
  // caller's object stays unchanged.
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  // Also stores the two shrink flags again as 16-bit values, in which true is -1.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
};

}  // namespace tovi
