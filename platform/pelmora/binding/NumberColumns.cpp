#include "platform/pelmora/binding/NumberColumns.h"

#include "platform/gavrinth/WhereClause.h"
#include "platform/host/pixels/MarksOfGaps.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {
void WarnOfDoubts(const BoundArguments& binding, ITable& table, TextView whereClause, std::int32_t field) {
  const auto fields = Ask(&table, &IClass::get_Fields).Query<Fields>();
  if (!fields) return;
  const auto warn = [&](std::int32_t index) {
    if (fields->Has(index)) binding.Warn((*fields)[index].doubt);
  };
  warn(field);
  std::optional<SqlNode> clause = ParseWhereClause(whereClause);
  for (const String& name : clause ? ColumnNames(*clause) : std::vector<String>()) warn(fields->IndexOf(name));
}

HRESULT CheckNumbers(const BoundArguments& binding, ITable& table, const NumberColumn& column, toviFieldType* type) {
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows;
  Field field;
  RETURN_IF_FAILED(table.get_Fields(&fields));
  RETURN_IF_FAILED(fields->get_Field(column.field, &field));
  if (Failed(table.Search(MakeQueryFilter({.whereClause = String(column.whereClause)}), VARIANT_TRUE, &rows)))
    return S_OK;

  WarnOfDoubts(binding, table, column.whereClause, column.field);
  constexpr std::int64_t enoughForMarks = 100'000;  // rows, where no text has to be found
  std::int64_t count = 0, numbers = 0, words = 0;
  MarksOfGaps marks, above;  // like -999, and like 999, with the other sign
  String word;
  bool areWhole = true;
  HRESULT result = S_OK;
  const bool holdsTexts = field.type == toviFieldText;
  const auto needsMore = [&] {
    return holdsTexts || numbers == 0 || (!column.filter.empty() && count < enoughForMarks);
  };
  for (ComPtr<IRow> row; needsMore() && (result = rows->Next(&row)) == S_OK; ++count) {
    Variant value;
    RETURN_IF_FAILED(row->get_Value(column.field, &value));
    if (const std::optional<double> number = NumberIn(value)) {
      ++numbers;
      if (*number >= column.lowest) marks.Take(*number);
      if (*number <= column.highest) above.Take(-*number);
      areWhole = areWhole && *number == std::trunc(*number) && std::fabs(*number) <= INT32_MAX;
    } else if (value.vt == VT_BSTR && !IsGap(View(value.bstrVal)) && words++ == 0) {
      word = View(value.bstrVal);
    }
  }
  if (Failed(result)) return binding.Refuse(column.argument, result);
  if (count == 0 && !column.whereClause.empty())
    binding.Warn(FormatString(u"The condition \"%s\" selects no row of the table.", column.whereClause));
  if (count > 0 && numbers == 0 && (words > 0 || !column.canBeEmpty))
    return binding.Refuse(column.argument, column.failure,
                          !column.refusal.empty()
                              ? String(column.refusal)
                              : FormatString(u"No row has a number in the field %s%s.", field.name,
                                             words > 0 ? FormatString(u", but texts like \"%s\"", word) : String()));
  if (words > 0)
    binding.Warn(
        FormatString(u"The field %s has texts like \"%s\", which count as missing: %lld.", field.name, word, words));
  constexpr double farAbove = 5;  // times as much as all others
  const std::optional<double> low = marks.Found(), high = above.Found(farAbove);
  if (!column.filter.empty() && (low || (high && column.areMeasured && numbers > 1))) {
    const String mark = NumberToText(low ? *low : -*high);
    binding.Warn(FormatString(u"%s holds %s, which counts as measured. If it marks gaps, add %s='\"%s\" %s %s'.",
                              field.name, mark, column.filter, field.name, low ? u">" : u"<", mark));
  }
  if (type) *type = !holdsTexts ? field.type : areWhole ? toviFieldInteger : toviFieldDouble;
  return S_OK;
}

HRESULT CheckPoints(const BoundArguments& binding, const char16_t* argument, ITable& points, HRESULT failure) {
  ComPtr<ICursor> rows;
  const auto table = Query<BasicTable>(&points);
  const std::optional<PointColumns> columns = table ? PointColumnsOf(table->TableFields()->List()) : std::nullopt;
  if (!columns) return S_OK;
  const Fields& fields = *table->TableFields();
  const Field &x = fields[columns->x], &y = fields[columns->y];
  const std::int32_t shapes = fields.IndexOf(toviFieldGeometry);
  const bool areDegrees = columns->areDegrees && shapes >= 0 && IsGeographic(fields[shapes].reference);
  WKSEnvelope box;
  if (areDegrees && Succeeded(table->QueryExtent(box)) && (box.ymin > 90 || box.ymax < -90))
    return binding.Refuse(argument, failure,
                          FormatString(u"%s has only values beyond 90, like %s. Degrees and minutes in one number have "
                                       u"to become degrees.",
                                       y.name, NumberToText(box.ymin)));
  if (IsNumeric(x.type) && IsNumeric(y.type)) return S_OK;
  if (Failed(points.Search(nullptr, VARIANT_TRUE, &rows))) return S_OK;

  std::int64_t unplaced = 0;
  bool hasPoints = false;
  String example;
  HRESULT result = S_OK;
  for (ComPtr<IRow> row; (result = rows->Next(&row)) == S_OK;) {
    String text;
    for (const std::int32_t column : {columns->y, columns->x}) {
      Variant value;
      RETURN_IF_FAILED(row->get_Value(column, &value));
      if (value.vt == VT_BSTR && !IsGap(View(value.bstrVal)) && !NumberIn(value)) text = View(value.bstrVal);
    }
    const ComPtr<IGeometry> shape = Ask(row.Query<IFeatureRow>(), &IFeatureRow::get_Shape);
    if (shape && !text.empty()) return S_OK;  // the file has shapes of its own
    if (shape) hasPoints = true;
    else if (!text.empty() && unplaced++ == 0) example = text;
  }
  if (Failed(result)) return binding.Refuse(argument, result);
  if (unplaced == 0) return S_OK;
  const String reason =
      FormatString(u": in the fields %s and %s, texts like \"%s\" are no plain numbers.", x.name, y.name, example);
  if (!hasPoints) return binding.Refuse(argument, failure, u"No row has a point" + reason);
  binding.Warn((unplaced == 1 ? String(u"A row without a point is left out")
                              : FormatString(u"%lld rows without a point are left out", unplaced)) +
               reason);
  return S_OK;
}

}  // namespace tovi
