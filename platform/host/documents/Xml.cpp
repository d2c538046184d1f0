/*
 * Writes trees of objects as XML and reads them back. An Element wraps one node and is what
 * objects see as IXMLSerializeData: they add or fetch named children, and each nested object gets
 * an Element of its own, one level deeper. All Elements of a document share one Document, which
 * holds the tree and the tables that let repeated objects refer to their first occurrence. Reading
 * first checks the depth of the parsed tree, then creates each object by its type name and lets it
 * read itself. Foreign encodings in files are converted to UTF-8 before parsing.
 */
#include "platform/host/documents/Xml.h"

#include <iconv.h>

#include <pugixml.hpp>
#include <sstream>

#include "platform/host/documents/Array.h"
#include "platform/host/documents/Base64.h"
#include "platform/host/documents/NameIndex.h"
#include "platform/host/documents/TypeNames.h"
#include "platform/names/Names.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/ObjectStreams.h"

namespace tovi {
namespace {

// The maximum depth of documents that are read, and of nested objects that are written. A function in another one takes
// three levels in XML and two in JSON, so both formats allow the same chains.
constexpr int mostLevels = 300;
HRESULT RefuseDepth(const pugi::xml_node& element) {
  return ChainError(E_FAIL, {}, {},
                    FormatString(u"XML documents have at most %d levels. An element %s lies deeper.", mostLevels,
                                 FromUtf8(element.name())));
}

constexpr const char* typeAttribute = "xsi:type";
constexpr const char* streamType = "Stream";  // an object that has only a binary form, in Base64

// An IWrittenOncePerDocument, an object that refers to many others, like a template, is written only once. Its element
// then has an "id", to which its other occurrences refer: <Raster xsi:type="t:RasterFunctionTemplate" ref="1" />.
constexpr const char *idAttribute = "id", *referenceAttribute = "ref";

// Nodes are only handles into `tree`, so each Element shares the ownership of the document. The
// maps own references to their objects, so the address of a written object cannot be reused by
// another one while the document exists.
struct Document {
  pugi::xml_document tree;
  std::string xmlNamespace = ToUtf8(u"urn:tovi");
  std::map<ComPtr<IUnknown>, pugi::xml_node> elementOfObject;  // of written objects
  std::map<std::string, ComPtr<IUnknown>> objectById;          // of read objects
  int lastId = 0;
};

// "t:SlopeFunction" is a class, and "xs:int" a plain type. No class has the name of a plain type, so the prefix is
// ignored.
std::string TypeOf(const pugi::xml_node& element) {
  // "t:SlopeFunction" has its colon at 1, so the text from 2 on remains. A missing attribute gives
  // an empty type.
  const std::string type = element.attribute(typeAttribute).value();
  return type.substr(type.find(':') + 1);  // npos + 1 is 0
}
bool IsNil(const pugi::xml_node& element) {
  // XML Schema allows both spellings of a true boolean.
  const std::string_view nil = element.attribute("xsi:nil").value();
  return nil == "true" || nil == "1";
}
void SetType(pugi::xml_node element, const std::string& type) {
  // Reuses an attribute that is already there, because an element with two attributes of the same
  // name is not well-formed.
  pugi::xml_attribute attribute = element.attribute(typeAttribute);
  if (!attribute) attribute = element.append_attribute(typeAttribute);
  attribute.set_value(type.c_str());
}

// XML has names for NaN and infinities.
String RealToText(double value) {
  if (std::isnan(value)) return u"NaN";
  if (std::isinf(value)) return value > 0 ? u"INF" : u"-INF";
  return NumberToText(value);
}
struct Kind {
  VARTYPE kind;
  const char* name;
};
// Used in both directions: by kind when writing and by name when reading. A kind that is missing
// here cannot be written unless StoredKind maps it to one of these.
constexpr Kind kinds[] = {{VT_I2, "short"},  {VT_I4, "int"},       {VT_I8, "long"},       {VT_R4, "float"},
                          {VT_R8, "double"}, {VT_BOOL, "boolean"}, {VT_DATE, "dateTime"}, {VT_BSTR, "string"}};

// Small and unsigned integers are stored as the next larger type.
VARTYPE StoredKind(const VARIANT& value) {
  // The next larger signed type holds the whole range: 65535 does not fit a short but does fit an
  // int. A 64-bit unsigned value above INT64_MAX has no such type and becomes a double, which may
  // round its last digits.
  switch (value.vt) {
    case VT_I1:
    case VT_UI1: return VT_I2;
    case VT_UI2:
    case VT_INT: return VT_I4;
    case VT_UI4:
    case VT_UINT: return VT_I8;
    case VT_UI8: return value.ullVal <= INT64_MAX ? VT_I8 : VT_R8;
    default: return value.vt;
  }
}

// Creates the object from its JSON text. Null if the type of `sample` has no JSON text.
HRESULT ReadFromJSON(IUnknown* sample, const pugi::xml_node& element, ComPtr<IUnknown>& out) {
  // The object only tells which type is wanted; its contents are not used. Without a JSON child,
  // the text passed on is empty.
  return readJSONText(sample, FromUtf8(element.child("JSON").text().get()), out);
}

// Serves either for writing or for reading. The Add methods append children to the tree, while
// Find and the Get methods work on a list of children that is collected once and does not see
// later additions.
class Element final : public Object<IXMLSerializeData> {
 public:
  Element(std::shared_ptr<Document> document, pugi::xml_node element, int depth)
      : m_document(std::move(document)), m_element(element), m_depth(depth) {}

