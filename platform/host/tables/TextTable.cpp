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
bool ReadPlainNumber(std::string_view text, double& out, bool& isWhole) {
  constexpr std::size_t mostDigits = 15;
  const std::string_view digits = text.substr(text.starts_with('-'));
  const std::size_t whole = std::min(digits.find_first_not_of("0123456789"), digits.size());
  isWhole = whole == digits.size();
  if (whole == 0 || whole > mostDigits || (whole > 1 && digits[0] == '0') || (!isWhole && digits[whole] != '.'))
    return false;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), out, std::chars_format::fixed);
  return error == std::errc() && end == text.data() + text.size();
}

// With a decimal comma, if the column has any.
bool ReadNumber(String& text, bool mayHaveComma, double& out) {
  const std::size_t comma = mayHaveComma ? text.find(u',') : String::npos;
  if (comma == String::npos) return ParseNumber(text, out);
  text[comma] = u'.';
  if (ParseNumber(text, out)) return true;
  text[comma] = u',';
  return false;
}

// What a column holds: numbers or dates where all texts are such, apart from marks for missing values. Numbers with
// leading zeros are codes, whose zeros count, and so is 1E5.
class Column {
 public:
  Column(bool mayHaveCommas, bool mayHaveTimes) : m_mayHaveCommas(mayHaveCommas), m_haveTimes(mayHaveTimes) {}

  void Look(std::string_view text);
  void Settle();
  toviFieldType Type() const { return m_type; }
  Variant ValueOf(std::string_view text) const;

 private:
  bool m_mayHaveCommas;  // in numbers, as decimal marks
  bool m_haveTimes;      // years or dates in digits, in a column of times, whose numbers else are days
  bool m_areNumbers = true, m_areShortNumbers = true, m_areDates = true, m_haveLists = false;  // lists like "1,2,3"
  std::int64_t m_texts = 0, m_numbers = 0;
  toviFieldType m_type = toviFieldText;
};

void Column::Look(std::string_view text) {
  if (!m_areNumbers && !m_areDates && !m_mayHaveCommas && !m_haveTimes) return;  // words
  double number = 0, date = 0;
  bool isWhole = false;
  const auto fits = [&] { return std::fabs(number) <= INT32_MAX; };
  if (!m_haveTimes && ReadPlainNumber(text, number, isWhole)) {
    ++m_texts;
    ++m_numbers;
    m_areDates = false;
    m_areShortNumbers = m_areShortNumbers && isWhole && fits();
    return;
  }
  String words(Trim(FromTableText(text)));
  if (IsGap(words)) return;
  m_haveTimes = m_haveTimes && TimeInDigits(words);
  const bool isNumber = ReadNumber(words, m_mayHaveCommas, number);
  const TextView digits = TextView(words).substr(words.starts_with(u'-') || words.starts_with(u'+'));
  const auto hasOnly = [&](TextView any) { return digits.find_first_not_of(any) == digits.npos; };
  const bool hasZeros = digits.size() > 1 && digits[0] == u'0' && digits[1] >= u'0' && digits[1] <= u'9';
  // "1E5" is a part of area 1. Programs write such a number as 1E+05 or 1e5.
  const bool hasLetter = digits.find(u'E') != digits.npos && hasOnly(u"0123456789E");
  constexpr double mostExact = 1ll << 53;  // longer ones are identifiers, which lose their last digits as numbers
  isWhole = hasOnly(u"0123456789");
  ++m_texts;
  m_numbers += isNumber;
  m_haveLists = m_haveLists || (!isNumber && digits.find(u',') != digits.npos && hasOnly(u"0123456789+-., "));
  m_areNumbers = m_areNumbers && isNumber && !hasZeros && !hasLetter && !(isWhole && std::fabs(number) > mostExact);
  m_areShortNumbers = m_areShortNumbers && isWhole && fits();
  m_areDates = m_areDates && ParseDate(words, date);
}

void Column::Settle() {
  const bool hasAny = m_texts > 0;
  m_haveTimes = m_haveTimes && hasAny;
  m_mayHaveCommas = m_mayHaveCommas && 2 * m_numbers > m_texts && !m_haveLists;  // also beside a few words
  if (hasAny && m_areNumbers) m_type = m_areShortNumbers ? toviFieldInteger : toviFieldDouble;
  else if (hasAny && m_areDates) m_type = toviFieldDate;
  if (m_haveTimes) m_type = toviFieldDate;
}

