#include "platform/host/tables/TextTable.h"

#include <cpl_string.h>
#include <ogrsf_frmts.h>

#include <algorithm>
#include <charconv>

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/TableText.h"
#include "platform/host/tables/TextRows.h"

namespace tovi {
namespace {

// Reads numbers like -12.5, as most are, without a text for each. Codes like 007 are none, and neither are those that
// lose digits as numbers.
bool ReadPlainNumber(std::string_view text, WrittenNumber& out) {
  constexpr std::size_t mostDigits = 15;
  const std::string_view digits = text.substr(text.starts_with('-'));
  const std::size_t whole = std::min(digits.find_first_not_of("0123456789"), digits.size());
  out.isWhole = whole == digits.size();
  if (whole == 0 || whole > mostDigits || (whole > 1 && digits[0] == '0') || (!out.isWhole && digits[whole] != '.'))
    return false;
  const bool isOpen = whole <= 3 && digits[0] != '0' && digits.size() == whole + 4;
  if (!out.isWhole) (isOpen ? out.openMark : out.decimalMark) = u'.';
  const auto [end, error] =
      std::from_chars(text.data(), text.data() + text.size(), out.value, std::chars_format::fixed);
  return error == std::errc() && end == text.data() + text.size();
}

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

// What a column holds: numbers or dates where all texts are such, apart from marks for missing values. Numbers with
// leading zeros are codes, whose zeros count, and so is 1E5.
class Column {
 public:
  explicit Column(bool mayHaveTimes) : m_haveTimes(mayHaveTimes) {}

  void Look(std::string_view text);
  const DecimalMarks& Marks() const { return m_marks; }
  bool HoldsOnlyNumbers() const { return m_areNumbers && m_numbers > 0; }
  // People who write "850" and "1.250" have points between thousands: a decimal one would give "1.25", or "850.000".
  // Numbers of one size, like "803" and "799.250", may just lack their zeros.
  bool HasThousands() const {
    const bool areAlike = m_bare.least > m_opened.least / 2 && m_bare.greatest < m_opened.greatest * 2;
    return m_bare.greatest > 0 && m_endsInZero && !areAlike;
  }
  char16_t OpenMark() const { return m_openMark; }
  bool EndsInZero() const { return m_endsInZero; }  // a number with an open mark
  // With the decimal mark of numbers like "1.250"; 0 where nothing tells it.
  void Settle(char16_t decimalMark);
  toviFieldType Type() const { return m_type; }
  WrittenColumn AsWritten(TextView name) const;
  Variant ValueOf(std::string_view text) const;

 private:
  void Take(const WrittenNumber& number, std::string_view text);
  void TakeDate(const String& text);
  String Doubt(TextView name) const;
  bool MayBeDates() const { return m_areDates || m_areDaysFirst || m_areMonthsFirst; }
  bool ReadDate(TextView text, double& date) const {
    return ParseDate(m_areDates ? SpacedDate(text) : DateWithYearBehind(text, m_areMonthsFirst), date);
  }