  HRESULT put_TypeName(const char16_t* name) override {
    SetType(m_element, "t:" + ToUtf8(View(name)));
    return S_OK;
  }
  HRESULT AddString(const char16_t* name, const char16_t* value) override { return AddText(name, View(value)); }
  HRESULT AddInteger(const char16_t* name, std::int32_t value) override {
    return AddText(name, NumberToText(std::int64_t{value}));
  }
  HRESULT AddDouble(const char16_t* name, double value) override { return AddText(name, RealToText(value)); }
  HRESULT AddBoolean(const char16_t* name, VARIANT_BOOL value) override {
    return AddText(name, value ? u"true" : u"false");
  }
  HRESULT AddVariant(const char16_t* name, const VARIANT& value) override;
  HRESULT AddObject(const char16_t* name, IUnknown* object) override;

  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(Children().size()), out); }
  HRESULT Find(const char16_t* name, std::int32_t* index) override {
    const std::string wanted = ToUtf8(View(name));
    // Has to come before the test of m_places, because collecting the children is what fills the
    // index.
    const auto& children = Children();
    std::size_t place = 0;
    // Without an index, the names are compared in UTF-8, which saves converting each of them. A
    // miss in either way has to give a place at or behind the end: the loop stops at the size, and
    // the index returns its value for absent names.
    if (m_places.IsBuilt()) place = m_places.Find(View(name));
    else
      while (place < children.size() && wanted != children[place].name()) ++place;
    if (place >= children.size()) return S_FALSE;
    *index = static_cast<std::int32_t>(place);
    return S_OK;
  }
  HRESULT GetString(std::int32_t index, BSTR* out) override {
    // IsInside also collects the children, so it has to precede each use of TextAt or m_children
    // with an index from outside.
    return IsInside(index) ? CopyToOut(TextAt(index), out) : E_INVALIDARG;
  }
  HRESULT GetInteger(std::int32_t index, std::int32_t* out) override {
    double number = 0;
    RETURN_IF_FAILED(GetDouble(index, &number));
    // Going through a double accepts 5.0 but refuses 2.5. NaN differs from itself and so fails the
    // first test, and infinities fail the range tests. Only then is the cast to 32 bits defined.
    if (number != std::trunc(number) || number < INT32_MIN || number > INT32_MAX) return E_FAIL;
    return SetOut(static_cast<std::int32_t>(number), out);
  }
  HRESULT GetDouble(std::int32_t index, double* out) override {
    if (!IsInside(index)) return E_INVALIDARG;
    return ParseReal(TextAt(index), *out) ? S_OK : E_FAIL;
  }
  HRESULT GetBoolean(std::int32_t index, VARIANT_BOOL* out) override {
    if (!IsInside(index)) return E_INVALIDARG;
    const String text(Trim(TextAt(index)));
    const bool yes = text == u"true" || text == u"1";
    // Anything but the four forms of XML Schema is an error, so "TRUE" or an empty text is not
    // silently read as false.
    if (!yes && text != u"false" && text != u"0") return E_FAIL;
    return SetOut(ToVariantBool(yes), out);
  }
  HRESULT GetVariant(std::int32_t index, VARIANT* out) override;
  HRESULT GetObject(std::int32_t index, const char16_t* typeName, IUnknown** out) override {
    if (!IsInside(index)) return E_INVALIDARG;
    return ReadObject(m_children[static_cast<std::size_t>(index)], View(typeName), out);
  }
  HRESULT get_DocumentNamespace(BSTR* out) override { return CopyToOut(FromUtf8(m_document->xmlNamespace), out); }

