#include "functions/tables/TableFunctionArguments.h"

#include "platform/host/documents/JsonTexts.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr const char16_t *valueList = u"Values", *nameList = u"ClassNames", *colourList = u"RGBAColors";

// The table that people write as lists: a value and a name for each class, and four numbers for its colour.
HRESULT MakeClassTable(std::span<const double> values, std::span<const String> names, std::span<const double> colours,
                       ComPtr<IRecordSet>& out) {
  const auto number = [](const char16_t* name) { return Field{.name = name, .type = toviFieldInteger, .length = 32}; };
  const auto table = MakeMemoryTable(MakeFields({{.name = u"ObjectID", .type = toviFieldOID, .alias = u"OID"},
                                                 number(u"Value"),
                                                 {.name = u"ClassName", .type = toviFieldText, .length = 256},
                                                 number(u"Red"),
                                                 number(u"Green"),
                                                 number(u"Blue"),
                                                 number(u"Alpha")}));
  for (std::size_t i = 0; i < values.size(); ++i) {
    ComPtr<IRow> row;
    RETURN_IF_FAILED(table->CreateRow(&row));
    RETURN_IF_FAILED(row->put_Value(1, Variant(values[i])));
    RETURN_IF_FAILED(row->put_Value(2, Variant(names[i])));
    for (std::int32_t part = 0; part < 4; ++part) {
      const auto colour = To<std::int32_t>(Variant(colours[4 * i + static_cast<std::size_t>(part)]));
      RETURN_IF_FAILED(row->put_Value(3 + part, Variant(part < 3 ? colour & 0xFF : colour)));
    }
    RETURN_IF_FAILED(row->Store());
  }
  out = MakeRecordSet(table);
  return S_OK;
}

}  // namespace

HRESULT TableFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    bool onlyLists = false;
    TryGet(json, u"IsSimpleRATOnlyInit", onlyLists);
    if (!onlyLists) {
      RETURN_IF_FAILED(UpdateFromJSON(Raster.name, json, mapper));
      if (const HRESULT result = UpdateTableFromJSON(json, mapper); result != S_FALSE) return result;
    }
    const HRESULT result = ReadRows(json);
    if (result != S_FALSE) return result;
    return ChainError(E_INVALIDARG, About().name, AttributeTable, u"There is neither a table nor Values.");
  });
}

HRESULT TableFunctionArguments::ReadRows(IJSONObject* json) {
  return Guard([&]() -> HRESULT {
    Variant values, names, colours;
    ComPtr<IRecordSet> table;
    TryGet(json, valueList, values);
    TryGet(json, nameList, names);
    TryGet(json, colourList, colours);
    for (const char16_t* list : {valueList, nameList, colourList}) Remove(list);  // no arguments
    const auto list = [](const Variant& value) { return ElementsOf(ToDoubleArray(ObjectOf<IJSONArray>(value)).Get()); };
    const std::vector<double> codes = list(values), parts = list(colours);
    // A class may be without a name.
    const std::vector<String> texts = ElementsOf(ToStringArrayWithEmptyValues(ObjectOf<IJSONArray>(names)).Get());
    if (codes.empty()) return S_FALSE;
    if (texts.size() != codes.size())
      return ChainError(E_INVALIDARG, About().name, nameList, u"There must be one for each of the Values.");
    if (parts.size() != 4 * codes.size())
      return ChainError(E_INVALIDARG, About().name, colourList, u"There must be four numbers for each of the Values.");
    RETURN_IF_FAILED(MakeClassTable(codes, texts, parts, table));
    return put_AttributeTable(table.Query<IUnknown>());
  });
}

}  // namespace tovi
