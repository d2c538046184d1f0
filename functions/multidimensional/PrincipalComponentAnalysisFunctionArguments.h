// Arguments of the principal component analysis.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviComponentMode : std::int32_t { toviShowsLoadings = 0, toviShowsComponents = 1 };
inline constexpr Choice componentModes[] = {{u"Loadings", toviShowsLoadings}, {u"Components", toviShowsComponents}};

struct IPrincipalComponentAnalysisFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "32A996DD-7DD7-4E6F-AC65-D7F4B3EF4308"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster with slices, like a netCDF file with a series of images.")
  ARGUMENT(String, DimensionName, .resolves = false,
           .help = u"Dimension along which slices are compared; missing: the first one.")
  ARGUMENT(toviComponentMode, ModeType, .choices = componentModes, .resolves = false, .whenAbsent = S_OK,
           .need = Need::Depends,
           .help =
               u"Components computes the principal components of the slices; Loadings shows the loadings in CovMat as "
               u"a map.")
  ARGUMENT(std::int32_t, NumOfRasters, .low = 1, .resolves = false, .whenAbsent = E_FAIL, .need = Need::Always,
           .help = u"Number of slices along the dimension.")
  ARGUMENT(std::int32_t, NumOfPC, .low = 1, .resolves = false,
           .help = u"How many components the output has, a band for each; missing: as many as there are slices.")
  ARGUMENT(IDoubleArray*, CovMat, .resolves = false, .need = Need::Always,
           .help =
               u"Components: the covariances of the slices, row by row. Loadings: for each cell of their map the "
               u"loadings of all components.")
  ARGUMENT(IDoubleArray*, MeanMat, .resolves = false, .need = Need::Always,
           .help =
               u"Components: four numbers for each slice, which change nothing, as the series are not centred. "
               u"Loadings: above 0 for a sample, rows and columns of the map, "
               u"and its cell width in cells of the raster.")
};

}  // namespace tovi
