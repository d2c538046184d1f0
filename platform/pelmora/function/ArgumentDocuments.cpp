// Arguments in documents: all values as stream, XML and JSON, and the short JSON in which people write functions.
#include "platform/host/datasets/Names.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/geometry/GeodataXform.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/pelmora/function/ArgumentArray.h"
#include "platform/pelmora/function/Arguments.h"
#include "platform/pelmora/function/Naming.h"
#include "platform/pelmora/function/Template.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Members that the converter adds to an object.
bool IsMark(TextView member) { return member == u"type" || member == u"_object_id"; }

// Throws when the class is not registered, because its callers expect a value and no HRESULT.
// FromJSON and DeserializeJSONObject therefore do their work within Guard.
Variant MakeVariable(TextView name, bool isDataset) {
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  if (!variable) throw ResultError(REGDB_E_CLASSNOTREG);
  variable->put_Name(String(name).c_str());
  variable->put_IsDataset(ToVariantBool(isDataset));
  return variable;
}

// Neither text is a name for VariableNameOf: "$" is too short, and in "$$" no letter follows the
// first sign. So the two tests never claim the same text.
bool IsPlaceholder(const VARIANT& value) {
  return value.vt == VT_BSTR && (View(value.bstrVal) == u"$" || View(value.bstrVal) == u"$$");
}

// "$Name" stands for a variable, whatever the argument is.
TextView VariableNameOf(const VARIANT& value) {
  // Only an ASCII letter or an underscore may follow the sign: "$Slope" gives "Slope", while "$5"
  // gives nothing and remains an ordinary text. The result points into the BSTR of `value` and
  // must not outlive it.
  const TextView text = value.vt == VT_BSTR ? View(value.bstrVal) : TextView();
  const auto begins = [](char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c == u'_'; };
  return text.size() > 1 && text[0] == u'$' && begins(text[1]) ? text.substr(1) : TextView();
}

// A path in a document begins where the document lies, also that of an item in a file, like "scene.nc\\wind".
Variant FindData(const VARIANT& text) {
  const String path(View(text.bstrVal));
  // Full paths stay as they are, and so does every path while no document has set its places.
  DataPlaces* const places = IsFullPath(path) ? nullptr : DataPlaces::Current();
  if (!places) return path;
  // The path is tried as a whole first, then only up to its first backslash. For "scene.nc\\wind"
  // the second try looks for "scene.nc" and puts "\\wind" behind the place where it was found. A
  // folder does not count there, since what follows it would be a missing file and no item. When
  // both tries fail, the text is returned unchanged and no error is raised here.
  const String file = path.substr(0, path.find(u'\\'));
  if (const String found = places->Find(path, path); FileExists(found)) return found;
  if (const String found = places->Find(file, file); FileExists(found) && !IsFolder(found))
    return found + path.substr(file.size());
  return path;
}

// Calls GetRasterValue for each element, which comes back here for a list within the list.
// Elements may be numbers even where the argument itself takes none. The first failure ends the
// reading, and `out` is set only when all elements could be read.
HRESULT ReadRasters(IJSONArray* json, IRasterFunctionTemplateMapper* mapper, Variant& out) {
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  if (!list) return REGDB_E_CLASSNOTREG;
  for (const Variant& element : ElementsOf(json)) {
    Variant value;
    RETURN_IF_FAILED(GetRasterValue(element, mapper, true, value));
    RETURN_IF_FAILED(list->Add(AsObject(value)));
  }
  out = list;
  return S_OK;
}

}  // namespace

