// Arguments of the function that rasterizes a feature class.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/kernels/ShapeBurner.h"

namespace tovi {

inline constexpr Choice overlapMethods[] = {
    {u"First", toviOverlapFirst},
    {u"Last", toviOverlapLast},
    {u"Smallest", toviOverlapSmallest},
    {u"Largest", toviOverlapLargest},
};

struct IRasterizeFeatureClassFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "38E45970-9E8B-43DA-8B55-12295FF64604"_guid;
  ARGUMENT(IUnknown*, Raster, .need = Need::Depends,
           .help = u"The output gets the cells of this raster; its values do not matter.")
  ARGUMENT_ROW(IRasterInfo*, RasterInfo, .resolves = false, .need = Need::Depends, .onlyWithout = u"Raster",
               .help = u"Describes the cells of the output.")
  ARGUMENT(ITable*, FeatureClass, .alias = u"Table", .resolves = false, .need = Need::Always,
           .help = u"The points, lines or polygons that are drawn.")
  ARGUMENT(String, ClassIndexField, .alias = u"ValueField",
           .help =
               u"Field with the number that the pixels of a feature get; missing: the feature's identifier. In "
               u"GeoJSON files and shapefiles the first one has 0, and ApplyMask drops pixels of a mask that is 0.")
  // A where clause, or a filter, of which only the where clause and the identifiers are used.
  ARGUMENT_ROW(IQueryFilter*, QueryFilter, .resolves = false,
               .help = u"Condition that selects features, like \"Floors > 3\"; missing: all are drawn.")
};
struct IRasterizeFeatureClassFunctionArguments2 : Interface<IRasterizeFeatureClassFunctionArguments> {
  static constexpr GUID iid = "E20840EA-3A4C-4E87-B623-3D92A4633529"_guid;
  ARGUMENT(
      toviOverlapMethod, ResolveOverlapMethod, .choices = overlapMethods, .whenAbsent = S_OK,
      .help =
          u"Where points or lines overlap, a pixel gets the value of the first or the last one, or the smallest or "
          u"the largest value. Of polygons the last one always stays.")
};
struct IRasterizeFeatureClassFunctionArguments3 : Interface<IRasterizeFeatureClassFunctionArguments2> {
  static constexpr GUID iid = "145692B1-0B4F-445E-BEA5-105AE4BF100A"_guid;
  // The allowed deviation of the search area for features in another reference. It is ignored, because the search area
  // always contains the whole block.
  ARGUMENT(double, DeviationTolerance, .isIdle = true)
};

class RasterizeFeatureClassFunctionArguments final
    : public FunctionArguments<IRasterizeFeatureClassFunctionArguments3> {
 public:
  using FunctionArguments::FunctionArguments;

  // These two also access RasterInfo.
  HRESULT get_Raster(IUnknown** out) override {
    const HRESULT result = FunctionArguments::get_Raster(out);
    return result == S_FALSE ? GetObject(RasterInfo, out) : result;
  }
  HRESULT put_Raster(IUnknown* value) override {
    return PutValue(Query<IRasterInfo>(value) ? RasterInfo.name : Raster.name, Variant(value));
  }
};

}  // namespace tovi