  bool m_haveTimes;  // years or dates in digits, in a column of times, whose numbers else are days
  bool m_areNumbers = true, m_areShortNumbers = true, m_haveLists = false;  // lists like "1,2,3"
  bool m_areDates = true, m_areDaysFirst = true, m_areMonthsFirst = true;
  String m_date;  // the shortest one
  std::int64_t m_texts = 0, m_numbers = 0;
  DecimalMarks m_marks;
  char16_t m_openMark = 0, m_decimalMark = u'.';
  std::string m_open;      // the first number with an open mark
  Sizes m_bare, m_opened;  // of numbers without marks, and of those with open ones, as if these were decimal
  bool m_endsInZero = false, m_isUnclear = false;
  toviFieldType m_type = toviFieldText;
};

void Column::Take(const WrittenNumber& number, std::string_view text) {
  ++m_texts;
  ++m_numbers;
  m_areShortNumbers = m_areShortNumbers && (number.isWhole || number.openMark) && std::fabs(number.value) <= INT32_MAX;
  const bool hasComma = number.decimalMark == u',', isNegative = text.starts_with('-');
  const bool isClear = hasComma && (text.find("0,") == (isNegative ? 1 : 0) || text.find(",0") != text.npos);
  m_marks.Add({number.decimalMark == u'.', hasComma, isClear});
  if (number.isWhole && !number.openMark && number.value != 0) m_bare.Take(number.value);
  if (!number.openMark) return;
  m_opened.Take(number.isWhole ? number.value / 1000 : number.value);
  m_endsInZero = m_endsInZero || text.ends_with('0');
  if (m_openMark) return;
  m_openMark = number.openMark;
  m_open = text;
}

void Column::TakeDate(const String& text) {
  double date = 0;
  m_areDates = m_areDates && ParseDate(SpacedDate(text), date);
  m_areDaysFirst = m_areDaysFirst && ParseDate(DateWithYearBehind(text, false), date);
  m_areMonthsFirst = m_areMonthsFirst && ParseDate(DateWithYearBehind(text, true), date);
  if (m_date.empty() || text.size() < m_date.size()) m_date = text;
}

void Column::Look(std::string_view text) {
  constexpr std::int64_t enoughWords = 1000;
  if (m_texts > enoughWords && m_numbers == 0 && !m_haveTimes && !MayBeDates()) return;
  WrittenNumber plain;
  if (!m_haveTimes && ReadPlainNumber(text, plain)) {
    Take(plain, text);
    m_areDates = m_areDaysFirst = m_areMonthsFirst = false;
    return;
  }
  const String words(Trim(FromTableText(text)));
  if (IsGap(words)) return;
  m_haveTimes = m_haveTimes && TimeInDigits(words);
  const std::optional<WrittenNumber> number = ReadWrittenNumber(words);
  const TextView digits = TextView(words).substr(words.starts_with(u'-') || words.starts_with(u'+'));
  const auto hasOnly = [&](TextView any) { return digits.find_first_not_of(any) == digits.npos; };
  const bool hasZeros = digits.size() > 1 && digits[0] == u'0' && digits[1] >= u'0' && digits[1] <= u'9';
  // "1E5" is a part of area 1. Programs write such a number as 1E+05 or 1e5.
  const bool hasLetter = digits.find(u'E') != digits.npos && hasOnly(u"0123456789E");
  constexpr double mostExact = 1ll << 53;  // longer ones are identifiers, which lose their last digits as numbers
  if (number) Take(*number, text);
  else ++m_texts;
  m_haveLists = m_haveLists || (!number && digits.find(u',') != digits.npos && hasOnly(u"0123456789+-., "));
  m_areNumbers = m_areNumbers && number && !hasZeros && !hasLetter &&
                 !(hasOnly(u"0123456789") && std::fabs(number->value) > mostExact);
  if (MayBeDates()) TakeDate(words);
}

void Column::Settle(char16_t decimalMark) {
  m_isUnclear = m_openMark && !decimalMark;
  m_decimalMark = decimalMark ? decimalMark : HasThousands() == (m_openMark == u'.') ? u',' : u'.';
  // Months come first only in America, where dates have slashes and numbers points.
  if (m_areDaysFirst && (m_decimalMark == u',' || m_date.find(u'/') == String::npos)) m_areMonthsFirst = false;
  const bool hasAny = m_texts > 0, areShort = m_areShortNumbers && (!m_openMark || m_openMark != m_decimalMark);
  m_haveTimes = m_haveTimes && hasAny;
  if (hasAny && m_areNumbers) m_type = areShort ? toviFieldInteger : toviFieldDouble;
  else if (hasAny && MayBeDates()) m_type = toviFieldDate;
  if (m_haveTimes) m_type = toviFieldDate;
}

WrittenColumn Column::AsWritten(TextView name) const {
  return {Doubt(name), m_type == toviFieldDate ? FormOfDate(m_date, m_areMonthsFirst) : String()};
}

String Column::Doubt(TextView name) const {
  if (m_type == toviFieldDate && !m_areDates && m_areDaysFirst && m_areMonthsFirst)
    return FormatString(u"%s in the field %s counts as %s. If it means %s, write the dates like that.", m_date, name,
                        DateWithYearBehind(m_date, true), DateWithYearBehind(m_date, false));
  if (!m_isUnclear) return {};
  const String open = FromTableText(m_open);
  const auto meaning = [&](char16_t mark) { return NumberToText(ReadWrittenNumber(open, mark)->value); };
  return FormatString(u"%s in the field %s counts as %s. If it means %s, write %s.", open, name, meaning(m_decimalMark),
                      meaning(m_decimalMark == u'.' ? u',' : u'.'),
                      m_decimalMark == m_openMark
                          ? FormatString(u"the field without such %s", m_openMark == u'.' ? u"points" : u"commas")
                          : open + u'0');
}

// Empty for a missing number or date. Texts stay as they were written. Only where words stand among numbers, those of
// these that others would read as a thousandth are plain ones.
Variant Column::ValueOf(std::string_view text) const {
  const auto asNumber = [&](double number) {
    return m_type == toviFieldInteger ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
  };
  WrittenNumber plain;
  const bool areNumbers = m_type == toviFieldInteger || m_type == toviFieldDouble;
  if (areNumbers && ReadPlainNumber(text, plain) && (!plain.openMark || m_decimalMark == u'.'))
    return asNumber(plain.value);
  String words = FromTableText(text);
  if (m_haveTimes) {
    const std::optional<double> time = TimeInDigits(words);
    return time ? Variant::Date(*time) : Variant();
  }
  if (double date = 0; m_type == toviFieldDate) return ReadDate(Trim(words), date) ? Variant::Date(date) : Variant();
  const bool mayMislead = m_decimalMark == u',' && 2 * m_numbers > m_texts && !m_haveLists;
  if (!areNumbers && !mayMislead) return words;
  const std::optional<WrittenNumber> number = ReadWrittenNumber(words, m_decimalMark);
  if (areNumbers) return number ? asNumber(number->value) : Variant();
  return number && number->openMark ? Variant(NumberToText(number->value)) : Variant(words);
}

CPLStringList LinesBeside(const std::string& file, const char* extension) {
  const std::string beside = CPLResetExtension(file.c_str(), extension);
  VSIStatBufL state;
  return CPLStringList(VSIStatL(beside.c_str(), &state) == 0 ? CSLLoad(beside.c_str()) : nullptr, TRUE);
}

// The column of shapes that the file .csvt beside the text tells, as of ogr2ogr, which then keeps its name; else -1.
int ShapesBeside(const std::string& file) {
  const CPLStringList lines = LinesBeside(file, "csvt");
  return lines.empty() ? -1 : CPLStringList(CSLTokenizeString2(lines[0], ",", CSLT_HONOURSTRINGS)).FindString("WKT");
}

// That of the file .prj beside the text. Longitudes have one without it.
ComPtr<ISpatialReference> ReferenceBeside(const std::string& file, bool areDegrees) {
  OGRSpatialReference reference;
  reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
  CPLStringList lines = LinesBeside(file, "prj");
  if (lines.size() > 0 && !*lines[0]) lines = CSLRemoveStrings(lines.StealList(), 0, 1, nullptr);  // of gdalsrsinfo
  if (lines.size() > 0 && reference.importFromESRI(lines.List()) == OGRERR_NONE)
    return MakeSpatialReference(&reference);
  if (!areDegrees) return nullptr;
  reference.SetWellKnownGeogCS("WGS84");
  return MakeSpatialReference(&reference);
}

class TextTable final : public RowSource {
 public:
  HRESULT Open(const std::string& file, TextView shownPath);
  HRESULT Open(const std::string& file, OGRLayer& sheet);
  const ComPtr<Fields>& TableFields() const { return m_fields; }
  const std::vector<WrittenColumn>& Columns() const { return m_written; }

