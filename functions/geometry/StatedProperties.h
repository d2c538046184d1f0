// Properties in a raster info that override those of a raster.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

struct StatedProperties {
  StatedProperties() = default;  // nothing is stated
  explicit StatedProperties(IRasterInfo3& info);

  bool HasCell() const { return cell.x > 0 && cell.y > 0; }
  // Fills missing properties from an earlier description of the raster. Extents and transform are replaced together.
  void FillGaps(const StatedProperties& known);
  // Changes a view that has bands. With `mapsToStatedExtent`, its native extent is first mapped to the stated one, and
  // the stated transform, extent and cell size are updated accordingly.
  HRESULT ApplyTo(RasterView& view, bool mapsToStatedExtent);

  // Missing properties are null, empty, 0 or unknown.
  ComPtr<ISpatialReference> reference;
  ComPtr<IGeodataXform> transform;
  WKSEnvelope extent, nativeExtent;
  NumberPair cell;
  rstPixelType pixelType = rstUnknown;
  std::int32_t bands = 0;
  Variant noData;

 private:
  HRESULT MapNativeExtent(const RasterView& view);
  HRESULT PlaceOnMap(RasterView& view, bool mapsToStatedExtent) const;
};

}  // namespace tovi
