/*
 * Reads table rows and queries from one tab-separated text file and checks that a table gives the
 * expected answers. ReadLines splits the file and picks lines by the kind in their first column,
 * so rows and queries can share it. QueryRows turns the text into typed values, which QueryTable
 * puts into an in-memory table. ExpectAnswers takes any ITable, so other kinds of table can be
 * held to the same answers, provided that they contain the same rows.
 */
#include "tests/Queries.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "platform/host/tables/BasicTable.h"
#include "platform/host/tables/QueryFilter.h"

namespace tovi::test {
namespace {

// Returns the lines of one kind, without their first column.
std::vector<std::vector<std::string>> ReadLines(const std::string& kind) {
  std::vector<std::vector<std::string>> lines;
  // If the file cannot be opened, the loop ends at once and the result is empty.
  std::ifstream file(SourceFile("tests/queries.tsv"));
  for (std::string line; std::getline(file, line);) {
    std::vector<std::string> columns(1);
    // Splitting by hand keeps empty columns, even the last one: "row", tab, "1", tab gives "row",
    // "1" and "". QueryRows needs them, because an empty column is a null value.
    for (const char c : line)
      if (c == '\t') columns.emplace_back();
      else columns.back() += c;
    if (columns[0] == kind) lines.emplace_back(columns.begin() + 1, columns.end());
  }
  return lines;
}

template <class T>
std::vector<T> Numbers(const std::string& text) {
  // Reading stops at the first text that is not a number, so empty text gives an empty list.
  std::istringstream stream(text);
  return {std::istream_iterator<T>(stream), {}};
}

// Sorts the identifiers, since tables that are computed tile by tile have their own order.
std::string Sorted(const std::string& identifiers) {
  // Sorts numbers rather than text, which would place "10" before "9". The result is compared as
  // text, so the file must list its identifiers in ascending order with single blanks.
  std::vector<std::int64_t> numbers = Numbers<std::int64_t>(identifiers);
  std::sort(numbers.begin(), numbers.end());
  std::string text;
  for (const std::int64_t number : numbers) text += (text.empty() ? "" : " ") + std::to_string(number);
  return text;
}

}  // namespace

ComPtr<Fields> QueryFields() {
  return MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                     {.name = u"i", .type = toviFieldInteger},
                     {.name = u"r", .type = toviFieldDouble},
                     {.name = u"s", .type = toviFieldText},
                     {.name = u"d", .type = toviFieldDate},
                     {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPoint}});
}

ComPtr<BasicTable> QueryTable() {
  RowMap rows;
  for (const RowValues& values : QueryRows()) rows.emplace(values[0].lVal, std::make_shared<const RowValues>(values));
  return MakeMemoryTable(QueryFields(), u"T", std::move(rows));
}

std::vector<RowValues> QueryRows() {
  std::vector<RowValues> rows;
  for (const auto& line : ReadLines("row")) {
    RowValues& values = rows.emplace_back();
    for (const std::string& text : line) values.push_back(text.empty() ? Variant() : Variant(FromUtf8(text)));
    // Column 3 is the field s. Two quotes stand for an empty string there, which queries must tell
    // from null.
    if (line[3] == "''") values[3] = Variant(u"");
    // Seven columns make six fields: the last two are x and y of the point. Both must be numbers
    // before they are combined in values[5], and only then can the seventh value go.
    const VARTYPE kinds[] = {VT_I4, VT_I4, VT_R8, VT_BSTR, VT_DATE, VT_R8, VT_R8};
    for (std::size_t i = 0; i < values.size(); ++i)
      if (!IsEmpty(values[i]) && Failed(values[i].ChangeType(kinds[i]))) ADD_FAILURE() << line[i];
    values[5] = Variant(MakePoint(values[5].dblVal, values[6].dblVal));
    values.pop_back();
  }
  return rows;
}

void ExpectAnswers(ITable* table) {
  const auto queries = ReadLines("query");
  // Without this check, a missing or shortened file would pass, as the loop would have little or
  // nothing to compare.
  ASSERT_GT(queries.size(), 200u);
  // Columns: where clause, identifiers, box ("-" if there is none), and the identifiers of the rows that SQLite finds.
  for (const auto& query : queries) {
    QueryFilter::Terms terms{.whereClause = FromUtf8(query[0])};
    // A dash means no condition, while an empty column would give an empty set of identifiers.
    if (query[1] != "-") {
      auto identifiers = Make<IdentifierSet>();
      for (const std::int64_t identifier : Numbers<std::int64_t>(query[1])) identifiers->Add(identifier);
      terms.identifiers = identifiers;
    }
    if (query[2] != "-") {
      const auto box = Numbers<double>(query[2]);
      terms.geometry = MakeEnvelope({box[0], box[1], box[2], box[3]});
    }
    const auto filter = MakeQueryFilter(terms);
    const std::string asked = query[0] + " | " + query[1] + " | " + query[2];
    ComPtr<ICursor> cursor;
    ASSERT_EQ(table->Search(filter, /*recycling=*/VARIANT_TRUE, &cursor), S_OK) << asked;
    EXPECT_EQ(Sorted(IdentifiersOf(cursor)), query[3]) << asked;
    ComPtr<ISelectedRows> selection;
    // Starts at -1, so that a count that is never set cannot match an expected 0.
    std::int64_t count = -1;
    ASSERT_EQ(table->Select(filter, /*type=*/1, /*option=*/3, /*workspace=*/nullptr, &selection), S_OK) << asked;
    selection->get_Count(&count);
    EXPECT_EQ(count, static_cast<std::int64_t>(Numbers<std::int64_t>(query[3]).size())) << asked;
  }
}

std::vector<std::pair<String, std::vector<std::int64_t>>> QueryAnswers() {
  std::vector<std::pair<String, std::vector<std::int64_t>>> answers;
  for (const auto& query : ReadLines("query"))
    if (query[1] == "-" && query[2] == "-") answers.emplace_back(FromUtf8(query[0]), Numbers<std::int64_t>(query[3]));
  return answers;
}

std::string IdentifiersOf(ICursor* cursor) {
  std::string found;
  ComPtr<IRow> row;
  HRESULT result = S_OK;
  // Any result other than S_OK ends the loop. The check after it tells the normal end, S_FALSE,
  // from an error halfway through the rows.
  while ((result = cursor->Next(&row)) == S_OK) {
    std::int64_t identifier = -1;
    row->get_OID(&identifier);
    found += (found.empty() ? "" : " ") + std::to_string(identifier);
  }
  EXPECT_EQ(result, S_FALSE);
  return found;
}

}  // namespace tovi::test
