// Several rasters on one grid.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum toviExtentType : std::int32_t { toviExtentFirst = 0, toviExtentIntersection = 1, toviExtentUnion = 2 };
enum toviCellsizeType : std::int32_t {
  toviCellsizeFirst = 0,
  toviCellsizeSmallest = 1,
  toviCellsizeLargest = 2,
  toviCellsizeMean = 3,
};

// The first known reference, in list order; null when there is none.
ComPtr<ISpatialReference> ComputeSpatialReference(std::span<const ComPtr<Raster>> rasters);

// Whether all are pixels of one image that control points place on the map, like two polarisations of a radar.
bool LieOnOneImage(std::span<const ComPtr<Raster>> rasters);

// Sensor images show a point at one place on the map only if they take the ground to be at one height. Those that
// nobody has given a height come to lie on the ground of the first that was given one, or of the first image. Constant
// heights that were given stay, unless the images are known to show one place. The rasters' views change.
HRESULT ShareGround(std::span<const ComPtr<Raster>> rasters, bool showOnePlace = false);

// The grid that the rules choose: extents and cell sizes are brought into the common reference and combined. -1 counts
// as 0, other codes are E_INVALIDARG. Extents without a common area give E_NO_COMMON_EXTENT. `rounding` as in SnapGrid.
HRESULT ComputeCommonGrid(std::span<const ComPtr<Raster>> rasters, std::int32_t extentType, std::int32_t cellsizeType,
                          double rounding, Grid& out);

}  // namespace tovi
