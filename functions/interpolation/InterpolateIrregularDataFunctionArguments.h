// Arguments of the function that interpolates scattered points.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/pelmora/function/TableArguments.h"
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
  // A feature class of points, multipoints or lines, or one geometry.
  ARGUMENT_ROW(ITable*, PointFeatureClass, .alias = u"Table", .resolves = false)
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(toviInterpolationMethod, InterpolationMethod, .fallback = toviInterpolateLinear,
           .choices = interpolationMethods, .putsAny = true)
  ARGUMENT(String, ValueField, .resolves = false)  // whose numbers replace the points' heights
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo,
               .resolves = false)  // of the output; or a raster that is like it
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IRasterInfo*, put_RasterInfo, RasterInfo)
  ARGUMENT(double, Radius, .resolves = false)  // of the search; 0: chosen by how dense points lie
  ARGUMENT_ROW(ITable*, MaskFC, .alias = u"Table2", .resolves = false)  // areas outside of which a surface ends
  ARGUMENT_GET(IUnknown*, get_MaskFC, MaskFC)
  ARGUMENT_PUT(IUnknown*, put_MaskFC, MaskFC)
};
struct IInterpolateIrregularDataFunctionArguments2 : Interface<IInterpolateIrregularDataFunctionArguments> {
  static constexpr GUID iid = "CBC68564-9EE5-4559-80E4-55E9A636B89F"_guid;
  ARGUMENT(IQueryFilter*, SelectionFilter, .resolves = false, .inJson = false)
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo", .resolves = false,
               .inJson = false)  // replaces that of the raster info
  // A folder that keeps the surface for the next Bind with the same extent and points; only without a
  // radius.
  ARGUMENT_ROW(String, TempPath, .resolves = false, .inJson = false)
  ARGUMENT_ROW(String, Where, .resolves = false, .inJson = false)
  ARGUMENT_ROW(double, MinimumZ, .fallback = std::numeric_limits<double>::lowest(), .resolves = false, .inJson = false)
  ARGUMENT_ROW(double, MaximumZ, .fallback = std::numeric_limits<double>::max(), .resolves = false, .inJson = false)
};

class InterpolateIrregularDataFunctionArguments final
    : public FunctionArguments<IInterpolateIrregularDataFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  HRESULT get_MaskFC(IUnknown** out) override { return GetTableOrObject(*this, MaskFC, out); }
};

}  // namespace tovi
