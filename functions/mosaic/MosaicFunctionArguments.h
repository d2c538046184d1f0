// Arguments of the mosaic function. Those without typed accessors can also be set by a host on the function itself; if
// they are given here, they take precedence.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"
#include "platform/toolkit/catalogs/MosaicOperators.h"
#include "platform/toolkit/kernels/DodgingEngine.h"

namespace tovi {

inline constexpr Choice mosaicMethods[] = {
    {u"None", toviMosaicNone},           {u"Center", toviMosaicCenter},       {u"Nadir", toviMosaicNadir},
    {u"Viewpoint", toviMosaicViewpoint}, {u"Attribute", toviMosaicAttribute}, {u"LockRaster", toviMosaicLockRaster},
    {u"Northwest", toviMosaicNorthwest}, {u"Seamline", toviMosaicSeamline},
};

inline constexpr const char16_t* columnsOfSeamlines[] = {u"RasterID"};

struct IMosaicFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1DEB3969-3E04-4328-8041-9B4F06B6A625"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Catalog, .kind = ArgumentKind::Table, .need = Need::Always,
           .help =
               u"A table with a row and a footprint for each raster, as gdaltindex writes it. The column location, "
               u"URI, Path or ImagePath has the paths.")
  ARGUMENT(IUnknown*, Seamline, .kind = ArgumentKind::Table, .columns = columnsOfSeamlines,
           .onlyWith = {u"MosaicMethod", {toviMosaicSeamline}},
           .help =
               u"Polygons that clip the rasters. Their field RasterID is the row number of the raster in the catalog, "
               u"which needs a column SOrder for the order.")
  ARGUMENT(IUnknown*, Boundary, .kind = ArgumentKind::Geometry, .help = u"Pixels outside this area are NoData.")
  ARGUMENT(IUnknown*, DodgingTable, .kind = ArgumentKind::Table, .columns = columnsOfBandStatistics,
           .help = helpOfBandStatistics)
  ARGUMENT(IRasterInfo*, RasterInfo, .codeIfAbsent = S_OK,
           .help =
               u"The extent and cell size of the mosaic, or a raster that has them, and optionally its pixel type. "
               u"Defaults follow from the rasters.")
  ARGUMENT(IUnknown*, StereoTable, .kind = ArgumentKind::Table, .hasNoEffect = true)
};
// Some hosts use this identifier for the same methods.
struct IMosaicFunctionArgumentsTwin : Interface<IMosaicFunctionArguments> {
  static constexpr GUID iid = "1A16C6F0-8F1C-498E-81AF-26D50A8DDDD3"_guid;
};
struct IMosaicFunctionArguments2 : Interface<IMosaicFunctionArgumentsTwin> {
  static constexpr GUID iid = "25A76A1C-4592-49E1-93A5-7351B0C87389"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = false;  // unlike those of the parent
  ARGUMENT_SETTER_FIRST(
      double, CellSizeTolerance, .fallback = 0.8,
      .help =
          u"Rasters whose cell size is closest to that of the output are on top. Sizes that differ by "
          u"less than this fraction count as equal.")
  ARGUMENT_WITHOUT_ACCESSORS(
      std::int32_t, MinimumPixelContribution, .fallback = 1, .low = 1, .raisesToLowest = true,
      .onlyWith = {u"ClipToFootprint", {true}},
      .help =
          u"Hides rasters with fewer visible pixels than this. Only for programs that set CheckHoles of the "
          u"function to false.")
  ARGUMENT_WITHOUT_ACCESSORS(
      toviMosaicMethod, MosaicMethod, .choices = mosaicMethods,
      .help = u"The order of overlapping rasters: by distance to a point, by a field, by a list, or by seamlines.")
  ARGUMENT_WITHOUT_ACCESSORS(rstMosaicOperatorType, MosaicOperator, .fallback = rstMosaicFirst,
                             .choices = mosaicOperators, .help = helpOfMosaicOperators)
  ARGUMENT_WITHOUT_ACCESSORS(
      String, WhereClause,
      .help = u"A condition that selects rows of the catalog, like \"CloudCover < 0.1\". Default: all rows.")
  ARGUMENT_WITHOUT_ACCESSORS(String, OrderField, .onlyWith = {u"MosaicMethod", {toviMosaicAttribute}},
                             .help = u"The field with numbers or dates that orders the rasters.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, OrderBaseValue, .kind = ArgumentKind::Text, .onlyWith = {u"MosaicMethod", {toviMosaicAttribute}},
      .help =
          u"A number, year or date. Rasters whose OrderField is closest to it are on top. Default: the lowest "
          u"number, or the oldest date.")
  ARGUMENT_WITHOUT_ACCESSORS(
      String, LockRasterIDs, .onlyWith = {u"MosaicMethod", {toviMosaicLockRaster}}, .separator = u",",
      .help = u"The identifiers of the only visible rasters, in their order, separated by commas.")
  ARGUMENT_WITHOUT_ACCESSORS(IMapPoint*, Viewpoint, .onlyWith = {u"MosaicMethod", {toviMosaicViewpoint}},
                             .help = u"A point on the map. The closest rasters are on top.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, Ascending, .fallback = 1, .help = u"Whether the order is normal. False reverses it.")
  ARGUMENT_WITHOUT_ACCESSORS(double, BlendWidth, .fallback = 10, .low = 0,
                             .onlyWith = {u"MosaicOperator", {rstMosaicBlend}},
                             .help = u"The width of the blended area between rasters, in pixels.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, ClipToFootprint,
                             .help = u"Whether each raster is clipped to its footprint in the catalog.")
  ARGUMENT_WITHOUT_ACCESSORS(
      std::int32_t, MaxRastersPerMosaic, .fallback = 20,
      .help = u"The maximum number of rasters that one read merges. Negative numbers are no limit.")
};
using MosaicFunctionArguments = FunctionArguments<IMosaicFunctionArguments2>;

}  // namespace tovi