// Has no way to report a value of the wrong kind: what cannot be converted comes back as the JSON
// value itself or as what ValueFromJSON makes of it. Whether the argument accepts that is decided
// later, in UpdateFromJSON by PutInRange.
Variant GetPlainValue(ArgumentKind kind, const VARIANT& json) {
  if (const TextView name = VariableNameOf(json); !name.empty()) return MakeVariable(name, false);
  const bool mayBeFile = kind == ArgumentKind::Geometry || kind == ArgumentKind::Table || kind == ArgumentKind::Object;
  // This comes before the switch, so a text for one of these kinds is a path and is never parsed
  // as a geometry or table.
  if (json.vt == VT_BSTR && mayBeFile) return FindData(json);
  const auto array = ObjectOf<IJSONArray>(json);
  const auto object = ObjectOf<IJSONObject>(json);
  const auto take = [&json](auto value) { return JSONTo(json, value) ? Variant(value) : Variant(json); };
  // For readers that answer null when the JSON does not suit them; the caller then gets the JSON
  // unchanged.
  const auto orJSON = [&json](const auto& read) { return read ? Variant(read) : Variant(json); };
  switch (kind) {
    case ArgumentKind::Long:
    case ArgumentKind::Short: return take(std::int32_t{});
    case ArgumentKind::Double: return take(double{});
    case ArgumentKind::DoubleArray: return array ? orJSON(ToDoubleArray(array)) : Variant(json);
    case ArgumentKind::LongArray: return array ? orJSON(ToLongArray(array)) : Variant(json);
    case ArgumentKind::StringArray: return array ? orJSON(ToStringArray(array)) : Variant(json);
    case ArgumentKind::Geometry:
    case ArgumentKind::Envelope: {
      ComPtr<IGeometry> geometry;
      // The JSON is tried as a polygon, then as an envelope, then as a bag, and the first S_OK
      // wins. For an argument of kind Envelope the condition lets only the envelope through.
      for (const auto type : {toviGeometryPolygon, toviGeometryEnvelope, toviGeometryBag})
        if ((kind == ArgumentKind::Geometry || type == toviGeometryEnvelope) && object &&
            ReadGeometry(object, type, geometry) == S_OK)
          return geometry;
      return json;
    }
    case ArgumentKind::Point: {
      ComPtr<IGeometry> point;
      return object && ReadGeometry(object, toviGeometryPoint, point) == S_OK ? Variant(point) : ValueFromJSON(json);
    }
    case ArgumentKind::SpatialReference: {
      const auto reference = object ? ParseSpatialReference(object) : nullptr;
      return reference ? Variant(reference) : ValueFromJSON(json);
    }
    case ArgumentKind::Colormap: {
      ComPtr<IRasterColormap> colormap;
      return ToRasterColormap(array, colormap) == S_OK ? Variant(colormap) : ValueFromJSON(json);
    }
    case ArgumentKind::Table: {  // rows need not say what they are
      Variant type;
      ComPtr<IUnknown> table;
      // A type that the JSON states is respected; "RecordSet" is supplied only where it states
      // none.
      const bool saysType = object && TryGet(object.Get(), u"type", type);
      return object && Succeeded(ObjectFromJSON(object, saysType ? nullptr : u"RecordSet", table))
                 ? Variant(table)
                 : ValueFromJSON(json);
    }
    case ArgumentKind::Statistics: return array ? orJSON(ObjectsFromJSON(array, u"RasterStatistics")) : Variant(json);
    case ArgumentKind::Transforms: {
      if (!array) return ValueFromJSON(json);
      std::vector<ComPtr<IGeodataXform>> transforms;
      for (const auto& read : ElementsOf(ObjectsFromJSON(array))) transforms.push_back(read.Query<IGeodataXform>());
      return orJSON(JoinTransforms(transforms));
    }
    default: return ValueFromJSON(json);
  }
}