  HRESULT WriteObject(IUnknown* object);
  HRESULT ReadObject(pugi::xml_node element, TextView typeName, IUnknown** out);

 private:
  HRESULT WriteContent(IUnknown* object);
  void AddReference(pugi::xml_node written);
  pugi::xml_node Append(const char16_t* name) { return m_element.append_child(ToUtf8(View(name)).c_str()); }
  // The child is untyped if `type` is empty, as for the typed Add methods, whose readers know what
  // to expect. AddVariant passes a type so that GetVariant can restore the kind.
  HRESULT AddText(const char16_t* name, TextView text, const std::string& type = {}) {
    return Guard([&] {
      pugi::xml_node child = Append(name);
      child.text().set(ToUtf8(text).c_str());
      if (!type.empty()) SetType(child, type);
    });
  }
  const std::vector<pugi::xml_node>& Children() {
    if (!m_children.empty()) return m_children;
    // Text and comments between the elements are skipped, so an index counts elements only.
    for (const pugi::xml_node& child : m_element.children())
      if (child.type() == pugi::node_element) m_children.push_back(child);
    m_places.Grow(m_children.size(), [this](std::size_t i) { return FromUtf8(m_children[i].name()); });
    return m_children;
  }
  bool IsInside(std::int32_t index) { return index >= 0 && static_cast<std::size_t>(index) < Children().size(); }
  String TextAt(std::int32_t index) { return FromUtf8(m_children[static_cast<std::size_t>(index)].text().get()); }

  // Keeps the tree alive even if an object holds on to its Element after the document has been
  // written or read.
  std::shared_ptr<Document> m_document;
  pugi::xml_node m_element;
  std::vector<pugi::xml_node> m_children;  // only if the element is being read
  NameIndex<std::less<>> m_places;         // of the children, by name
  int m_depth;
};

HRESULT Element::AddVariant(const char16_t* name, const VARIANT& value) {
  if (value.vt == VT_UNKNOWN) return AddObject(name, value.punkVal);
  // Both are written as nil, so a null variant comes back as an empty one.
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return AddObject(name, nullptr);
  return Guard([&]() -> HRESULT {
    if (value.vt & VT_ARRAY) {
      // Bytes have a compact form of their own. Other arrays are written as an object with
      // variants as elements, so they come back as an object and not as an array variant.
      if (value.vt == (VT_ARRAY | VT_UI1)) {
        const auto bytes = ArrayElements<std::uint8_t>(value, VT_UI1);
        pugi::xml_node child = Append(name);
        SetType(child, "xs:base64Binary");
        child.text().set(ToBase64(bytes.data(), bytes.size()).c_str());
        return S_OK;
      }
      const ComPtr<IVariantArray> elements = MakeVariantArray();
      const std::size_t count = value.parray ? value.parray->Count() : 0;
      for (std::size_t i = 0; i < count; ++i) elements->Add(ArrayElement(value, i));
      return AddObject(name, elements);
    }
    Variant stored(value);
    RETURN_IF_FAILED(stored.ChangeType(StoredKind(value)));
    String text;
    if (stored.vt == VT_R8 || stored.vt == VT_R4) text = RealToText(To<double>(stored));
    else if (stored.vt == VT_BOOL) text = stored.boolVal ? u"true" : u"false";
    else if (!To(stored, text)) return DISP_E_TYPEMISMATCH;
    // Formats a finite float again from its own type. Widened to a double, 0.1f is about
    // 0.10000000149, and those digits would otherwise appear in the document. NaN and infinities
    // keep the names from RealToText.
    if (stored.vt == VT_R4 && std::isfinite(stored.fltVal)) text = NumberToText(stored.fltVal);
    // An xs:dateTime needs a date and a time joined by T: "2020-05-01 12:30:00" becomes
    // "2020-05-01T12:30:00", and a date alone gets midnight.
    if (stored.vt == VT_DATE) {
      const std::size_t blank = text.find(u' ');
      if (blank == String::npos) text += u"T00:00:00";
      else text[blank] = u'T';
    }
    // The child is appended only once its type is known, so an unsupported kind leaves no
    // half-written element behind.
    for (const Kind& kind : kinds)
      if (kind.kind == stored.vt) return AddText(name, text, std::string("xs:") + kind.name);
    return DISP_E_TYPEMISMATCH;
  });
}

