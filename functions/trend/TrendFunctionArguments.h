// Arguments of the function that predicts from trends and corrects brightness.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviDimensionDefinitionType : std::int32_t { toviDimensionByValue = 0, toviDimensionByInterval = 1 };
inline constexpr Choice dimensionDefinitionTypes[] = {{u"ByValue", toviDimensionByValue},
                                                      {u"ByInterval", toviDimensionByInterval}};

struct ITrendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1B183727-8275-436C-9227-BAEEF6E04BFB"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help = u"Trends as the trend analysis gives them, or an image whose brightness is corrected.")
  ARGUMENT(IDoubleArray*, PlaneParameters, .forEachBand = 5,
           .help =
               u"Plane that is added to an image, five numbers for each band: change per column and per row, offset, "
               u"column and row (from 0) without change.")
  ARGUMENT(IDoubleArray*, CurveParameters, .forEachBand = 3,
           .help =
               u"Curve that is added across an image, three numbers for each band: amplitude, exponent, centre column "
               u"(from 0).")
};

struct ITrendFunctionArguments2 : Interface<ITrendFunctionArguments> {
  static constexpr GUID iid = "534CFE4B-C42C-4282-9FFB-61A84A1D2705"_guid;
  ARGUMENT(String, DimensionValues, .resolves = false, .need = Need::Depends,
           .onlyWith = {u"DimensionDefinitionType", {toviDimensionByValue}}, .separator = u";",
           .help = u"Values of the dimension for which the trend is predicted, like \"2030-01-01;2030-07-01\".")
  ARGUMENT(
      toviDimensionDefinitionType, DimensionDefinitionType, .choices = dimensionDefinitionTypes, .putsAny = true,
      .resolves = false, .whenAbsent = S_OK,
      .help =
          u"ByValue predicts at the DimensionValues, ByInterval in equal steps from DimensionStart to DimensionEnd.")
  ARGUMENT(String, DimensionStart, .resolves = false,
           .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"First value of the dimension for which ByInterval predicts, like \"2030-01-01\".")
  ARGUMENT(String, DimensionEnd, .resolves = false, .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"Value of the dimension at which ByInterval ends, like \"2035-01-01\".")
  ARGUMENT(double, DimensionInterval, .fallback = 1, .low = 0, .resolves = false,
           .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"Step from one prediction of ByInterval to the next, in the unit that DimensionUnit names.")
  ARGUMENT(String, DimensionUnit, .resolves = false,
           .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"Unit of DimensionInterval, like \"months\"; missing: the dimension's own.")
};

}  // namespace tovi
