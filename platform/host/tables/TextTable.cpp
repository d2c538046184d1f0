#include "platform/host/tables/TextTable.h"

#include <cpl_vsi.h>
#include <ogrsf_frmts.h>

#include <charconv>

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/PointFields.h"
#include "platform/host/tables/TableText.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

// ---- cells

using RowOfCells = std::vector<std::string_view>;

struct Cells {
  std::string text;                     // with a zero after each cell
  std::vector<std::size_t> rows = {0};  // where each row begins, and the end of the last one
  bool haveDecimalCommas = false;       // whether numbers may have them

  std::size_t Count() const { return rows.size() - 1; }
  void Read(std::size_t row, RowOfCells& out) const {
    out.clear();
    for (std::size_t at = rows[row]; at < rows[row + 1]; at += out.back().size() + 1) out.emplace_back(&text[at]);
  }
};

char FindSeparator(std::string_view text) {
  constexpr std::string_view separators = "\t;,| ";
  constexpr int enoughLines = 100;
  std::array<int, separators.size()> linesWith{};
  std::array<bool, separators.size()> isInLine{};
  int lines = 0;
  bool isQuoted = false;
  for (std::size_t at = 0; at < text.size() && lines < enoughLines; ++at) {
    if (text[at] == '"') isQuoted = !isQuoted;
    if (const std::size_t found = separators.find(text[at]); found != separators.npos && !isQuoted)
      isInLine[found] = true;
    if (text[at] != '\n') continue;
    ++lines;
    for (std::size_t i = 0; i < separators.size(); ++i) linesWith[i] += std::exchange(isInLine[i], false);
  }
  const auto found = std::ranges::find_if(linesWith, [&](int count) { return 2 * count > lines; });
  return found == linesWith.end() ? ',' : separators[static_cast<std::size_t>(found - linesWith.begin())];
}

// Splits a text in place. Only a quote at the beginning of a cell encloses it.
HRESULT Split(std::string text, TextView path, Cells& out) {
  if (!text.ends_with('\n')) text += '\n';
  const char separator = FindSeparator(text);
  std::size_t end = 0;  // where the next character of a cell is written
  bool isQuoted = false, isNewCell = true;
  for (std::size_t at = text.starts_with("\xEF\xBB\xBF") ? 3 : 0; at < text.size(); ++at) {  // after a byte order mark
    const char c = text[at];
    if (c == '"' && (isQuoted || isNewCell)) {
      if (isQuoted && text[at + 1] == '"') text[end++] = text[++at];
      else isQuoted = !isQuoted;
      isNewCell = false;
    } else if (isQuoted || (c != separator && c != '\n' && c != '\r')) {
      text[end++] = c;
      isNewCell = false;
    } else if (c == separator) {
      if (separator != ' ' || !isNewCell) text[end++] = '\0';
      isNewCell = true;
    } else if (c == '\n') {
      if (separator != ' ' || !isNewCell) text[end++] = '\0';
      if (end > out.rows.back() + 1) out.rows.push_back(end);
      else end = out.rows.back();  // an empty line
      isNewCell = true;
    }
  }
  if (isQuoted)
    return ChainError(E_FAIL, path, {},
                      FormatString(u"A quote has no end, in the row that begins with \"%s\".",
                                   FromTableText(text.substr(out.rows.back(), 20).c_str())));
  text.resize(end);
  out.text = std::move(text);
  out.haveDecimalCommas = separator != ',';
  return S_OK;
}

HRESULT ReadText(const std::string& file, TextView path, Cells& out) {
  const std::unique_ptr<VSILFILE, decltype(&VSIFCloseL)> opened(VSIFOpenL(file.c_str(), "rb"), VSIFCloseL);
  if (!opened) return ChainError(E_FILE_NOT_FOUND, path, {});
  std::string text;
  char buffer[1 << 16];
  while (const std::size_t count = VSIFReadL(buffer, 1, sizeof buffer, opened.get())) text.append(buffer, count);
  return Split(std::move(text), path, out);
}

// GDAL takes the first row for names of columns if other rows hold numbers, so the names become the first row again.
Cells ReadSheet(OGRLayer& sheet) {
  Cells out;
  const auto add = [&](const auto& textOf) {
    for (int i = 0; i < sheet.GetLayerDefn()->GetFieldCount(); ++i) out.text.append(textOf(i)) += '\0';
    out.rows.push_back(out.text.size());
  };
  add([&](int i) -> std::string {
    const char* const name = sheet.GetLayerDefn()->GetFieldDefn(i)->GetNameRef();
    return EQUAL(name, CPLSPrintf("Field%d", i + 1)) ? "" : name;
  });
  sheet.ResetReading();
  while (const OGRFeatureUniquePtr row{sheet.GetNextFeature()}) add([&](int i) { return row->GetFieldAsString(i); });
  return out;
}

