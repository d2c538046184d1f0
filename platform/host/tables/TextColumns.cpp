#include "platform/host/tables/TextColumns.h"

#include <algorithm>

#include "platform/host/tables/Numbers.h"

namespace tovi {
namespace {

// What can still be said of all texts of a column.
struct TextsOfColumn {
  bool areShortNumbers = true, areNumbers = true, areDates = true, areThere = false;
  bool haveLists = false;  // "1,2,3"
  std::int64_t texts = 0, numbers = 0;

  bool AreWords() const { return !areNumbers && !areDates; }
  // Whether a few words stand among numbers, which are still read as such.
  bool HoldNumbers() const { return 2 * numbers > texts && !haveLists; }
  void Add(TextView text, double number, bool isNumber) {
    constexpr double mostExact = 1ll << 53;  // longer ones are identifiers, which lose their last digits as numbers
    const TextView digits = text.substr(text.starts_with(u'-') || text.starts_with(u'+'));
    const bool isCode = digits.size() > 1 && digits[0] == u'0' && digits[1] >= u'0' && digits[1] <= u'9';
    const bool isWhole = std::ranges::all_of(digits, [](char16_t c) { return c >= u'0' && c <= u'9'; });
    double date = 0;
    areThere = true;
    ++texts;
    if (isNumber) ++numbers;
    else
      haveLists =
          haveLists || (text.find(u',') != text.npos && text.find_first_not_of(u"0123456789+-., ") == text.npos);
    areNumbers = areNumbers && isNumber && !isCode && !(isWhole && std::fabs(number) > mostExact);
    areShortNumbers = areShortNumbers && isWhole &&
                      std::in_range<std::int32_t>(static_cast<std::int64_t>(std::clamp(number, -mostExact, mostExact)));
    areDates = areDates && ParseDate(text, date);
  }
  toviFieldType Type() const {
    if (!areThere) return toviFieldText;
    if (areNumbers) return areShortNumbers ? toviFieldInteger : toviFieldDouble;
    return areDates ? toviFieldDate : toviFieldText;
  }
};

bool ReadNumber(String& text, bool hasDecimalComma, double& out) {
  if (const std::size_t comma = hasDecimalComma ? text.find(u',') : String::npos; comma != String::npos)
    text[comma] = u'.';
  return ParseNumber(text, out);
}

}  // namespace

TextColumns::TextColumns(OGRLayer& layer, bool hasDecimalCommas) {
  std::vector<TextsOfColumn> columns(static_cast<std::size_t>(layer.GetLayerDefn()->GetFieldCount()));
  layer.ResetReading();
  while (const OGRFeatureUniquePtr feature{layer.GetNextFeature()})
    for (int i = 0; i < std::ssize(columns); ++i) {
      TextsOfColumn& column = columns[static_cast<std::size_t>(i)];
      if ((column.AreWords() && !hasDecimalCommas) || !feature->IsFieldSetAndNotNull(i)) continue;
      String text(Trim(FromUtf8(feature->GetFieldAsString(i))));
      if (IsGap(text)) continue;
      double number = 0;
      const bool isNumber = ReadNumber(text, hasDecimalCommas, number);
      column.Add(text, number, isNumber);
    }
  for (const TextsOfColumn& column : columns) {
    m_types.push_back(column.Type());
    m_haveDecimalCommas.push_back(hasDecimalCommas && column.HoldNumbers());
  }
}

Variant TextColumns::ValueOf(int column, const char* text) const {
  String words = FromUtf8(text);
  double number = 0;
  if (m_haveDecimalCommas[static_cast<std::size_t>(column)]) {
    String withPoint = words;
    if (ReadNumber(withPoint, true, number)) words = std::move(withPoint);
  }
  switch (TypeOf(column)) {
    case toviFieldInteger: return ParseNumber(words, number) ? Variant(static_cast<std::int32_t>(number)) : Variant();
    case toviFieldDouble: return ParseNumber(words, number) ? Variant(number) : Variant();
    case toviFieldDate: return ParseDate(words, number) ? Variant::Date(number) : Variant();
    default: return words;
  }
}

}  // namespace tovi
