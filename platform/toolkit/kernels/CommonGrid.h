// Brings several rasters onto one grid.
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

// Returns the first known spatial reference, in the order of the list; null if there is none.
ComPtr<ISpatialReference> ComputeSpatialReference(std::span<const ComPtr<Raster>> rasters);

// Whether all rasters are pixels of the same image, which is georeferenced by control points, like two polarisations of
// a radar image.
bool LieOnOneImage(std::span<const ComPtr<Raster>> rasters);

// Images with sensor models only match on the map if they use the same terrain heights. Images without given heights
// get those of the first image that has some, or else of the first image. Given constant heights are kept, unless
// `showOnePlace` demands that each pixel shows the same place in all images. Changes the views of the rasters.
HRESULT ShareTerrain(std::span<const ComPtr<Raster>> rasters, bool showOnePlace = false);

// Returns the grid that the rules determine: extents and cell sizes are projected to the common spatial reference and
// combined. -1 is treated as 0, and unknown codes return E_INVALIDARG. E_NO_COMMON_EXTENT if the extents do not
// overlap. `rounding` is added to the numbers of columns and rows before they are truncated: 0.5 rounds them.
HRESULT ComputeCommonGrid(std::span<const ComPtr<Raster>> rasters, std::int32_t extentType, std::int32_t cellsizeType,
                          double rounding, Grid& out);

}  // namespace tovi
