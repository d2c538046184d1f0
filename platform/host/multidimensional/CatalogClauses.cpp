/*
 * Translates between slice definitions and the rows of a table, in both directions. To build a
 * clause, a definition is first resolved against the cube, if there is one, and then written
 * variable by variable: alternatives for one dimension are joined with OR, the dimensions with
 * AND, and the variables with OR. In the other direction, one pass over the rows collects the
 * values by variable and dimension, which are then sorted and turned into a description. An empty
 * clause means "no restriction" throughout, so a selection of nothing needs a text of its own.
 */
#include "platform/host/multidimensional/CatalogClauses.h"

#include "platform/host/datasets/Dataset.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/host/multidimensional/SourceTime.h"
#include "platform/host/tables/Table.h"
#include "platform/names/Names.h"
#include "platform/query/WhereClause.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// ---- clauses

// Joins several tests in brackets.
String Group(const std::vector<String>& tests, TextView conjunction) {
  // A single test stays without brackets, and no test gives "", which callers read as no
  // restriction.
  if (tests.size() < 2) return tests.empty() ? String() : tests.front();
  String text = u"(";
  // The text holds just the bracket before the first test, so the conjunction starts with the
  // second one, like "(a OR b)".
  for (const String& test : tests) text += (text.size() > 1 ? String(conjunction) : String()) + test;
  return text + u")";
}
String AllOf(const std::vector<String>& tests) { return Group(tests, u" AND "); }
String AnyOf(const std::vector<String>& tests) { return Group(tests, u" OR "); }

// Writes the tests for one table. It keeps a reference to the options and a plain pointer to the
// fields, so both must outlive it. When exact, a range is compared with the stored bounds;
// otherwise it selects the positions inside it.
class ClauseWriter {
 public:
  ClauseWriter(IFields* fields, const ClauseOptions& options, bool isExact)
      : m_fields(fields), m_options(options), m_isExact(isExact) {}

  // Returns the tests for one variable's entries; "" if they restrict nothing.
  String OfVariable(const String& variable, const std::vector<const SliceDefinition::Entry*>& entries) const {
    std::vector<String> tests;
    if (!IsAnyVariable(variable) && m_options.hasVariableField && HasField(c_name_Variable))
      tests.push_back(ToText({Sql::Equal, {SqlColumn(c_name_Variable), SqlLiteral(Variant(variable))}}));
    // Entries of the same dimension are combined where the first one occurs. Entries for StdZ 0,
    // StdTime 5 and StdZ 10 thus ask for StdZ 0 or 10, and StdTime 5; joined with AND, the two
    // depths would exclude each other.
    std::vector<String> done;
    for (const SliceDefinition::Entry* entry : entries) {
      const auto isSame = [&](const String& dimension) { return EqualNoCase(dimension, entry->dimension); };
      if (entry->dimension.empty() || std::ranges::any_of(done, isSame)) continue;
      done.push_back(entry->dimension);
      std::vector<DimensionValue> values;  // alternatives may be in several entries
      for (const SliceDefinition::Entry* other : entries)
        if (isSame(other->dimension)) values.insert(values.end(), other->values.begin(), other->values.end());
      // An empty test is dropped, since joining it would leave a conjunction with nothing beside
      // it.
      if (String test = OfDimension(entry->dimension, values); !test.empty()) tests.push_back(std::move(test));
    }
    return AllOf(tests);
  }

  bool HasField(TextView name) const { return !m_fields || IndexOf(name) >= 0; }

 private:
  std::int32_t IndexOf(TextView name) const {
    // Stays -1, and so reads as not found, if the call does not set it.
    std::int32_t index = -1;
    m_fields->FindField(String(name).c_str(), &index);
    return index;
  }

  String OfDimension(const String& dimension, const std::vector<DimensionValue>& values) const {
    const bool isTime = EqualNoCase(dimension, c_name_StdTime);
    const String field = isTime ? m_options.timeField : dimension;
    // A dimension that the table cannot compare does not restrict the rows.
    if (field.empty() || values.empty() || !HasField(field)) return {};
    Field definition;
    // Without fields, the type keeps its default, and the name of the time field alone decides
    // between dates and numbers.
    if (m_fields) m_fields->get_Field(IndexOf(field), &definition);
    // A field "StdTime" has numbers, unless the table declares dates.
    const bool isDate = definition.type == toviFieldDate || (isTime && !EqualNoCase(field, c_name_StdTime));
    std::vector<String> tests;
    for (const DimensionValue& value : values) {
      // One such alternative drops the test of the whole dimension, because leaving out just this
      // value would exclude rows that belong to it.
      if (RECURRING(value.start) && !m_isExact) return {};  // no comparison selects the days of a recurring season
      tests.push_back(OfValue(field, value, isDate));
    }
    return AnyOf(tests);
  }