  HRESULT Count(std::int64_t& out) override {
    out = static_cast<std::int64_t>(m_rows.Count());
    return S_OK;
  }
  HRESULT FindExtent(WKSEnvelope& out) override;
  HRESULT Search(const RowFilter& filter, Walk& out) override;

  using Values = std::vector<std::string_view>;
  std::shared_ptr<const RowValues> Read(std::size_t row, Values& values) const;  // `values` saves memory anew

 private:
  void FindColumns(bool areSoundings);
  void SettleColumns();
  void FindShapes(const std::string& file);
  ComPtr<IGeometry> ShapeOf(const Values& values) const;
  std::optional<double> NumberAt(const Values& values, int column) const {
    const std::size_t place = static_cast<std::size_t>(column);
    return NumberIn(m_columns[place].ValueOf(values[place]));
  }

  TextRows m_rows;
  std::vector<Column> m_columns;
  const ComPtr<Fields> m_fields = Make<Fields>();
  std::vector<WrittenColumn> m_written;
  std::optional<PointColumns> m_points;
  int m_heights = -1;  // the column of the points' Z
  int m_shapes = -1;   // that of shapes as texts
  ComPtr<ISpatialReference> m_reference;
};

HRESULT TextTable::Open(const std::string& file, TextView shownPath) {
  RETURN_IF_FAILED(m_rows.Read(file, shownPath));
  FindColumns(EQUAL(CPLGetExtension(file.c_str()), "xyz"));
  FindShapes(file);
  return S_OK;
}

HRESULT TextTable::Open(const std::string& file, OGRLayer& sheet) {
  m_rows.Read(sheet);
  FindColumns(false);
  FindShapes(file);
  return S_OK;
}

void TextTable::FindColumns(bool areSoundings) {
  std::vector<std::string> names = m_rows.Names();
  // A comment above soundings looks like names.
  if (areSoundings && !FindPointColumns(names)) std::ranges::fill(names, std::string());
  std::vector<Field> fields;
  for (std::size_t i = 0; i < names.size(); ++i) {
    String name(Trim(FromTableText(names[i])));
    if (name.empty()) name = areSoundings && i < 3 ? String(1, u"xyz"[i]) : FormatString(u"field_%d", int(i + 1));
    m_columns.emplace_back(IsFieldOfTimes(name));
    fields.push_back({.name = name});
  }
  m_points = PointColumnsOf(*MakeFields(fields));
  if (areSoundings && m_points && m_points->x == 0 && m_points->y == 1 && fields.size() > 2) m_heights = 2;
  Values values;
  for (std::size_t row = 0; row < m_rows.Count(); ++row) {
    m_rows.Split(row, values);
    for (std::size_t i = 0; i < values.size(); ++i) m_columns[i].Look(values[i]);
  }
  SettleColumns();
  for (std::size_t i = 0; i < fields.size(); ++i) {
    fields[i].type = m_columns[i].Type();
    m_written.push_back(m_columns[i].AsWritten(fields[i].name));
    m_fields->Add(fields[i]);
  }
  if (m_fields->IndexOf(u"OBJECTID") < 0) m_fields->Add({.name = u"OBJECTID", .type = toviFieldOID});
}

// Numbers of a table have one decimal mark. Columns tell it that hold nothing else, as words may be lists like "2,5".
// Degrees have no thousands.
void TextTable::SettleColumns() {
  const auto isPlace = [&](std::size_t column) {
    return m_points && (static_cast<int>(column) == m_points->x || static_cast<int>(column) == m_points->y);
  };
  DecimalMarks ofPlaces, ofOthers;
  for (std::size_t i = 0; i < m_columns.size(); ++i)
    if (!m_rows.HasNumbers(i) && m_columns[i].HoldsOnlyNumbers())
      (isPlace(i) ? ofPlaces : ofOthers).Add(m_columns[i].Marks());
  ofOthers.hasComma = ofOthers.hasComma || ofPlaces.hasComma;  // as only offices' programs write them
  const char separator = m_rows.Separator();
  const auto markBeside = [&](const Column& column) -> char16_t {
    const bool isFromProgram = separator == ',' || separator == ' ';  // as commas are rare in numbers between commas
    if (ofOthers.hasPoint || ofOthers.hasComma) {
      const char16_t shown = ofOthers.Only();
      const bool mayBeLists = shown == u',' && !ofOthers.hasClearComma && !ofPlaces.hasComma && separator != ';';
      return mayBeLists && column.OpenMark() == u'.' ? u'\0' : shown;
    }
    // Coordinates may come from other programs than what is beside them.
    return isFromProgram || (ofPlaces.hasPoint && !column.HasThousands()) ? u'.' : u'\0';
  };
  for (std::size_t i = 0; i < m_columns.size(); ++i) {
    Column& column = m_columns[i];
    // Spreadsheets keep points in their numbers.
    const bool hasPoint = m_rows.HasNumbers(i) || (separator == 0 && !column.EndsInZero());
    if (hasPoint) column.Settle(u'.');
    else if (isPlace(i) && m_points->areDegrees) column.Settle(column.OpenMark());
    else if (const char16_t shown = (isPlace(i) ? ofPlaces : column.Marks()).Only()) column.Settle(shown);
    else column.Settle(markBeside(column));
  }
}

void TextTable::FindShapes(const std::string& file) {
  m_shapes = m_fields->IndexOf(u"WKT");
  if (m_shapes < 0) m_shapes = std::min(ShapesBeside(file), static_cast<int>(m_columns.size()) - 1);
  if (m_shapes < 0 && !m_points) return;
  m_reference = ReferenceBeside(file, m_shapes < 0 && m_points->areDegrees);
  toviGeometryType type = m_shapes < 0 ? toviGeometryPoint : toviGeometryPolygon;
  bool hasZ = m_heights >= 0;
  Values values;
  for (std::size_t row = 0; m_shapes >= 0 && row < m_rows.Count(); ++row) {
    m_rows.Split(row, values);
    const ComPtr<IGeometry> shape = ShapeOf(values);
    if (!shape) continue;
    shape->get_GeometryType(&type);
    hasZ = OgrGeometry(shape)->Is3D();
    break;
  }
  m_fields->Add({.name = u"SHAPE", .type = toviFieldGeometry, .reference = m_reference});
  m_fields->DefineShape(type, m_reference, hasZ);
}

ComPtr<IGeometry> TextTable::ShapeOf(const Values& values) const {
  if (m_shapes >= 0) {
    OGRGeometry* shape = nullptr;
    OGRGeometryFactory::createFromWkt(std::string(values[static_cast<std::size_t>(m_shapes)]).c_str(), nullptr, &shape);
    return MakeGeometry(std::unique_ptr<OGRGeometry>(shape).get(), m_reference);
  }
  const std::optional<double> x = NumberAt(values, m_points->x), y = NumberAt(values, m_points->y);
  if (!x || !y) return nullptr;
  const ComPtr<IMapPoint> point = MakePoint(*x, *y, m_reference);
  if (m_heights >= 0) point->put_Z(NumberAt(values, m_heights).value_or(noCoordinate));
  return point;
}

std::shared_ptr<const RowValues> TextTable::Read(std::size_t row, Values& values) const {
  m_rows.Split(row, values);
  auto out = std::make_shared<RowValues>(static_cast<std::size_t>(m_fields->Count()));
  for (std::size_t i = 0; i < values.size(); ++i) (*out)[i] = m_columns[i].ValueOf(values[i]);
  if (m_shapes >= 0 || m_points)
    if (const ComPtr<IGeometry> shape = ShapeOf(values)) out->back() = shape;
  return out;
}

HRESULT TextTable::FindExtent(WKSEnvelope& out) {
  out = {};
  Values values;
  for (std::size_t row = 0; (m_shapes >= 0 || m_points) && row < m_rows.Count(); ++row) {
    m_rows.Split(row, values);
    ComPtr<IEnvelope> box;
    if (const ComPtr<IGeometry> shape = ShapeOf(values); shape && Succeeded(shape->get_Envelope(&box)))
      out = Union(out, CoordsOf(box));
  }
  return S_OK;
}

HRESULT TextTable::Search(const RowFilter& filter, Walk& out) {
  const auto count = static_cast<std::int64_t>(m_rows.Count());
  const IdentifierSet* const listed = filter.Identifiers();
  std::vector<std::int64_t> rows;
  if (listed)
    std::ranges::copy_if(listed->values, std::back_inserter(rows),
                         [&](std::int64_t row) { return row > 0 && row <= count; });
  out = [this, rows, end = listed ? std::ssize(rows) : count, next = std::int64_t{0}, texts = Values()](
            std::int64_t& identifier, std::shared_ptr<const RowValues>& values) mutable {
    if (next == end) return S_FALSE;
    identifier = rows.empty() ? next + 1 : rows[static_cast<std::size_t>(next)];
    values = Read(static_cast<std::size_t>(identifier - 1), texts);
    ++next;
    return S_OK;
  };
  return S_OK;
}

template <class... Source>
HRESULT OpenWritten(WrittenTable& out, Source&&... source) {
  auto table = std::make_unique<TextTable>();
  RETURN_IF_FAILED(table->Open(source...));
  out.fields = table->TableFields();
  out.columns = table->Columns();
  out.rows = std::move(table);
  return S_OK;
}

}  // namespace

bool IsTextTable(const std::string& file) {
  const std::string extension = CPLGetExtension(file.c_str());
  VSIStatBufL state;
  const CPLStringList known(CSLTokenizeString("csv tsv xyz txt"));
  if (known.FindString(extension.c_str()) < 0 || VSIStatL(file.c_str(), &state) != 0 || !VSI_ISREG(state.st_mode))
    return false;
  // Anything may be called a text.
  return !EQUAL(extension.c_str(), "txt") || !GDALIdentifyDriverEx(file.c_str(), GDAL_OF_VECTOR, nullptr, nullptr);
}

HRESULT OpenTextTable(const std::string& file, TextView shownPath, WrittenTable& out) {
  return OpenWritten(out, file, shownPath);
}

bool IsSpreadsheet(GDALDataset& file) {
  const std::string_view driver = file.GetDriver() ? file.GetDriver()->GetDescription() : "";
  return driver == "XLSX" || driver == "ODS" || driver == "XLS";
}

HRESULT OpenSheet(const std::string& file, OGRLayer& sheet, WrittenTable& out) { return OpenWritten(out, file, sheet); }

}  // namespace tovi