// ---- columns

// Removes each point that is followed by exactly three digits, and replaces the comma by a point.
std::string WithDecimalPoint(std::string_view text) {
  std::string plain;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const std::size_t next = std::min(text.find_first_of(".,", at + 1), text.size());
    if (text[at] != '.' || next - at != 4) plain += text[at] == ',' ? '.' : text[at];
  }
  return plain;
}

std::optional<double> NumberIn(std::string_view text, bool hasComma) {
  const std::string plain = hasComma ? WithDecimalPoint(text) : std::string();
  if (hasComma) text = plain;
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  const std::string_view digits = text.substr(text.starts_with('-'));
  const bool isCode = digits.size() > 1 && digits[0] == '0' && IsDigit(static_cast<char16_t>(digits[1]));
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool isNumber = error == std::errc() && end == text.data() + text.size() && std::isfinite(number);
  return isNumber && !isCode ? std::optional(number) : std::nullopt;
}

struct Column {
  std::optional<toviFieldType> type;  // none if the column has no values
  bool hasDecimalCommas = false;

  void FitTypeTo(std::string_view cell);  // changes the type if it cannot hold the value of this cell
  Variant ValueOf(std::string_view cell) const;
};

void Column::FitTypeTo(std::string_view cell) {
  if (cell.empty() || type == toviFieldText) return;
  toviFieldType cellType = toviFieldText;
  double date = 0;
  if (const std::optional<double> number = NumberIn(cell, hasDecimalCommas))
    cellType =
        *number == std::trunc(*number) && std::fabs(*number) <= INT32_MAX && cell.find_first_of(".,") == cell.npos
            ? toviFieldInteger
            : toviFieldDouble;
  else if (const String text = FromTableText(cell); IsMissingMark(text)) return;
  else if (ParseDate(text, date)) cellType = toviFieldDate;
  const bool areNumbers = type && IsNumeric(*type) && IsNumeric(cellType);
  type = !type || type == cellType ? cellType : areNumbers ? toviFieldDouble : toviFieldText;
}

Variant Column::ValueOf(std::string_view cell) const {
  if (cell.empty()) return {};
  if (IsNumeric(*type)) {
    const std::optional<double> number = NumberIn(cell, hasDecimalCommas);
    if (!number) return {};
    return type == toviFieldInteger ? Variant(static_cast<std::int32_t>(*number)) : Variant(*number);
  }
  if (type == toviFieldDate) return DateOrDaysIn(FromTableText(cell));
  // A number among texts gets a decimal point, because functions convert texts to numbers only in this form.
  return FromTableText(hasDecimalCommas && NumberIn(cell, /*hasComma=*/true) ? WithDecimalPoint(cell)
                                                                             : std::string(cell));
}

// ---- tables

class TextTable final : public RowSource {
 public:
  TextTable(Cells cells, const std::string& path) : RowSource(Make<Fields>()), m_cells(std::move(cells)) {
    FindColumns();
    FindShapes(path);
  }

  HRESULT Count(std::int64_t& out) override {
    out = static_cast<std::int64_t>(m_cells.Count() - m_firstRow);
    return S_OK;
  }
  HRESULT FindExtent(WKSEnvelope& out) override;
  HRESULT Search(const RowFilter& filter, ReadNext& out) override;

 private:
  void FindColumns();
  void FindShapes(const std::string& path);
  std::shared_ptr<const RowValues> Read(std::size_t row, RowOfCells& cells) const;

  const Cells m_cells;
  std::size_t m_firstRow = 0;
  std::vector<Column> m_columns;
  PointFields m_points;
  std::int32_t m_wktColumn = -1;
  ComPtr<ISpatialReference> m_reference;
};