  String OfValue(const String& field, const DimensionValue& value, bool isDate) const {
    const auto literal = [&](double number) {
      if (!isDate) return SqlLiteral(Variant(number));
      SqlNode date{Sql::Date};
      date.text = TimeToString(number);
      // The date takes the first ten characters, so index 10 is the separator before the time.
      // Date and time to the second make 19 characters.
      date.text[10] = u' ';                              // like "2020-01-31 12:30:15.000"
      if (date.text.size() == 19) date.text += u".000";  // without milliseconds
      return date;
    };
    const auto test = [&](Sql kind, const String& column, double number) {
      return ToText({kind, {SqlColumn(column), literal(number)}});
    };
    // A single position needs one comparison in either mode. An exact range is told from others
    // with the same start by its end, if the table stores ends.
    if (m_isExact || value.start == value.end) {
      std::vector<String> tests{test(Sql::Equal, field, value.start)};
      if (value.start != value.end && HasField(EndFieldOf(field)))
        tests.push_back(test(Sql::Equal, EndFieldOf(field), value.end));
      // Without fields, HasField accepts every name, so the test would mention a column that the
      // table may not have.
      if (value.twin != 0 && m_fields && HasField(TwinFieldOf(field)))
        tests.push_back(ToText(
            {Sql::Equal, {SqlColumn(TwinFieldOf(field)), SqlLiteral(Variant(static_cast<double>(value.twin)))}}));
      return AllOf(tests);
    }
    // Both forms include both bounds, so they select the same rows.
    if (m_options.usesBetween)
      return ToText({Sql::Between, {SqlColumn(field), literal(value.start), literal(value.end)}});
    return AllOf({test(Sql::GreaterOrEqual, field, value.start), test(Sql::LessOrEqual, field, value.end)});
  }

  IFields* m_fields;
  const ClauseOptions& m_options;
  bool m_isExact;
};

// ---- rows

bool ReadPlace(IRow& row, std::int32_t field, double& out) {
  Variant value;
  return Succeeded(row.get_Value(field, &value)) && ReadPlace(value, out);
}

// If the field cannot be read, the column is taken for plain numbers.
bool HoldsDates(ITable& table, std::int32_t column) {
  ComPtr<IFields> fields;
  Field field;
  return table.get_Fields(&fields) == S_OK && fields->get_Field(column, &field) == S_OK && field.type == toviFieldDate;
}

}  // namespace

bool ReadPlace(const Variant& value, double& out) {
  // Missing values are rejected before the conversion, so that they cannot turn into a position
  // such as 0.
  if (value.vt == VT_EMPTY || value.vt == VT_NULL || !To(value, out)) return false;
  // This may leave a number in the output even if the result is false, so callers must then
  // replace or ignore it.
  if (value.vt == VT_DATE) out = DateToTime(out);
  return std::isfinite(out);
}

String ConstructQueryExpression(const SliceDefinition& definition, const CubeInfo* cube, IFields* fields,
                                const ClauseOptions& options) {
  if (definition.entries.empty()) return {};
  const ClauseWriter writer(fields, options, cube != nullptr);
  SliceDefinition requested = definition;
  // These entries are written before Resolve, whose result has nothing but dimensions of the cube.
  std::vector<String> fieldTests;  // on the table's other fields, like the identifier of its rows
  if (cube) {
    const auto isOtherField = [&](const SliceDefinition::Entry& entry) {
      const auto hasDimension = [&](const CubeVariable& variable) { return variable.Find(entry.dimension) != nullptr; };
      return fields && !entry.dimension.empty() && std::ranges::none_of(cube->variables, hasDimension) &&
             writer.HasField(entry.dimension);
    };
    for (const SliceDefinition::Entry& entry : definition.entries)
      if (isOtherField(entry))
        fieldTests.push_back(ClauseWriter(fields, options, /*isExact=*/false).OfVariable(/*variable=*/u"", {&entry}));
    requested = Resolve(*cube, definition);
    // An empty text would select every row instead of none.
    if (requested.entries.empty()) return u"1 = 0";
  }

  std::vector<String> variableTests, done;
  for (const SliceDefinition::Entry& entry : requested.entries) {
    if (std::ranges::find(done, entry.variable) != done.end()) continue;
    done.push_back(entry.variable);
    std::vector<const SliceDefinition::Entry*> entries;
    // Entries for any variable also restrict the named ones.
    for (const SliceDefinition::Entry& other : requested.entries)
      if (other.variable == entry.variable || IsAnyVariable(other.variable)) entries.push_back(std::addressof(other));
    String clause = writer.OfVariable(entry.variable, entries);
    if (clause.empty()) return AllOf(fieldTests);  // this variable selects every row, so the others do not matter
    // Without a test on the variable, several variables can yield the same clause.
    if (std::ranges::find(variableTests, clause) == variableTests.end()) variableTests.push_back(std::move(clause));
  }
  // There is at least one variable test here: the list of entries was not empty, and an empty
  // clause has already returned.
  fieldTests.insert(fieldTests.begin(), AnyOf(variableTests));
  return AllOf(fieldTests);
}

