#include "platform/host/tables/LayerReader.h"

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/TableText.h"

namespace tovi {

static Field DescribeColumn(const OGRFieldDefn& column) {
  Field field{.name = FromTableText(column.GetNameRef()), .alias = FromTableText(column.GetAlternativeNameRef())};
  field.length = column.GetWidth();
  for (const ColumnType& known : columnTypes)
    if (known.type == column.GetType() && (known.subtype == OFSTNone || known.subtype == column.GetSubType())) {
      field.type = known.field;
      break;
    }
  return field;
}

static toviGeometryType TypeOfShapes(OGRwkbGeometryType type) {
  if (wkbFlatten(type) == wkbUnknown) return toviGeometryNull;
  const std::unique_ptr<OGRGeometry> example(OGRGeometryFactory::createGeometry(type));
  return Ask(MakeGeometry(example.get(), nullptr), &IGeometry::get_GeometryType);
}

static Variant StatedValue(const OGRFeature& feature, int column, toviFieldType type) {
  if (type != toviFieldDate) {
    Variant number(feature.GetFieldAsDouble(column));
    number.ChangeType(KindOfField(type));
    return number;
  }
  int year, month, day, hour, minute, zone;
  float seconds;
  feature.GetFieldAsDateTime(column, &year, &month, &day, &hour, &minute, &seconds, &zone);
  String text = FormatString(u"%04d-%02d-%02d %02d:%02d:%06.3f", year, month, day, hour, minute, double{seconds});
  if (const int quarters = zone - 100; zone > 1 && quarters != 0)  // 0 and 1 tell of no zone
    text +=
        FormatString(u"%s%02d:%02d", quarters < 0 ? u"-" : u"+", std::abs(quarters) / 4, std::abs(quarters) % 4 * 15);
  double date = 0;
  return ParseDate(text, date) ? Variant::Date(date) : Variant();
}

// A layer of any geometries has the type of the first. Formats without types of shapes also hold mere tables, which
// have none; an empty layer may get areas.
static toviGeometryType FindTypeOfShapes(OGRLayer& layer) {
  if (layer.GetLayerDefn()->GetGeomFieldCount() == 0) return toviGeometryNull;
  toviGeometryType type = TypeOfShapes(layer.GetGeomType());
  bool hasRows = false;
  layer.ResetReading();
  while (type == toviGeometryNull) {
    const OGRFeatureUniquePtr feature{layer.GetNextFeature()};
    if (!feature) return hasRows ? toviGeometryNull : toviGeometryPolygon;
    hasRows = true;
    if (const OGRGeometry* const shape = feature->GetGeometryRef()) type = TypeOfShapes(shape->getGeometryType());
  }
  return type;
}

LayerReader::LayerReader(OGRLayer& layer) : m_fields(Make<Fields>()) {
  OGRFeatureDefn& definition = *layer.GetLayerDefn();
  std::vector<Field> fields;
  for (int i = 0; i < definition.GetFieldCount(); ++i) fields.push_back(DescribeColumn(*definition.GetFieldDefn(i)));
  LookAtTexts(layer, fields);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (m_columns[i].HaveTimes()) fields[i].type = toviFieldDate;
    else m_columns[i].KeepTexts();
    m_columns[i].Describe(fields[i]);
    m_fields->Add(fields[i]);
  }
  const String key = *layer.GetFIDColumn() ? FromUtf8(layer.GetFIDColumn()) : u"OBJECTID";
  if (m_fields->IndexOf(key) < 0) m_fields->Add({.name = key, .type = toviFieldOID});
  const toviGeometryType shapes = FindTypeOfShapes(layer);
  m_hasShapes = shapes != toviGeometryNull;
  if (!m_hasShapes) {
    m_points = PointColumnsOf(m_fields->List());
    if (!m_points) return;
    if (m_points->areDegrees) m_reference = SpatialReferenceOfCode(4326);
    m_fields->DefineShape(toviGeometryPoint, m_reference);
    return;
  }
  m_reference = MakeSpatialReference(layer.GetSpatialRef());
  const String name = FromUtf8(layer.GetGeometryColumn());
  m_fields->Add({.name = name.empty() ? u"SHAPE" : name, .type = toviFieldGeometry});
  m_fields->DefineShape(shapes, m_reference, wkbHasZ(layer.GetGeomType()));
}

// Columns of numbers may hold years or dates. A column of texts ends the search when it has shown many words.
void LayerReader::LookAtTexts(OGRLayer& layer, std::span<const Field> fields) {
  std::vector<std::size_t> open;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    m_columns.emplace_back(IsFieldOfTimes(fields[i].name) && fields[i].type != toviFieldDate);
    if (fields[i].type == toviFieldText || m_columns[i].HaveTimes()) open.push_back(i);
  }
  layer.ResetReading();
  while (!open.empty()) {
    const OGRFeatureUniquePtr feature{layer.GetNextFeature()};
    if (!feature) break;
    std::erase_if(open, [&](std::size_t i) {
      const int column = static_cast<int>(i);
      if (feature->IsFieldSetAndNotNull(column)) m_columns[i].Look(feature->GetFieldAsString(column));
      return fields[i].type == toviFieldText ? m_columns[i].HoldsWords() : !m_columns[i].HaveTimes();
    });
  }
  TextColumn::Settle(m_columns, PointColumnsOf(fields), TextColumn::ofDatabase);
}

std::shared_ptr<const RowValues> LayerReader::Read(const OGRFeature& feature) const {
  RowValues values(static_cast<std::size_t>(m_fields->Count()));
  for (std::size_t i = 0; i < m_columns.size(); ++i) {
    const int column = static_cast<int>(i);
    const toviFieldType type = (*m_fields)[column].type;
    if (!feature.IsFieldSetAndNotNull(column)) continue;
    const bool isWritten = type == toviFieldText || m_columns[i].HaveTimes();
    values[i] = isWritten ? m_columns[i].ValueOf(feature.GetFieldAsString(column)) : StatedValue(feature, column, type);
  }
  if (const OGRGeometry* const shape = feature.GetGeometryRef(); shape && m_hasShapes)
    values.back() = MakeGeometry(shape, m_reference);
  const auto valueAt = [&](int column) { return values[static_cast<std::size_t>(column)]; };
  if (m_points)
    if (const ComPtr<IMapPoint> point = PointOf(*m_points, valueAt, m_reference)) values.back() = point;
  return std::make_shared<const RowValues>(std::move(values));
}

HRESULT LayerReader::ReadAll(OGRLayer& layer, RowMap& out) const {
  layer.ResetReading();
  CPLErrorReset();
  bool hasZ = false;  // a layer may not say that its shapes have heights
  while (const OGRFeatureUniquePtr feature{layer.GetNextFeature()}) {
    const OGRGeometry* const shape = feature->GetGeometryRef();
    hasZ = hasZ || (shape && shape->Is3D());
    out.emplace_hint(out.end(), feature->GetFID(), Read(*feature));
  }
  if (const std::int32_t field = m_fields->IndexOf(toviFieldGeometry); hasZ && field >= 0 && !(*m_fields)[field].hasZ)
    m_fields->DefineShape((*m_fields)[field].geometryType, m_reference, true);
  return CPLGetLastErrorType() >= CE_Failure ? ChainGdalError(FromUtf8(layer.GetName())) : S_OK;
}

}  // namespace tovi
