// Arguments of the raster collection function.
#pragma once

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/pelmora/function/Template.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

// Declares the arguments as typed rows and adds the class that turns the stored values into
// objects. Where a row holds a Variant but callers want an object, the row is declared alone and
// its getter and setter follow with other types. RasterCollectionFunction reads the templates
// through these getters, puts its own where one is missing, and takes most other values straight
// from the rows.
struct IRasterCollectionFunctionArguments : ArgumentsInterface {
  // Identifies the interface to its clients, so it has to stay the same.
  static constexpr GUID iid = "FB413D02-ABDA-41CD-9F32-F19202181D1E"_guid;
  ARGUMENT(Variant, RasterCollection, .kind = ArgumentKind::Raster)  // or a catalog: a table of rasters
  // The getters make the objects of the forms in which people write them: JSON, and for functions also a template's
  // name or file.
  ARGUMENT_ROW(Variant, AggregationDefinition, .resolves = false)
  ARGUMENT_GET(IAggregationDefinition*, get_AggregationDefinition, AggregationDefinition)
  ARGUMENT_PUT(IUnknown*, put_AggregationDefinition, AggregationDefinition)
  ARGUMENT(String, WhereClause, .resolves = false)
  ARGUMENT_ROW(IGeometry*, QueryGeometry, .resolves = false)
  ARGUMENT_GET(IGeometry*, get_QueryGeometry, QueryGeometry)
  ARGUMENT_PUT(IUnknown*, put_QueryGeometry, QueryGeometry)
  ARGUMENT_ROW(Variant, ItemFunction, .kind = ArgumentKind::Function, .resolves = false)
  ARGUMENT_GET(IRasterFunction*, get_ItemFunction, ItemFunction)
  ARGUMENT_PUT(IUnknown*, put_ItemFunction, ItemFunction)
  ARGUMENT_ROW(Variant, AggregationFunction, .kind = ArgumentKind::Function, .resolves = false)
  ARGUMENT_GET(IRasterFunction*, get_AggregationFunction, AggregationFunction)
  ARGUMENT_PUT(IUnknown*, put_AggregationFunction, AggregationFunction)
  ARGUMENT_ROW(Variant, ProcessingFunction, .kind = ArgumentKind::Function, .resolves = false)
  ARGUMENT_GET(IRasterFunction*, get_ProcessingFunction, ProcessingFunction)
  ARGUMENT_PUT(IUnknown*, put_ProcessingFunction, ProcessingFunction)

  // How a catalog becomes a multidimensional raster.
  ARGUMENT_ROW(Variant, IsMultidimensional, .kind = ArgumentKind::Boolean, .resolves = false)
  ARGUMENT_ROW(String, Variable, .resolves = false)
  ARGUMENT_ROW(String, Dimensions, .resolves = false)  // fields of the catalog, with commas between
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo", .resolves = false,
               .inJson = false)
  ARGUMENT_ROW(Variant, FilterOptions, .objectClass = u"QueryFilter", .resolves = false,
               .inJson = false)  // see IFilterOptions
  ARGUMENT_ROW(bool, CopyAttributeTable, .resolves = false)
};

// Overrides the five getters whose result is an object made from the stored value.
class RasterCollectionFunctionArguments final : public FunctionArguments<IRasterCollectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Asked by RasterCollectionObject too, which passes on the result as its own.
  HRESULT get_AggregationDefinition(IAggregationDefinition** out) override;
  HRESULT get_QueryGeometry(IGeometry** out) override;
  // A null function from an argument that was given makes Bind refuse that argument.
  HRESULT get_ItemFunction(IRasterFunction** out) override;
  // Differs from the getter below only in the name that it passes on.
  HRESULT get_AggregationFunction(IRasterFunction** out) override { return GetFunction(AggregationFunction, out); }
  HRESULT get_ProcessingFunction(IRasterFunction** out) override { return GetFunction(ProcessingFunction, out); }

 private:
  // `name` is that of a row of the interface, and a call concerns that one argument.
  HRESULT GetFunction(const char16_t* name, IRasterFunction** out) const;
};

}  // namespace tovi
