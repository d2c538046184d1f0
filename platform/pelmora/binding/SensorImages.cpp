#include "platform/pelmora/binding/SensorImages.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/RasterDataset.h"

namespace tovi {
namespace {

void WarnOfMissingGround(const Binding& binding, const Raster& elevation, const Grid& image) {
  constexpr double almost = 0.99;  // the image's bounds are somewhat wider than the image
  const Grid& heights = elevation.view.grid;
  if (!IsValidSpatialReference(image.reference) || !IsValidSpatialReference(heights.reference)) return;
  WKSEnvelope extent = heights.extent;
  if (Failed(Project(extent, heights.reference, image.reference))) return;
  const WKSEnvelope known = PartOf(image.extent, image.reference, extent);
  if (known.IsEmpty()) binding.Warn(u"The DEM is of another place: it has no heights where the image lies.");
  else if (known.Width() < almost * image.extent.Width() || known.Height() < almost * image.extent.Height())
    binding.Warn(
        u"The DEM leaves out part of the ground that the image shows. There its height is only assumed, and pixels in "
        u"mountains lie beside their places.");
}

// An image's own coordinates are x = column and y = -row. A file may state a place on the map, but not on which map.
bool LiesOnMap(const Grid& native) {
  constexpr double tolerance = 1;
  return IsValidSpatialReference(native.reference) || native.extent.xmin < -tolerance || native.extent.ymax > tolerance;
}

}  // namespace

bool AreHeightsAboveSea(const Binding& binding, const Argument<bool>& correctsGeoid, const Raster* elevation,
                        const Grid& image) {
  if (!elevation) return correctsGeoid(binding.arguments);
  WarnOfMissingGround(binding, *elevation, image);
  const HeightOrigin origin = HeightOriginOf(elevation->view.grid.reference);
  if (correctsGeoid.IsGiven(binding.arguments)) {
    const bool isAboveSea = correctsGeoid(binding.arguments);
    if (origin != HeightOrigin::Unstated && isAboveSea != (origin == HeightOrigin::Sea))
      binding.Warn(isAboveSea ? u"The DEM's file says that its heights are above the ellipsoid, but CorrectGeoid=true "
                                u"takes them for heights above the sea. Without CorrectGeoid, the file is believed."
                              : u"The DEM's file says that its heights are above the sea, but CorrectGeoid=false takes "
                                u"them for heights above the ellipsoid. Without CorrectGeoid, the file is believed.");
    return isAboveSea;
  }
  if (origin == HeightOrigin::Unstated)
    binding.Warn(
        u"The DEM does not say whether its heights are above the sea or above the ellipsoid, and they are taken for "
        u"the latter. Most are above the sea: CorrectGeoid=true. CorrectGeoid=false confirms that these are not.");
  return origin == HeightOrigin::Sea;
}

HRESULT RefuseImageOnMap(const Binding& binding, const Input& image) {
  const BasicRasterDataset* const dataset = image.raster->view.Dataset();
  if (!dataset || !LiesOnMap(dataset->About().native)) return S_OK;
  return binding.Refuse(
      image.argument, E_INVALIDARG,
      u"The image lies on the map already, so that its own columns and rows, of which the model of its "
      u"sensor speaks, are lost. This step comes first, then clip the image or put it on the map.");
}

}  // namespace tovi
