// What a raster info says in place of what a raster says about itself.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

struct StatedProperties {
  StatedProperties() = default;  // nothing is stated
  explicit StatedProperties(IRasterInfo3& info);

  bool HasCell() const { return cell.x > 0 && cell.y > 0; }
  // Takes what is not stated from an earlier description of the raster. The placement is taken as a whole.
  void FillGaps(const StatedProperties& known);
  // Changes a view that has bands. With `overwrites` its native extent is laid onto the stated one first, and the
  // stated transform, extent and cell size become those of the result.
  HRESULT ApplyTo(RasterView& view, bool overwrites);

  // What is not stated is null, empty, 0 or unknown.
  ComPtr<ISpatialReference> reference;
  ComPtr<IGeodataXform> transform;
  WKSEnvelope extent, nativeExtent;
  PointPair cell;
  rstPixelType pixelType = rstUnknown;
  std::int32_t bands = 0;
  Variant noData;

 private:
  HRESULT LayOntoNativeExtent(const RasterView& view);
  HRESULT Place(RasterView& view, bool overwrites) const;
};

}  // namespace tovi
