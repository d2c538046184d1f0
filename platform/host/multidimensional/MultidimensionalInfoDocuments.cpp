// Stores an information as a stream of records, as JSON, and as XML that contains the JSON.
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/names/Names.h"
#include "platform/runtime/ObjectStreams.h"

namespace tovi {

// Load accepts this number and lower ones, and refuses a stream with a higher one. The number
// comes first in the stream, so it is known before anything else is read.
constexpr std::int16_t streamVersion = 1;
// Serialize writes the text under this name and Deserialize searches for it, so XML stored under
// another name is refused.
constexpr const char16_t* documentElement = u"JSON";

// ---- stream

static HRESULT SaveDimension(const CubeDimension& dimension, IStream* stream) {
  // The record consists of the name, the properties, the starts and the ends, and LoadDimension
  // depends on this order. Twin numbers are left out, because they follow from the order of equal
  // values.
  std::vector<double> starts, ends;
  for (const DimensionValue& value : dimension.values) {
    starts.push_back(value.start);
    ends.push_back(value.end);
  }
  RETURN_IF_FAILED(Write(stream, TextView(dimension.name)));
  RETURN_IF_FAILED(SaveObject(dimension.properties.Set(), stream));
  RETURN_IF_FAILED(SaveObject(MakeDoubleArray(starts), stream));
  // Null in place of the ends marks a dimension of points.
  return SaveObject(dimension.HasRanges() ? MakeDoubleArray(ends) : ComPtr<IDoubleArray>(), stream);
}

// The set is read completely before `out` adopts it, so a failed read leaves `out` as it was.
static HRESULT LoadProperties(IStream* stream, OwnProperties& out) {
  ComPtr<IPropertySet> properties;
  RETURN_IF_FAILED(LoadObject(properties, stream));
  out.Adopt(properties);
  return S_OK;
}

// Reads what SaveDimension wrote. Starts 1 and 2 with null as ends become the points {1, 1} and
// {2, 2}; with the ends 2 and 3, they become the ranges {1, 2} and {2, 3}.
static HRESULT LoadDimension(IStream* stream, CubeDimension& out) {
  ComPtr<IDoubleArray> starts, ends;
  RETURN_IF_FAILED(Read(stream, out.name));
  RETURN_IF_FAILED(LoadProperties(stream, out.properties));
  RETURN_IF_FAILED(LoadObject(starts, stream));
  RETURN_IF_FAILED(LoadObject(ends, stream));
  const std::vector<double> first = ElementsOf(starts.Get()), last = ends ? ElementsOf(ends.Get()) : first;
  // The two lists are paired by position, so a shorter list of ends would be read beyond its last
  // element.
  if (first.size() != last.size()) return E_FAIL;
  for (std::size_t i = 0; i < first.size(); ++i) out.values.push_back({first[i], last[i]});
  NumberEqualValues(out.values);
  return S_OK;
}

static HRESULT LoadVariable(IStream* stream, CubeVariable& out) {
  std::uint32_t dimensions = 0;
  RETURN_IF_FAILED(Read(stream, out.name));
  RETURN_IF_FAILED(LoadProperties(stream, out.properties));
  RETURN_IF_FAILED(Read(stream, dimensions));
  // A dimension takes more than one byte, so a count above the number of bytes left comes from a
  // damaged stream. It is refused before anything is added.
  if (dimensions > BytesLeft(stream)) return E_FAIL;
  // Each dimension is filled in place. If one fails, the incomplete variable disappears with the
  // local content in Load.
  for (std::uint32_t i = 0; i < dimensions; ++i) RETURN_IF_FAILED(LoadDimension(stream, out.dimensions.emplace_back()));
  return S_OK;
}

// ---- JSON

static HRESULT WriteProperties(const OwnProperties& properties, IJSONObject& owner) {
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  for (const auto& [name, value] : ValuesOf(properties.Set())) {
    Variant written;
    // A value that has no form in JSON fails the whole object instead of being dropped silently.
    RETURN_IF_FAILED(ValueToJSON(value, written));
    RETURN_IF_FAILED(json->AddValue(name.c_str(), written));
  }
  return owner.AddValue(u"properties", Variant(json));
}

// Returns no result, so attributes that are absent don't make a document invalid. Members with an
// empty name are skipped.
static void ReadProperties(IJSONObject* owner, OwnProperties& out) {
  ComPtr<IJSONObject> json;
  TryGet(owner, u"properties", json);
  for (const auto& [name, value] : MembersOf(json))
    if (!name.empty()) out.Put(name.c_str(), ValueFromJSON(value));
}

// Users write dates for times.
static HRESULT ReadValues(IJSONObject* json, CubeDimension& out) {
  // Tries a date only for a text on a time dimension. Other values, and texts that are no date, go
  // to JSONTo, which decides whether they are numbers. Of a date that covers a period, the
  // beginning counts.
  const auto read = [&](const Variant& value, double& number) {
    DimensionValue date{};
    if (!out.IsTime() || value.vt != VT_BSTR || Failed(ParseDimensionValue(out, View(value.bstrVal), date)))
      return JSONTo(value, number);
    number = date.start;
    return true;
  };
  ComPtr<IJSONArray> values;
  TryGet(json, u"values", values);
  for (const Variant& element : ElementsOf(values.Get())) {
    DimensionValue value{};
    // An element is either a pair, which is a range, or a single value, which is a point: [1, 2]
    // has start 1 and end 2, while 5 has 5 as both.
    if (const auto pair = ObjectOf<IJSONArray>(element)) {
      const std::vector<Variant> ends = ElementsOf(pair.Get());
      // The size is tested first, because the two reads after it access the elements 0 and 1.
      if (ends.size() != 2 || !read(ends[0], value.start) || !read(ends[1], value.end)) return E_FAIL;
    } else if (read(element, value.start)) {
      value.end = value.start;
    } else {
      return E_FAIL;
    }
    out.values.push_back(value);
  }
  // Twin numbers are not read from the document, so equal values are numbered by their order in
  // the list, as in LoadDimension.
  NumberEqualValues(out.values);
  return S_OK;
}

// Calls `read` with each object of a list; E_FAIL if an element is no object.
template <class Read>
static HRESULT ForEachObject(IJSONObject* owner, const char16_t* name, const Read& read) {
  ComPtr<IJSONArray> list;
  // The result is ignored, so a list that is absent is not reported as an error here.
  TryGet(owner, name, list);
  for (const Variant& element : ElementsOf(list.Get())) {
    const auto json = ObjectOf<IJSONObject>(element);
    if (!json) return E_FAIL;
    RETURN_IF_FAILED(read(json.Get()));
  }
  return S_OK;
}

// Writes the version, the number of variables, and for each variable its name, its properties, the
// number of its dimensions and their records. Load must read in exactly this order, as the records
// carry no names.
HRESULT MultidimensionalInfo::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(Write(stream, streamVersion));
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(cube.variables.size())));
    for (const CubeVariable& variable : cube.variables) {
      RETURN_IF_FAILED(Write(stream, TextView(variable.name)));
      RETURN_IF_FAILED(SaveObject(variable.properties.Set(), stream));
      RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(variable.dimensions.size())));
      for (const CubeDimension& dimension : variable.dimensions) RETURN_IF_FAILED(SaveDimension(dimension, stream));
    }
    // These properties must stay at the end, because Load recognizes their absence by the end of
    // the record.
    return SaveObject(cube.properties.Set(), stream);
  });
}

