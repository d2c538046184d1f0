/*
 * Finds out how a collection's slices are grouped, and gives a catalog the slices it lacks.
 * FindGrouping settles on a definition or a field. With a field, GroupItems collects the items by
 * value, and DescribeGroups presents the groups as slices of one dimension. MakeMultidimensional
 * instead has the catalog compute slices along dimensions, attaches them to the dataset with
 * PutSlices, and then renames dimensions. Both steps replace `source.dataset` with a wrapped one,
 * so their order matters.
 */
#include "functions/collections/CollectionSlices.h"

#include "platform/host/multidimensional/SliceNames.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

using Args = RasterCollectionFunctionArguments;
constexpr std::int32_t mostValues = 2000000;  // the most values that are read if the group field is not a column

// The group of the aggregation template names the field by which a catalog's items are grouped.
static String GroupFieldOf(IRasterFunction* aggregation) {
  return String(CallGetter(Query<IRasterFunctionTemplate>(aggregation), &IRasterFunctionTemplate::get_Group).Text());
}

// Applies the new names that a dimension's properties contain.
static HRESULT RenameDimensions(const Binding& binding, CubeInfo& cube, CollectionSource& source) {
  for (const String& name : Split(source.dimensions, u","))
    for (CubeVariable& variable : cube.variables) {
      CubeDimension* const dimension = variable.Find(name);
      const Variant names = dimension ? dimension->properties.Get(c_name_MdInfo_RenameDimensionMap) : Variant();
      // A dimension that was not found also ends here, because its names are an empty Variant.
      // Below this line, `dimension` is not null.
      if (names.vt != VT_UNKNOWN) continue;  // it keeps its name
      dimension->properties.Set()->RemoveProperty(c_name_MdInfo_RenameDimensionMap);
      ComPtr<Raster> renamed;
      RETURN_IF_FAILED(binding.Check(
          Args::RasterCollection,
          ApplyFunction({u"MultidimensionalFilterFunction",
                         {{u"Raster", Variant(source.dataset->Identity())}, {c_name_MdInfo_RenameDimensionMap, names}}},
                        renamed)));
      // Further renamings then build on this dataset. The map of old and new names is kept for
      // AggregatedDimension.
      source.dataset = renamed->view.Dataset();
      source.newDimensionNames = ObjectOf<IPropertySet>(names);
    }
  return S_OK;
}

HRESULT GroupItems(IImageCatalog& catalog, IQueryFilter* filter, const String& field, std::vector<ItemGroup>& out) {
  ComPtr<IFields> fields;
  ComPtr<IVariantArray> values;
  ComPtr<ILongArray> identifiers;
  const auto columns = catalog.get_Fields(&fields) == S_OK ? fields.Query<Fields>() : nullptr;
  const bool isColumn = columns && columns->IndexOf(field) >= 0;
  RasterLogMessage(std::string("RasterCollectionFunction::Bind - query ") +
                   (isColumn ? "with filter" : "value without filter") + " for groupName = " + ToUtf8(field));
  constexpr std::int32_t noLimit = 0;
  // Values and identifiers come from two queries with the same filter, and are paired by position.
  // Only a field that is not a column has a limit.
  RETURN_IF_FAILED(catalog.GetFieldValues(filter, field.c_str(), isColumn ? noLimit : mostValues, &values));
  RasterLogMessage("RasterCollectionFunction::Bind - query item IDs");
  RETURN_IF_FAILED(catalog.GetItemIDs(filter, &identifiers));
  RasterLogMessage("RasterCollectionFunction::Bind - done (query item IDs)");
  const std::vector<Variant> texts = ElementsOf(values);
  const std::vector<std::int32_t> items = ElementsOf(identifiers);
  // This also catches a list of values that was cut off at mostValues.
  if (texts.size() != items.size()) return E_FAIL;  // one of the lists is incomplete, so they cannot be paired
  // The map sorts the groups, while the items in a group keep the catalog's order. Values B, A, B
  // for items 1, 2, 3 give A with item 2, and B with items 1 and 3.
  std::map<String, std::vector<std::int32_t>, StringLess> groups;
  for (std::size_t i = 0; i < items.size(); ++i) groups[To<String>(texts[i])].push_back(items[i]);
  if (RasterLogIsEnabled())
    for (const std::int32_t item : items)
      RasterLogMessage("RasterCollectionFunction::Bind - query groupName, got OID " + std::to_string(item));
  // The output is touched only after both queries have succeeded, so a failure leaves it as it
  // was.
  out.clear();
  for (auto& [value, members] : groups) out.push_back({value, std::move(members)});
  return S_OK;
}

CubeInfo DescribeGroups(const std::vector<ItemGroup>& groups, const String& variable, const String& field) {
  CubeDimension dimension{field};
  std::vector<String> labels;
  std::vector<DimensionValue> positions;
  // Groups "A" and "B" get the positions 0 and 1, each a range of one value. Labels and positions
  // must stay in the order of the groups, because the index links them.
  for (std::size_t i = 0; i < groups.size(); ++i) {
    labels.push_back(groups[i].value);
    positions.push_back({static_cast<double>(i), static_cast<double>(i)});
  }
  dimension.PutValues(std::move(positions));
  dimension.properties.Put(u"Labels", Variant(MakeStringArray(labels)));
  return {.variables = {{.name = variable, .dimensions = {std::move(dimension)}}}};
}

