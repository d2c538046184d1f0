// What the functions that make change-analysis rasters share: they take a series of images and describe it by models.
#pragma once

#include "functions/change/ChangeAnalysis.h"
#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/pelmora/inputs/Series.h"

namespace tovi {

// The images of a raster's first variable, which lie along time.
struct ImageSeries {
  Input input;
  CubeVariable variable;
  double noData = std::numeric_limits<double>::quiet_NaN();  // of an input that states none: its type's usual one

  HRESULT Open(const Binding& binding, const char16_t* argument);
  // The output has the bands of these models, one slice for each of these values of time, and the input's NoData.
  HRESULT Describe(Binding& binding, ChangeAnalysis analysis, std::span<const std::int32_t> bands,
                   std::vector<DimensionValue> times);
  const CubeDimension& Time() const { return variable.dimensions.front(); }
  // Whether a pixel has a value in all bands of an image.
  bool IsComplete(const SeriesTable& values, std::size_t image) const;
};

}  // namespace tovi
