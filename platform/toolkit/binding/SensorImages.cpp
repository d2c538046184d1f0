#include "platform/toolkit/binding/SensorImages.h"

#include "platform/host/geometry/Projecting.h"

namespace tovi {

static void WarnOfMissingGround(const Binding& binding, const Raster& elevation, const Grid& image) {
  constexpr double almost = 0.99;  // the image's bounds are somewhat wider than the image
  const Grid& heights = elevation.view.grid;
  if (!IsValidSpatialReference(image.reference) || !IsValidSpatialReference(heights.reference)) return;
  WKSEnvelope extent = heights.extent;
  if (Failed(Project(extent, heights.reference, image.reference))) return;
  const WKSEnvelope known = PartOf(image.extent, image.reference, extent);
  if (known.IsEmpty() || known.Width() < almost * image.extent.Width() ||
      known.Height() < almost * image.extent.Height())
    binding.Warn(
        u"The DEM does not cover the image completely, so mountains outside it are displaced. Merge several DEMs with "
        u"MosaicRasters.");
}

// An image's own coordinates are x = column and y = -row. A file may have map coordinates without a spatial reference.
static bool LiesOnMap(const Grid& native) {
  constexpr double tolerance = 1;
  return IsValidSpatialReference(native.reference) || native.extent.xmin < -tolerance || native.extent.ymax > tolerance;
}

void WarnOfNoHeights(const Binding& binding, TextView remedy) {
  binding.Warn(u"Without a DEM, mountains are displaced, in radar images by kilometres. " + String(remedy));
}

bool AreHeightsAboveSea(const Binding& binding, const Argument<bool>& correctsGeoid, const Raster* elevation,
                        const Grid& image) {
  if (!elevation) return correctsGeoid(binding);
  WarnOfMissingGround(binding, *elevation, image);
  if (correctsGeoid.IsGiven(binding)) return correctsGeoid(binding);
  const HeightOrigin origin = HeightOriginOf(elevation->view.grid.reference);
  if (origin == HeightOrigin::Unstated)
    binding.Warn(
        u"The DEM does not say where 0 lies. Set CorrectGeoid=true for sea level (most DEMs), or false for the "
        u"ellipsoid.");
  return origin == HeightOrigin::Sea;
}

HRESULT RefuseIfOnMap(const Binding& binding, const Input& image) {
  const BasicRasterDataset* const dataset = image.raster->view.Dataset();
  if (!dataset || !LiesOnMap(dataset->About().native)) return S_OK;
  return binding.Refuse(image.argument, E_INVALIDARG,
                        u"The image lies on the map already, so the original pixels of its sensor model are lost. "
                        u"Apply this function first, then clip the image or reproject it.");
}

}  // namespace tovi
