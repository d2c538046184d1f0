#include "platform/host/tables/TableFile.h"

#include <ogrsf_frmts.h>

#include <algorithm>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/Shape.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Path.h"

namespace tovi {
namespace {

// ---- reading

struct ColumnType {
  toviFieldType field;
  OGRFieldType type;
  OGRFieldSubType subtype = OFSTNone;
};
// The first line that fits is taken, so that each type comes back as it was written.
constexpr ColumnType columnTypes[] = {
    {toviFieldSmallInteger, OFTInteger, OFSTInt16},
    {toviFieldSmallInteger, OFTInteger, OFSTBoolean},
    {toviFieldInteger, OFTInteger},
    {toviFieldSingle, OFTReal, OFSTFloat32},
    {toviFieldDouble, OFTReal},
    {toviFieldDouble, OFTInteger64},
    {toviFieldDate, OFTDateTime},
    {toviFieldDate, OFTDate},
    {toviFieldText, OFTString},
};

Field DescribeColumn(const OGRFieldDefn& column) {
  Field field{.name = FromUtf8(column.GetNameRef()), .alias = FromUtf8(column.GetAlternativeNameRef())};
  field.length = column.GetWidth();
  for (const ColumnType& known : columnTypes)
    if (known.type == column.GetType() && (known.subtype == OFSTNone || known.subtype == column.GetSubType())) {
      field.type = known.field;
      break;
    }
  return field;
}

toviGeometryType TypeOfShapes(OGRwkbGeometryType type) {
  switch (wkbFlatten(OGR_GT_GetLinear(type))) {
    case wkbPoint: return toviGeometryPoint;
    case wkbMultiPoint: return toviGeometryMultipoint;
    case wkbLineString:
    case wkbMultiLineString: return toviGeometryPolyline;
    case wkbPolygon:
    case wkbMultiPolygon: return toviGeometryPolygon;
    case wkbGeometryCollection: return toviGeometryBag;
    default: return toviGeometryNull;
  }
}

Variant ValueOf(const OGRFeature& feature, int column, toviFieldType type) {
  if (!feature.IsFieldSetAndNotNull(column)) return {};
  if (type == toviFieldText) return FromUtf8(feature.GetFieldAsString(column));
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

struct Close {
  void operator()(GDALDataset* dataset) const { GDALClose(GDALDataset::ToHandle(dataset)); }
};
using Handle = std::unique_ptr<GDALDataset, Close>;

HRESULT ReadLayer(OGRLayer& layer, ComPtr<BasicTable>& out) {
  OGRFeatureDefn& definition = *layer.GetLayerDefn();
  const auto fields = Make<Fields>();
  std::vector<int> columns;
  for (int i = 0; i < definition.GetFieldCount(); ++i) {
    columns.push_back(i);
    fields->Add(DescribeColumn(*definition.GetFieldDefn(i)));
  }
  const String key = FromUtf8(layer.GetFIDColumn());
  if (fields->IndexOf(toviFieldOID) < 0 && fields->IndexOf(key.empty() ? u"OBJECTID" : TextView(key)) < 0)
    fields->Add({.name = key.empty() ? u"OBJECTID" : key, .type = toviFieldOID});
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(layer.GetSpatialRef());
  toviGeometryType shapes = TypeOfShapes(layer.GetGeomType());
  const bool hasShapes = definition.GetGeomFieldCount() > 0;
  if (hasShapes) {
    const String name = FromUtf8(layer.GetGeometryColumn());
    fields->Add({.name = name.empty() ? u"SHAPE" : name, .type = toviFieldGeometry, .reference = reference});
  }

  RowMap rows;
  layer.ResetReading();
  CPLErrorReset();
  while (const OGRFeatureUniquePtr feature{layer.GetNextFeature()}) {
    RowValues values(static_cast<std::size_t>(fields->Count()));
    for (const int column : columns)
      values[static_cast<std::size_t>(column)] = ValueOf(*feature, column, (*fields)[column].type);
    if (const OGRGeometry* shape = feature->GetGeometryRef(); shape && hasShapes) {
      if (shapes == toviGeometryNull) shapes = TypeOfShapes(shape->getGeometryType());
      values.back() = MakeGeometry(shape, reference);
    }
    rows.emplace_hint(rows.end(), feature->GetFID(), std::make_shared<const RowValues>(std::move(values)));
  }
  if (CPLGetLastErrorType() >= CE_Failure) return ChainGdalError(FromUtf8(layer.GetName()));
  if (hasShapes) fields->DefineShape(shapes == toviGeometryNull ? toviGeometryPolygon : shapes, reference);
  out = MakeMemoryTable(fields, FromUtf8(layer.GetName()), std::move(rows));
  return S_OK;
}

// ---- writing

OGRwkbGeometryType TypeForShapes(toviGeometryType type) {
  switch (type) {
    case toviGeometryPoint: return wkbPoint;
    case toviGeometryMultipoint: return wkbMultiPoint;
    case toviGeometryPolyline: return wkbMultiLineString;
    case toviGeometryPolygon:
    case toviGeometryEnvelope: return wkbMultiPolygon;
    default: return wkbUnknown;
  }
}

HRESULT WriteLayer(GDALDataset& dataset, const std::string& name, const Fields& fields, const RowMap& rows) {
  const std::int32_t key = fields.IndexOf(toviFieldOID), shapes = fields.IndexOf(toviFieldGeometry);
  CPLStringList options;
  options.SetNameValue("OVERWRITE", "YES");
  if (key >= 0) options.SetNameValue("FID", ToUtf8(fields[key].name).c_str());
  if (shapes >= 0) options.SetNameValue("GEOMETRY_NAME", ToUtf8(fields[shapes].name).c_str());
  const OGRSpatialReference* reference = shapes >= 0 ? OgrReference(fields[shapes].reference) : nullptr;
  OGRLayer* layer =
      dataset.CreateLayer(name.c_str(), const_cast<OGRSpatialReference*>(reference),
                          shapes >= 0 ? TypeForShapes(fields[shapes].geometryType) : wkbNone, options.List());
  if (!layer) return E_FAIL;
  std::vector<int> columns;  // of each field; -1: none
  for (const Field& field : fields.List()) {
    const auto type = std::find_if(std::begin(columnTypes), std::end(columnTypes),
                                   [&](const ColumnType& known) { return known.field == field.type; });
    const bool isColumn = type != std::end(columnTypes);
    columns.push_back(isColumn ? layer->GetLayerDefn()->GetFieldCount() : -1);
    if (!isColumn) continue;
    OGRFieldDefn column(ToUtf8(field.name).c_str(), type->type);
    column.SetSubType(type->subtype);
    if (field.type == toviFieldText) column.SetWidth(field.length);
    if (layer->CreateField(&column) != OGRERR_NONE) return E_FAIL;
  }
  for (const auto& [identifier, values] : rows) {
    OGRFeature feature(layer->GetLayerDefn());
    feature.SetFID(identifier);
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const Variant& value = (*values)[i];
      DateFields date;
      if (columns[i] < 0 || IsEmpty(value) || value.vt == VT_NULL) continue;
      if (value.vt == VT_BSTR) feature.SetField(columns[i], ToUtf8(View(value.bstrVal)).c_str());
      else if (value.vt != VT_DATE) feature.SetField(columns[i], To<double>(value));
      else if (DateToFields(value.date, date))
        feature.SetField(columns[i], date.year, date.month, date.day, date.hour, date.minute,
                         static_cast<float>(date.second), 100);
    }
    const ComPtr<IGeometry> shape =
        shapes < 0 ? nullptr : ObjectOf<IGeometry>((*values)[static_cast<std::size_t>(shapes)]);
    if (shape)
      feature.SetGeometryDirectly(
          OGRGeometryFactory::forceTo(OgrGeometry(shape)->clone(), layer->GetGeomType(), nullptr));
    if (layer->CreateFeature(&feature) != OGRERR_NONE) return E_FAIL;
  }
  return S_OK;
}

}  // namespace

HRESULT OpenTableFile(TextView path, ComPtr<BasicTable>& out) {
  SetUpGdal();
  ForgetGdalError();
  out = nullptr;
  return Guard([&]() -> HRESULT {
    // Formats that hold only texts: a column of numbers is one of numbers, unless they stand in quotes.
    constexpr const char* options[] = {"@AUTODETECT_TYPE=YES", "@AUTODETECT_SIZE_LIMIT=0",
                                       "@QUOTED_FIELDS_AS_STRING=YES", nullptr};
    const auto open = [&](TextView file) {
      return Handle(GDALDataset::Open(ToFileName(file).c_str(), GDAL_OF_VECTOR | GDAL_OF_READONLY, nullptr, options));
    };
    Handle file = open(path);
    const bool isWhole = file != nullptr;
    if (!file) file = open(FolderOf(path));
    OGRLayer* layer = !file     ? nullptr
                      : isWhole ? file->GetLayer(0)
                                : file->GetLayerByName(ToUtf8(FileOf(path)).c_str());
    return layer ? ReadLayer(*layer, out) : ChainGdalError(path, E_FILE_NOT_FOUND);
  });
}

HRESULT WriteTableFile(TextView path, TextView name, const Fields& fields, const RowMap& rows) {
  SetUpGdal();
  ForgetGdalError();
  return Guard([&]() -> HRESULT {
    const std::string file = ToFileName(path);
    Handle database(GDALDataset::Open(file.c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE));
    if (!database) {
      GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("GPKG");
      if (driver) database.reset(driver->Create(file.c_str(), 0, 0, 0, GDT_Unknown, nullptr));
    }
    if (!database || database->StartTransaction() != OGRERR_NONE) return ChainGdalError(path);
    const HRESULT result = WriteLayer(*database, ToUtf8(name), fields, rows);
    if (Succeeded(result) && database->CommitTransaction() == OGRERR_NONE) return S_OK;
    database->RollbackTransaction();
    return ChainGdalError(path);
  });
}

}  // namespace tovi
