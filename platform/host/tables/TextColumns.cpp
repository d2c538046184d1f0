/*
 * Learns from the rows of a table which type each column has and what its commas and points mean,
 * then turns single texts into values by that. The constructor reads the layer once and passes
 * texts through AddText, which rewrites marks where needed and lets TextsOfColumn narrow down what
 * a column can still be. Columns that may have commas are read in two ways at once, as only the
 * end of the file tells which one holds. Marks are then settled across columns. ValueOf rewrites
 * numbers with the same ReadNumber, so it sees what the constructor saw.
 */
#include "platform/host/tables/TextColumns.h"

#include <algorithm>

#include "platform/host/gdal/PointColumns.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/TableText.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

// What can still be said of all texts of a column.
struct TextsOfColumn {
  // The first three can only turn false, so a column without texts would still pass for numbers
  // and dates; areThere tells it apart.
  bool areShortNumbers = true, areNumbers = true, areDates = true, areThere = false;
  bool haveLists = false;  // "1,2,3"
  std::int64_t texts = 0, numbers = 0;

  bool AreWords() const { return !areNumbers && !areDates; }
  // Whether a few words stand among numbers, which are still read as such.
  bool HoldNumbers() const { return 2 * numbers > texts && !haveLists; }
  void Add(TextView text, double number, bool isNumber) {
    constexpr double mostExact = 1ll << 53;  // longer ones are identifiers, which lose their last digits as numbers
    const TextView digits = text.substr(text.starts_with(u'-') || text.starts_with(u'+'));
    // Codes such as "007" and "-012" must not become numbers, while "0" and "0.5" may, as no digit
    // follows their zero.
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
    // "12.0" is not whole and so makes a column of doubles. The clamp keeps the cast defined for
    // huge numbers, and 2^53 is still too large for 32 bits.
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

// Whether marks stand between thousands, as the points in "1.250" or "1.250.000,5": counted from the end, before each
// third digit.
bool HasThousands(TextView text, char16_t mark = u'.', char16_t decimalMark = u',') {
  if (text.starts_with(u'-') || text.starts_with(u'+')) text.remove_prefix(1);
  text = text.substr(0, text.find(decimalMark));
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char16_t c = text[text.size() - 1 - i];
    // In "1.250.000" the points stand at i = 3 and 7; "12.50" fails at i = 2, where a digit has to
    // be.
    if (i % 4 == 3 ? c != mark : c < u'0' || c > u'9') return false;
  }
  // More than four characters mean that at least one mark was met. "0.125" has the same pattern,
  // but its leading zero shows a decimal mark.
  return text.size() > 4 && text[0] >= u'1';
}

using Marks = TextColumns::Marks;

bool ReadNumber(String& text, Marks marks, double& out) {
  // Points have to go while the comma still marks the decimals: "1.250,5" becomes "1250,5" and
  // then "1250.5". The text may be changed even when it is no number, so callers pass a copy.
  if (marks == Marks::CommasAndThousands && HasThousands(text)) std::erase(text, u'.');
  if (const std::size_t comma = marks == Marks::Points ? String::npos : text.find(u','); comma != String::npos)
    text[comma] = u'.';
  return ParseNumber(text, out);
}

bool AddText(const String& text, Marks marks, TextsOfColumn& out) {
  double number = 0;
  bool isNumber = false;
  if (marks == Marks::Points || text.find_first_of(u".,") == text.npos) {
    isNumber = ParseNumber(text, number);
    out.Add(text, number, isNumber);
  } else {
    String withPoint = text;
    isNumber = ReadNumber(withPoint, marks, number);
    // Judges the rewritten text, so "1.250" read with thousands arrives as "1250" and still allows
    // a column of integers.
    out.Add(withPoint, number, isNumber);
  }
  return isNumber;
}

// A column of a file that may have decimal commas. Its points stand between thousands when all of them can, and commas
// of the file, or two points in a number, show that it has no decimal points.
struct ColumnWithCommas {
  bool mayHaveCommas = false, mayHaveThousands = true;
  TextsOfColumn plain = {}, withThousands = {};
  bool haveThousands = false, haveOtherPoints = false, haveCommas = false;
  // The first numbers like "4.573" and "12,400", whose marks could be decimal ones or stand between thousands, and
  // whether others tell what the marks are.
  String point = {}, comma = {};
  bool haveWhole = false, haveAnyComma = false, showDecimalCommas = false, showDecimalPoints = false;