// The order of the cases matters. Placeholders and "$Name" are texts too, so they have to be
// recognized before the rest of the texts are taken for paths: "$" gives the variable "Raster",
// "$DEM" the variable "DEM", and "dem.tif" a path.
HRESULT GetRasterValue(const VARIANT& json, IRasterFunctionTemplateMapper* mapper, bool acceptsNumbers, Variant& out) {
  if (IsPlaceholder(json)) {
    out = MakeVariable(u"Raster", true);
    return S_OK;
  }
  if (const TextView name = VariableNameOf(json); !name.empty()) {
    out = MakeVariable(name, true);
    return S_OK;
  }
  if (json.vt == VT_BSTR) {
    out = FindData(json);
    return S_OK;
  }
  if (const auto array = ObjectOf<IJSONArray>(json)) {
    // With acceptsNumbers, [1, 2.5] becomes one array of doubles. A list that also holds other
    // things, like [1, "dem.tif"], is read element by element.
    if (!acceptsNumbers || (!IsArrayLong(array) && !IsArrayDouble(array))) return ReadRasters(array, mapper, out);
    out = ToDoubleArray(array);
    return S_OK;  // a constant for each band
  }
  if (const auto object = ObjectOf<IJSONObject>(json)) {
    Variant member;
    if (TryGet(object.Get(), u"rasterFunction", member)) {
      const auto nested = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
      if (!nested) return REGDB_E_CLASSNOTREG;
      // `out` holds the template before it is filled, so after a failure it may be incomplete;
      // callers have to look at the result first. The mapper goes along to functions at any depth.
      out = nested;
      return nested->FromJSON(object, mapper);
    }
    // An object without "type" gives ObjectFromJSON no class to create, as no default is passed
    // below.
    if (!TryGet(object.Get(), u"type", member)) return E_INVALIDARG;
    ComPtr<IUnknown> read;
    RETURN_IF_FAILED(ObjectFromJSON(object, nullptr, read));
    out = read;
    return S_OK;
  }
  // A boolean is refused explicitly, so that true does not become a constant raster.
  if (!acceptsNumbers || !IsNumeric(json) || json.vt == VT_BOOL) return E_INVALIDARG;
  out = Variant(json);
  return S_OK;
}

// Compares addresses, so `wanted` has to be the row in m_about.rows itself; a copy with equal
// contents is never the first raster.
bool BasicFunctionArguments::IsFirstRaster(const ArgumentRow& wanted) const {
  for (const ArgumentRow& row : m_about.rows)
    if (row.kind == ArgumentKind::Raster || row.kind == ArgumentKind::Rasters) return &row == &wanted;
  return false;
}

// Reads one argument, looking for the row's name, then its JSON name, then its alias. The alias
// counts only while the argument has no value, so it cannot replace one that was set before.
HRESULT BasicFunctionArguments::UpdateFromJSON(TextView name, IJSONObject* json,
                                               IRasterFunctionTemplateMapper* mapper) {
  const ArgumentRow* row = FindRow(name);
  if (!row) return E_INVALIDARG;
  const bool isList = row->kind == ArgumentKind::Rasters, isRaster = isList || row->kind == ArgumentKind::Raster;
  Variant member, value;
  const bool isThere = TryGet(json, row->name, member) || (row->jsonName && TryGet(json, row->jsonName, member)) ||
                       (row->alias && !m_values.Find(row->name) && TryGet(json, row->alias, member));
  if (!isThere) {
    // A missing argument keeps what it has. Only the first raster argument, when it has no value
    // yet, gets a variable, so that a function written without its input can still be given one.
    if (!IsFirstRaster(*row) || m_values.Find(row->name)) return S_OK;
    value = MakeVariable(isList ? u"Rasters" : u"Raster", true);
  } else if (!isRaster) {
    value = GetPlainValue(row->kind, member);
  } else if (isList && IsPlaceholder(member)) {
    // For a list the placeholder stands for all rasters together; GetRasterValue would make it a
    // variable for a single one.
    value = MakeVariable(u"Rasters", true);
  } else {
    const HRESULT read = GetRasterValue(member, mapper, row->acceptsNumbers, value);
    if (Failed(read)) return ChainError(read, m_about.name, row->name);
  }
  const HRESULT result = PutInRange(row->name, value);
  // A value that PutInRange refuses with E_INVALIDARG does not stop the reading of the other
  // arguments. An unreadable raster does: its failure has already been returned above.
  return result == E_INVALIDARG ? S_OK : result;
}

// Goes through the rows in their order and not through the members of the JSON, so members that no
// row knows are ignored. After a failure the arguments read before it keep their new values.
HRESULT BasicFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    for (const ArgumentRow& row : m_about.rows)
      if (row.inJson) RETURN_IF_FAILED(UpdateFromJSON(row.name, json, mapper));
    return S_OK;
  });
}

