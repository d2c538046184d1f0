// Arguments of the function that interpolates observations of many times.
#pragma once

#include "platform/toolkit/arguments/TableArguments.h"

namespace tovi {

// A declaration is enough here too, because only a pointer to the filter is held.
struct IQueryFilter;

// RasterInfo gives the grid and, unless MultidimensionalInfo is set, also the periods. In the
// example below, an extent of 900 by 600 with cells of 10 gives 90 columns and 60 rows, and the
// values 36526 and 36557 are 31 days apart, so the second one is 2000-02-01. BandCount does not
// determine the bands of the output, which has one for each number of the fit.
struct IQuadraticInterpolateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "D4933C75-8395-4D7D-8836-353882ACF28C"_guid;
  // The argument is declared as a table, but its accessors exchange IUnknown, because a single
  // geometry can be given as well. Accessors made from the declared type would not allow that.
  ARGUMENT_WITHOUT_ACCESSORS(
      ITable*, PointFeatureClass, .alias = u"Table", .acceptsCatalogFields = false, .need = Need::Always,
      .help =
          u"The observations: a vector file of points with a date field. Cells with fewer than ten points, over all "
          u"periods, are NoData.")
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(String, ValueField, .need = Need::Depends,
           .help = u"The field with the observed values. Default: the heights (Z) of the points.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .acceptsCatalogFields = false, .need = Need::Always,
      .form =
          uR"({"BandCount": 1, "dx": 10, "dy": 10, "extent": {"xmin": 0, "ymin": 0, "xmax": 900, "ymax": 600}, )"
          uR"("mdInfo": {"variables": [{"name": "rain", "dimensions": )"
          uR"([{"name": "StdTime", "values": [36526, 36557]}]}]}})",
      .help =
          u"The extent, cell size and periods of the output, or a multidimensional raster that has them. StdTime "
          u"counts days; 36526 is 2000-01-01.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IRasterInfo*, put_RasterInfo, RasterInfo)
  ARGUMENT(IQueryFilter*, SelectionFilter, .acceptsCatalogFields = false)
  ARGUMENT_WITHOUT_ACCESSORS(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo",
                             .acceptsCatalogFields = false,
                             .help = u"The periods of the output, instead of those in RasterInfo.")
};

class QuadraticInterpolateFunctionArguments final : public FunctionArguments<IQuadraticInterpolateFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Returns whatever was given, a table or another object, through the one interface that both
  // share.
  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
};

}  // namespace tovi