HRESULT Element::AddObject(const char16_t* name, IUnknown* object) {
  return Guard([&]() -> HRESULT {
    pugi::xml_node child = Append(name);
    // The child has to be in the tree before the object is written into it, and is taken out again
    // on failure so that the caller can go on with a clean parent.
    const HRESULT result = Make<Element>(m_document, child, m_depth + 1)->WriteObject(object);
    if (Failed(result)) {
      m_element.remove_child(child);
      // Without this, a later occurrence could refer to an id that is no longer in the document.
      // Forgetting them all only means that such objects are written in full once more. The
      // counter of ids goes on, so ids stay unique.
      m_document->elementOfObject.clear();  // some of these elements may have been removed with the child
    }
    return result;
  });
}

HRESULT Element::WriteObject(IUnknown* object) {
  // Also ends the recursion for an object that contains itself, since it is not yet in the table
  // of written objects while its content is being written.
  if (m_depth > mostLevels) return RefuseDepth(m_element);
  if (!object) {
    m_element.append_attribute("xsi:nil").set_value(true);
    return S_OK;
  }
  if (!Query<IWrittenOncePerDocument>(object)) return WriteContent(object);
  // COM guarantees the same IUnknown pointer for an object whichever interface it is reached by,
  // which makes it usable as a key.
  const ComPtr<IUnknown> identity = Query<IUnknown>(object);
  if (const auto earlier = m_document->elementOfObject.find(identity); earlier != m_document->elementOfObject.end()) {
    AddReference(earlier->second);
    return S_OK;
  }
  RETURN_IF_FAILED(WriteContent(object));
  // Registered only after its content succeeded, so nothing refers to an element that failed.
  m_document->elementOfObject.emplace(identity, m_element);
  return S_OK;
}

void Element::AddReference(pugi::xml_node written) {
  // An element gets its id when the first reference to it appears, so objects that occur once have
  // none. The first id is 1, and further references to the same element reuse its id.
  if (!written.attribute(idAttribute)) written.append_attribute(idAttribute) = ++m_document->lastId;
  if (const pugi::xml_attribute type = written.attribute(typeAttribute))
    m_element.append_attribute(typeAttribute) = type.value();
  m_element.append_attribute(referenceAttribute) = written.attribute(idAttribute).value();
}

// Tries three forms in turn: the object's own XML, its JSON text in a child, and last its binary
// stream in Base64. ReadObject tells them apart by the type name and by what the created object
// supports.
HRESULT Element::WriteContent(IUnknown* object) {
  if (const auto serialize = Query<IXMLSerialize>(object)) return serialize->Serialize(this);
  String text;
  if (const char16_t* type = writeJSONText(object, text)) {
    put_TypeName(type);
    return AddString(u"JSON", text.c_str());
  }
  const ComPtr<IStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(object, stream));
  // Saving leaves the position at the end, where BytesLeft would count nothing.
  RETURN_IF_FAILED(Rewind(stream));
  std::vector<char> bytes(BytesLeft(stream));
  RETURN_IF_FAILED(ReadRaw(stream, bytes.data(), bytes.size()));
  SetType(m_element, std::string("t:") + streamType);
  m_element.text().set(ToBase64(bytes.data(), bytes.size()).c_str());
  return S_OK;
}

