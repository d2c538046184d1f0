// Small multidimensional rasters with values written out in the tests.
#pragma once

#include "tests/Support.h"

namespace tovi::test {

struct CubePicture {
  std::vector<CubeDimension> dimensions;  // the last one varies fastest
  std::vector<Picture> slices;            // in slice order, all of the same size, type and bands
  String variable = u"sst";
};
ComPtr<Raster> MakeCube(const CubePicture& picture);
// Makes a cube of rasters of the same size, type and bands: all slices of the first variable, then of the next one.
ComPtr<Raster> MakeCube(std::vector<ComPtr<Raster>> slices, CubeInfo cube);
// Makes a cube with one variable from rasters of the days 1, 2, 3 …
ComPtr<Raster> MakeCube(std::vector<ComPtr<Raster>> days);
// Makes a cube of MakeRandomRasterWithHoles for this number of times, which are `days` apart and begin with day 1.
ComPtr<Raster> MakeRandomCubeWithHoles(std::int32_t times, rstPixelType type = rstF32, double days = 1);

// Returns the raster with one value of a dimension selected.
ComPtr<Raster> At(const ComPtr<Raster>& raster, const char16_t* dimension, double value);

}  // namespace tovi::test