HRESULT ComputeMultidimensionalInfo(ITable* table, IQueryFilter* filter, TextView variable, TextView dimensions,
                                    CubeInfo& out) {
  // The output is filled after the last row was read, so it stays empty if reading fails.
  out = {};
  if (!table) return E_INVALIDARG;
  const auto find = [&](const String& name) {
    std::int32_t index = -1;
    table->FindField(name.c_str(), &index);
    return index;
  };
  std::vector<String> names = Split(dimensions, u",");
  if (names.empty() && find(c_name_StdTime) >= 0) names.emplace_back(c_name_StdTime);
  if (names.empty()) return S_FALSE;
  std::vector<std::pair<std::int32_t, std::int32_t>> columns;  // of the starts, and of the ends or -1
  for (const String& name : names) {
    columns.emplace_back(find(name), find(EndFieldOf(name)));
    // A missing column of starts is an error, while a missing column of ends just makes the values
    // points.
    if (columns.back().first < 0) return ChainError(E_INVALIDARG, {}, {}, u"The table has no column " + name + u".");
  }

  String onlyName(variable);
  const std::int32_t variableField = find(c_name_Variable);
  if (const auto dataset = Query<IDataset>(table); dataset && onlyName.empty()) {
    onlyName = CallGetter(dataset, &IDataset::get_Name).Text();
  }

  std::vector<String> order;
  std::map<String, std::vector<std::vector<DimensionValue>>> found;  // by variable, for each dimension
  ComPtr<ICursor> cursor;
  // A recycling cursor may reuse its row object, so the loop copies what it needs before the next
  // call.
  RETURN_IF_FAILED(table->Search(filter, /*recycling=*/VARIANT_TRUE, &cursor));
  while (true) {
    ComPtr<IRow> row;
    const HRESULT result = cursor->Next(&row);
    if (Failed(result)) return result;
    if (result != S_OK || !row) break;
    String name = onlyName;
    if (variableField >= 0) {
      Variant value;
      RETURN_IF_FAILED(row->get_Value(variableField, &value));
      if (value.vt != VT_BSTR || View(value.bstrVal).empty()) continue;  // the row belongs to no variable
      name = View(value.bstrVal);
    }
    auto& values = found[name];
    // The list has an element for each dimension once the variable is known, so an empty one marks
    // its first row. The map sorts by name; `order` keeps the order of appearance.
    if (values.empty()) {
      order.push_back(name);
      values.resize(names.size());
    }
    for (std::size_t i = 0; i < names.size(); ++i) {
      DimensionValue value{};
      // A row without a usable start still counts for its other dimensions.
      if (!ReadPlace(*row, columns[i].first, value.start)) continue;
      if (columns[i].second < 0 || !ReadPlace(*row, columns[i].second, value.end)) value.end = value.start;
      // Most rows repeat the value of the row before.
      if (values[i].empty() || values[i].back() != value) values[i].push_back(value);
    }
  }
  for (const String& name : order) {
    CubeVariable described{.name = name};
    for (std::size_t i = 0; i < names.size(); ++i) {
      std::vector<DimensionValue>& values = found[name][i];
      // Also removes the repetitions that were not adjacent: rows with 5, 5, 7, 5 were collected
      // as 5, 7, 5 and become 5, 7.
      SortValues(values);
      if (values.empty()) continue;
      CubeDimension dimension{names[i]};
      // The declaration must precede Add, which puts a time dimension first.
      if (HoldsDates(*table, columns[i].first)) DeclareStdTime(dimension);
      dimension.PutValues(std::move(values));
      described.Add(std::move(dimension));
    }
    if (!described.dimensions.empty()) out.variables.push_back(std::move(described));
  }
  return out.variables.empty() ? S_FALSE : S_OK;
}

}  // namespace tovi
