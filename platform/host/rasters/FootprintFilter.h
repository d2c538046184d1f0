// Cuts an image to its footprint, for readers on any cells.
#pragma once

#include "platform/host/rasters/GeometryClipFilter.h"

namespace tovi {

// Beyond a footprint may lie a collar of a number that nobody states as missing. Pixels on other cells than the image's
// own are made without it.
class FootprintFilter final : public GeometryClipFilter {
 public:
  // So many cells beyond those that a pixel is made of have to be known.
  static constexpr std::int32_t reach = 3;

  explicit FootprintFilter(ComPtr<IGeometry> area) : GeometryClipFilter(std::move(area), toviClippingOutside) {}

  // Prepares cells of which pixels are to be made. Those next to the footprint get the value of a neighbour inside, so
  // that no gap opens between images whose footprints touch; the others beyond it become invalid. Cells of overviews
  // are means, so those at the edge are partly made of what lies beyond.
  HRESULT CutCells(PixelBlock& cells, const Place& place, bool areMeans) const;
};

}  // namespace tovi
