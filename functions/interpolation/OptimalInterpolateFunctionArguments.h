// Arguments of the function that corrects a raster by observations.
#pragma once

#include "platform/toolkit/arguments/TableArguments.h"

namespace tovi {

// A declaration is enough here, because the arguments below hold only a pointer to it.
struct IQueryFilter;

// A variance cannot be negative, so -1 is free to serve as a marker, and leaving the argument out
// has the same effect as passing -1. The .onlyWith conditions below repeat the number as {-1};
// change both together.
inline constexpr double variesByPlace = -1;  // the variance is not a single number

// Each variance has two forms, one number for all or a source that varies: BackgroundVariance goes
// with BackgroundVarianceRaster, and ObservationVariance with ObservationVarianceField. The
// varying source belongs to the case in which the number is -1. SearchRadius and Cellsize are
// accepted, but declared to have no effect.
struct IOptimalInterpolateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "27D01FB3-C3C8-44AC-A90E-1E942DE3422F"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The raster that is corrected (the background).")
  ARGUMENT_WITHOUT_ACCESSORS(
      ITable*, PointFeatureClass, .alias = u"Table", .acceptsCatalogFields = false, .need = Need::Always,
      .help = u"The observations, as points in a vector file. Each one is assigned to the centre of its cell.")
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(String, ValueField, .need = Need::Depends,
           .help = u"The field with the observed values. Default: the heights (Z) of the points.")
  // In documents, its name begins with "c_".
  ARGUMENT(String, ObservationVarianceField, .name = u"c_ObservationVarianceField", .need = Need::Depends,
           .onlyWith = {u"ObservationVariance", {-1}},
           .help = u"The field with the error variance of each observation. ObservationVariance can replace it.")
  ARGUMENT(double, BackgroundVariance, .fallback = variesByPlace, .helpOmitsDefault = true, .need = Need::Depends,
           .help = u"The error variance of the raster. -1 uses BackgroundVarianceRaster.")
  ARGUMENT(
      double, BackgroundCorrelationLength, .fallback = -1, .low = 0, .helpOmitsDefault = true, .need = Need::Always,
      .help =
          u"The correlation length of the raster's errors, in map units. At this distance, their correlation is 0.61.")
  ARGUMENT(double, ObservationVariance, .fallback = variesByPlace, .helpOmitsDefault = true, .need = Need::Depends,
           .help = u"The error variance of all observations. -1 uses the field.")
  ARGUMENT(IQueryFilter*, SelectionFilter, .acceptsCatalogFields = false)
  ARGUMENT(double, SearchRadius, .fallback = -1, .low = 0, .helpOmitsDefault = true, .hasNoEffect = true)
  ARGUMENT(double, Cellsize, .fallback = -1, .low = 0, .helpOmitsDefault = true, .hasNoEffect = true)
  ARGUMENT(IUnknown*, BackgroundVarianceRaster, .acceptsNumbers = true, .getsValueOfVariable = true,
           .need = Need::Depends, .onlyWith = {u"BackgroundVariance", {-1}},
           .help = u"The error variance of each pixel of the raster.")
};

// Both getters return IUnknown, although the stored argument can be of another kind: a table for
// the points, or a plain number for the variance.
class OptimalInterpolateFunctionArguments final : public FunctionArguments<IOptimalInterpolateFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  HRESULT get_BackgroundVarianceRaster(IUnknown** out) override {  // numbers are returned as a Scalar
    if (!out) return E_POINTER;
    // The value is taken as a Variant, because the argument accepts numbers as well as rasters.
    // AsObject then yields an object in either case.
    const Variant value = BackgroundVarianceRaster.Value(*this);
    // An unset argument is not an error. S_FALSE counts as success, so a caller that tests only
    // for failure must still expect a null pointer.
    return IsEmpty(value) ? SetOut(nullptr, out, S_FALSE) : CopyToOut(AsObject(value), out);
  }
};

}  // namespace tovi
