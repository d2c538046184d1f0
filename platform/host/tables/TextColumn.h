// Columns of texts: whether they hold numbers, dates or times of day, and how these are written.
#pragma once

#include "platform/host/gdal/PointColumns.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/Fields.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {

// Which decimal marks the numbers of a column show, or those of a whole table.
struct DecimalMarks {
  bool hasPoint = false, hasComma = false;
  bool hasClearComma = false;  // as in "0,5" and "3,05": lists like "4,3" have no such numbers

  void Add(const DecimalMarks& other) {
    hasPoint = hasPoint || other.hasPoint;
    hasComma = hasComma || other.hasComma;
    hasClearComma = hasClearComma || other.hasClearComma;
  }
  char16_t Only() const { return hasPoint == hasComma ? 0 : hasPoint ? u'.' : u','; }
};

// The least and the greatest size of some numbers.
struct Sizes {
  double least = std::numeric_limits<double>::infinity(), greatest = 0;

  void Take(double number) {
    least = std::min(least, std::fabs(number));
    greatest = std::max(greatest, std::fabs(number));
  }
};

// What a column's cells hold in a spreadsheet. Numbers among them have points, whatever the texts show.
enum class Cells { Texts, Numbers, Both };

// What a column holds: numbers or dates where all texts are such, apart from marks for missing values. Numbers with
// leading zeros are codes, whose zeros count, and so is 1E5. Where most texts are dates or times of day, they stay
// texts, and filters read them in the column's form.
class TextColumn {
 public:
  explicit TextColumn(bool mayHaveTimes, Cells cells = Cells::Texts) : m_haveTimes(mayHaveTimes), m_cells(cells) {}

  void Look(std::string_view text);
  // Whether further texts would change nothing.
  bool HoldsWords() const { return m_texts > enoughWords && m_numbers == 0 && !m_haveTimes && !MayBeDates(); }
  bool HaveTimes() const { return m_haveTimes; }
  // Once all texts have been looked at. Numbers of a table have one decimal mark. Columns tell it that hold nothing
  // else, as words may be lists like "2,5". The separator is what stands between the values of a row, or one of these.
  static constexpr char ofSpreadsheet = 0, ofDatabase = 1;
  static void Settle(std::span<TextColumn> columns, const std::optional<PointColumns>& points, char separator);
  // With the decimal mark of numbers like "1.250"; 0 where nothing tells it.
  void Settle(char16_t decimalMark);
  void KeepTexts() { m_type = toviFieldText; }  // whose field has that type
  toviFieldType Type() const { return m_type; }
  void Describe(Field& field) const;  // tells how its texts are written
  Variant ValueOf(std::string_view text) const;

 private:
  // People who write "850" and "1.250" have points between thousands: a decimal one would give "1.25", or "850.000".
  // Numbers of one size, like "803" and "799.250", may just lack their zeros.
  bool HasThousands() const {
    const bool areAlike = m_bare.least > m_opened.least / 2 && m_bare.greatest < m_opened.greatest * 2;
    return m_bare.greatest > 0 && m_endsInZero && !areAlike;
  }
  void Take(const WrittenNumber& number, std::string_view text);
  void TakeDate(const String& text);
  String Doubt(TextView name) const;
  bool MayBeDates() const { return m_texts <= enoughWords || 2 * std::max(m_dates, m_clocks) > m_texts; }

  static constexpr std::int64_t enoughWords = 1000;
  bool m_haveTimes;  // years or dates in digits, in a column of times, whose numbers else are days
  Cells m_cells;
  bool m_areNumbers = true, m_areShortNumbers = true, m_haveLists = false;     // lists like "1,2,3"
  std::int64_t m_dates = 0, m_daysFirst = 0, m_monthsFirst = 0, m_clocks = 0;  // how many texts can be read so
  String m_date, m_openDate, m_noDate;  // the shortest one, the shortest that may have its month first, and a wrong one
  String m_dateForm;                    // see Field
  bool m_isOpenDate = false, m_isGarbled = false, m_haveRatios = false;  // like "1:75", which is no time of day
  std::int64_t m_texts = 0, m_numbers = 0;
  DecimalMarks m_marks;
  char16_t m_openMark = 0, m_decimalMark = u'.';
  std::string m_open;         // the first number with an open mark
  Sizes m_bare, m_opened;     // of numbers without marks, and of those with open ones, as if these were decimal
  bool m_endsInZero = false;  // a number with an open mark
  bool m_isUnclear = false;
  toviFieldType m_type = toviFieldText;
};

}  // namespace tovi
