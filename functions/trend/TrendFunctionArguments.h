// Arguments of the function that predicts from trends and corrects brightness.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviDimensionDefinitionType : std::int32_t { toviDimensionByValue = 0, toviDimensionByInterval = 1 };
inline constexpr Choice dimensionDefinitionTypes[] = {{u"ByValue", toviDimensionByValue},
                                                      {u"ByInterval", toviDimensionByInterval}};

struct ITrendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1B183727-8275-436C-9227-BAEEF6E04BFB"_guid;
  ARGUMENT(IUnknown*, Raster)  // a raster of trends, or one whose brightness is corrected
  // Five for each band: change per column and per row, offset, column and row where the changes are zero.
  ARGUMENT(IDoubleArray*, PlaneParameters)
  // Three for each band: amplitude, exponent, centre column.
  ARGUMENT(IDoubleArray*, CurveParameters)
};

struct ITrendFunctionArguments2 : Interface<ITrendFunctionArguments> {
  static constexpr GUID iid = "534CFE4B-C42C-4282-9FFB-61A84A1D2705"_guid;
  // Where trends are predicted: at values like "2030-01-01;2030-07-01", or from a start to an end.
  ARGUMENT(String, DimensionValues, .resolves = false)
  ARGUMENT(toviDimensionDefinitionType, DimensionDefinitionType, .choices = dimensionDefinitionTypes, .putsAny = true,
           .resolves = false, .whenAbsent = S_OK)
  ARGUMENT(String, DimensionStart, .resolves = false)
  ARGUMENT(String, DimensionEnd, .resolves = false)
  ARGUMENT(double, DimensionInterval, .fallback = 1, .low = 0, .resolves = false)
  ARGUMENT(String, DimensionUnit, .resolves = false)  // of the interval: "months"; none: the dimension's own
};

}  // namespace tovi
