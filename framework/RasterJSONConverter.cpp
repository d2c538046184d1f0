// Converts objects to JSON and back. The forms of a few types are defined here. Objects of all other types write and
// read themselves, and "type" contains the name of their class.

#include "framework/JSONForms.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Nesting.h"
#include "platform/runtime/ObjectStreams.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

// The first occurrence of an object carries this member with a number. Later ones are small
// objects that contain only the other member, with the same number.
constexpr const char16_t* objectId = u"_object_id";
constexpr const char16_t* referenceId = u"_object_ref_id";
// The maximum number of objects in a document, with all objects that it refers to. Because referenced objects can
// contain references too, a short document could otherwise stand for more objects than fit into memory. Shared records,
// like templates, count once, because documents contain them only once.
constexpr std::uint64_t maximumObjects = 1'000'000;

// Stops objects that contain themselves.
constexpr int maximumDepth = 200;

// Each pair becomes a text member. Reset makes the walk start at the first pair even if the list
// was read before, and the first success code other than S_OK ends it.
HRESULT WritePairs(INameValueList& list, IJSONObject& json) {
  RETURN_IF_FAILED(list.Reset());
  while (true) {
    BString name, value;
    const HRESULT result = list.Next(&name, &value);
    if (result != S_OK) return Failed(result) ? result : S_OK;
    RETURN_IF_FAILED(json.AddValue(name.Get(), Variant(value.Text())));
  }
}

// Reads an object without "type". Only geometries have none.
bool ReadUntyped(IJSONObject* json, ComPtr<IUnknown>& out) {
  // The output is overwritten even if no geometry is found, so an object that was there before is
  // lost.
  out = ReadAnyGeometry(json).Query<IUnknown>();
  return out != nullptr;
}

// ToJSON and FromJSON are the entry points. They keep the depth, the references and the limits,
// and leave the choice of a form to WriteByKind and ReadByType. Nested values come back through
// the entry points, so m_depth is 1 only for the outermost call, which is where a document begins.
// The state has no lock; the class is registered with one instance per thread.
class RasterJSONConverter final : public Object<IRasterJSONConverter> {
 public:
  RasterJSONConverter() : m_typeMapper(Create<IRasterObjectTypeMapper>(CLSID_RasterJSONTypeMapper)) {}

  HRESULT AddObjectMember(IJSONObject* parent, const char16_t* name, IUnknown* object) override {
    if (!parent) return E_INVALIDARG;
    ComPtr<IUnknown> json;
    RETURN_IF_FAILED(ToJSON(object, &json));
    // ToJSON can succeed without output, for example for an invalid spatial reference. The member
    // is then left out and the call still succeeds.
    return json ? parent->AddValue(name, Variant(json)) : S_OK;
  }
  HRESULT GetObjectMember(IJSONObject* parent, const char16_t* name, const char16_t* typeName,
                          IUnknown** out) override {
    if (!parent) return E_INVALIDARG;
    ComPtr<IUnknown> member;
    // A missing member is an error here, so callers with optional members have to expect E_FAIL.
    return TryGet(parent, name, member) ? FromJSON(member, typeName, out) : E_FAIL;
  }
  HRESULT ToJSON(IUnknown* object, IUnknown** out) override;
  HRESULT FromJSON(IUnknown* json, const char16_t* typeName, IUnknown** out) override;

