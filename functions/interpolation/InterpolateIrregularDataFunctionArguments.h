// Arguments of the function that interpolates scattered points.
#pragma once

#include "platform/pelmora/arguments/TableArguments.h"
#include "platform/pelmora/kernels/PointGridding.h"

namespace tovi {

struct IQueryFilter;

inline constexpr Choice interpolationMethods[] = {
    {u"Nearest", toviInterpolateNearest},
    {u"Linear", toviInterpolateLinear},
    {u"NaturalNeighbor", toviInterpolateNaturalNeighbor},
    {u"InverseDistance", toviInterpolateInverseDistance},
    {u"CellMean", toviInterpolateCellMean},
    {u"CellMedian", toviInterpolateCellMedian},
};

struct IInterpolateIrregularDataFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C9C09B1E-BE49-49D6-AE88-0A2EE969D21E"_guid;
  ARGUMENT_ROW(ITable*, PointFeatureClass, .alias = u"Table", .resolves = false, .need = Need::Always,
               .help = u"The points to interpolate: a file of points, multipoints or lines, or one geometry.")
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(toviInterpolationMethod, InterpolationMethod, .fallback = toviInterpolateLinear,
           .choices = interpolationMethods, .putsAny = true, .help = u"How values between the points are found.")
  ARGUMENT(String, ValueField, .resolves = false, .need = Need::Depends,
           .help = u"The field with the values to interpolate; without it the heights of the points.")
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .resolves = false,
               .help =
                   u"The cells and the extent of the output, or a raster that is like it; without it the output covers "
                   u"all points.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IRasterInfo*, put_RasterInfo, RasterInfo)
  ARGUMENT(double, Radius, .resolves = false,
           .onlyWith = {u"InterpolationMethod", {toviInterpolateNearest, toviInterpolateInverseDistance}},
           .help = u"How far points are looked for, in units of the map; 0 chooses it by how dense the points lie.")
  ARGUMENT_ROW(
      ITable*, MaskFC, .alias = u"Table2", .resolves = false,
      .onlyWith = {u"InterpolationMethod", {toviInterpolateLinear, toviInterpolateNaturalNeighbor}},
      .help = u"The areas to which the output is limited; without them it fills the hull of the points, also its bays.")
  ARGUMENT_GET(IUnknown*, get_MaskFC, MaskFC)
  ARGUMENT_PUT(IUnknown*, put_MaskFC, MaskFC)
};
struct IInterpolateIrregularDataFunctionArguments2 : Interface<IInterpolateIrregularDataFunctionArguments> {
  static constexpr GUID iid = "CBC68564-9EE5-4559-80E4-55E9A636B89F"_guid;
  ARGUMENT(IQueryFilter*, SelectionFilter, .resolves = false)
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo", .resolves = false)
  ARGUMENT_ROW(String, TempPath, .kind = ArgumentKind::Place, .resolves = false,
               .help = u"A folder that keeps the triangles between the points for the next time; only without Radius.")
  ARGUMENT_ROW(String, Where, .resolves = false,
               .help = u"Which points count, like \"DEPTH > 10\"; without it all do. Empty texts are '', not NULL.")
  ARGUMENT_ROW(double, MinimumZ, .fallback = std::numeric_limits<double>::lowest(), .resolves = false,
               .help = u"The lowest value that counts; without it there is no limit.")
  ARGUMENT_ROW(double, MaximumZ, .fallback = std::numeric_limits<double>::max(), .resolves = false,
               .help = u"The highest value that counts; without it there is no limit.")
};

class InterpolateIrregularDataFunctionArguments final
    : public FunctionArguments<IInterpolateIrregularDataFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  HRESULT get_MaskFC(IUnknown** out) override { return GetTableOrObject(*this, MaskFC, out); }
};

}  // namespace tovi
