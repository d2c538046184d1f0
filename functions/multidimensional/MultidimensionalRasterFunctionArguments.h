// Arguments of the multidimensional raster function.
#pragma once

#include "functions/multidimensional/SwathFunctionArguments.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IMultidimensionalRasterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7D357608-9164-48EF-B1ED-78F597497468"_guid;
  ARGUMENT(Variant, Raster, .kind = ArgumentKind::Raster,
           .help = u"File with variables and dimensions, such as netCDF, GRIB, HDF or Zarr.")
  ARGUMENT(IStringArray*, Variables, .help = u"Names of the variables that are shown; missing: all of them.")
  ARGUMENT_ROW(bool, UseFirstVariable, .onlyWithout = u"Variables",
               .help = u"Shows only the first one in the order of the alphabet.")
  ARGUMENT_ROW(toviSwathMethod, InterpolationMethod, .choices = swathMethods,
               .help = u"How variables on uneven grids, like a satellite's swath, are brought to an even one.")
  ARGUMENT_ROW(
      double, InterpolationCellsize, .low = 0,
      .help = u"Cell size in degrees for variables on uneven grids; 0: about as wide as their cells lie apart.")
  ARGUMENT_ROW(Variant, DisableND, .kind = ArgumentKind::Boolean,
               .help = u"Reads the file through a catalog of all slices, never directly.")
  ARGUMENT_ROW(Variant, SpatialReference, .kind = ArgumentKind::SpatialReference, .resolvesAs = ArgumentKind::Text,
               .help = u"Coordinate system of the variables, in place of what the file says.")
};

}  // namespace tovi
