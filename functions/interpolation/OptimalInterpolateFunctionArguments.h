// Arguments of the function that corrects a raster by observations.
#pragma once

#include "platform/pelmora/function/TableArguments.h"

namespace tovi {

struct IQueryFilter;

inline constexpr double variesByPlace = -1;  // a variance that is not given as one number

struct IOptimalInterpolateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "27D01FB3-C3C8-44AC-A90E-1E942DE3422F"_guid;
  ARGUMENT(IUnknown*, Raster)                                                     // the background
  ARGUMENT_ROW(ITable*, PointFeatureClass, .alias = u"Table", .resolves = false)  // the observations
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(String, ValueField)  // whose numbers replace the points' heights
  ARGUMENT(String, ObservationVarianceField, .name = u"c_ObservationVarianceField")
  ARGUMENT(double, BackgroundVariance, .fallback = variesByPlace)          // -1: that of BackgroundVarianceRaster
  ARGUMENT(double, BackgroundCorrelationLength, .fallback = -1, .low = 0)  // on the map
  ARGUMENT(double, ObservationVariance, .fallback = variesByPlace)         // -1: that of the field
  ARGUMENT(IQueryFilter*, SelectionFilter, .resolves = false, .inJson = false)
  // Stored for hosts; the analysis always looks three cells around.
  ARGUMENT(double, SearchRadius, .fallback = -1, .low = 0)
  ARGUMENT(double, Cellsize, .fallback = -1, .low = 0)
  ARGUMENT(IUnknown*, BackgroundVarianceRaster, .acceptsNumbers = true, .getsBehindVariable = true)
};

class OptimalInterpolateFunctionArguments final : public FunctionArguments<IOptimalInterpolateFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  HRESULT get_BackgroundVarianceRaster(IUnknown** out) override {  // a number comes out as a Scalar
    if (!out) return E_POINTER;
    const Variant value = BackgroundVarianceRaster.Value(*this);
    return IsEmpty(value) ? Answer(nullptr, out, S_FALSE) : HandOut(AsObject(value), out);
  }
};

}  // namespace tovi
