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
// Of rasters that are alike, in slice order, one variable's after the other's.
ComPtr<Raster> MakeCube(std::vector<ComPtr<Raster>> slices, CubeInfo cube);
// Of rasters that are alike, one for each day from 1 on.
ComPtr<Raster> MakeCube(std::vector<ComPtr<Raster>> days);
// MakeSpeckledRaster for each of so many times, which are days 1, 2 and so on, or further apart.
ComPtr<Raster> MakeSpeckledCube(std::int32_t times, rstPixelType type = rstF32, double days = 1);

// The raster under a definition that selects one value of a dimension.
ComPtr<Raster> At(const ComPtr<Raster>& raster, const char16_t* dimension, double value);

}  // namespace tovi::test
