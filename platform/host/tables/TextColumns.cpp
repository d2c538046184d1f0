#include "platform/host/tables/TextColumns.h"

#include <algorithm>

#include "platform/host/gdal/PointColumns.h"
#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/TableText.h"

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
    const bool hasZeros = digits.size() > 1 && digits[0] == u'0' && digits[1] >= u'0' && digits[1] <= u'9';
    // "1E5" is a part of area 1. Programs write such a number as 1E+05 or 1e5.
    const bool hasLetter = digits.find(u'E') != digits.npos && digits.find_first_not_of(u"0123456789E") == digits.npos;
    const bool isWhole = std::ranges::all_of(digits, [](char16_t c) { return c >= u'0' && c <= u'9'; });
    double date = 0;
    areThere = true;
    ++texts;
    if (isNumber) ++numbers;
    else
      haveLists =
          haveLists || (text.find(u',') != text.npos && text.find_first_not_of(u"0123456789+-., ") == text.npos);
    areNumbers = areNumbers && isNumber && !hasZeros && !hasLetter && !(isWhole && std::fabs(number) > mostExact);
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

// Whether points stand between thousands, as in "1.250" or "1.250.000,5": counted from the end, before each third
// digit.
bool HasThousands(TextView text) {
  if (text.starts_with(u'-') || text.starts_with(u'+')) text.remove_prefix(1);
  text = text.substr(0, text.find(u','));
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char16_t c = text[text.size() - 1 - i];
    if (i % 4 == 3 ? c != u'.' : c < u'0' || c > u'9') return false;
  }
  return text.size() > 4 && text[0] >= u'1';
}

using Marks = TextColumns::Marks;

bool ReadNumber(String& text, Marks marks, double& out) {
  if (marks == Marks::CommasAndThousands && HasThousands(text)) std::erase(text, u'.');
  if (const std::size_t comma = marks == Marks::Points ? String::npos : text.find(u','); comma != String::npos)
    text[comma] = u'.';
  return ParseNumber(text, out);
}

bool AddText(String text, Marks marks, TextsOfColumn& out) {
  double number = 0;
  const bool isNumber = ReadNumber(text, marks, number);
  out.Add(text, number, isNumber);
  return isNumber;
}

// A column of a file that may have decimal commas. Its points stand between thousands when all of them can, and commas
// of the file, or two points in a number, show that it has no decimal points.
struct ColumnWithCommas {
  bool mayHaveCommas = false, mayHaveThousands = true;
  TextsOfColumn plain = {}, withThousands = {};
  bool haveThousands = false, haveOtherPoints = false, haveCommas = false;

  void Add(const String& text) {
    const bool isGrouped = HasThousands(text);
    AddText(text, Marks::Commas, plain);
    const bool isNumber = AddText(text, Marks::CommasAndThousands, withThousands);
    haveThousands = haveThousands || isGrouped;
    const bool hasTwoPoints = isGrouped && text.find(u'.') != text.rfind(u'.');
    haveCommas = haveCommas || (isNumber && (hasTwoPoints || text.find(u',') != text.npos));
    haveOtherPoints = haveOtherPoints || (isNumber && !isGrouped && text.find(u'.') != text.npos);
  }
};

}  // namespace

TextColumns::TextColumns(OGRLayer& layer, bool mayHaveCommas) {
  std::vector<ColumnWithCommas> columns(static_cast<std::size_t>(layer.GetLayerDefn()->GetFieldCount()),
                                        {.mayHaveCommas = mayHaveCommas});
  // Coordinates come from other programs than the numbers beside them, and degrees have no thousands.
  if (const std::optional<PointColumns> points = FindPointColumns(*layer.GetLayerDefn()))
    for (const int i : {points->x, points->y})
      columns[static_cast<std::size_t>(i)] = {.mayHaveCommas = mayHaveCommas || points->areDegrees,
                                              .mayHaveThousands = false};
  layer.ResetReading();
  while (const OGRFeatureUniquePtr feature{layer.GetNextFeature()})
    for (int i = 0; i < std::ssize(columns); ++i) {
      ColumnWithCommas& column = columns[static_cast<std::size_t>(i)];
      if ((column.plain.AreWords() && !column.mayHaveCommas) || !feature->IsFieldSetAndNotNull(i)) continue;
      const String text(Trim(FromTableText(feature->GetFieldAsString(i))));
      if (IsGap(text)) continue;
      if (column.mayHaveCommas) column.Add(text);
      else AddText(text, Marks::Points, column.plain);
    }
  const bool hasCommas = std::ranges::any_of(columns, &ColumnWithCommas::haveCommas);
  for (const ColumnWithCommas& column : columns) {
    const bool hasThousands = hasCommas && column.mayHaveThousands && column.haveThousands && !column.haveOtherPoints;
    const TextsOfColumn& texts = hasThousands ? column.withThousands : column.plain;
    m_types.push_back(texts.Type());
    m_marks.push_back(!column.mayHaveCommas || !texts.HoldNumbers() ? Marks::Points
                      : hasThousands                                ? Marks::CommasAndThousands
                                                                    : Marks::Commas);
  }
}

Variant TextColumns::ValueOf(int column, const char* text) const {
  String words = FromTableText(text);
  double number = 0;
  if (const Marks marks = m_marks[static_cast<std::size_t>(column)]; marks != Marks::Points) {
    String withPoint = words;
    if (ReadNumber(withPoint, marks, number)) words = std::move(withPoint);
  }
  switch (TypeOf(column)) {
    case toviFieldInteger: return ParseNumber(words, number) ? Variant(static_cast<std::int32_t>(number)) : Variant();
    case toviFieldDouble: return ParseNumber(words, number) ? Variant(number) : Variant();
    case toviFieldDate: return ParseDate(words, number) ? Variant::Date(number) : Variant();
    default: return words;
  }
}

String FindUnclearPoint(OGRLayer& layer, int column) {
  String example;
  bool hasPlain = false;
  layer.ResetReading();
  while (const OGRFeatureUniquePtr feature{layer.GetNextFeature()}) {
    const String text(Trim(FromTableText(feature->GetFieldAsString(column))));
    double number = 0;
    if (text.find(u',') != text.npos) return {};
    if (!ParseNumber(text, number)) continue;  // a word
    const bool hasPoint = text.find(u'.') != text.npos;
    if (hasPoint && !HasThousands(text)) return {};
    if (hasPoint && example.empty()) example = text;
    hasPlain = hasPlain || !hasPoint;
  }
  return hasPlain ? example : String();
}

}  // namespace tovi