void TextTable::FindColumns() {
  const auto isFilled = [](std::string_view cell) { return !cell.empty(); };
  const auto isNumber = [&](std::string_view cell) { return NumberIn(cell, m_cells.haveDecimalCommas).has_value(); };
  RowOfCells cells;
  std::size_t header = 0;
  for (; header < m_cells.Count(); ++header) {
    m_cells.Read(header, cells);
    if (std::ranges::count_if(cells, isFilled) > 1) break;
  }
  if (header == m_cells.Count()) header = 0;  // there is only one column
  if (m_cells.Count() > 0) m_cells.Read(header, cells);
  const bool hasNames = !std::ranges::all_of(cells, isNumber);
  m_firstRow = header + hasNames;
  // The header can be a comment above coordinates: "# lon lat" or "#lon lat". But "#" is also a column's name.
  if (hasNames && cells[0] == "#") {
    RowOfCells row;
    if (m_firstRow < m_cells.Count()) m_cells.Read(m_firstRow, row);
    if (row.size() < cells.size()) cells.erase(cells.begin());
  } else if (hasNames && cells[0].starts_with('#')) {
    cells[0].remove_prefix(1);
  }
  m_columns.resize(cells.size());
  const RowOfCells names = cells;

  const auto forEachCell = [&](const auto& use) {
    for (std::size_t row = m_firstRow; row < m_cells.Count(); ++row) {
      m_cells.Read(row, cells);
      for (std::size_t i = 0; i < std::min(cells.size(), m_columns.size()); ++i) use(m_columns[i], cells[i]);
    }
  };
  if (m_cells.haveDecimalCommas)
    forEachCell([](Column& column, std::string_view cell) {
      column.hasDecimalCommas =
          column.hasDecimalCommas || (cell.find(',') != cell.npos && NumberIn(cell, /*hasComma=*/true));
    });
  forEachCell([](Column& column, std::string_view cell) { column.FitTypeTo(cell); });
  for (std::size_t i = 0; i < names.size(); ++i) {
    String name = hasNames ? String(Trim(FromTableText(names[i]))) : String();
    if (name.empty()) name = FormatString(u"field_%d", static_cast<int>(i + 1));
    m_columns[i].type = TypeOfTimeField(name, m_columns[i].type.value_or(toviFieldText));
    m_fields->Add({.name = name, .type = *m_columns[i].type});
  }
  if (m_fields->IndexOf(u"OBJECTID") < 0) m_fields->Add({.name = u"OBJECTID", .type = toviFieldOID});
}

void TextTable::FindShapes(const std::string& path) {
  m_wktColumn = m_fields->IndexOf(u"WKT");
  if (m_wktColumn < 0) return m_points.AddFieldTo(*m_fields, path);
  m_reference = ReferenceBeside(path);
  m_fields->DefineShape(toviGeometryPolygon, m_reference);  // until a row shows the type
  RowOfCells cells;
  for (std::size_t row = m_firstRow; row < m_cells.Count(); ++row)
    if (const auto shape = ObjectOf<IGeometry>(Read(row, cells)->back()))
      return m_fields->DefineShape(CallGetter(shape, &IGeometry::get_GeometryType), m_reference,
                                   OgrGeometry(shape)->Is3D());
}

std::shared_ptr<const RowValues> TextTable::Read(std::size_t row, RowOfCells& cells) const {
  m_cells.Read(row, cells);
  auto values = std::make_shared<RowValues>(static_cast<std::size_t>(m_fields->Count()));
  for (std::size_t i = 0; i < std::min(cells.size(), m_columns.size()); ++i)
    (*values)[i] = m_columns[i].ValueOf(cells[i]);
  m_points.PutPoint(*values);
  if (m_wktColumn >= 0) {
    const std::string text = ToUtf8(To<String>((*values)[static_cast<std::size_t>(m_wktColumn)]));
    OGRGeometry* shape = nullptr;
    OGRGeometryFactory::createFromWkt(text.c_str(), nullptr, &shape);
    if (const std::unique_ptr<OGRGeometry> owned(shape); owned) values->back() = MakeGeometry(shape, m_reference);
  }
  return values;
}

HRESULT TextTable::FindExtent(WKSEnvelope& out) {
  out = {};
  RowOfCells cells;
  for (std::size_t row = m_firstRow; row < m_cells.Count(); ++row)
    out = Union(out, CoordsOf(CallGetter(ObjectOf<IGeometry>(Read(row, cells)->back()), &IGeometry::get_Envelope)));
  return S_OK;
}

HRESULT TextTable::Search(const RowFilter& filter, ReadNext& out) {
  out = [this, listed = filter.Identifiers(), next = std::int64_t{1}, cells = RowOfCells()](
            std::int64_t& identifier, std::shared_ptr<const RowValues>& values) mutable {
    if (listed) {
      const auto found = listed->values.lower_bound(next);
      if (found == listed->values.end()) return S_FALSE;
      next = *found;
    }
    const std::size_t row = m_firstRow + static_cast<std::size_t>(next) - 1;
    if (row >= m_cells.Count()) return S_FALSE;
    values = Read(row, cells);
    identifier = next++;
    return S_OK;
  };
  return S_OK;
}

}  // namespace

HRESULT OpenTextTable(GDALDataset& file, OGRLayer& layer, const std::string& path, std::unique_ptr<RowSource>& out) {
  const std::string_view driver = file.GetDriverName();
  VSIStatBufL state;
  const bool isText = driver == "CSV" && VSIStatL(path.c_str(), &state) == 0 && VSI_ISREG(state.st_mode);
  Cells cells;
  if (isText) RETURN_IF_FAILED(ReadText(path, FromFileName(path), cells));
  else if (driver == "XLSX" || driver == "ODS" || driver == "XLS") cells = ReadSheet(layer);
  else return S_OK;
  out = std::make_unique<TextTable>(std::move(cells), path);
  return S_OK;
}

}  // namespace tovi