// Empty for a missing number or date. Where words stand among numbers, the texts of these have decimal points.
Variant Column::ValueOf(std::string_view text) const {
  const auto asNumber = [&](double number) {
    return m_type == toviFieldInteger ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
  };
  double number = 0;
  bool isWhole = false;
  const bool areNumbers = m_type == toviFieldInteger || m_type == toviFieldDouble;
  if (areNumbers && ReadPlainNumber(text, number, isWhole)) return asNumber(number);
  String words = FromTableText(text);
  if (m_haveTimes) {
    const std::optional<double> time = TimeInDigits(words);
    return time ? Variant::Date(*time) : Variant();
  }
  const bool isNumber = (areNumbers || m_mayHaveCommas) && ReadNumber(words, m_mayHaveCommas, number);
  if (areNumbers) return isNumber ? asNumber(number) : Variant();
  if (m_type == toviFieldDate) return ParseDate(words, number) ? Variant::Date(number) : Variant();
  return words;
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
  if (lines.size() > 0 && reference.importFromESRI(lines.List()) == OGRERR_NONE)
    return MakeSpatialReference(&reference);
  if (!areDegrees) return nullptr;
  reference.SetWellKnownGeogCS("WGS84");
  return MakeSpatialReference(&reference);
}

class TextTable final : public RowSource {
 public:
  HRESULT Open(const std::string& file, TextView shownPath);
  const ComPtr<Fields>& TableFields() const { return m_fields; }

  HRESULT Count(std::int64_t& out) override {
    out = static_cast<std::int64_t>(m_rows.Count());
    return S_OK;
  }
  HRESULT FindExtent(WKSEnvelope& out) override;
  HRESULT Search(const RowFilter& filter, Walk& out) override;

  using Values = std::vector<std::string_view>;
  std::shared_ptr<const RowValues> Read(std::size_t row, Values& values) const;  // `values` saves memory anew

 private:
  void FindShapes(const std::string& file);
  ComPtr<IGeometry> ShapeOf(const Values& values) const;
  std::optional<double> NumberAt(const Values& values, int column) const {
    const std::size_t place = static_cast<std::size_t>(column);
    return NumberIn(m_columns[place].ValueOf(values[place]));
  }

  TextRows m_rows;
  std::vector<Column> m_columns;
  const ComPtr<Fields> m_fields = Make<Fields>();
  std::optional<PointColumns> m_points;
  int m_heights = -1;  // the column of the points' Z
  int m_shapes = -1;   // that of shapes as texts
  ComPtr<ISpatialReference> m_reference;
};

HRESULT TextTable::Open(const std::string& file, TextView shownPath) {
  RETURN_IF_FAILED(m_rows.Read(file, shownPath));
  const std::vector<std::string>& names = m_rows.Names();
  const bool areSoundings = EQUAL(CPLGetExtension(file.c_str()), "xyz");
  std::vector<Field> fields;
  for (std::size_t i = 0; i < names.size(); ++i) {
    String name(Trim(FromTableText(names[i])));
    if (name.empty()) name = areSoundings && i < 3 ? String(1, u"xyz"[i]) : FormatString(u"field_%d", int(i + 1));
    fields.push_back({.name = name});
  }
  m_points = PointColumnsOf(*MakeFields(fields));
  if (areSoundings && m_points && m_points->x == 0 && m_points->y == 1 && fields.size() > 2) m_heights = 2;
  for (int i = 0; i < std::ssize(fields); ++i) {
    // Who writes commas in numbers puts semicolons between them. Degrees come from other programs than what is beside.
    const bool areDegrees = m_points && m_points->areDegrees && (i == m_points->x || i == m_points->y);
    m_columns.emplace_back(m_rows.HasSemicolons() || areDegrees,
                           IsFieldOfTimes(fields[static_cast<std::size_t>(i)].name));
  }
  Values values;
  for (std::size_t row = 0; row < m_rows.Count(); ++row) {
    m_rows.Split(row, values);
    for (std::size_t i = 0; i < values.size(); ++i) m_columns[i].Look(values[i]);
  }
  for (std::size_t i = 0; i < fields.size(); ++i) {
    m_columns[i].Settle();
    fields[i].type = m_columns[i].Type();
    m_fields->Add(fields[i]);
  }
  if (m_fields->IndexOf(u"OBJECTID") < 0) m_fields->Add({.name = u"OBJECTID", .type = toviFieldOID});
  FindShapes(file);
  return S_OK;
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

}  // namespace

bool IsTextTable(const std::string& file) {
  const std::string extension = CPLGetExtension(file.c_str());
  VSIStatBufL state;
  return (EQUAL(extension.c_str(), "csv") || EQUAL(extension.c_str(), "tsv") || EQUAL(extension.c_str(), "xyz")) &&
         VSIStatL(file.c_str(), &state) == 0 && VSI_ISREG(state.st_mode);
}

HRESULT OpenTextTable(const std::string& file, TextView shownPath, std::unique_ptr<RowSource>& out,
                      ComPtr<Fields>& fields) {
  auto table = std::make_unique<TextTable>();
  RETURN_IF_FAILED(table->Open(file, shownPath));
  fields = table->TableFields();
  out = std::move(table);
  return S_OK;
}

}  // namespace tovi
