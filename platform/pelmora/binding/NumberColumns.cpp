#include "platform/pelmora/binding/NumberColumns.h"

#include <algorithm>
#include <cmath>

#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/QueryFilter.h"

namespace tovi {
namespace {

// Numbers like -999 and -9999.9, which many write where nothing was measured. They lie far below all others.
class MarksOfGaps {
 public:
  void Take(double number) {
    const double size = std::trunc(-number);
    const bool isMark = size == 999 || size == 9999 || size == 99999 || size == 999999 || size == -double{INT16_MIN};
    double& extreme = isMark ? m_highestMark : m_lowestValue;
    extreme = isMark ? std::max(extreme, number) : std::min(extreme, number);
  }
  std::optional<double> Found() const {
    const bool stands = std::isfinite(m_highestMark) && m_lowestValue > m_highestMark / 2;
    return stands ? std::optional(m_highestMark) : std::nullopt;
  }

 private:
  double m_highestMark = -std::numeric_limits<double>::infinity();
  double m_lowestValue = std::numeric_limits<double>::infinity();
};

}  // namespace

HRESULT CheckNumbers(const BoundArguments& binding, ITable& table, const NumberColumn& column, toviFieldType* type) {
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows;
  Field field;
  RETURN_IF_FAILED(table.get_Fields(&fields));
  RETURN_IF_FAILED(fields->get_Field(column.field, &field));
  if (Failed(table.Search(MakeQueryFilter({.whereClause = String(column.whereClause)}), VARIANT_TRUE, &rows)))
    return S_OK;

  constexpr std::int64_t enoughForMarks = 100'000;  // rows, where no text has to be found
  std::int64_t count = 0, numbers = 0, words = 0;
  MarksOfGaps marks;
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
  if (words == 1)
    binding.Warn(FormatString(u"In the field %s, \"%s\" is no number and counts as missing.", field.name, word));
  if (words > 1)
    binding.Warn(FormatString(u"In the field %s, %lld texts like \"%s\" are no numbers and count as missing.",
                              field.name, words, word));
  if (const std::optional<double> mark = marks.Found(); mark && !column.filter.empty())
    binding.Warn(
        FormatString(u"The field %s holds %s, which counts as a measurement. If it marks missing ones, leave "
                     u"them out with %s='\"%s\" > %s'.",
                     field.name, NumberToText(*mark), column.filter, field.name, NumberToText(*mark)));
  if (type) *type = !holdsTexts ? field.type : areWhole ? toviFieldInteger : toviFieldDouble;
  return S_OK;
}

}  // namespace tovi