// Reads into a local content and replaces `cube` at the end, so a failure leaves this object
// unchanged. As `cube` is constant once several objects use it, this is for an object that isn't
// shared yet.
HRESULT MultidimensionalInfo::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    std::uint32_t variables = 0;
    CubeInfo read;
    RETURN_IF_FAILED(Read(stream, version));
    if (version > streamVersion) return E_FAIL;
    RETURN_IF_FAILED(Read(stream, variables));
    // As in LoadVariable, a count that can't fit into the rest of the stream is refused before the
    // loop.
    if (variables > BytesLeft(stream)) return E_FAIL;
    for (std::uint32_t i = 0; i < variables; ++i) RETURN_IF_FAILED(LoadVariable(stream, read.variables.emplace_back()));
    // The dataset's own attributes are last, and other writers omit them.
    if (BytesLeftOfRecord(stream) > 0) RETURN_IF_FAILED(LoadProperties(stream, read.properties));
    cube = std::move(read);
    layout = LayoutSlices;  // the default: documents do not contain the layout
    return S_OK;
  });
}

// Writes an object with the list "variables", whose members have "name", "properties" and
// "dimensions"; a dimension has "name", "properties" and "values". DeserializeJSONObject expects
// the same names, and Serialize puts the text of this object into XML.
HRESULT MultidimensionalInfo::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const ComPtr<IJSONArrayEx> variables = MakeJSONArray();
    for (const CubeVariable& variable : cube.variables) {
      const ComPtr<IJSONObjectEx> written = MakeJSONObject();
      const ComPtr<IJSONArrayEx> dimensions = MakeJSONArray();
      RETURN_IF_FAILED(written->AddValue(u"name", Variant(variable.name)));
      RETURN_IF_FAILED(WriteProperties(variable.properties, *written));
      for (const CubeDimension& dimension : variable.dimensions) {
        const ComPtr<IJSONObjectEx> member = MakeJSONObject();
        RETURN_IF_FAILED(member->AddValue(u"name", Variant(dimension.name)));
        RETURN_IF_FAILED(WriteProperties(dimension.properties, *member));
        RETURN_IF_FAILED(member->AddValue(u"values", Variant(ToJSON(dimension.values))));
        RETURN_IF_FAILED(dimensions->AddValue(Variant(member)));
      }
      RETURN_IF_FAILED(written->AddValue(u"dimensions", Variant(dimensions)));
      RETURN_IF_FAILED(variables->AddValue(Variant(written)));
    }
    RETURN_IF_FAILED(json->AddValue(u"variables", Variant(variables)));
    // The dataset's own properties are left out if there are none, which the reader accepts.
    return ValuesOf(cube.properties.Set()).Count() > 0 ? WriteProperties(cube.properties, *json) : S_OK;
  });
}