  void Add(const String& text) {
    const bool isGrouped = HasThousands(text), hasPoint = text.find(u'.') != text.npos;
    const bool hasComma = text.find(u',') != text.npos;
    AddText(text, Marks::Commas, plain);
    const bool isNumber = AddText(text, Marks::CommasAndThousands, withThousands);
    haveThousands = haveThousands || isGrouped;
    const bool hasTwoPoints = isGrouped && text.find(u'.') != text.rfind(u'.');
    haveCommas = haveCommas || (isNumber && (hasTwoPoints || hasComma));
    haveOtherPoints = haveOtherPoints || (isNumber && !isGrouped && hasPoint);

    const bool isGroupedByCommas = hasComma && HasThousands(text, u',', u'.');
    if (isNumber && isGrouped && !hasTwoPoints && !hasComma && point.empty()) point = text;
    if (isNumber && isGroupedByCommas && comma.empty()) comma = text;
    haveWhole = haveWhole || (isNumber && !hasPoint && !hasComma);
    haveAnyComma = haveAnyComma || hasComma;
    // "3,5", "0,125" and "1.250,5" settle it; "12,400" does not, since its comma could also part
    // thousands.
    showDecimalCommas = showDecimalCommas || (isNumber && (hasTwoPoints || (hasComma && !isGroupedByCommas)));
    showDecimalPoints = haveOtherPoints || showDecimalPoints || (!isNumber && isGroupedByCommas);  // "1,234.5"
  }
};

// What users have to know of a column's numbers, given what all columns show.
String FindDoubt(const ColumnWithCommas& column, bool hasThousands, bool showDecimalCommas, bool hasOtherMarks) {
  const auto tell = [](TextView number, const char16_t* mark) {
    return FormatString(
        u"%s counts as a number with a decimal %s. If its %s stands between thousands, write the numbers of the field "
        u"without %ss.",
        number, mark, mark, mark);
  };
  // With "950" and "12,400" in a column, the latter is read as 12.4 though it may mean 12400. A
  // certain decimal comma anywhere in the table removes this doubt, unless some column shows
  // decimal points.
  const bool isCommaUnclear = hasOtherMarks || (column.haveWhole && !showDecimalCommas);
  if (!column.comma.empty() && column.plain.HoldNumbers() && !column.showDecimalCommas && isCommaUnclear)
    return tell(column.comma, u"comma");
  if (column.point.empty()) return {};
  if (hasThousands && !showDecimalCommas)
    return FormatString(
        u"%s counts as a number with a point between thousands. If its point is a decimal one, put tabs between the "
        u"columns of the table.",
        column.point);
  // Here "4.573" beside "950" is read as a decimal number. A comma or a number like "12.5" in the
  // same column ends the doubt.
  const bool isPointUnclear = !hasThousands && column.haveWhole && !column.haveAnyComma && !column.haveOtherPoints;
  return isPointUnclear ? tell(column.point, u"point") : String();
}

}  // namespace

bool IsFieldOfTimes(TextView name) { return EqualNoCase(name, c_name_StdTime) || EqualNoCase(name, u"StdTime_Max"); }

