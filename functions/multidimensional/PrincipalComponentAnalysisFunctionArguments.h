// Arguments of the principal component analysis.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviComponentMode : std::int32_t { toviShowsLoadings = 0, toviShowsComponents = 1 };
inline constexpr Choice componentModes[] = {{u"Loadings", toviShowsLoadings}, {u"Components", toviShowsComponents}};

struct IPrincipalComponentAnalysisFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "32A996DD-7DD7-4E6F-AC65-D7F4B3EF4308"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, DimensionName, .resolves = false)  // absent: the first one
  ARGUMENT(toviComponentMode, ModeType, .choices = componentModes, .resolves = false, .whenAbsent = S_OK)
  // How many slices lie along the dimension.
  ARGUMENT(std::int32_t, NumOfRasters, .low = 1, .resolves = false, .whenAbsent = E_FAIL)
  ARGUMENT(std::int32_t, NumOfPC, .low = 1, .resolves = false)  // how many components; absent: all
  // Row by row. Components: the covariances of the slices. Loadings: for each cell of their map those of all
  // components.
  ARGUMENT(IDoubleArray*, CovMat, .resolves = false)
  // Components: four numbers for each slice. Loadings: above 0 when they are a sample, the rows and the columns of
  // their map, and how many cells of the raster one of a sample is wide.
  ARGUMENT(IDoubleArray*, MeanMat, .resolves = false)
};

}  // namespace tovi
