#include "platform/toolkit/binding/NumberColumns.h"

#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/QueryFilter.h"

namespace tovi {

// Whether the lowest number of a column marks missing values: it is -999, -9999 or the like, with or without a
// fraction, and all others are far above it.
static bool IsNoDataMark(double lowest, double secondLowest) {
  constexpr double noDataMarks[] = {-999, -9999, -99999, -32768};
  return std::ranges::find(noDataMarks, std::trunc(lowest)) != std::end(noDataMarks) && secondLowest > lowest / 2;
}

HRESULT CheckNumbers(const BoundArguments& binding, ITable& table, const NumberColumn& column, toviFieldType* type) {
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows;
  Field field;
  RETURN_IF_FAILED(table.get_Fields(&fields));
  RETURN_IF_FAILED(fields->get_Field(column.field, &field));
  if (Failed(table.Search(MakeQueryFilter({.whereClause = String(column.whereClause)}), /*recycling=*/VARIANT_TRUE,
                          &rows)))
    return S_OK;

  constexpr std::int64_t rowsToSearch = 100'000;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  std::int64_t count = 0, numbers = 0, words = 0;  // rows, and those with a number or another text
  double lowest = infinity, secondLowest = infinity;
  String word;
  bool areWhole = true;
  HRESULT result = S_OK;
  const bool holdsTexts = field.type == toviFieldText;
  const auto needsMore = [&] { return holdsTexts || numbers == 0 || (!column.filter.empty() && count < rowsToSearch); };
  for (ComPtr<IRow> row; needsMore() && (result = rows->Next(&row)) == S_OK; ++count) {
    Variant value;
    RETURN_IF_FAILED(row->get_Value(column.field, &value));
    if (const std::optional<double> number = NumberIn(value)) {
      ++numbers;
      if (*number < lowest && *number >= column.lowest) secondLowest = std::exchange(lowest, *number);
      else if (*number > lowest) secondLowest = std::min(secondLowest, *number);
      areWhole = areWhole && *number == std::trunc(*number) && std::fabs(*number) <= INT32_MAX;
    } else if (value.vt == VT_BSTR && !IsMissingMark(View(value.bstrVal)) && words++ == 0) {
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
  if (!column.filter.empty() && IsNoDataMark(lowest, secondLowest)) {
    const String mark = NumberToText(lowest);
    binding.Warn(FormatString(u"%s has %s, which counts as a value. If it means NoData, add %s='\"%s\" > %s'.",
                              field.name, mark, column.filter, field.name, mark));
  }
  if (type) *type = !holdsTexts ? field.type : areWhole ? toviFieldInteger : toviFieldDouble;
  return S_OK;
}

void WarnOfMissingPoints(const BoundArguments& binding, ITable& points) {
  ComPtr<ICursor> rows;
  if (Failed(points.Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &rows))) return;
  bool hasRows = false;
  for (ComPtr<IRow> row; rows->Next(&row) == S_OK; hasRows = true)
    if (CallGetter(row.Query<IFeatureRow>(), &IFeatureRow::get_Shape)) return;
  if (hasRows) binding.Warn(u"No row of the table has a shape, or coordinates.");
}

}  // namespace tovi