TextColumns::TextColumns(OGRLayer& layer, bool mayHaveCommas) {
  OGRFeatureDefn& definition = *layer.GetLayerDefn();
  std::vector<ColumnWithCommas> columns(static_cast<std::size_t>(definition.GetFieldCount()),
                                        {.mayHaveCommas = mayHaveCommas});
  // Coordinates come from other programs than the numbers beside them, and degrees have no thousands.
  if (const std::optional<PointColumns> points = FindPointColumns(definition))
    for (const int i : {points->x, points->y})
      columns[static_cast<std::size_t>(i)] = {.mayHaveCommas = mayHaveCommas || points->areDegrees,
                                              .mayHaveThousands = false};
  // The name only proposes a column of times; a text without a time in digits withdraws that
  // below, and so does a lack of texts.
  for (int i = 0; i < definition.GetFieldCount(); ++i)
    m_haveTimes.push_back(IsFieldOfTimes(FromTableText(definition.GetFieldDefn(i)->GetNameRef())));
  // The loop reads the layer to its end, so whoever wants its rows afterwards has to reset it
  // again.
  layer.ResetReading();
  while (const OGRFeatureUniquePtr feature{layer.GetNextFeature()})
    for (std::size_t i = 0; i < columns.size(); ++i) {
      ColumnWithCommas& column = columns[i];
      const int place = static_cast<int>(i);
      // Once numbers and dates are both ruled out, more texts cannot change the type. Columns with
      // commas go on, as HoldNumbers needs counts over all texts, and so do columns of times,
      // whose rows all have to fit.
      const bool isKnown = column.plain.AreWords() && !column.mayHaveCommas && !m_haveTimes[i];
      if (isKnown || !feature->IsFieldSetAndNotNull(place)) continue;
      const String text(Trim(FromTableText(feature->GetFieldAsString(place))));
      // Gaps neither spoil a column of numbers nor weigh in the counts of HoldNumbers.
      if (IsGap(text)) continue;
      if (m_haveTimes[i]) m_haveTimes[i] = TimeInDigits(text).has_value();
      if (column.mayHaveCommas) column.Add(text);
      else AddText(text, Marks::Points, column.plain);
    }
  const bool hasCommas = std::ranges::any_of(columns, &ColumnWithCommas::haveCommas);
  const bool showDecimalCommas = std::ranges::any_of(columns, &ColumnWithCommas::showDecimalCommas);
  // In a table with both, "12,400" can be either number.
  const bool hasOtherMarks = std::ranges::any_of(columns, [&](const ColumnWithCommas& column) {
    return column.showDecimalPoints || (!showDecimalCommas && !column.point.empty());
  });
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const ColumnWithCommas& column = columns[i];
    // "3,5" in one column is enough to read "4.573" in another as 4573, unless that other column
    // also has a number like "12.5", whose point cannot stand between thousands.
    const bool hasThousands = hasCommas && column.mayHaveThousands && column.haveThousands && !column.haveOtherPoints;
    const TextsOfColumn& texts = hasThousands ? column.withThousands : column.plain;
    m_types.push_back(texts.Type());
    // A column of type text can keep its commas here: two numbers and a word give 4 > 3, so
    // ValueOf still rewrites the numbers. One number and one word give 2 > 2, which fails, and the
    // texts stay as written.
    m_marks.push_back(!column.mayHaveCommas || !texts.HoldNumbers() ? Marks::Points
                      : hasThousands                                ? Marks::CommasAndThousands
                                                                    : Marks::Commas);
    m_haveTimes[i] = m_haveTimes[i] && texts.areThere;
    // Asks the parameter and not the column's flag, so degrees that may have commas on their own
    // account raise no doubts in other files.
    m_doubts.push_back(mayHaveCommas ? FindDoubt(column, hasThousands, showDecimalCommas, hasOtherMarks) : String());
  }
}

Variant TextColumns::ValueOf(int column, const char* text) const {
  String words = FromTableText(text);
  double number = 0;
  if (const Marks marks = m_marks[static_cast<std::size_t>(column)]; marks != Marks::Points) {
    String withPoint = words;
    // Only a text that reads as a number is replaced, so commas and points within words stay.
    if (ReadNumber(withPoint, marks, number)) words = std::move(withPoint);
  }
  switch (TypeOf(column)) {
    // The cast fits because the type is integer only if each text that the constructor judged lay
    // within 32 bits. A text that does not parse gives an empty value.
    case toviFieldInteger: return ParseNumber(words, number) ? Variant(static_cast<std::int32_t>(number)) : Variant();
    case toviFieldDouble: return ParseNumber(words, number) ? Variant(number) : Variant();
    case toviFieldDate: return ParseDate(words, number) ? Variant::Date(number) : Variant();
    default: return words;
  }
}

}  // namespace tovi