HRESULT BasicFunctionArguments::ToJSON(IJSONObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> json;
    RETURN_IF_FAILED(ObjectToJSON(Identity(), json));
    return HandOut(json.Query<IJSONObject>(), out);
  });
}

// ---- all values

HRESULT BasicFunctionArguments::ConvertValues(bool inDocument, NamedValues& out) const {
  // Fills `out` and leaves the arguments themselves unchanged. A name without a row counts as a
  // raster when it begins with "Raster" in any letter case, like "raster2". Texts are given their
  // place in the document only while DataPlaces are current.
  for (const auto& [name, value] : m_values) {
    const ArgumentRow* row = FindRow(name);
    const bool isRaster = row ? row->kind == ArgumentKind::Raster || row->kind == ArgumentKind::Rasters
                              : EqualNoCase(TextView(name).substr(0, 6), u"Raster");
    const Variant stored = DataPlaces::Current() && value.vt == VT_BSTR
                               ? PlaceInDocument(String(View(value.bstrVal)), isRaster, row != nullptr)
                               : value;
    Variant converted;
    RETURN_IF_FAILED(ConvertFunctionArgument(stored, inDocument, converted));
    out.Put(name, std::move(converted));
  }
  return S_OK;
}

// Named values have one form in documents of all versions. Whether a document can hold a function is for the function's
// table of versions to say, which may allow older ones than the class names as supported.
HRESULT BasicFunctionArguments::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    NamedValues values;
    // All values are converted before the first is written, so a value that cannot be converted
    // leaves the stream untouched.
    RETURN_IF_FAILED(ConvertValues(false, values));
    return values.Save(stream);
  });
}
HRESULT BasicFunctionArguments::Load(IStream* stream) {
  return stream ? Guard([&] { return m_values.Load(stream); }) : E_POINTER;
}

HRESULT BasicFunctionArguments::Serialize(IXMLSerializeData* data) {
  return Guard([&]() -> HRESULT {
    NamedValues values;
    RETURN_IF_FAILED(ConvertValues(true, values));
    return values.Serialize(TypeName(), data);
  });
}
HRESULT BasicFunctionArguments::Deserialize(IXMLSerializeData* data) { return m_values.Deserialize(data); }

// Members are written under the row's JSON name where it has one; DeserializeJSONObject turns that
// back into the row's name. Arguments without a row keep their own name.
HRESULT BasicFunctionArguments::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    NamedValues values;
    RETURN_IF_FAILED(ConvertValues(true, values));
    for (const auto& [name, value] : values) {
      const ArgumentRow* row = FindRow(name);
      Variant written;
      RETURN_IF_FAILED(ValueToJSON(value, written));
      RETURN_IF_FAILED(json->AddValue(row && row->jsonName ? row->jsonName : name.c_str(), written));
    }
    return S_OK;
  });
}

// Unlike FromJSON this takes every member that is named and no mark, also one without a row, and
// puts it without the check of PutInRange. Arguments that the JSON does not mention keep their
// values.
HRESULT BasicFunctionArguments::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int32_t count = 0;
    json->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      BString member;
      Variant value;
      RETURN_IF_FAILED(json->get_Member(i, &member, &value));
      if (IsMark(member) || member.IsEmpty()) continue;
      String name(member.Text());
      // The comparison respects letter case, so only the exact JSON name is translated.
      for (const ArgumentRow& known : m_about.rows)
        if (known.jsonName && name == known.jsonName) name = known.name;
      // The JSON of a spatial reference does not say what it is.
      const ArgumentRow* row = FindRow(name);
      const bool isReference = row && row->kind == ArgumentKind::SpatialReference && ObjectOf<IJSONObject>(value);
      m_values.Put(name, isReference ? GetPlainValue(row->kind, value) : ValueFromJSON(value));
    }
    return S_OK;
  });
}

}  // namespace tovi
