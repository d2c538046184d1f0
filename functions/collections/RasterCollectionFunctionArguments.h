// Arguments of the raster collection function.
#pragma once

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Declares the arguments with the metadata that describes them: kind, help text, example form and
// object class. Arguments whose stored form can differ from the type that callers want are
// declared without accessors, followed by a typed getter and a putter that takes any IUnknown.
// RasterCollectionFunctionArguments implements those getters. Others, such as Variable or
// Dimensions, have no accessors here at all, and are reached by name.
struct IRasterCollectionFunctionArguments : ArgumentsInterface {
  // COM callers find the interface by this identifier. As with any COM interface, it stands for a
  // fixed set and order of methods, so a changed layout needs a new identifier.
  static constexpr GUID iid = "FB413D02-ABDA-41CD-9F32-F19202181D1E"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(Variant, RasterCollection, .kind = ArgumentKind::Raster,
           .help =
               u"A time series in one file, like netCDF, dated images like \"ndvi-*.tif\", or a catalog: a mosaic or a "
               u"table of rasters. The column location, URI, Path or ImagePath has their paths.")
  // The getters also accept JSON and, for functions, the name or file of a template.
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, AggregationDefinition, .objectClass = u"AggregationDefinition", .onlyWith = {u"AggregationFunction"},
      .form = uR"({"dimension": "StdTime", "intervalUnits": "years", "intervalValue": 1})",
      .help =
          u"Which slices AggregationFunction joins: a dimension, and intervals into which its values fall. "
          u"The units of times are milliseconds, seconds, minutes, hours, days, weeks, months, years, decades "
          u"and centuries. \"maximum\": 0 joins the same months, or days, of all years, or the same "
          u"hours of all days; the output numbers hours from 1, too. \"minimum\": \"1990-12-01\" begins years in "
          u"December, and \"duration\": 3 "
          u"joins only the first 3 units of each interval.")
  ARGUMENT_GET(IAggregationDefinition*, get_AggregationDefinition, AggregationDefinition)
  ARGUMENT_PUT(IUnknown*, put_AggregationDefinition, AggregationDefinition)
  ARGUMENT(String, WhereClause,
           .help = u"A condition that selects items of the catalog, like \"CloudCover < 0.1\". Default: all items.")
  // Skipping user checks allows shapes without an area.
  ARGUMENT_WITHOUT_ACCESSORS(IGeometry*, QueryGeometry, .skipsUserChecks = true,
                             .help = u"An area, line or points. Only items of the catalog that overlap them are used.")
  ARGUMENT_GET(IGeometry*, get_QueryGeometry, QueryGeometry)
  ARGUMENT_PUT(IUnknown*, put_QueryGeometry, QueryGeometry)
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, ItemFunction, .kind = ArgumentKind::Function,
      .help =
          u"A function template that is applied to each raster before aggregation. In it, \"@0\" is the "
          u"current slice, \"@-1\" the previous one and \"@1\" the next one of the same variable, member and "
          u"depth. At the ends of the series, \"@-1\" and \"@1\" are the current slice.")
  ARGUMENT_GET(IRasterFunction*, get_ItemFunction, ItemFunction)
  ARGUMENT_PUT(IUnknown*, put_ItemFunction, ItemFunction)
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, AggregationFunction, .kind = ArgumentKind::Function,
      .help =
          u"A function template that combines the rasters of each interval into one; \"$$\" stands for these "
          u"rasters. For their mean: '{\"rasterFunction\": \"MosaicRasters\", \"rasterFunctionArguments\": "
          u"{\"Rasters\": \"$$\", \"MosaicType\": \"Mean\"}}'.")
  ARGUMENT_GET(IRasterFunction*, get_AggregationFunction, AggregationFunction)
  ARGUMENT_PUT(IUnknown*, put_AggregationFunction, AggregationFunction)
  ARGUMENT_WITHOUT_ACCESSORS(Variant, ProcessingFunction, .kind = ArgumentKind::Function,
                             .help = u"A function template that is applied to the result.")
  ARGUMENT_GET(IRasterFunction*, get_ProcessingFunction, ProcessingFunction)
  ARGUMENT_PUT(IUnknown*, put_ProcessingFunction, ProcessingFunction)

  // How a catalog becomes a multidimensional raster.
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, IsMultidimensional, .kind = ArgumentKind::Boolean, .helpOmitsDefault = true,
      .help =
          u"Whether the output has slices, like the dates of a series. Default: true if the collection has "
          u"slices, if Dimensions is given, or if items of a catalog are processed or combined.")
  ARGUMENT_WITHOUT_ACCESSORS(
      String, Variable,
      .help =
          u"The name of the variable for the items of a catalog, or the variable that is read from a file "
          u"with several. Default: the name of the catalog, or all variables.")
  ARGUMENT_WITHOUT_ACCESSORS(
      String, Dimensions, .separator = u",",
      .help =
          u"The fields of the catalog that become dimensions, separated by commas, like \"StdTime,StdZ\". "
          u"They must have numbers or dates, like 2020-01-31. 20200131 is a date only in a field StdTime.")
  ARGUMENT_WITHOUT_ACCESSORS(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo",
                             .help = u"The variables and dimensions of a collection that does not state them.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, FilterOptions, .objectClass = u"PropertySet",
      .form = uR"({"_order_by": "AcquisitionDate", "_ascending": true})",
      .help =
          u"The order of the items: \"_order_by\" names fields of the catalog, and \"_ascending\" sets the direction.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, CopyAttributeTable,
      .help = u"Whether the output has the attribute table of its first slice. Otherwise, it has none.")
};

// Implements the five typed getters of the interface; everything else comes from
// FunctionArguments. The class has no fields of its own, so a getter converts the stored value on
// each call, and a changed argument takes effect at the next call.
class RasterCollectionFunctionArguments final : public FunctionArguments<IRasterCollectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Accepts a definition object or JSON. For example, {"dimension": "StdTime", "intervalUnits":
  // "years", "intervalValue": 1} has no "definitionType" member, so it is written out as text and
  // converted; with a value for that member, the result would be S_FALSE.
  HRESULT get_AggregationDefinition(IAggregationDefinition** out) override;
  // Returns S_FALSE if no geometry is given and an error if the value cannot be read as one. A
  // caller can thus tell a collection without a spatial condition from one whose condition is
  // unusable.
  HRESULT get_QueryGeometry(IGeometry** out) override;
  // Writes the variant type of the argument to the log before converting it, which shows whether
  // text (8), an object (13) or nothing (0) was given. The conversion itself is that of the two
  // getters below.
  HRESULT get_ItemFunction(IRasterFunction** out) override;
  HRESULT get_AggregationFunction(IRasterFunction** out) override { return GetFunction(AggregationFunction, out); }
  // S_FALSE here means that the argument holds neither text nor an object. The getter of the same
  // name in RasterCollectionObject differs: it reports a missing template as S_OK with a null
  // pointer.
  HRESULT get_ProcessingFunction(IRasterFunction** out) override { return GetFunction(ProcessingFunction, out); }

 private:
  // Reads the argument of the given name as a function template. It returns S_FALSE if the value
  // has no form that a template can take, and passes on the error if reading the template fails.
  HRESULT GetFunction(const char16_t* name, IRasterFunction** out) const;
};

}  // namespace tovi