// Looks in a fixed order: the definition object from the typed arguments, then the argument's text
// or JSON, then the group field of the template, and at last a newly created definition. Without
// an aggregation function, `out` is left unchanged.
HRESULT FindGrouping(const Binding& binding, IRasterFunction* aggregation, CollectionGrouping& out) {
  if (!aggregation) return S_OK;
  RasterLogMessage("RasterCollectionFunction::Bind - has aggregation function");
  binding.Typed<IRasterCollectionFunctionArguments>()->get_AggregationDefinition(&out.definition);
  if (!out.definition) {
    const Variant given = Args::AggregationDefinition.Value(binding);
    BString text(given.vt == VT_BSTR ? View(given.bstrVal) : TextView());
    if (const auto json = ObjectOf<IJSONObject>(given)) RETURN_IF_FAILED(json->ToText(/*reserved=*/0, &text));
    if (!text.IsEmpty()) {
      RETURN_IF_FAILED(binding.Check(Args::AggregationDefinition, ToAggregationDefinition(text, out.definition)));
    } else {
      out.field = GroupFieldOf(aggregation);
      if (out.field.empty()) out.definition = Create<IAggregationDefinition>(CLSID_AggregationDefinition);
    }
  }
  // Null if a field does the grouping; then there are no settings to check.
  if (!out.definition) return S_OK;
  const Aggregation settings = ValuesOf(out.definition);
  RasterLogMessage("RasterCollectionFunction::Bind - has aggregation def, dimensionName = " +
                   ToUtf8(settings.dimension));
  return settings.fault.empty() ? S_OK : binding.Refuse(Args::AggregationDefinition, E_INVALIDARG, settings.fault);
}

String AggregatedDimension(const CubeInfo& cube, const Aggregation& settings, IPropertySet* newNames) {
  // Needs at least one variable. Only the first one supplies the default dimension.
  const std::vector<CubeDimension>& dimensions = cube.variables.front().dimensions;
  if (settings.dimension.empty()) return dimensions.empty() ? String() : dimensions.front().name;
  // The definition may still use the old name, while the slices have the new one. If "Time" was
  // renamed to "Date", a definition with "time" gives "Date", because case is ignored.
  for (const auto& [old, name] : ValuesOf(newNames))
    if (EqualNoCase(old, settings.dimension)) return To<String>(name);
  return settings.dimension;
}

HRESULT PutSlices(const Binding& binding, IUnknown* information, CollectionSource& source) {
  // The dataset is replaced only if the wrapping succeeds.
  ComPtr<Raster> wrapped;
  RETURN_IF_FAILED(
      binding.Check(Args::RasterCollection, ApplyFunction({u"IdentityFunction",
                                                           {{u"Raster", Variant(source.dataset->Identity())},
                                                            {u"MultidimensionalInfo", Variant(information)}}},
                                                          wrapped)));
  source.dataset = wrapped->view.Dataset();
  return S_OK;
}

constexpr const char16_t* noDimensionValues = u": The selected items have no numbers or dates there.";

HRESULT MakeMultidimensional(const Binding& binding, const CollectionGrouping& grouping, CollectionSource& source) {
  // The variable's name is the given one, else the service's name, else the name of the source.
  if (source.variable.empty() && !source.serviceName.empty()) {
    source.variable = source.serviceName;
    RasterLogMessage("RCF::Bind - set default variable name to image service name: " + ToUtf8(source.variable));
  }
  if (source.variable.empty()) source.variable = source.name;
  // Stored in the source, so that the catalog query and the renaming below work with the same
  // dimensions.
  if (source.dimensions.empty() && grouping.definition) source.dimensions = ValuesOf(grouping.definition).dimension;
  RasterLogMessage("RasterCollectionFunction::Bind - compute multidimensional info");
  ComPtr<IMultidimensionalInfo> computed;
  RETURN_IF_FAILED(
      binding.Check(Args::Dimensions, source.catalog->GetMultidimensionalInfo(source.filter, source.variable.c_str(),
                                                                              source.dimensions.c_str(), &computed)));
  RasterLogMessage("RasterCollectionFunction::Bind - done (compute multidimensional info)");
  const CubeInfo* const found = CubeOf(computed);
  // Finding no slices is an error only if the user named the dimensions. Otherwise the dataset
  // stays as it is, and the call succeeds.
  if (!found && Args::Dimensions.IsGiven(binding))
    return binding.Refuse(Args::Dimensions, E_INVALIDARG, source.dimensions + noDimensionValues);
  if (!found) return S_OK;
  // Slices may exist although one dimension has no values. If the user gives two names and only
  // the second is missing, the message names the second.
  for (const String& name : Split(source.dimensions, u","))
    if (!NoSuchDimension(*found, name).empty() && Args::Dimensions.IsGiven(binding))
      return binding.Refuse(Args::Dimensions, E_INVALIDARG, name + noDimensionValues);
  RasterLogMessage("RasterCollectionFunction::Bind - got mdim info object");
  // A copy, because RenameDimensions removes properties from it.
  CubeInfo cube = *found;
  // The slices go first, because the filter that renames dimensions takes this dataset as its
  // input.
  RETURN_IF_FAILED(PutSlices(binding, Make<MultidimensionalInfo>(cube)->Identity(), source));
  return RenameDimensions(binding, cube, source);
}

}  // namespace tovi
