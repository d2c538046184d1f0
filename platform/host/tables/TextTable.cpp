#include "platform/host/tables/TextTable.h"

#include <cpl_string.h>
#include <ogrsf_frmts.h>

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/TableText.h"
#include "platform/host/tables/TextRows.h"

namespace tovi {
namespace {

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
  TextTable(TextRows rows, const std::string& file) : RowSource(Make<Fields>()), m_rows(std::move(rows)) {
    FindColumns(EQUAL(CPLGetExtension(file.c_str()), "xyz"));
    FindShapes(file);
  }

  HRESULT Count(std::int64_t& out) override {
    out = static_cast<std::int64_t>(m_rows.Count());
    return S_OK;
  }
  HRESULT FindExtent(WKSEnvelope& out) override;
  HRESULT Search(const RowFilter& filter, Walk& out) override;

  using Values = TextRows::Values;
  std::shared_ptr<const RowValues> Read(std::size_t row, Values& values) const;  // `values` saves memory anew

 private:
  void FindColumns(bool areSoundings);
  void FindShapes(const std::string& file);
  ComPtr<IGeometry> ShapeOf(const Values& values) const;

  const TextRows m_rows;
  std::vector<TextColumn> m_columns;
  std::optional<PointColumns> m_points;
  int m_heights = -1;  // the column of the points' Z
  int m_shapes = -1;   // that of shapes as texts
  ComPtr<ISpatialReference> m_reference;
};

void TextTable::FindColumns(bool areSoundings) {
  std::vector<std::string> names = m_rows.Names();
  // A comment above soundings looks like names.
  if (areSoundings && !FindPointColumns(names)) std::ranges::fill(names, std::string());
  std::vector<Field> fields;
  for (std::size_t i = 0; i < names.size(); ++i) {
    String name = Join(Split(FromTableText(names[i]), u"\r\n"), u" ");
    if (name.empty()) name = areSoundings && i < 3 ? String(1, u"xyz"[i]) : FormatString(u"field_%d", int(i + 1));
    m_columns.emplace_back(IsFieldOfTimes(name), m_rows.CellsOf(i));
    fields.push_back({.name = name});
  }
  std::vector<std::size_t> firsts;  // of the columns with the same heading
  const ComPtr<Fields> known = MakeFields(fields);
  for (int i = 0; i < known->Count(); ++i) {
    String& name = fields[static_cast<std::size_t>(i)].name;
    const std::int32_t first = known->IndexOf(name);
    for (int n = 2; first != i && known->IndexOf(name) >= 0; ++n) name = FormatString(u"%s_%d", (*known)[i].name, n);
    known->Rename(i, name);
    firsts.push_back(static_cast<std::size_t>(first));
  }
  m_points = PointColumnsOf(fields);
  if (areSoundings && m_points && m_points->x == 0 && m_points->y == 1 && fields.size() > 2) m_heights = 2;
  Values values;
  for (std::size_t row = 0; row < m_rows.Count(); ++row) {
    m_rows.Split(row, values);
    for (std::size_t i = 0; i < values.size(); ++i) {
      m_columns[i].Look(values[i]);
      if (firsts[i] == i) continue;
      if (Field& first = fields[firsts[i]]; values[i] != values[firsts[i]] && first.doubt.empty())
        first.doubt = FormatString(u"%s is the heading of several columns. This is the first, %s the next.", first.name,
                                   fields[i].name);
    }
  }
  TextColumn::Settle(m_columns, m_points, m_rows.Separator());
  for (std::size_t i = 0; i < fields.size(); ++i) {
    fields[i].type = m_columns[i].Type();
    m_columns[i].Describe(fields[i]);
    m_fields->Add(fields[i]);
  }
  if (m_fields->IndexOf(u"OBJECTID") < 0) m_fields->Add({.name = u"OBJECTID", .type = toviFieldOID});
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
  m_fields->DefineShape(type, m_reference, hasZ);
}

ComPtr<IGeometry> TextTable::ShapeOf(const Values& values) const {
  if (m_shapes >= 0) {
    OGRGeometry* shape = nullptr;
    OGRGeometryFactory::createFromWkt(std::string(values[static_cast<std::size_t>(m_shapes)]).c_str(), nullptr, &shape);
    return MakeGeometry(std::unique_ptr<OGRGeometry>(shape).get(), m_reference);
  }
  const auto valueAt = [&](int column) {
    const std::size_t place = static_cast<std::size_t>(column);
    return m_columns[place].ValueOf(values[place]);
  };
  const ComPtr<IMapPoint> point = PointOf(*m_points, valueAt, m_reference);
  if (point && m_heights >= 0) point->put_Z(NumberIn(valueAt(m_heights)).value_or(noCoordinate));
  return point;
}

std::shared_ptr<const RowValues> TextTable::Read(std::size_t row, Values& values) const {
  m_rows.Split(row, values);
  auto out = std::make_shared<RowValues>(static_cast<std::size_t>(m_fields->Count()));
  const bool isSheet = m_rows.Separator() == TextColumn::ofSpreadsheet;
  for (std::size_t i = 0; i < values.size(); ++i)
    if (!isSheet || !values[i].empty())  // an empty cell has no text, not an empty one
      (*out)[i] = m_columns[i].ValueOf(values[i]);
  if (m_shapes >= 0 || m_points)
    if (const ComPtr<IGeometry> shape = ShapeOf(values)) out->back() = shape;
  return out;
}

HRESULT TextTable::FindExtent(WKSEnvelope& out) {
  out = {};
  Values values;
  for (std::size_t row = 0; (m_shapes >= 0 || m_points) && row < m_rows.Count(); ++row) {
    m_rows.Split(row, values);
    out = Union(out, CoordsOf(Ask(ShapeOf(values), &IGeometry::get_Envelope)));
  }
  return S_OK;
}

HRESULT TextTable::Search(const RowFilter& filter, Walk& out) {
  // Who walks holds the filter as long.
  out = [this, listed = filter.Identifiers(), row = std::int64_t{0}, texts = Values()](
            std::int64_t& identifier, std::shared_ptr<const RowValues>& values) mutable {
    ++row;
    if (listed) {
      const auto next = listed->values.lower_bound(row);
      if (next == listed->values.end()) return S_FALSE;
      row = *next;
    }
    if (row > static_cast<std::int64_t>(m_rows.Count())) return S_FALSE;
    values = Read(static_cast<std::size_t>(row - 1), texts);
    identifier = row;
    return S_OK;
  };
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

HRESULT OpenTextTable(const std::string& file, TextView shownPath, std::unique_ptr<RowSource>& out) {
  TextRows rows;
  RETURN_IF_FAILED(rows.Read(file, shownPath));
  out = std::make_unique<TextTable>(std::move(rows), file);
  return S_OK;
}

bool IsSpreadsheet(GDALDataset& file) {
  const std::string_view driver = file.GetDriver() ? file.GetDriver()->GetDescription() : "";
  return driver == "XLSX" || driver == "ODS" || driver == "XLS";
}

std::unique_ptr<RowSource> OpenSheet(const std::string& file, OGRLayer& sheet) {
  TextRows rows;
  rows.Read(sheet);
  return std::make_unique<TextTable>(std::move(rows), file);
}

}  // namespace tovi
