// Arguments of the function that interpolates observations of many times.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/pelmora/function/TableArguments.h"

namespace tovi {

struct IQueryFilter;

struct IQuadraticInterpolateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "D4933C75-8395-4D7D-8836-353882ACF28C"_guid;
  ARGUMENT_ROW(ITable*, PointFeatureClass, .alias = u"Table", .resolves = false)  // with a field of dates
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(String, ValueField)  // whose numbers replace the points' heights
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo,
               .resolves = false)  // of the output, with its periods
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IRasterInfo*, put_RasterInfo, RasterInfo)
  ARGUMENT(IQueryFilter*, SelectionFilter, .resolves = false, .inJson = false)
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo", .resolves = false,
               .inJson = false)  // replaces that of the raster info
};

class QuadraticInterpolateFunctionArguments final : public FunctionArguments<IQuadraticInterpolateFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
};

}  // namespace tovi