  HRESULT get_TypeMapper(IRasterObjectTypeMapper** out) override { return CopyToOut(m_typeMapper, out); }
  HRESULT get_UseObjectDictionary(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(m_usesDictionary), out); }
  HRESULT put_UseObjectDictionary(VARIANT_BOOL value) override {
    // Only VARIANT_TRUE, which is -1, switches the dictionary on; 1 counts as false. The
    // references are forgotten even if the value stays the same, so setting it again starts a new
    // dictionary.
    m_usesDictionary = value == VARIANT_TRUE;
    ClearReferences();
    return S_OK;
  }
  HRESULT get_SerializeOptions(IPropertySet** out) override { return CopyToOut(m_options, out); }
  HRESULT putref_SerializeOptions(IPropertySet* options) override { return SetMember(m_options, options); }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterJSONConverter, out); }

 private:
  // Forgets the objects that were written or read. They can be referenced in the same document or, if the host uses a
  // dictionary, in all documents until it stops using it.
  void ClearReferences() {
    m_writtenObjects.clear();
    m_readObjects.clear();
    // The numbers restart together with the maps. The next object that needs one gets 1.
    m_lastId = 0;
  }
  HRESULT WriteByKind(IUnknown* object, ComPtr<IUnknown>& out);
  HRESULT ReadByType(IUnknown* json, String type, ComPtr<IUnknown>& out);
  // Creates an object of the class with this name, which reads the JSON itself.
  HRESULT ReadWithClass(IUnknown* json, const String& type, ComPtr<IUnknown>& out);
  static HRESULT Fail(TextView message, TextView insert) {
    return ChainError(E_FAIL, u"RasterJSONConverter", {}, FormatString(message, insert));
  }
  static HRESULT RefuseDepth() {
    return Fail(u"JSON documents have at most %s levels.", NumberToText(std::int64_t{maximumDepth}));
  }
  // The message contains the JSON text if it is an object, and otherwise an asterisk.
  static HRESULT FailToRead(TextView message, IUnknown* json) {
    String text = u"*";
    if (Query<IJSONObject>(json)) TextOf(json, text);
    return Fail(message, text);
  }

  ComPtr<IRasterObjectTypeMapper> m_typeMapper;
  ComPtr<IPropertySet> m_options;
  bool m_usesDictionary = false;
  // The number given last. It is incremented before use, so 0 is never given and can mean "none"
  // in WrittenObject.
  std::int32_t m_lastId = 0;
  // The number of ToJSON and FromJSON calls in progress, counted together.
  int m_depth = 0;
  struct WrittenObject {
    ComPtr<IUnknown> object;  // stays alive, so that no other object gets its address
    // Kept so that assignId can still add the number to an object that was written earlier.
    ComPtr<IJSONObject> json;
    std::int32_t id = 0;  // 0 until something refers to it
  };
  // The keys are the IUnknown pointers of the objects, because other interfaces of one object can
  // have other addresses.
  std::unordered_map<IUnknown*, WrittenObject> m_writtenObjects;
  struct KnownObject {
    ComPtr<IUnknown> object;
    std::uint64_t size;  // number of objects in it, with itself
  };
  std::unordered_map<std::int32_t, KnownObject> m_readObjects;
  std::uint64_t m_objectCount = 0;  // of the document so far, including everything that it refers to
};

HRESULT RasterJSONConverter::ToJSON(IUnknown* object, IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!object) return E_INVALIDARG;
    // Must come before the two checks below, which expect this call to be counted already. Its
    // destructor takes the level back on every way out.
    const DepthCounter nesting(m_depth);
    if (m_depth > maximumDepth) return RefuseDepth();
    // Clearing happens at the start of a document and not at its end, so entries left by a
    // document that failed do no harm to the next one.
    if (m_depth == 1 && !m_usesDictionary) ClearReferences();  // of the previous document
    const ComPtr<IUnknown> identity = Query<IUnknown>(object);
    // Gives a number only when it is needed. If a shared template occurs twice, its first JSON has
    // no number until the second occurrence adds "_object_id" 1 to it and writes "_object_ref_id"
    // 1 for itself. A third occurrence uses 1 again.
    const auto assignId = [&](WrittenObject& written) -> HRESULT {
      if (written.id != 0) return S_OK;
      written.id = ++m_lastId;
      return written.json->AddValue(objectId, Variant(written.id));
    };
    // Objects are entered only after they have been written completely. One that contains itself
    // is therefore not found here, and the depth limit ends the recursion.
    if (const auto earlier = m_writtenObjects.find(identity); earlier != m_writtenObjects.end()) {
      const ComPtr<IJSONObjectEx> reference = MakeJSONObject();
      RETURN_IF_FAILED(assignId(earlier->second));
      RETURN_IF_FAILED(reference->AddValue(referenceId, Variant(earlier->second.id)));
      return CopyToOut(reference, out);
    }
    ComPtr<IUnknown> written;
    RETURN_IF_FAILED(WriteByKind(object, written));
    // JSON objects are written in full each time. They have no type, so a reader could not find them by a reference.
    const auto json = written.Query<IJSONObject>();
    const bool canBeReferredTo = json && !Query<IJSONObject>(object);
    // Without a dictionary, only objects that have IWrittenOncePerDocument are shared, and others
    // are written in full at each occurrence.
    if (canBeReferredTo && (m_usesDictionary || Query<IWrittenOncePerDocument>(object))) {
      WrittenObject& known = m_writtenObjects[identity] = {identity, json};
      // With a dictionary, the number is given at once, so that the first document already
      // contains it if only a later document refers to the object.
      if (m_usesDictionary) RETURN_IF_FAILED(assignId(known));
    }
    return CopyToOut(written, out);
  });
}

