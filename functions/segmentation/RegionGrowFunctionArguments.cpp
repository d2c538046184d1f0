#include "functions/segmentation/RegionGrowFunctionArguments.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

constexpr const char16_t* seedPoints = u"SeedPoints";

// Creates a table of points in the reference of the first one, with a field for each name. Only the last value of a
// seed may be missing.
static HRESULT BuildSeedRecordSet(IJSONArray* seeds, std::span<const String> names, ComPtr<IRecordSet>& out) {
  ComPtr<BasicTable> table;
  ComPtr<ISpatialReference> reference;
  for (const Variant& element : ElementsOf(seeds)) {
    const auto seed = ObjectOf<IJSONObject>(element);
    ComPtr<IJSONObject> place;
    ComPtr<IGeometry> point;
    ComPtr<IRow> row;
    if (!TryGet(seed.Get(), u"geometry", place)) return E_INVALIDARG;
    RETURN_IF_FAILED(ReadGeometry(place, toviGeometryPoint, point));
    if (!table) {
      reference = ReferenceOf(point);
      const auto fields = MakeFields({{.name = u"ObjectID", .type = toviFieldOID, .alias = u"OID"},
                                      {.name = u"SHAPE", .type = toviFieldGeometry}});
      fields->DefineShape(toviGeometryPoint, reference);
      for (const String& name : names) fields->Add({.name = name, .type = toviFieldDouble});
      table = MakeMemoryTable(fields);
    }
    if (NeedProjecting(ReferenceOf(point), reference)) RETURN_IF_FAILED(point->Project(reference));
    RETURN_IF_FAILED(table->CreateRow(&row));
    RETURN_IF_FAILED(row.Query<IFeatureRow>()->putref_Shape(point));
    for (std::size_t i = 0; i < names.size(); ++i) {
      constexpr std::size_t fillValue = 2;     // index of its name
      constexpr std::int32_t firstNumber = 2;  // index of the field after the identifier and the shape
      double number = noFillValue;
      if (!TryGet(seed.Get(), names[i].c_str(), number) && i != fillValue) return E_INVALIDARG;
      RETURN_IF_FAILED(row->put_Value(firstNumber + static_cast<std::int32_t>(i), Variant(number)));
    }
    RETURN_IF_FAILED(row->Store());
  }
  if (!table) return E_INVALIDARG;
  out = MakeRecordSet(table);
  return S_OK;
}

HRESULT RegionGrowFunctionArguments::PutSeedPoints(IJSONArray* seeds) {
  struct NamedField {
    const Argument<String>& argument;
    const char16_t* defaultName;
  };
  constexpr NamedField fields[] = {{MaxGrowthRadiusField, u"MaxGrowthRadius"},
                                   {SimilarityThresholdField, u"SimilarityThreshold"},
                                   {FillValueField, u"FillValue"}};
  std::vector<String> names;
  for (const auto& [argument, defaultName] : fields) {
    const String given = argument(*this);
    names.push_back(given.empty() ? defaultName : given);
  }
  const auto hasFillValue = [&](const Variant& seed) {
    double number = 0;
    return TryGet(ObjectOf<IJSONObject>(seed).Get(), names.back().c_str(), number);
  };
  if (FillValueField(*this).empty() && std::ranges::none_of(ElementsOf(seeds), hasFillValue)) names.pop_back();

  ComPtr<IRecordSet> table;
  RETURN_IF_FAILED(BuildSeedRecordSet(seeds, names, table));
  for (std::size_t i = 0; i < names.size(); ++i) RETURN_IF_FAILED(PutValue(fields[i].argument, Variant(names[i])));
  return put_PointFeatureClass(table.Query<IUnknown>());
}

HRESULT RegionGrowFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    for (const char16_t* name :
         {Raster.name, MaxGrowthRadiusField.name, SimilarityThresholdField.name, FillValueField.name, NoDataValue.name})
      RETURN_IF_FAILED(UpdateFromJSON(name, json, mapper));
    const HRESULT table = UpdateTableFromJSON(json, mapper);
    const Variant value = PointFeatureClass.Value(*this);
    const bool hasRows = ObjectOf<ITable>(value) || ObjectOf<IRecordSet>(value);
    if (table != S_FALSE && (Failed(table) || hasRows)) return table;
    const HRESULT seeds = ReadRows(json);
    if (seeds != S_FALSE) return seeds;
    return table == S_FALSE ? ChainError(E_INVALIDARG, About().name, seedPoints) : table;
  });
}

HRESULT RegionGrowFunctionArguments::ReadRows(IJSONObject* json) {
  return Guard([&]() -> HRESULT {
    ComPtr<IJSONArray> seeds;
    if (!TryGet(json, seedPoints, seeds)) return S_FALSE;
    Remove(seedPoints);  // it is not an argument, but DeserializeJSONObject has stored it like one
    const HRESULT result = PutSeedPoints(seeds);
    return Failed(result) ? ChainError(result, About().name, seedPoints) : S_OK;
  });
}

}  // namespace tovi
