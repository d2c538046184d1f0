// Record sets in JSON.
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// In the order of toviFieldType.
constexpr const char16_t* typeNames[] = {u"int16", u"int32", u"float",    u"double", u"text",
                                         u"date",  u"oid",   u"geometry", u"blob",   u"raster"};

struct ShapeName {
  toviGeometryType type;
  const char16_t* name;
};
// One list serves both directions: ReadFields finds the type for a name, WriteTable the name for a
// type, and TypeOfFirstShape tries the types in this order.
constexpr ShapeName shapeNames[] = {{toviGeometryPoint, u"toviGeometryPoint"},
                                    {toviGeometryMultipoint, u"toviGeometryMultipoint"},
                                    {toviGeometryPolyline, u"toviGeometryPolyline"},
                                    {toviGeometryPolygon, u"toviGeometryPolygon"},
                                    {toviGeometryEnvelope, u"toviGeometryEnvelope"}};

// ---- reading

HRESULT ReadField(const VARIANT& json, Field& field) {
  const auto object = ObjectOf<IJSONObject>(json);
  Variant type;
  if (!TryGet(object.Get(), u"name", field.name) || !TryGet(object.Get(), u"type", type))
    return ChainError(E_INVALIDARG, {}, field.name, u"A field needs a name and a type.");
  TryGet(object.Get(), u"alias", field.alias);
  TryGet(object.Get(), u"length", field.length);
  // A type may be a number or a name. A number is taken as the code itself; a name gives its index
  // in typeNames, ignoring case, so "Text" becomes 4. Anything else stays -1 and fails the range
  // check below.
  std::int32_t code = type.vt == VT_I4 ? type.lVal : -1;
  for (std::int32_t i = 0; i < std::ssize(typeNames); ++i)
    if (type.vt == VT_BSTR && EqualNoCase(View(type.bstrVal), typeNames[i])) code = i;
  if (code < toviFieldSmallInteger || code > toviFieldRaster) {
    return ChainError(
        E_INVALIDARG, {}, field.name,
        u"Fields have no type " + To<String>(type) + u", but one of these: " + Join(typeNames, u", ") + u".");
  }
  field.type = static_cast<toviFieldType>(code);
  return S_OK;
}

// Derives a field type from one JSON value: a VT_I4 5 gives an integer field, a VT_R8 5.5 a double
// one. VT_I4 is tested before IsNumeric, whose branch would make it a double. Whatever is not
// numeric becomes text.
toviFieldType TypeOf(const VARIANT& value) {
  return value.vt == VT_BOOL ? toviFieldSmallInteger
         : value.vt == VT_I4 ? toviFieldInteger
         : IsNumeric(value)  ? toviFieldDouble
                             : toviFieldText;
}

// Features without a geometry are skipped. The first one that has it decides alone: if none of the
// known types can read it, the result is toviGeometryNull, whatever later features contain.
toviGeometryType TypeOfFirstShape(IJSONArray* features) {
  for (const Variant& feature : ElementsOf(features)) {
    ComPtr<IJSONObject> written;
    ComPtr<IGeometry> shape;
    if (!TryGet(ObjectOf<IJSONObject>(feature).Get(), u"geometry", written)) continue;
    for (const ShapeName& known : shapeNames)
      if (ReadGeometry(written, known.type, shape) == S_OK) return known.type;
    break;
  }
  return toviGeometryNull;
}

HRESULT ReadFields(IJSONObject* json, IJSONArray* features, Fields& fields) {
  ComPtr<IJSONArray> list;
  if (!TryGet(json, u"fields", list) && !features) return E_INVALIDARG;  // not a record set
  if (list) {
    for (const Variant& element : ElementsOf(list)) {
      Field field;
      RETURN_IF_FAILED(ReadField(element, field));
      fields.Add(std::move(field));
    }
  } else if (const std::vector<Variant> elements = ElementsOf(features); !elements.empty()) {
    // Only the first feature is examined. An attribute that appears in later features alone gets
    // no field, and ReadFeature refuses names without a field.
    ComPtr<IJSONObject> attributes;
    TryGet(ObjectOf<IJSONObject>(elements[0]).Get(), u"attributes", attributes);
    for (const auto& [name, value] : MembersOf(attributes)) fields.Add({.name = name, .type = TypeOf(value)});
  }

  toviGeometryType shapes = toviGeometryNull;
  if (String named; TryGet(json, u"geometryType", named)) {
    for (const ShapeName& known : shapeNames)
      if (EqualNoCase(named, known.name)) shapes = known.type;
    // A name that is given but unknown fails, rather than falling back to the shapes of the
    // features.
    if (shapes == toviGeometryNull) return E_INVALIDARG;
  } else {
    shapes = TypeOfFirstShape(features);
    if (shapes == toviGeometryNull) return S_OK;
  }
  ComPtr<IJSONObject> reference;
  TryGet(json, u"spatialReference", reference);
  fields.DefineShape(shapes, ParseSpatialReference(reference));
  return S_OK;
}