// The first interface that matches decides the form, so the order of the tests matters for objects
// with several of them. Types that serialize themselves come before the general forms. When a test
// is added, check which of the later ones it takes objects from.
HRESULT RasterJSONConverter::WriteByKind(IUnknown* object, ComPtr<IUnknown>& out) {
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  const ComPtr<IJSONArrayEx> array = MakeJSONArray();
  // Sets the output only on success, so that half-written JSON does not get out.
  const auto setOutput = [&out](HRESULT result, auto& written) {
    if (Succeeded(result)) out = ComPtr<IUnknown>(written.Get());
    return result;
  };
  if (const auto owner = Query<IPropertySetOwner>(object))
    return setOutput(WritePropertySet(*this, Query<IPropertySet>(object), json), json);
  if (const auto serializer = Query<IJSONObjectSerialize>(object)) {
    RETURN_IF_FAILED(serializer->SerializeJSONObject(m_options, json));
    BString type;
    // An object that cannot name its type is still written, but without "type". A reader then
    // needs the type name from its caller or has to recognise the members.
    if (const auto named = Query<IJSONRasterSerialize>(object); named && Succeeded(named->get_TypeName(&type)))
      RETURN_IF_FAILED(json->AddValue(u"type", Variant(type.Text())));
    return setOutput(S_OK, json);
  }
  if (const auto serializer = Query<IJSONArraySerialize>(object))
    return setOutput(serializer->SerializeJSONArray(m_options, array), array);
  if (const auto list = Query<IArray>(object)) return setOutput(WriteArray(*this, list, array), array);
  // The stored object is written in place of the stream. This calls WriteByKind and not ToJSON, so
  // references are kept for the stream and not for what it contains.
  if (const auto stream = Query<IObjectStream>(object)) {
    ComPtr<IUnknown> stored;
    RETURN_IF_FAILED(LoadObject(stored, stream));
    return stored ? WriteByKind(stored, out) : E_INVALIDARG;
  }
  if (const auto colour = Query<IColour>(object)) return setOutput(WriteColour(colour, json), json);
  if (Query<ITableName>(object)) {  // the document contains the rows
    const auto name = Query<IName>(object);
    ComPtr<IUnknown> table;
    if (!name) return E_INVALIDARG;
    RETURN_IF_FAILED(name->Open(&table));
    return WriteByKind(table, out);
  }
  if (const auto table = Query<ITable>(object)) {
    RETURN_IF_FAILED(WriteTable(table, json));
    // ReadByType looks for exactly this name to read the rows again.
    return setOutput(json->AddValue(u"type", Variant(u"RecordSet")), json);
  }
  if (const auto name = Query<IWorkspaceName>(object)) return setOutput(WriteWorkspaceName(*this, name, json), json);
  if (const auto message = Query<IGPMessage>(object)) return setOutput(WriteMessage(message, json), json);
  // An invalid reference succeeds with a null output, which AddObjectMember takes as "no member".
  if (const auto reference = Query<ISpatialReference>(object))
    return IsValidSpatialReference(reference) ? setOutput(WriteSpatialReference(reference, json), json) : S_OK;
  if (const auto geometry = Query<IGeometry>(object)) return setOutput(WriteGeometry(geometry, json), json);
  if (const auto pair = Query<IPnt>(object)) return setOutput(WritePair(pair, json), json);
  if (const auto list = Query<IObjectList>(object)) {
    ComPtr<IArray> objects;
    RETURN_IF_FAILED(list->get_Objects(&objects));
    return setOutput(WriteArray(*this, objects, array), array);
  }
  if (const auto list = Query<INameValueList>(object)) return setOutput(WritePairs(*list, *json.Get()), json);
  // JSON is passed on as the same object, not as a copy.
  if (Query<IJSONObject>(object) || Query<IJSONArray>(object)) {
    out = object;
    return S_OK;
  }

  BString name;
  const auto persist = Query<IPersist>(object);
  GUID clsid;
  // The order of the conditions matters: the class id is filled by the second one and used by the
  // third. If any of them fails, the message says "Object" in place of the class name.
  if (!persist || Failed(persist->GetClassID(&clsid)) || Failed(ProgIDFromCLSID(clsid, &name)))
    return Fail(u"%s can't be Serialized to JSON.", u"Object");
  return Fail(u"%s can't be Serialized to JSON.", name);
}