// The type attribute decides the kind of the result: nil gives an empty variant, no type gives the
// plain text, a name from `kinds` gives that kind, and any other name is read as an object.
HRESULT Element::GetVariant(std::int32_t index, VARIANT* out) {
  if (!IsInside(index)) return E_INVALIDARG;
  const pugi::xml_node element = m_children[static_cast<std::size_t>(index)];
  return Guard([&]() -> HRESULT {
    Variant value;
    const std::string type = TypeOf(element);
    const String text = TextAt(index);
    if (IsNil(element)) return VariantClear(out);
    if (type.empty()) return VariantCopy(out, Variant(text));
    if (type == "base64Binary") {
      const std::string bytes = FromBase64(element.text().get());
      value = MakeArray(VT_UI1, bytes.size());
      std::copy(bytes.begin(), bytes.end(), ArrayElements<char>(value, VT_UI1).begin());
      return VariantCopy(out, value);
    }
    for (const Kind& kind : kinds) {
      if (type != kind.name) continue;
      double number = 0;
      value = Variant(text);
      // Reals are parsed by the same function as in GetDouble, then ChangeType narrows the double
      // if a float is wanted. The other kinds are converted directly from the text.
      if (kind.kind == VT_R8 || kind.kind == VT_R4) {
        if (!ParseReal(text, number)) return E_FAIL;
        value = number;
      }
      return Failed(value.ChangeType(kind.kind)) ? E_FAIL : VariantCopy(out, value);
    }
    ComPtr<IUnknown> object;
    // The element has a type of its own here, so no fallback name is needed.
    RETURN_IF_FAILED(ReadObject(element, /*typeName=*/{}, &object));
    return VariantCopy(out, Variant(object));
  });
}

// Reads the object that `element` describes; this need not be the node of this Element, which is
// usually its parent. `typeName` is used only if the element has no type of its own.
HRESULT Element::ReadObject(pugi::xml_node element, TextView typeName, IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (IsNil(element)) return S_OK;
    const std::string ownType = TypeOf(element);
    ComPtr<IUnknown> object;
    // Comes before the type is looked at: a reference repeats the type of the original, and
    // creating an object from it would give a second, empty one.
    if (const pugi::xml_attribute reference = element.attribute(referenceAttribute)) {
      const auto known = m_document->objectById.find(reference.value());
      if (known != m_document->objectById.end()) return CopyToOut(known->second, out);
      return ChainError(E_FAIL, {}, {},
                        FormatString(u"No element before this one has the id %s.", FromUtf8(reference.value())));
    }
    // The stream itself tells the class of the object, so no type name is looked up.
    if (ownType == streamType) {
      const std::string bytes = FromBase64(element.text().get());
      const ComPtr<IStream> stream = CreateMemoryStream();
      RETURN_IF_FAILED(WriteRaw(stream, bytes.data(), bytes.size()));
      RETURN_IF_FAILED(Rewind(stream));
      RETURN_IF_FAILED(LoadObject(object, stream));
      return CopyToOut(object, out);
    }
    const String type = ownType.empty() ? String(typeName) : FromUtf8(ownType);
    if (Failed(CreateByTypeName(type, object))) return ChainUnknownType(type);
    ComPtr<IUnknown> objectFromJSON;
    // The created object is first used as a sample. If its type has a JSON text, the object made
    // from that text replaces it; otherwise it reads its own XML.
    RETURN_IF_FAILED(ReadFromJSON(object, element, objectFromJSON));
    if (objectFromJSON) return CopyToOut(objectFromJSON, out);
    const auto serialize = object.Query<IXMLSerialize>();
    if (!serialize) return E_NOINTERFACE;
    RETURN_IF_FAILED(serialize->Deserialize(Make<Element>(m_document, element, m_depth + 1)));
    // Done after the object has read itself, so a reference inside an element to that same element
    // is refused. If an id occurs twice, the first object keeps it.
    if (const pugi::xml_attribute id = element.attribute(idAttribute))
      m_document->objectById.emplace(id.value(), object);
    return CopyToOut(object, out);
  });
}

