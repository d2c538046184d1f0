// Arguments of the mosaic function. Those without typed accessors can also be set by a host on the function itself; if
// they are given here, they take precedence.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/catalogs/MosaicFunction.h"
#include "platform/pelmora/catalogs/MosaicOperators.h"
#include "platform/pelmora/kernels/DodgingEngine.h"

namespace tovi {

inline constexpr Choice mosaicMethods[] = {
    {u"None", toviMosaicNone},           {u"Center", toviMosaicCenter},       {u"Nadir", toviMosaicNadir},
    {u"Viewpoint", toviMosaicViewpoint}, {u"Attribute", toviMosaicAttribute}, {u"LockRaster", toviMosaicLockRaster},
    {u"Northwest", toviMosaicNorthwest}, {u"Seamline", toviMosaicSeamline},
};

inline constexpr const char16_t* columnsOfSeamlines[] = {u"RasterID"};

struct IMosaicFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1DEB3969-3E04-4328-8041-9B4F06B6A625"_guid;
  ARGUMENT(IUnknown*, Catalog, .kind = ArgumentKind::Table, .resolves = false, .need = Need::Always,
           .help =
               u"A table of the rasters, a row for each with its outline, as gdaltindex makes one. A column location, "
               u"URI, Path or ImagePath names the raster.")
  ARGUMENT(IUnknown*, Seamline, .kind = ArgumentKind::Table, .columns = columnsOfSeamlines, .resolves = false,
           .onlyWith = {u"MosaicMethod", {toviMosaicSeamline}},
           .help =
               u"Polygons that the rasters are cut to; RasterID is the number of the raster's row in the catalog, "
               u"which needs a column SOrder for their order.")
  ARGUMENT(IUnknown*, Boundary, .kind = ArgumentKind::Geometry, .resolves = false,
           .help = u"The mosaic shows nothing outside this area.")
  ARGUMENT(IUnknown*, DodgingTable, .kind = ArgumentKind::Table, .columns = columnsOfTones, .resolves = false,
           .help = helpOfTones)
  ARGUMENT(
      IRasterInfo*, RasterInfo, .resolves = false, .whenAbsent = S_OK,
      .help =
          u"The cells and the extent of the mosaic, or a raster that has them, and perhaps its pixel type; what is "
          u"missing follows from its rasters.")
  ARGUMENT(IUnknown*, StereoTable, .kind = ArgumentKind::Table, .resolves = false, .isIdle = true)
};
// Some hosts use this identifier for the same methods.
struct IMosaicFunctionArgumentsTwin : Interface<IMosaicFunctionArguments> {
  static constexpr GUID iid = "1A16C6F0-8F1C-498E-81AF-26D50A8DDDD3"_guid;
};
struct IMosaicFunctionArguments2 : Interface<IMosaicFunctionArgumentsTwin> {
  static constexpr GUID iid = "25A76A1C-4592-49E1-93A5-7351B0C87389"_guid;
  ARGUMENT_PUT_FIRST(double, CellSizeTolerance, .fallback = 0.8,
                     .help =
                         u"By which part a raster's cells may be larger or smaller than the reader's and still fit as "
                         u"well as equal ones. Rasters whose cells fit better come first.")
  ARGUMENT_ROW(std::int32_t, MinimumPixelContribution, .fallback = 1, .low = 1, .raises = true,
               .onlyWith = {u"ClipToFootprint", {true}},
               .help =
                   u"Leaves out rasters of which fewer pixels than this would show, for programs that have switched "
                   u"CheckHoles off.")
  ARGUMENT_ROW(toviMosaicMethod, MosaicMethod, .choices = mosaicMethods,
               .help =
                   u"Which raster comes first where several overlap: by distance to a point, by an attribute, from a "
                   u"list, or by seamlines.")
  ARGUMENT_ROW(rstMosaicOperatorType, MosaicOperator, .fallback = rstMosaicFirst, .choices = mosaicOperators,
               .help = helpOfMosaicOperators)
  ARGUMENT_ROW(String, WhereClause,
               .help = u"Condition that selects rows of the catalog, like \"CloudCover < 0.1\"; missing: all of them.")
  ARGUMENT_ROW(String, OrderField, .onlyWith = {u"MosaicMethod", {toviMosaicAttribute}},
               .help = u"Field of numbers or dates by which the rasters are ordered.")
  ARGUMENT_ROW(Variant, OrderBaseValue, .kind = ArgumentKind::Text,
               .onlyWith = {u"MosaicMethod", {toviMosaicAttribute}},
               .help =
                   u"Number, year or date; rasters whose OrderField is closest to it come first. Missing: the least "
                   u"number, or the oldest date.")
  ARGUMENT_ROW(String, LockRasterIDs, .onlyWith = {u"MosaicMethod", {toviMosaicLockRaster}}, .separator = u",",
               .help = u"Identifiers of the only rasters that show, in their order, with commas between.")
  ARGUMENT_ROW(IMapPoint*, Viewpoint, .onlyWith = {u"MosaicMethod", {toviMosaicViewpoint}},
               .help = u"Point on the map; the rasters closest to it come first.")
  ARGUMENT_ROW(bool, Ascending, .fallback = 1, .help = u"False reverses the order in which rasters cover each other.")
  ARGUMENT_ROW(double, BlendWidth, .fallback = 10, .low = 0, .onlyWith = {u"MosaicOperator", {rstMosaicBlend}},
               .help = u"Width in pixels of the transition between rasters that are blended.")
  ARGUMENT_ROW(bool, ClipToFootprint, .help = u"Cuts each raster to the footprint that the catalog has for it.")
  ARGUMENT_ROW(std::int32_t, MaxRastersPerMosaic, .fallback = 20,
               .help = u"How many rasters one read joins at the most; a negative number sets no limit.")
};
using MosaicFunctionArguments = FunctionArguments<IMosaicFunctionArguments2>;

}  // namespace tovi
