// Arguments of the multidimensional raster function.
#pragma once

#include "platform/pelmora/function/CommonChoices.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IMultidimensionalRasterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7D357608-9164-48EF-B1ED-78F597497468"_guid;
  ARGUMENT(Variant, Raster, .kind = ArgumentKind::Raster)
  ARGUMENT(IStringArray*, Variables)
  ARGUMENT_ROW(bool, UseFirstVariable, .inJson = false)  // the first by name, when Variables names none
  ARGUMENT_ROW(rstResamplingTypes, InterpolationMethod, .choices = resamplingTypes, .inJson = false)
  ARGUMENT_ROW(double, InterpolationCellsize, .low = 0, .inJson = false)
  ARGUMENT_ROW(Variant, DisableND, .kind = ArgumentKind::Boolean, .inJson = false)
  ARGUMENT_ROW(String, SpatialReference, .inJson = false)  // in place of the source's own
};

}  // namespace tovi