// Limits the depth, because objects that read themselves recurse. The parser does not.
struct DepthLimit final : pugi::xml_tree_walker {
  bool for_each(pugi::xml_node& element) override {
    // A traversal that stops reports only that it did, so the node is remembered for the error
    // message.
    last = element;
    return depth() < mostLevels;
  }
  pugi::xml_node last;
};

HRESULT ReadDocument(const std::shared_ptr<Document>& document, const pugi::xml_parse_result& parsed,
                     ComPtr<IUnknown>& out) {
  out = nullptr;
  DepthLimit limit;
  if (!parsed) return E_FAIL;
  // Has to precede the creation of objects. ReadObject itself does not check the depth and relies
  // on this.
  if (!document->tree.traverse(limit)) return RefuseDepth(limit.last);
  const pugi::xml_node root = document->tree.document_element();
  const std::string type = root.attribute(typeAttribute).value();
  const std::size_t colon = type.find(':');
  // The prefix of the root's type leads to the namespace: "t:SlopeFunction" is looked up as
  // "xmlns:t", and a type without a prefix as "xmlns". If there is no such attribute, the default
  // namespace stays.
  const std::string prefix = colon == std::string::npos ? "xmlns" : "xmlns:" + type.substr(0, colon);
  if (const pugi::xml_attribute space = root.attribute(prefix.c_str())) document->xmlNamespace = space.value();
  // The name of the root serves as the type if the root has no type attribute.
  return Make<Element>(document, root, /*depth=*/0)->ReadObject(root, FromUtf8(root.name()), &out);
}

// Returns the declared encoding of a document if the parser does not support it; else an empty text.
std::string ForeignEncoding(std::string_view document) {
  constexpr std::string_view quotes = "\"'";
  if (!document.starts_with("<?xml")) return {};
  // Cut at the end of the declaration, so the word "encoding" in the content is not mistaken for
  // it.
  const std::string_view declaration = document.substr(0, document.find("?>"));
  const std::size_t word = declaration.find("encoding");
  const std::size_t start = word == std::string_view::npos ? word : declaration.find_first_of(quotes, word);
  if (start == std::string_view::npos) return {};
  // Looks for the same kind of quote that opened the name. From encoding='windows-1252', this
  // gives "WINDOWS-1252" after the conversion to upper case.
  const std::size_t end = declaration.find(declaration[start], start + 1);
  std::string name(declaration.substr(start + 1, end - start - 1));
  for (char& c : name) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  // The parser recognizes these by itself, so converting them would be wasted work.
  const bool isKnown = name.starts_with("UTF") || name == "ISO-8859-1" || name == "LATIN1";
  return isKnown ? std::string() : name;
}

HRESULT Recode(const std::string& encoding, std::vector<char>& text) {
  constexpr std::size_t longest = 4;  // bytes per character in UTF-8
  const iconv_t converter = iconv_open("UTF-8", encoding.c_str());
  if (converter == iconv_t(-1))
    return ChainError(E_FAIL, {}, {}, FormatString(u"There is no encoding \"%s\".", FromUtf8(encoding)));
  // A character has at least one byte in the old encoding and at most four in UTF-8, so 100 bytes
  // need no more than 400, and one call converts everything.
  std::vector<char> converted(text.size() * longest);
  char *from = text.data(), *to = converted.data();
  std::size_t left = text.size(), buffer = converted.size();
  // The call advances its arguments, so `buffer` then holds the unused bytes: with 400 reserved
  // and 290 left, 110 were written. The converter is closed before the result is tested, so an
  // error does not leak it.
  const bool isDone = iconv(converter, &from, &left, &to, &buffer) != std::size_t(-1);
  iconv_close(converter);
  if (!isDone) return ChainError(E_FAIL, {}, {}, FormatString(u"The text is not in %s.", FromUtf8(encoding)));
  converted.resize(converted.size() - buffer);
  text = std::move(converted);
  return S_OK;
}

