/*
 * Finds out from the texts of a column what it holds, and then converts them. Look tallies each
 * text as a number, a date or a time of day. When all texts are tallied, the static Settle
 * compares the columns, because one may show the decimal mark that another leaves open, and has
 * each one fix its mark, date form and type. Describe and ValueOf rest on these results, so they
 * must come last.
 */
#include "platform/host/tables/TextColumn.h"

#include <charconv>

#include "platform/host/tables/TableText.h"

namespace tovi {

// Reads numbers like -12.5, as most are, without a text for each. Codes like 007 are none, and neither are those that
// lose digits as numbers.
static bool ReadPlainNumber(std::string_view text, WrittenNumber& out) {
  constexpr std::size_t mostDigits = 15;
  const std::string_view digits = text.substr(text.starts_with('-'));
  const std::size_t whole = std::min(digits.find_first_not_of("0123456789"), digits.size());
  out.isWhole = whole == digits.size();
  if (whole == 0 || whole > mostDigits || (whole > 1 && digits[0] == '0') || (!out.isWhole && digits[whole] != '.'))
    return false;
  // Three digits behind one to three others can be thousands or decimals: "1.250" is open, but
  // "0.250", "12.50" and "1234.567" can only have a decimal point. The value is read as a decimal
  // in either case.
  const bool isOpen = whole <= 3 && digits[0] != '0' && digits.size() == whole + 4;
  if (!out.isWhole) (isOpen ? out.openMark : out.decimalMark) = u'.';
  const auto [end, error] =
      std::from_chars(text.data(), text.data() + text.size(), out.value, std::chars_format::fixed);
  // Number parsing stops at the first odd character, so "1.2.3" is only refused because its end
  // isn't reached.
  return error == std::errc() && end == text.data() + text.size();
}

void TextColumn::Take(const WrittenNumber& number, std::string_view text) {
  ++m_texts;
  ++m_numbers;
  // Numbers with an open mark may still turn out to be whole, so they don't rule out integers yet.
  m_areShortNumbers = m_areShortNumbers && (number.isWhole || number.openMark) && std::fabs(number.value) <= INT32_MAX;
  const bool hasComma = number.decimalMark == u',', isNegative = text.starts_with('-');
  const bool isClear = hasComma && (text.find("0,") == (isNegative ? 1 : 0) || text.find(",0") != text.npos);
  m_marks.Add({number.decimalMark == u'.', hasComma, isClear});
  // A zero says nothing about the usual size of the numbers, and would pull the least one down to
  // 0.
  if (number.isWhole && !number.openMark && number.value != 0) m_bare.Take(number.value);
  if (!number.openMark) return;
  // "1.250" may arrive as 1250 or as 1.25. Both are kept as 1.25, which HasThousands expects.
  m_opened.Take(number.isWhole ? number.value / 1000 : number.value);
  m_endsInZero = m_endsInZero || text.ends_with('0');
  if (m_openMark) return;
  m_openMark = number.openMark;
  m_open = text;
}

// Counts the ways in which a text can be read as a date. One that is valid in a single order of
// day and month tips the balance between the two counts, while one without such a question adds to
// both and leaves it even. Times of day are only tried if no date fits.
void TextColumn::TakeDate(const String& text) {
  if (text.find_first_of(u"0123456789") == text.npos) return;
  constexpr double oldest = -328716;  // in the year 1000: "5-3-1" counts parts
  double date = 0;
  const auto isDate = [&](const String& spaced) { return ParseDate(spaced, date) && date >= oldest; };
  const String dayFirst = DateWithYearBehind(text, false), monthFirst = DateWithYearBehind(text, true);
  const bool isClear = dayFirst.empty() && isDate(SpacedDate(text));
  const bool isDayFirst = isClear || isDate(dayFirst), isMonthFirst = isClear || isDate(monthFirst);
  const bool isClock = !isDayFirst && !isMonthFirst && ParseDate(SpacedDate(text, clockForm), date);
  m_daysFirst += isDayFirst;
  m_monthsFirst += isMonthFirst;
  m_dates += isDayFirst || isMonthFirst;
  m_clocks += isClock;
  // Digits and colons that are no time of day, like "1:75", keep Settle from choosing the clock
  // form for the column.
  m_haveRatios |= !isClock && text.find(u':') != text.npos && text.find_first_not_of(u"0123456789:") == text.npos;
  const auto keepShortest = [&](String& kept) {
    if (kept.empty() || text.size() < kept.size()) kept = text;
  };
  if (isDayFirst || isMonthFirst || m_haveTimes) keepShortest(m_date);
  else if (!isClock && m_noDate.empty()) m_noDate = text;
  if (isDayFirst && isMonthFirst && dayFirst != monthFirst) keepShortest(m_openDate);
}

void TextColumn::Look(std::string_view text) {
  if (HoldsWords()) return;
  WrittenNumber plain;
  if (!m_haveTimes && ReadPlainNumber(text, plain)) {
    Take(plain, text);
    // Eight digits that start with 1 or 2, like 20240131, may be a date as well as a number, and
    // are counted as both.
    if (plain.isWhole && plain.value > 1e7 && plain.value < 3e7 && MayBeDates()) TakeDate(FromTableText(text));
    return;
  }
  const String words(Trim(FromTableText(text)));
  // Gaps count nowhere, so they don't keep a column from being all numbers or all dates.
  if (IsGap(words)) return;
  m_isGarbled = m_isGarbled || IsGarbled(words);
  // One text that is no time in digits ends this for good. The texts before it went through the
  // tallies below as well, so the column can still become one of numbers.
  m_haveTimes = m_haveTimes && TimeInDigits(words);
  const std::optional<WrittenNumber> number = ReadWrittenNumber(words);
  const TextView digits = TextView(words).substr(words.starts_with(u'-') || words.starts_with(u'+'));
  const auto hasOnly = [&](TextView any) { return digits.find_first_not_of(any) == digits.npos; };
  const bool hasZeros = digits.size() > 1 && digits[0] == u'0' && IsDigit(digits[1]);
  // Codes like 1E5, a part of area 1, stay texts, and so do long identifiers, which lose their last digits as numbers.
  constexpr double mostExact = 1ll << 53;
  if (number) Take(*number, text);
  else ++m_texts;
  m_haveLists = m_haveLists || (!number && digits.find(u',') != digits.npos && hasOnly(u"0123456789+-., "));
  // A code like 007 ends this, but was still counted in m_numbers by Take.
  m_areNumbers =
      m_areNumbers && number && !hasZeros &&
      !(hasOnly(u"0123456789E") && (digits.find(u'E') != digits.npos || std::fabs(number->value) > mostExact));
  if (MayBeDates()) TakeDate(words);
}

void TextColumn::Settle(char16_t decimalMark) {
  m_isUnclear = m_openMark && !decimalMark;
  // "850" beside "1.250" ends in zero and differs in size, so the point separates thousands and
  // the comma becomes the mark. Without thousands, the open mark itself is the decimal one. If
  // there is no open mark either, the comma results, and undecided dates then have their day
  // first.
  m_decimalMark = decimalMark ? decimalMark : HasThousands() == (m_openMark == u'.') ? u',' : u'.';
  // Months come first only in America, where dates have slashes and numbers points.
  const bool mayBeAmerican = m_decimalMark == u'.' && m_openDate.find(u'/') != String::npos;
  const bool isMonthFirst = m_monthsFirst > m_daysFirst || (m_monthsFirst == m_daysFirst && mayBeAmerican);
  // Only a month that is put first without proof is worth a warning.
  m_isOpenDate = isMonthFirst && m_monthsFirst == m_daysFirst;
  if (2 * m_clocks > m_texts && !m_haveRatios) m_dateForm = clockForm;
  else if (2 * m_dates > m_texts || m_haveTimes) m_dateForm = FormOfDate(m_date, isMonthFirst);
  // Codes like 04.06.01 look like days, too, but none of them shows which number is the month.
  const bool haveShortYears = m_dateForm.ends_with(u'Y');
  if (haveShortYears && m_monthsFirst == m_daysFirst) m_dateForm.clear();
  // If the open mark is the decimal one, "1.250" is 1.25 and needs a double; otherwise it is 1250
  // and fits an integer.
  const bool hasAny = m_texts > 0, areShort = m_areShortNumbers && (!m_openMark || m_openMark != m_decimalMark);
  m_haveTimes = m_haveTimes && hasAny;
  if (hasAny && m_areNumbers && !m_haveTimes) m_type = areShort ? toviFieldInteger : toviFieldDouble;
  else if (m_haveTimes || (hasAny && m_dates == m_texts && !haveShortYears)) m_type = toviFieldDate;
}

void TextColumn::Describe(Field& field) const {
  if (field.doubt.empty()) field.doubt = Doubt(field.name);
  field.dateForm = m_dateForm;
}

// Returns the first doubt that applies, or an empty text. The last one needs m_open, which is set
// whenever m_isUnclear is.
String TextColumn::Doubt(TextView name) const {
  if (m_isGarbled)
    return u"The texts of the table are in another encoding. iconv -t UTF-8 -f CP874 makes Thai ones readable.";
  if (!m_dateForm.empty() && m_isOpenDate)
    return FormatString(u"%s in the field %s counts as %s. If it means %s, write the dates like that.", m_openDate,
                        name, DateWithYearBehind(m_openDate, true), DateWithYearBehind(m_openDate, false));
  if (!m_dateForm.empty() && !m_noDate.empty() && !m_haveTimes)
    return FormatString(u"The field %s has texts like \"%s\", which are no dates or times.", name, m_noDate);
  if (!m_isUnclear) return {};
  const String open = FromTableText(m_open);
  const auto meaning = [&](char16_t mark) { return NumberToText(ReadWrittenNumber(open, mark)->value); };
  // If "1.250" counts as 1.25, the reader is told to leave out the points to get 1250. If it
  // counts as 1250, "1.2500" is suggested, since four digits can't be a group of thousands.
  return FormatString(u"%s in the field %s counts as %s. If it means %s, write %s.", open, name, meaning(m_decimalMark),
                      meaning(m_decimalMark == u'.' ? u',' : u'.'),
                      m_decimalMark == m_openMark
                          ? FormatString(u"the field without such %s", m_openMark == u'.' ? u"points" : u"commas")
                          : open + u'0');
}

// Empty for a missing number or date. Texts stay as they were written. Only among numbers, those that others would read
// as a thousandth, or as a thousand times as much, are plain ones.
Variant TextColumn::ValueOf(std::string_view text) const {
  // The cast relies on Look having seen the text, as Take rules out integers for larger numbers.
  const auto asNumber = [&](double number) {
    return m_type == toviFieldInteger ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
  };
  WrittenNumber plain;
  const bool areNumbers = m_type == toviFieldInteger || m_type == toviFieldDouble;
  // The quick reading takes "1.250" as 1.25, which only holds if the point is the decimal mark.
  if (areNumbers && ReadPlainNumber(text, plain) && (!plain.openMark || m_decimalMark == u'.'))
    return asNumber(plain.value);
  String words = FromTableText(text);
  if (m_haveTimes) {
    const std::optional<double> time = TimeInDigits(words);
    return time ? Variant::Date(*time) : Variant();
  }
  if (double date = 0; m_type == toviFieldDate)
    return ParseDate(SpacedDate(words, m_dateForm), date) ? Variant::Date(date) : Variant();
  // In a text column that is mostly numbers with decimal commas, "1.250" becomes "1250". Lists
  // like "1,2,3" anywhere in the column prevent this.
  const bool mayMislead = m_decimalMark == u',' && 2 * m_numbers > m_texts && !m_haveLists;
  if (!areNumbers && !mayMislead) return words;
  const std::optional<WrittenNumber> number = ReadWrittenNumber(words, m_decimalMark);
  if (areNumbers) return number ? asNumber(number->value) : Variant();
  return number && number->openMark ? Variant(NumberToText(number->value)) : Variant(words);
}

void TextColumn::Settle(std::span<TextColumn> columns, const std::optional<PointColumns>& points, char separator) {
  const auto isPlace = [&](std::size_t column) {
    return points && (static_cast<int>(column) == points->x || static_cast<int>(column) == points->y);
  };
  DecimalMarks ofPlaces, ofOthers;
  // Only columns made up of numbers are evidence. Where cells may hold real numbers, their points
  // prove nothing about the texts, so such a column counts only if it shows commas alone.
  for (std::size_t i = 0; i < columns.size(); ++i)
    if (const TextColumn& column = columns[i]; column.m_areNumbers && column.m_numbers > 0)
      if (column.m_cells == Cells::Texts || column.m_marks.Only() == u',')
        (isPlace(i) ? ofPlaces : ofOthers).Add(column.m_marks);
  ofOthers.hasComma = ofOthers.hasComma || ofPlaces.hasComma;  // as only offices' programs write them
  const auto markBeside = [&](const TextColumn& column) -> char16_t {
    // Commas are rare in numbers between commas, and cells of numbers have points.
    const bool isFromProgram = separator == ',' || separator == ' ';
    if (ofOthers.hasPoint || ofOthers.hasComma) {
      const char16_t shown = ofOthers.Only();
      const bool mayBeLists = shown == u',' && !ofOthers.hasClearComma && !ofPlaces.hasComma && separator != ';';
      // If the commas seen may just be lists, a column like "1.250" stays undecided, which leads
      // to a doubt for the user.
      return mayBeLists && column.m_openMark == u'.' && !column.HasThousands() ? u'\0' : shown;
    }
    // Coordinates may come from other programs than what is beside them.
    const bool mayBe = ofPlaces.hasPoint || (separator == ofDatabase && column.m_openMark == u'.');
    return isFromProgram || (mayBe && !column.HasThousands()) ? u'.' : u'\0';
  };
  // The strongest evidence comes first: the kind of cells, then degrees, then marks the column or
  // the coordinates show, and last the other columns. In degrees an open mark must be decimal, as
  // 52.520 would otherwise be 52520.
  for (std::size_t i = 0; i < columns.size(); ++i) {
    TextColumn& column = columns[i];
    const bool mayBeCells = column.m_cells == Cells::Both && column.m_openMark == u'.' && !column.m_endsInZero;
    if (column.m_cells == Cells::Numbers || mayBeCells) column.Settle(u'.');
    else if (isPlace(i) && points->areDegrees) column.Settle(column.m_openMark);
    else if (const char16_t shown = (isPlace(i) ? ofPlaces : column.m_marks).Only()) column.Settle(shown);
    else column.Settle(markBeside(column));
  }
}

}  // namespace tovi
