// Arguments of the multidimensional raster function.
#pragma once

#include "functions/multidimensional/SwathFunctionArguments.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IMultidimensionalRasterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7D357608-9164-48EF-B1ED-78F597497468"_guid;
  ARGUMENT(Variant, Raster, .kind = ArgumentKind::Raster)
  ARGUMENT(IStringArray*, Variables)
  ARGUMENT_ROW(bool, UseFirstVariable, .inJson = false)  // the first by name, when Variables names none
  // Of variables on uneven grids: how they come to an even one, and its cell size. 0: as their cells lie.
  ARGUMENT_ROW(toviSwathMethod, InterpolationMethod, .choices = swathMethods, .inJson = false)
  ARGUMENT_ROW(double, InterpolationCellsize, .low = 0, .inJson = false)
  ARGUMENT_ROW(Variant, DisableND, .kind = ArgumentKind::Boolean, .inJson = false)  // true: always by a catalog
  ARGUMENT_ROW(String, SpatialReference, .inJson = false)                           // in place of the source's own
};

}  // namespace tovi
