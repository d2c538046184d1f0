// Arguments of the function that rasterizes a feature class.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/kernels/ShapeBurner.h"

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
           .help = u"A raster whose extent and cell size the output gets. Its values do not matter.")
  ARGUMENT_WITHOUT_ACCESSORS(IRasterInfo*, RasterInfo, .acceptsCatalogFields = false, .need = Need::Depends,
                             .onlyWithout = u"Raster", .help = u"The extent and cell size of the output.")
  ARGUMENT(ITable*, FeatureClass, .alias = u"Table", .acceptsCatalogFields = false, .need = Need::Always,
           .help = u"The vector features that are rasterized: points, lines or polygons.")
  ARGUMENT(String, ClassIndexField, .alias = u"ValueField",
           .help =
               u"The field whose numbers are written to the pixels. Default: the identifier of the feature. The first "
               u"feature of GeoJSON files and shapefiles has the identifier 0, which ApplyMask treats as masked.")
  // A where clause, or a filter, of which only the where clause and the identifiers are used.
  ARGUMENT_WITHOUT_ACCESSORS(IQueryFilter*, QueryFilter, .acceptsCatalogFields = false,
                             .help = u"A condition that selects features, like \"Floors > 3\". Default: all features.")
};
struct IRasterizeFeatureClassFunctionArguments2 : Interface<IRasterizeFeatureClassFunctionArguments> {
  static constexpr GUID iid = "E20840EA-3A4C-4E87-B623-3D92A4633529"_guid;
  ARGUMENT(toviOverlapMethod, ResolveOverlapMethod, .choices = overlapMethods, .codeIfAbsent = S_OK,
           .help =
               u"The value of a pixel where points or lines overlap: the first, last, smallest or largest. Where "
               u"polygons overlap, the last one always counts.")
};
struct IRasterizeFeatureClassFunctionArguments3 : Interface<IRasterizeFeatureClassFunctionArguments2> {
  static constexpr GUID iid = "145692B1-0B4F-445E-BEA5-105AE4BF100A"_guid;
  // The allowed error of a projected search area. Ignored, because the area always contains the whole block.
  ARGUMENT(double, DeviationTolerance, .hasNoEffect = true)
};

class RasterizeFeatureClassFunctionArguments final
    : public FunctionArguments<IRasterizeFeatureClassFunctionArguments3> {
 public:
  using FunctionArguments::FunctionArguments;

  // A raster info can be passed as "Raster", too, and is stored as "RasterInfo".
  HRESULT get_Raster(IUnknown** out) override {
    const HRESULT result = FunctionArguments::get_Raster(out);
    return result == S_FALSE ? GetObject(RasterInfo, out) : result;
  }
  HRESULT put_Raster(IUnknown* value) override {
    return PutValue(Query<IRasterInfo>(value) ? RasterInfo.name : Raster.name, Variant(value));
  }
};

}  // namespace tovi