// Whitespace is kept only where it is the sole content of an element, so a text of one blank
// survives while the indentation between elements is dropped.
constexpr unsigned parseOptions = pugi::parse_cdata | pugi::parse_escapes | pugi::parse_ws_pcdata_single;

HRESULT WriteDocument(IUnknown* object, TextView elementName, TextView documentNamespace, std::string& out) {
  if (!object) return E_INVALIDARG;
  const auto document = std::make_shared<Document>();
  if (!documentNamespace.empty()) document->xmlNamespace = ToUtf8(documentNamespace);
  pugi::xml_node root = document->tree.append_child(ToUtf8(elementName).c_str());
  // The three prefixes are used in type and nil attributes throughout the tree, so they have to be
  // declared at the root.
  root.append_attribute("xmlns:xsi") = "http://www.w3.org/2001/XMLSchema-instance";
  root.append_attribute("xmlns:xs") = "http://www.w3.org/2001/XMLSchema";
  root.append_attribute("xmlns:t") = document->xmlNamespace.c_str();
  RETURN_IF_FAILED(Make<Element>(document, root, /*depth=*/0)->WriteObject(object));
  std::ostringstream text;
  // Control characters that XML does not allow are left out, since a parser could refuse the whole
  // document because of them.
  document->tree.save(text, "  ", pugi::format_indent | pugi::format_no_declaration | pugi::format_skip_control_chars,
                      pugi::encoding_utf8);
  out = std::move(text).str();
  return S_OK;
}

}  // namespace

// Hooks to the JSON side. Both have to be set before objects are written or read: writing uses one
// for objects without IXMLSerialize, and reading uses the other for each object created by its
// type name.
decltype(writeJSONText) writeJSONText;
decltype(readJSONText) readJSONText;

HRESULT SaveAsXmlString(IUnknown* object, TextView elementName, String& out, TextView documentNamespace) {
  return Guard([&]() -> HRESULT {
    std::string text;
    RETURN_IF_FAILED(WriteDocument(object, elementName, documentNamespace, text));
    out = FromUtf8(text);
    return S_OK;
  });
}

HRESULT SaveAsXmlFile(IUnknown* object, TextView elementName, TextView path) {
  return Guard([&]() -> HRESULT {
    std::string text;
    RETURN_IF_FAILED(WriteDocument(object, elementName, /*documentNamespace=*/{}, text));
    return WriteFile(path, text);
  });
}

HRESULT LoadFromXmlString(TextView text, ComPtr<IUnknown>& out) {
  return Guard([&] {
    const auto document = std::make_shared<Document>();
    const std::string bytes = ToUtf8(text);
    // The encoding is given explicitly because the text has just been converted; a declaration
    // inside it may still name another one.
    const auto parsed = document->tree.load_buffer(bytes.data(), bytes.size(), parseOptions, pugi::encoding_utf8);
    return ReadDocument(document, parsed, out);
  });
}

HRESULT LoadFromXmlFile(TextView path, ComPtr<IUnknown>& out) {
  return Guard([&]() -> HRESULT {
    std::vector<char> bytes;
    RETURN_IF_FAILED(ReadFile(path, bytes));
    const std::string encoding = ForeignEncoding({bytes.data(), bytes.size()});
    if (!encoding.empty()) RETURN_IF_FAILED(Recode(encoding, bytes));
    const auto document = std::make_shared<Document>();
    // After Recode, the bytes are UTF-8 although their declaration still names the old encoding,
    // so the parser must not detect it by itself.
    const auto current = encoding.empty() ? pugi::encoding_auto : pugi::encoding_utf8;
    return ReadDocument(document, document->tree.load_buffer(bytes.data(), bytes.size(), parseOptions, current), out);
  });
}

const char16_t* MapVersionToNamespace(std::int32_t documentVersion) {
  // Version 9 gives the first namespace, 10 the second, and 11 or later the third.
  return documentVersion < 10 ? c_xml_ns_tovi_10 : documentVersion == 10 ? c_xml_ns_tovi_106 : c_xml_ns_tovi_107;
}

}  // namespace tovi
