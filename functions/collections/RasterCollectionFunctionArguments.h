// Arguments of the raster collection function.
#pragma once

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/pelmora/arguments/Template.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IRasterCollectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FB413D02-ABDA-41CD-9F32-F19202181D1E"_guid;
  ARGUMENT(
      Variant, RasterCollection, .kind = ArgumentKind::Raster,
      .help =
          u"A series of images in one file, like netCDF, dated images like \"ndvi-*.tif\", or a catalog: a mosaic or "
          u"a table of rasters, which a column location, URI, Path or ImagePath names.")
  // The getters create the objects from their written forms: JSON, and for functions also the name or file of a
  // template.
  ARGUMENT_ROW(Variant, AggregationDefinition, .objectClass = u"AggregationDefinition", .resolves = false,
               .onlyWith = {u"AggregationFunction"},
               .form = uR"({"dimension": "StdTime", "intervalUnits": "years", "intervalValue": 1})",
               .help =
                   u"Which slices AggregationFunction joins: a dimension, and intervals into which its values fall. "
                   u"The units of times are milliseconds, seconds, minutes, hours, days, weeks, months, years, decades "
                   u"and centuries. \"maximum\": 0 joins the same months, or days, of all years, or the same "
                   u"hours of all days; the hour after midnight is 1. \"minimum\": \"1990-12-01\" begins years in "
                   u"December, and \"duration\": 3 "
                   u"joins only the first 3 units of each interval.")
  ARGUMENT_GET(IAggregationDefinition*, get_AggregationDefinition, AggregationDefinition)
  ARGUMENT_PUT(IUnknown*, put_AggregationDefinition, AggregationDefinition)
  ARGUMENT(String, WhereClause, .resolves = false,
           .help = u"Condition that selects items of the catalog, like \"CloudCover < 0.1\"; missing: all of them.")
  ARGUMENT_ROW(IGeometry*, QueryGeometry, .takesOthers = true, .resolves = false,
               .help = u"Selects the items of the catalog that lie in these areas, or that lines or points touch.")
  ARGUMENT_GET(IGeometry*, get_QueryGeometry, QueryGeometry)
  ARGUMENT_PUT(IUnknown*, put_QueryGeometry, QueryGeometry)
  ARGUMENT_ROW(
      Variant, ItemFunction, .kind = ArgumentKind::Function, .resolves = false,
      .help =
          u"Function template that is applied to each raster before they are joined. In it, \"@-1\" is the "
          u"slice before the current one, which is \"@0\", in time and of the same variable, member and depth. "
          u"At the first slice, \"@-1\" is that slice itself, and \"@1\" at the last one.")
  ARGUMENT_GET(IRasterFunction*, get_ItemFunction, ItemFunction)
  ARGUMENT_PUT(IUnknown*, put_ItemFunction, ItemFunction)
  ARGUMENT_ROW(
      Variant, AggregationFunction, .kind = ArgumentKind::Function, .resolves = false,
      .help =
          u"Function template that makes one raster of those that are joined. Their mean is '{\"rasterFunction\": "
          u"\"MosaicRasters\", \"rasterFunctionArguments\": {\"Rasters\": \"$$\", \"MosaicType\": \"Mean\"}}'.")
  ARGUMENT_GET(IRasterFunction*, get_AggregationFunction, AggregationFunction)
  ARGUMENT_PUT(IUnknown*, put_AggregationFunction, AggregationFunction)
  ARGUMENT_ROW(Variant, ProcessingFunction, .kind = ArgumentKind::Function, .resolves = false,
               .help = u"Function template that is applied to the result.")
  ARGUMENT_GET(IRasterFunction*, get_ProcessingFunction, ProcessingFunction)
  ARGUMENT_PUT(IUnknown*, put_ProcessingFunction, ProcessingFunction)

  // How a catalog becomes a multidimensional raster.
  ARGUMENT_ROW(Variant, IsMultidimensional, .kind = ArgumentKind::Boolean, .resolves = false, .isUnset = true,
               .help =
                   u"Whether the output has slices, like the dates of a series; missing: if the collection has "
                   u"some, Dimensions names fields, or items of a catalog are processed or joined.")
  ARGUMENT_ROW(String, Variable, .resolves = false,
               .help =
                   u"Name of the variable to which the items of a catalog belong, or the one that is shown of a file "
                   u"with several; missing: the catalog's own name, or all of them.")
  ARGUMENT_ROW(String, Dimensions, .resolves = false, .separator = u",",
               .help =
                   u"Fields of the catalog that become dimensions, with commas between, like \"StdTime,StdZ\"; they "
                   u"hold numbers or dates, not texts.")
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo", .resolves = false,
               .help = u"Variables and dimensions of a collection that does not describe them itself.")
  // See IFilterOptions.
  ARGUMENT_ROW(Variant, FilterOptions, .objectClass = u"PropertySet", .resolves = false,
               .form = uR"({"_order_by": "AcquisitionDate", "_ascending": true})",
               .help =
                   u"The property \"_order_by\" names fields of the catalog that order its items, and \"_ascending\" "
                   u"tells the direction.")
  ARGUMENT_ROW(bool, CopyAttributeTable, .resolves = false,
               .help = u"Gives the output the attribute table of its first slice; otherwise it has none.")
};

class RasterCollectionFunctionArguments final : public FunctionArguments<IRasterCollectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_AggregationDefinition(IAggregationDefinition** out) override;
  HRESULT get_QueryGeometry(IGeometry** out) override;
  HRESULT get_ItemFunction(IRasterFunction** out) override;
  HRESULT get_AggregationFunction(IRasterFunction** out) override { return GetFunction(AggregationFunction, out); }
  HRESULT get_ProcessingFunction(IRasterFunction** out) override { return GetFunction(ProcessingFunction, out); }

 private:
  HRESULT GetFunction(const char16_t* name, IRasterFunction** out) const;
};

}  // namespace tovi
