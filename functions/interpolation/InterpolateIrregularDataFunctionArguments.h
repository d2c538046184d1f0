// Arguments of the function that interpolates scattered points.
#pragma once

#include "platform/toolkit/arguments/TableArguments.h"
#include "platform/toolkit/kernels/PointGridding.h"

namespace tovi {

struct IQueryFilter;

// Pairs each text that a user can choose with the number that InterpolationMethod stores. The
// argument below takes this table as its `.choices`, so a new method needs a row here, and its
// number in the `onlyWith` lists of Radius, MaskFC and TempPath if it uses them.
inline constexpr Choice interpolationMethods[] = {
    {u"Nearest", toviInterpolateNearest},
    {u"Linear", toviInterpolateLinear},
    {u"NaturalNeighbor", toviInterpolateNaturalNeighbor},
    {u"InverseDistance", toviInterpolateInverseDistance},
    {u"CellMean", toviInterpolateCellMean},
    {u"CellMedian", toviInterpolateCellMedian},
};

// The arguments as the first version of the interface declares them. PointFeatureClass, RasterInfo
// and MaskFC are declared without accessors, because their getters and setters pass another type
// than the argument has: an ITable* argument, for example, goes in and out as IUnknown*.
// `onlyWith` ties an argument to some methods: Radius belongs to Nearest and InverseDistance,
// MaskFC to Linear and NaturalNeighbor, and CellMean and CellMedian use neither.
struct IInterpolateIrregularDataFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C9C09B1E-BE49-49D6-AE88-0A2EE969D21E"_guid;
  ARGUMENT_WITHOUT_ACCESSORS(
      ITable*, PointFeatureClass, .alias = u"Table", .acceptsCatalogFields = false, .need = Need::Always,
      .help = u"The points with the values: a vector file of points, multipoints or lines, or a geometry.")
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(
      toviInterpolationMethod, InterpolationMethod, .fallback = toviInterpolateLinear, .choices = interpolationMethods,
      .settersAcceptAnyNumber = true,
      .help =
          u"Linear and NaturalNeighbor fill the convex hull of the points. Nearest and InverseDistance also fill its "
          u"surroundings, up to Radius. CellMean and CellMedian only fill pixels with points.")
  ARGUMENT(String, ValueField, .acceptsCatalogFields = false, .need = Need::Depends,
           .help = u"The field with the values. Default: the heights (Z) of the points.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .acceptsCatalogFields = false,
      .help = u"The extent and cell size of the output, or a raster that has them. Default: the extent of the points.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IRasterInfo*, put_RasterInfo, RasterInfo)
  ARGUMENT(double, Radius, .acceptsCatalogFields = false,
           .onlyWith = {u"InterpolationMethod", {toviInterpolateNearest, toviInterpolateInverseDistance}},
           .help = u"The search radius, in map units. 0 follows from the density of the points.")
  ARGUMENT_WITHOUT_ACCESSORS(
      ITable*, MaskFC, .alias = u"Table2", .acceptsCatalogFields = false,
      .onlyWith = {u"InterpolationMethod", {toviInterpolateLinear, toviInterpolateNaturalNeighbor}},
      .help = u"Areas in the convex hull of the points. The output is NoData outside. Default: the whole hull.")
  ARGUMENT_GET(IUnknown*, get_MaskFC, MaskFC)
  ARGUMENT_PUT(IUnknown*, put_MaskFC, MaskFC)
};
// Adds arguments in a derived interface with its own IID, so the members of the first interface
// keep their places for callers that know only that one. The default of MinimumZ is lowest(), not
// min(): for a double, min() is the smallest positive normal number and would exclude zero and all
// negative values.
struct IInterpolateIrregularDataFunctionArguments2 : Interface<IInterpolateIrregularDataFunctionArguments> {
  static constexpr GUID iid = "CBC68564-9EE5-4559-80E4-55E9A636B89F"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  // Selects points, in addition to Where.
  ARGUMENT(IQueryFilter*, SelectionFilter)
  // The slices that the output declares.
  ARGUMENT_WITHOUT_ACCESSORS(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo")
  ARGUMENT_WITHOUT_ACCESSORS(String, TempPath, .kind = ArgumentKind::OutputPath,
                             .onlyWith = {u"InterpolationMethod",
                                          {toviInterpolateLinear, toviInterpolateNaturalNeighbor}},
                             .help = u"A folder that stores the triangulation for later runs. Only without Radius.")
  ARGUMENT_WITHOUT_ACCESSORS(
      String, Where,
      .help =
          u"A condition that selects points, like \"DEPTH > 10\". Default: all points. Empty texts are '', not NULL.")
  ARGUMENT_WITHOUT_ACCESSORS(double, MinimumZ, .fallback = std::numeric_limits<double>::lowest(),
                             .help = u"The lowest value that is used. Default: no limit.")
  ARGUMENT_WITHOUT_ACCESSORS(double, MaximumZ, .fallback = std::numeric_limits<double>::max(),
                             .help = u"The highest value that is used. Default: no limit.")
};

// Implements the newer interface, and through it also the older one. Just the two getters below
// are written by hand here.
class InterpolateIrregularDataFunctionArguments final
    : public FunctionArguments<IInterpolateIrregularDataFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // PointFeatureClass can be given as a geometry instead of a table, so the getter hands out an
  // IUnknown and leaves it to GetTableOrObject to find which of them the argument holds.
  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  HRESULT get_MaskFC(IUnknown** out) override { return GetTableOrObject(*this, MaskFC, out); }
};

}  // namespace tovi