HRESULT RasterJSONConverter::FromJSON(IUnknown* json, const char16_t* typeName, IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const DepthCounter nesting(m_depth);
    if (m_depth > maximumDepth) return RefuseDepth();
    // The count restarts even with a dictionary, although the objects that were read stay known.
    // The limit is thus per document.
    if (m_depth == 1) m_objectCount = 0;  // a new document begins
    if (m_depth == 1 && !m_usesDictionary) ClearReferences();
    // The difference between the count at the end and this value is the size of the object. If the
    // count is 4 here and two members are read inside, it ends at 7, and the size is 7 - 4 = 3.
    const std::uint64_t before = m_objectCount++;
    const auto object = Query<IJSONObject>(json);
    std::int32_t id = 0;
    // A reference works only after its object has been read completely. With an unknown number,
    // the JSON is read like any other object.
    if (TryGet(object.Get(), referenceId, id)) {
      if (const auto known = m_readObjects.find(id); known != m_readObjects.end()) {
        // The reference has counted as one already, and the size of its target is added. If the
        // count was 7 before a reference to an object of size 3, it becomes 8 and then 11. The
        // limit is checked here because a reference can stand for many objects with little text.
        m_objectCount += known->second.size;
        return m_objectCount > maximumObjects ? E_FAIL : CopyToOut(known->second.object, out);
      }
    }
    ComPtr<IUnknown> read;
    const HRESULT result = ReadByType(json, String(View(typeName)), read);
    // Only objects that were read successfully become known. If a number occurs twice, the later
    // object replaces the earlier one.
    if (Succeeded(result) && TryGet(object.Get(), objectId, id))
      m_readObjects[id] = {read, read.Query<IWrittenOncePerDocument>() ? 1 : m_objectCount - before};
    CopyToOut(read, out);
    return result;
  });
}

