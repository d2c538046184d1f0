// Shared by the functions that create change-analysis rasters: they read a series of images and fit models to it.
#pragma once

#include "functions/change/ChangeAnalysis.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/inputs/Series.h"

namespace tovi {

// The images of a raster's first variable, along time.
struct ImageSeries {
  Input input;
  CubeVariable variable;
  // The default NoData value of the pixel type, if the input states none; else NaN, because its mask marks NoData.
  double noData = std::numeric_limits<double>::quiet_NaN();

  HRESULT Open(const Binding& binding, const char16_t* argument);
  // The output has the bands of these models, one slice for each of these times, and the input's NoData value.
  HRESULT Describe(Binding& binding, ChangeAnalysis analysis, std::span<const std::int32_t> bands,
                   std::vector<DimensionValue> times);
  const CubeDimension& Time() const { return variable.dimensions.front(); }
  // Whether a pixel has a value in all bands of an image.
  bool HasAllBands(const SeriesTable& values, std::size_t image) const;
};

}  // namespace tovi
