#include "functions/mosaic/CollectionSlices.h"

#include <map>

#include "platform/pelmora/function/FunctionCall.h"
#include "platform/pelmora/function/RasterLog.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Args = RasterCollectionFunctionArguments;
constexpr std::int32_t mostValues = 2000000;

String GroupFieldOf(IRasterFunction* aggregation) {
  BString field;
  if (const auto own = Query<IRasterFunctionTemplate>(aggregation)) own->get_Group(&field);
  return String(field.Text());
}

// A dimension can say under which names the dimensions are shown.
HRESULT RenameDimensions(const Binding& binding, const std::vector<String>& dimensions, CubeInfo& cube,
                         ComPtr<BasicRasterDataset>& dataset) {
  for (const String& name : dimensions)
    for (CubeVariable& variable : cube.variables) {
      CubeDimension* const dimension = variable.Find(name);
      const Variant names = dimension ? dimension->properties.Get(c_name_MdInfo_RenameDimensionMap) : Variant();
      if (names.vt != VT_UNKNOWN) continue;
      dimension->properties.Set()->RemoveProperty(c_name_MdInfo_RenameDimensionMap);
      ComPtr<Raster> renamed;
      if (const HRESULT result =
              ApplyFunction({u"MultidimensionalFilterFunction",
                             {{u"Raster", Variant(dataset->Identity())}, {c_name_MdInfo_RenameDimensionMap, names}}},
                            renamed);
          Failed(result))
        return binding.Refuse(Args::RasterCollection, result);
      dataset = renamed->view.Dataset();
    }
  return S_OK;
}

}  // namespace

HRESULT GroupItems(IImageCatalog& catalog, IQueryFilter* filter, const String& field, std::vector<ItemGroup>& out) {
  RasterLogMessage("RasterCollectionFunction::Bind - query with filter for groupName = " + ToUtf8(field));
  ComPtr<IVariantArray> values;
  ComPtr<ILongArray> identifiers;
  RETURN_IF_FAILED(catalog.GetFieldValues(filter, field.c_str(), mostValues, &values));
  RasterLogMessage("RasterCollectionFunction::Bind - query item IDs");
  RETURN_IF_FAILED(catalog.GetItemIDs(filter, &identifiers));
  RasterLogMessage("RasterCollectionFunction::Bind - done (query item IDs)");
  const std::vector<Variant> texts = ElementsOf(values);
  const std::vector<std::int32_t> items = ElementsOf(identifiers);
  if (texts.size() != items.size()) return E_FAIL;  // one of the lists was cut: they cannot be paired
  std::map<String, std::vector<std::int32_t>, StringLess> groups;
  for (std::size_t i = 0; i < items.size(); ++i) groups[To<String>(texts[i])].push_back(items[i]);
  out.clear();
  for (auto& [value, members] : groups) out.push_back({value, std::move(members)});
  return S_OK;
}

CubeInfo DescribeGroups(const std::vector<ItemGroup>& groups, const String& variable, const String& field) {
  CubeDimension dimension{field};
  std::vector<String> labels;
  std::vector<DimensionValue> positions;
  for (std::size_t i = 0; i < groups.size(); ++i) {
    labels.push_back(groups[i].value);
    positions.push_back({static_cast<double>(i), static_cast<double>(i)});
  }
  dimension.PutValues(std::move(positions));
  dimension.properties.Put(u"Labels", Variant(MakeStringArray(labels)));
  return {.variables = {{.name = variable, .dimensions = {std::move(dimension)}}}};
}

HRESULT FindGrouping(const Binding& binding, IRasterFunction* aggregation, CollectionGrouping& out) {
  if (!aggregation) return S_OK;
  RasterLogMessage("RasterCollectionFunction::Bind - has aggregation function");
  binding.Typed<IRasterCollectionFunctionArguments>()->get_AggregationDefinition(&out.definition);
  if (!out.definition) {
    const Variant given = Args::AggregationDefinition.Value(binding.arguments);
    BString text(given.vt == VT_BSTR ? View(given.bstrVal) : TextView());
    if (const auto json = ObjectOf<IJSONObject>(given)) RETURN_IF_FAILED(json->ToText(0, &text));
    if (!text.IsEmpty()) {
      if (const HRESULT result = ToAggregationDefinition(text, out.definition); Failed(result))
        return binding.Refuse(Args::AggregationDefinition, result);
    } else {
      out.field = GroupFieldOf(aggregation);
      if (out.field.empty()) out.definition = Create<IAggregationDefinition>(CLSID_AggregationDefinition);
    }
  }
  if (out.definition)
    RasterLogMessage("RasterCollectionFunction::Bind - has aggregation def, dimensionName = " +
                     ToUtf8(ValuesOf(out.definition).dimension));
  return S_OK;
}

HRESULT MakeMultidimensional(const Binding& binding, const CollectionGrouping& grouping, CollectionSource& source) {
  BString name;
  if (source.variable.empty()) source.variable = source.serviceName;
  if (source.variable.empty() && Succeeded(source.dataset->get_Name(&name))) source.variable = name.Text();
  if (source.dimensions.empty() && grouping.definition) source.dimensions = ValuesOf(grouping.definition).dimension;
  RasterLogMessage("RasterCollectionFunction::Bind - compute multidimensional info");
  ComPtr<IMultidimensionalInfo> computed;
  if (const HRESULT result = source.catalog->GetMultidimensionalInfo(source.filter, source.variable.c_str(),
                                                                     source.dimensions.c_str(), &computed);
      Failed(result))
    return binding.Refuse(Args::Dimensions, result);
  RasterLogMessage("RasterCollectionFunction::Bind - done (compute multidimensional info)");
  const CubeInfo* const found = CubeOf(computed);
  if (!found) return S_OK;
  RasterLogMessage("RasterCollectionFunction::Bind - got mdim info object");
  CubeInfo shown = *found;
  ComPtr<Raster> wrapped;
  const auto info = Make<MultidimensionalInfo>(shown);
  if (const HRESULT result = ApplyFunction(
          {u"IdentityFunction",
           {{u"Raster", Variant(source.dataset->Identity())}, {u"MultidimensionalInfo", Variant(info->Identity())}}},
          wrapped);
      Failed(result))
    return binding.Refuse(Args::RasterCollection, result);
  source.dataset = wrapped->view.Dataset();
  return RenameDimensions(binding, Split(source.dimensions, u","), shown, source.dataset);
}

}  // namespace tovi