HRESULT RasterJSONConverter::ReadByType(IUnknown* json, String type, ComPtr<IUnknown>& out) {
  const auto object = Query<IJSONObject>(json);
  // Without a name from the caller, the kind is found in this order: an array, the "type" member,
  // x and y, a spatial reference, another geometry. A name from the caller takes precedence over
  // "type".
  if (type.empty()) {
    if (const auto array = Query<IJSONArray>(json)) {
      out = ReadArray(array);
      return S_OK;
    }
    if (object) TryGet(object.Get(), u"type", type);
    double x = 0, y = 0;
    std::int32_t count = 0;
    Variant member;
    const auto has = [&](const char16_t* name) { return TryGet(object.Get(), name, member); };
    if (type.empty() && TryGet(object.Get(), u"x", x) && TryGet(object.Get(), u"y", y)) {
      object->get_Count(&count);
      // The number that references use is not a coordinate, so it raises the expected count from 2
      // to 3. Only x and y, with or without it, give a pair. With a spatial reference as third
      // member and no number, 3 is not 2, and the object is read as a point.
      if (count == (has(objectId) ? 3 : 2)) {  // x and y alone are a pair of numbers, and not a point on a map
        out = Make<Pnt>(x, y).Query<IUnknown>();
        return S_OK;
      }
      type = u"Point";
    }
    if (type.empty() && (has(u"wkid") || has(u"wkt"))) type = u"SpatialReference";
    if (type.empty() && ReadUntyped(object, out)) return S_OK;
    if (type.empty()) return FailToRead(u"Missing Type Name: %s", json);
  }
  // Spatial references and the geometries below are found in any case of letters, while the names
  // after them must match exactly.
  if (EqualNoCase(type, u"SpatialReference")) {
    out = ParseSpatialReference(object).Query<IUnknown>();
    return out ? S_OK : E_FAIL;
  }
  constexpr std::pair<const char16_t*, toviGeometryType> geometries[] = {{u"Envelope", toviGeometryEnvelope},
                                                                         {u"Polygon", toviGeometryPolygon},
                                                                         {u"Polyline", toviGeometryPolyline},
                                                                         {u"Path", toviGeometryPath},
                                                                         {u"Point", toviGeometryPoint}};
  for (const auto& [name, kind] : geometries) {
    if (!EqualNoCase(type, name)) continue;
    ComPtr<IGeometry> geometry;
    const HRESULT result = ReadGeometry(object, kind, geometry);
    out = geometry.Query<IUnknown>();
    return result;
  }
  if (type == u"PropertySet") return ReadPropertySet(*this, json, out);
  if (type == u"RgbColor") return ReadColour(object, out);
  if (type == u"WorkspaceName") return ReadWorkspaceName(*this, object, out);
  if (type == u"GPMessage") return ReadMessage(object, out);
  if (type == u"RecordSet") return ReadRecordSet(object, out);
  if (type == u"RasterHistograms") return ReadHistograms(*this, object, out);
  if (type == u"BundleLog") {  // has no class, and stays JSON
    out = json;
    return S_OK;
  }
  // For "ArrayOfRasterInfo", std::size is 8 with the terminating zero, so 7 characters are cut off
  // and "RasterInfo" remains as the type of the members. Arrays whose class reads JSON itself go
  // on to ReadWithClass, as do those whose members can't be read this way.
  if (const auto array = Query<IJSONArray>(json); array && type.starts_with(u"ArrayOf")) {
    ComPtr<IUnknown> list;  // of objects, unless there is a class for such an array
    if (Succeeded(CreateByTypeName(type, list)) && !list.Query<IJSONArraySerialize>() && list.Query<IArray>())
      if (const auto objects = ObjectsFromJSON(array, type.substr(std::size("ArrayOf") - 1).c_str())) {
        out = objects.Query<IUnknown>();
        return S_OK;
      }
  }
  return ReadWithClass(json, type, out);
}

HRESULT RasterJSONConverter::ReadWithClass(IUnknown* json, const String& type, ComPtr<IUnknown>& out) {
  // S_OK alone is not enough, because the code below needs an object to fill.
  const bool isKnown = m_typeMapper && m_typeMapper->CreateObject(type.c_str(), &out) == S_OK && out;
  if (isKnown) {
    // The kind of JSON has to fit the interface. A class that reads only arrays is not used for a
    // JSON object, and the reading goes on to the geometries and then to the error.
    if (const auto serializer = out.Query<IJSONObjectSerialize>())
      if (const auto object = Query<IJSONObjectEx>(json)) return serializer->DeserializeJSONObject(m_options, object);
    if (const auto serializer = out.Query<IJSONArraySerialize>())
      if (const auto array = Query<IJSONArrayEx>(json)) return serializer->DeserializeJSONArray(m_options, array);
  }
  if (ReadUntyped(Query<IJSONObject>(json), out)) return S_OK;  // GeoJSON has its own types
  // The unknown name is reported before the general message. It is left out if the class exists
  // but can't read this JSON.
  if (!isKnown) ChainUnknownType(type);
  return FailToRead(u"Can't be Deserialized: %s", json);
}

const ObjectMapEntry entry({.clsid = CLSID_RasterJSONConverter,
                            .name = u"RasterJSONConverter",
                            .create = CreateObject<RasterJSONConverter>,
                            .oneInstancePerThread = true});

}  // namespace
}  // namespace tovi