// Fills a row through put_Value, which converts each attribute to the type of its field. An
// attribute for the identifier field ends up in row.identifier, where ReadTable looks for it.
HRESULT ReadFeature(const VARIANT& json, Row& row) {
  const auto feature = ObjectOf<IJSONObject>(json);
  const Fields& fields = *row.TableFields();
  ComPtr<IJSONObject> attributes, geometry;
  TryGet(feature.Get(), u"attributes", attributes);
  for (const auto& [name, value] : MembersOf(attributes)) {
    const std::int32_t field = fields.IndexOf(name);
    if (field < 0) return ChainError(E_INVALIDARG, {}, name, u"There is no such field.");
    if (Failed(row.put_Value(field, value)))
      return ChainError(E_INVALIDARG, {}, name, u"The value does not fit the type of its field.");
  }
  if (!TryGet(feature.Get(), u"geometry", geometry)) return S_OK;
  const std::int32_t field = fields.IndexOf(toviFieldGeometry);
  ComPtr<IGeometry> shape;
  if (field < 0 || ReadGeometry(geometry, fields[field].geometryType, shape) != S_OK) return E_INVALIDARG;
  // WriteFeature removes the reference from each shape, so shapes without one take that of the
  // field. A shape that states a valid one keeps it.
  if (!IsValidSpatialReference(ReferenceOf(shape))) shape->putref_SpatialReference(fields[field].reference);
  return row.putref_Shape(shape);
}

// ---- writing

HRESULT WriteFeature(Row& row, IJSONArray* features) {
  const Fields& fields = *row.TableFields();
  const auto feature = MakeJSONObject(), attributes = MakeJSONObject();
  for (std::int32_t i = 0; i < fields.Count(); ++i) {
    Variant value;
    RETURN_IF_FAILED(row.get_Value(i, &value));
    if (fields[i].type == toviFieldGeometry) {
      const auto shape = MakeJSONObject();
      // get_Value gives an empty value for a row without a shape. The feature then has no
      // "geometry", which ReadFeature accepts.
      if (IsEmpty(value)) continue;
      RETURN_IF_FAILED(WriteGeometry(ObjectOf<IGeometry>(value), shape));
      shape->Remove(u"spatialReference");  // the record set states it once for all features
      RETURN_IF_FAILED(feature->AddValue(u"geometry", Variant(shape)));
      continue;
    }
    // Blobs and rasters stay in the list of fields, but their values are not written, so they are
    // empty after reading.
    if (fields[i].type == toviFieldBlob || fields[i].type == toviFieldRaster) continue;
    // JSON has no type for dates. When the text is read, put_Value converts it back to the type of
    // the field.
    if (value.vt == VT_DATE) RETURN_IF_FAILED(value.ChangeType(VT_BSTR));
    RETURN_IF_FAILED(attributes->AddValue(fields[i].name.c_str(), value));
  }
  RETURN_IF_FAILED(feature->AddValue(u"attributes", Variant(attributes)));
  return features->AddValue(Variant(feature));
}

}  // namespace

// Reads into local objects and sets `out` last, so it stays null after a failure.
HRESULT ReadTable(IJSONObject* json, ComPtr<BasicTable>& out) {
  out = nullptr;
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    ComPtr<IJSONArray> features;
    TryGet(json, u"features", features);
    const auto fields = Make<Fields>();
    RETURN_IF_FAILED(ReadFields(json, features, *fields));
    RowMap rows;
    for (const Variant& element : ElementsOf(features)) {
      // This row belongs to no table and serves only to convert values. The map then shares its
      // list of values, so nothing is copied.
      const auto row = Make<Row>(fields);
      RETURN_IF_FAILED(ReadFeature(element, *row));
      // Rows without an identifier get the highest one so far plus 1, or 1 in an empty map. After
      // 3 and 7 the next is 8; if a later feature states 8 itself, emplace finds it taken and
      // reading fails.
      const std::int64_t next = rows.empty() ? 1 : rows.rbegin()->first + 1;
      const std::int64_t identifier = row->identifier < 0 ? next : row->identifier;
      if (!rows.emplace(identifier, row->ShareValues()).second) return E_INVALIDARG;
    }
    out = MakeMemoryTable(fields, /*name=*/{}, std::move(rows));
    return S_OK;
  });
}

HRESULT WriteTable(ITable* table, IJSONObject* json) {
  if (!table || !json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    // The field list is needed as the concrete class; a table with another implementation of
    // IFields gives E_FAIL.
    const auto fields = CallGetter(table, &IClass::get_Fields).Query<Fields>();
    if (!fields) return E_FAIL;
    const auto list = MakeJSONArray(), features = MakeJSONArray();
    for (const Field& field : fields->List()) {
      const auto described = MakeJSONObject();
      described->AddValue(u"name", Variant(field.name));
      described->AddValue(u"type", Variant(typeNames[field.type]));
      described->AddValue(u"alias", Variant(field.alias));
      if (field.length > 0) described->AddValue(u"length", Variant(field.length));
      RETURN_IF_FAILED(list->AddValue(Variant(described)));
    }
    RETURN_IF_FAILED(json->AddValue(u"fields", Variant(list)));
    if (const std::int32_t shape = fields->IndexOf(toviFieldGeometry); shape >= 0) {
      for (const ShapeName& known : shapeNames)
        if (known.type == (*fields)[shape].geometryType) json->AddValue(u"geometryType", Variant(known.name));
      const auto reference = MakeJSONObject();
      RETURN_IF_FAILED(WriteSpatialReference((*fields)[shape].reference, reference));
      if (IsValidSpatialReference((*fields)[shape].reference)) json->AddValue(u"spatialReference", Variant(reference));
    }

    RETURN_IF_FAILED(
        ForEachRow(*table, /*filter=*/nullptr, [&](IRow& row) { return WriteFeature(*Query<Row>(&row), features); }));
    return json->AddValue(u"features", Variant(features));
  });
}

}  // namespace tovi
