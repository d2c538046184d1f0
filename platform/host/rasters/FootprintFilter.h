// Clips an image to its footprint, for readers on any grid.
#pragma once

#include "platform/host/rasters/GeometryClipFilter.h"

namespace tovi {

// Outside the footprint, an image may have a black or white collar that is not declared as NoData. Resampled pixels
// must not contain any of it.
class FootprintFilter final : public GeometryClipFilter {
 public:
  // Number of cells that ClipForResampling needs on each side, beyond those that contribute to a pixel.
  static constexpr std::int32_t reach = 3;

  explicit FootprintFilter(ComPtr<IGeometry> area) : GeometryClipFilter(std::move(area), toviClippingOutside) {}

  // Prepares cells for resampling. Those next to the footprint get the value of a neighbour inside, so that no gap
  // opens between images whose footprints touch; the others outside become invalid. Cells of overviews are means
  // (`areMeans`), so those at the edge partly contain what lies outside, and are replaced too.
  HRESULT ClipForResampling(PixelBlock& cells, const Place& place, bool areMeans) const;
};

}  // namespace tovi
