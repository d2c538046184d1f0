// Small multidimensional rasters with the numbers written out.
#pragma once

#include "tests/Support.h"

namespace tovi::test {

struct CubePicture {
  std::vector<CubeDimension> dimensions;  // the last one runs fastest
  std::vector<Picture> slices;            // in slice order, all alike
  String variable = u"sst";
};
ComPtr<Raster> MakeCube(const CubePicture& picture);
// MakeSpeckledRaster for each of so many times, which are days 1, 2 and so on, or further apart.
ComPtr<Raster> MakeSpeckledCube(std::int32_t times, rstPixelType type = rstF32, double days = 1);

// The raster under a definition that selects one value of a dimension.
ComPtr<Raster> At(const ComPtr<Raster>& raster, const char16_t* dimension, double value);

}  // namespace tovi::test