// Like Load, builds a local content first and changes this object only if the whole document could
// be read.
HRESULT MultidimensionalInfo::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    CubeInfo read;
    ReadProperties(json, read.properties);
    RETURN_IF_FAILED(ForEachObject(json, u"variables", [&](IJSONObject* member) -> HRESULT {
      // The reference stays valid during the nested calls, because they add dimensions to this
      // variable but no further variable to the list.
      CubeVariable& variable = read.variables.emplace_back();
      // A name is required here and for dimensions, since variables and dimensions are found by
      // name.
      if (!TryGet(member, u"name", variable.name)) return E_FAIL;
      ReadProperties(member, variable.properties);
      return ForEachObject(member, u"dimensions", [&](IJSONObject* part) -> HRESULT {
        CubeDimension& dimension = variable.dimensions.emplace_back();
        if (!TryGet(part, u"name", dimension.name)) return E_FAIL;
        ReadProperties(part, dimension.properties);
        return ReadValues(part, dimension);
      });
    }));
    cube = std::move(read);
    layout = LayoutSlices;
    return S_OK;
  });
}

HRESULT MultidimensionalInfo::get_TypeName(BSTR* out) { return CopyToOut(c_xml_type_MultidimensionalInfo, out); }
// The answer is the same for every content.
HRESULT MultidimensionalInfo::get_MinNamespaceSupported(BSTR* out) {
  return CopyToOut(View(MapVersionToNamespace(newestDocumentVersion)), out);
}

// Reuses the JSON form, so a property or value added there is also stored in XML without a change
// here.
HRESULT MultidimensionalInfo::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const ComPtr<IJSONObjectEx> json = MakeJSONObject();
    String text;
    RETURN_IF_FAILED(SerializeJSONObject(/*options=*/nullptr, json));
    RETURN_IF_FAILED(TextOf(json, text));
    RETURN_IF_FAILED(data->put_TypeName(c_xml_type_MultidimensionalInfo));
    return data->AddString(documentElement, text.c_str());
  });
}

HRESULT MultidimensionalInfo::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int32_t index = 0;
    BString text;
    // A success code other than S_OK also counts as not found, so `index` is used only after a
    // real match.
    if (data->Find(documentElement, &index) != S_OK) return E_FAIL;
    RETURN_IF_FAILED(data->GetString(index, &text));
    // A text that can't be parsed gives null and so E_FAIL. Otherwise DeserializeJSONObject
    // replaces the content, or leaves it alone if it fails.
    const ComPtr<IJSONObjectEx> json = ParseJSONObject(text);
    return json ? DeserializeJSONObject(/*options=*/nullptr, json) : E_FAIL;
  });
}

}  // namespace tovi
