/*
 * Parses, holds, edits and writes JSON as a tree of reference-counted objects whose children are
 * Variants. Builder turns parser events into Nodes, and Write turns Nodes back into text; both
 * stop at the same depth. Helpers such as ElementsOf reach the Node behind an interface by
 * querying Node::iid, which a watched object forwards to the object it wraps and a lazy list
 * answers after filling itself. Reading through the Node therefore records no requested names,
 * while reading through the interface does. Text that cannot be parsed is kept, so that saving the
 * root returns it as it was.
 */
#include "platform/host/documents/Json.h"

#include <nlohmann/json.hpp>
#include <unordered_map>

#include "platform/host/documents/JsonTexts.h"
#include "platform/host/documents/LazyList.h"
#include "platform/host/documents/NameIndex.h"
#include "platform/parallel/Lazy.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Both IDs serve for registration and as the result of GetClassID, so a persisted object names the
// class that can load it again.
constexpr GUID objectClass = "DB25E387-8D9F-4D79-B1DF-8F65694465F0"_guid;
constexpr GUID arrayClass = "7F763998-814E-45BD-9EBD-28CDA2A10FC6"_guid;

// The maximum depth. Protects against malicious documents, and against objects that contain themselves.
constexpr int deepest = 200;

HRESULT WriteValue(const VARIANT& value, int depth, String& out);

void WriteText(TextView text, String& out) {
  out += u'"';
  for (const char16_t c : text) {
    if (c == u'"') out += u"\\\"";
    else if (c == u'\\') out += u"\\\\";
    else if (c >= u' ') out += c;
    else if (c == u'\n') out += u"\\n";
    else if (c == u'\r') out += u"\\r";
    else if (c == u'\t') out += u"\\t";
    else out += FormatString(u"\\u%04x", static_cast<std::uint32_t>(c));
  }
  out += u'"';
}

// Writes whole numbers with a decimal point, so that they are read as the same type.
void WriteNumber(double number, String& out) {
  // JSON has no literals for these values, so they become texts. IsNumber and JSONTo recognize
  // such texts as numbers when reading.
  if (std::isnan(number)) return WriteText(u"NaN", out);
  if (std::isinf(number)) return WriteText(number > 0 ? u"Infinity" : u"-Infinity", out);
  const String text = NumberToText(number);
  out += text;
  // Without this, 3.0 would be written as 3 and come back through the integer events of Builder as
  // VT_I4. Text with an exponent is already read as a floating-point number.
  if (text.find_first_of(u".e") == String::npos) out += u".0";
}

// The common part of objects and arrays: a list of values, and its text.
struct Node {
  // Internal ID with which NodeOf asks an object for its Node. It is no interface of its own: the
  // pointer returned is a plain Node*.
  static constexpr GUID iid = "6E1B3D52-2F0C-4C6B-9D0E-6C1B5A7C9E31"_guid;
  // In an object, names[i] belongs to values[i], so both vectors must be changed together. Only
  // while Builder reads a member is there briefly one name more.
  std::vector<String> names;  // in the order of the values; none in an array
  std::vector<Variant> values;
  NameIndex<std::less<>> places;  // of the names in `names`; only built for many
  String invalidText;             // the text that Parse could not read, or empty
  bool isObject = false;

  // Extends the index to names added at the end. After names were removed or moved, `places` must
  // be cleared first, since the positions it holds no longer fit.
  void IndexNames() {
    places.Grow(names.size(), [this](std::size_t i) { return TextView(names[i]); });
  }

  HRESULT Write(int depth, String& out) const {
    // The root has depth 1, so 200 levels are written and the 201st fails. A cycle built with
    // AddValue ends here too, instead of exhausting the stack. On failure `out` keeps what was
    // already written.
    if (depth > deepest) return E_FAIL;
    if (!invalidText.empty()) {  // inside other JSON it is a text
      if (depth > 1) WriteText(invalidText, out);
      else out += invalidText;
      return S_OK;
    }
    out += isObject ? u'{' : u'[';
    for (std::size_t i = 0; i < values.size(); ++i) {
      if (i > 0) out += u',';
      if (isObject) {
        WriteText(names[i], out);
        out += u':';
      }
      RETURN_IF_FAILED(WriteValue(values[i], depth + 1, out));
    }
    out += isObject ? u'}' : u']';
    return S_OK;
  }

  // Converts a value to the type in which JSON stores it.
  static HRESULT Accept(const VARIANT& value, Variant& out);
};

// Joins an interface with the Node that stores its data. `hasNames` selects braces or brackets,
// the class ID and, through isObject, which kind of root Parse accepts.
template <class I, bool hasNames>
class NodeObject : public Object<I, IPersistStream>, public Node {
 public:
  NodeObject() { isObject = hasNames; }

  HRESULT Parse(const char16_t* text) override;
  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(values.size()), out); }
  HRESULT ToText(std::int32_t, BSTR* out) override {
    return GuardOut(out, [&]() -> HRESULT {
      String text;
      RETURN_IF_FAILED(Write(/*depth=*/1, text));
      return CopyToOut(text, out);
    });
  }

  // Persists the text of the JSON. Loading succeeds even if the parser rejects the text.
  HRESULT GetClassID(GUID* out) override { return SetOut(hasNames ? objectClass : arrayClass, out); }
  // Parse reports unreadable text as E_FAIL but has stored it in invalidText by then, so nothing
  // is lost and that one code becomes success. Other errors are passed on.
  HRESULT Load(IStream* stream) override {
    String text;
    RETURN_IF_FAILED(Read(stream, text));
    const HRESULT result = Parse(text.c_str());
    return result == E_FAIL ? S_OK : result;
  }
  HRESULT Save(IStream* stream, bool) override {
    BString text;
    RETURN_IF_FAILED(ToText(/*reserved=*/0, &text));
    return tovi::Write(stream, text.Text());
  }

 protected:
  // The cast matters: Node is a second base class at another address than the interfaces, and
  // NodeOf casts the void pointer straight back to Node.
  void* Find(const GUID& wanted) noexcept override {
    return wanted == Node::iid ? static_cast<Node*>(this) : Object<I, IPersistStream>::Find(wanted);
  }
  bool IsInside(std::int32_t index) const { return index >= 0 && static_cast<std::size_t>(index) < values.size(); }
};

class JSONObject final : public NodeObject<IJSONObjectEx, true> {
 public:
  HRESULT get_Member(std::int32_t index, BSTR* name, VARIANT* value) override {
    if (!IsInside(index)) return E_INVALIDARG;
    const auto i = static_cast<std::size_t>(index);
    RETURN_IF_FAILED(CopyToOut(names[i], name));
    return VariantCopy(value, values[i]);
  }
  // A member that is null counts as not found, like a missing one. Both cases return S_OK and
  // leave `out` untouched, so callers must look at `found`.
  HRESULT TryGetValue(const char16_t* name, VARIANT* out, VARIANT_BOOL* found) override {
    const std::size_t i = IndexOf(View(name));
    const bool present = i < values.size() && values[i].vt != VT_NULL;
    *found = ToVariantBool(present);
    return present ? VariantCopy(out, values[i]) : S_OK;
  }
  HRESULT AddValue(const char16_t* name, const VARIANT& value) override {
    return Guard([&]() -> HRESULT {
      Variant accepted;
      // Converts first, so that a refused value leaves the object unchanged. An existing name
      // keeps its position and only gets the new value.
      RETURN_IF_FAILED(Accept(value, accepted));
      const std::size_t i = IndexOf(View(name));
      if (i == values.size()) {
        names.emplace_back(View(name));
        values.emplace_back();
        IndexNames();
      }
      values[i] = std::move(accepted);
      // Write prefers invalidText to the values, so without this the old unreadable text would
      // still be written after the addition.
      invalidText.clear();
      return S_OK;
    });
  }
  HRESULT Remove(const char16_t* name) override {
    const std::size_t i = IndexOf(View(name));
    // S_FALSE is a success code: removing a name that is not there is no error, but callers can
    // tell.
    if (i == values.size()) return S_FALSE;
    names.erase(names.begin() + static_cast<std::ptrdiff_t>(i));
    values.erase(values.begin() + static_cast<std::ptrdiff_t>(i));
    // All names after the removed one have moved down by one, so the index has to be rebuilt from
    // nothing.
    places.Clear();
    IndexNames();
    return S_OK;
  }

 private:
  // Returns the number of members if the name is missing, whether the index or the linear search
  // answers. Names are compared exactly, including case.
  std::size_t IndexOf(TextView name) const {
    if (places.IsBuilt()) return std::min(places.Find(name), names.size());  // `absent` is larger
    return static_cast<std::size_t>(std::find(names.begin(), names.end(), name) - names.begin());
  }
};

class JSONArray final : public NodeObject<IJSONArrayEx, false> {
 public:
  HRESULT get_Element(std::int32_t index, VARIANT* out) override {
    return IsInside(index) ? VariantCopy(out, values[static_cast<std::size_t>(index)]) : E_INVALIDARG;
  }
  HRESULT AddValue(const VARIANT& value) override {
    return Guard([&]() -> HRESULT {
      Variant accepted;
      RETURN_IF_FAILED(Accept(value, accepted));
      values.push_back(std::move(accepted));
      invalidText.clear();
      return S_OK;
    });
  }
};

// Returns null for anything that is not one of the JSON objects here. The result holds no
// reference of its own and is valid only while something else keeps the object alive. Asking a
// lazy list makes it create its elements.
const Node* NodeOf(const VARIANT& value) {
  void* node = nullptr;
  if (value.vt != VT_UNKNOWN || !value.punkVal || Failed(value.punkVal->QueryInterface(Node::iid, &node)))
    return nullptr;
  value.punkVal->Release();  // the value keeps the object alive
  return static_cast<const Node*>(node);
}

// Empty values and null pointers become JSON null, arrays become nested lists, and objects that
// have no Node are refused because WriteValue could not write them. Other values are stored with
// their type.
HRESULT Node::Accept(const VARIANT& value, Variant& out) {
  if (value.vt == VT_EMPTY || (value.vt == VT_UNKNOWN && !value.punkVal)) {
    out = Variant();
    out.vt = VT_NULL;
  } else if (value.vt & VT_ARRAY) {
    const auto array = Make<JSONArray>();
    const std::size_t count = value.parray ? value.parray->Count() : 0;
    // AddValue calls Accept again for each element, so arrays inside arrays become lists inside
    // lists, and one refused element refuses the whole array.
    for (std::size_t i = 0; i < count; ++i) RETURN_IF_FAILED(array->AddValue(ArrayElement(value, i)));
    out = Variant(static_cast<IJSONArray*>(array.Get()));
  } else if (value.vt == VT_UNKNOWN && !NodeOf(value)) {
    return E_INVALIDARG;
  } else {
    out = Variant(value);
  }
  return S_OK;
}

HRESULT WriteValue(const VARIANT& value, int depth, String& out) {
  // Nested objects are written with the depth that the caller has already increased; Node::Write
  // does the check.
  if (const Node* node = NodeOf(value)) return node->Write(depth, out);
  switch (value.vt) {
    case VT_NULL: out += u"null"; return S_OK;
    case VT_BOOL: out += value.boolVal ? u"true" : u"false"; return S_OK;
    case VT_R8: WriteNumber(value.dblVal, out); return S_OK;
    // Widening 0.1f directly gives 0.10000000149011612. Going through the text of the float gives
    // the double 0.1, which is written as 0.1.
    case VT_R4: {  // with the digits of the single-precision number
      double shortest = value.fltVal;
      ParseNumber(NumberToText(value.fltVal), shortest);
      WriteNumber(shortest, out);
      return S_OK;
    }
    default: break;
  }
  // Of the remaining types, integers are written bare and the others as quoted text. A type
  // without a text form makes the whole write fail.
  String text;
  if (!To(value, text)) return DISP_E_TYPEMISMATCH;
  if (IsInteger(value)) out += text;
  else WriteText(text, out);
  return S_OK;
}

// Builds the tree from the events of nlohmann's parser.
class Builder final : public nlohmann::json_sax<nlohmann::json> {
 public:
  explicit Builder(Node& root) : m_root(root) {}

  bool null() override {
    Variant value;
    value.vt = VT_NULL;
    return Add(std::move(value));
  }
  bool boolean(bool value) override { return Add(value); }
  // Takes the smallest type that fits: 5 becomes a 32-bit integer and 3000000000 a 64-bit one.
  // ClassifyNumbers depends on this, as it tests for VT_I4.
  bool number_integer(std::int64_t value) override {
    return std::in_range<std::int32_t>(value) ? Add(static_cast<std::int32_t>(value)) : Add(value);
  }
  // The parser sends non-negative integers here. Those above the signed 64-bit range become
  // doubles and may lose their last digits.
  bool number_unsigned(std::uint64_t value) override {
    return std::in_range<std::int64_t>(value) ? number_integer(static_cast<std::int64_t>(value))
                                              : Add(static_cast<double>(value));
  }
  bool number_float(double value, const std::string&) override { return Add(value); }
  bool string(std::string& value) override { return Add(Variant(FromUtf8(value))); }
  bool binary(nlohmann::json::binary_t&) override { return false; }
  // The event for the value follows and appends to `values`, which brings both vectors to equal
  // length again.
  bool key(std::string& name) override {
    m_open.back()->names.push_back(FromUtf8(name));
    return true;
  }
  bool start_object(std::size_t) override { return Open<JSONObject>(/*isObject=*/true); }
  bool start_array(std::size_t) override { return Open<JSONArray>(/*isObject=*/false); }
  // Equal names can only be merged once all members are known. The container is then closed in the
  // same way as an array.
  bool end_object() override {
    KeepLastOfEqualNames(*m_open.back());
    return end_array();
  }
  bool end_array() override {
    m_open.pop_back();
    return true;
  }
  bool parse_error(std::size_t position, const std::string&, const nlohmann::detail::exception&) override {
    faultAt = position;
    return false;
  }

  std::size_t faultAt = 0;  // position after the first invalid byte; 0 for any other error
  bool isTooDeep = false;

 private:
  bool Add(Variant value) {
    // A document that is just 5 ends here with faultAt still 0, by which FaultInJSON distinguishes
    // it from a syntax error.
    if (m_open.empty()) return false;  // the root must be an object or an array
    m_open.back()->values.push_back(std::move(value));
    return true;
  }
  template <class T>
  bool Open(bool isObject) {
    if (m_open.size() == deepest) {
      isTooDeep = true;
      return false;
    }
    // The root belongs to the caller and is not created here. A text that starts with [ is refused
    // for an object, and one that starts with { for a list.
    if (m_open.empty()) {
      m_open.push_back(&m_root);
      return m_root.isObject == isObject;
    }
    const auto node = Make<T>();
    // The value in the parent now holds a reference, so the raw pointer pushed next stays valid
    // after `node` goes out of scope. Growth of the parent's vector moves the Variant, not the
    // object.
    m_open.back()->values.emplace_back(node->Identity());
    m_open.push_back(node.Get());
    return true;
  }
  // A repeated name keeps its first position but takes its last value: {"a":1,"b":2,"a":3} becomes
  // a=3, b=2. The third value finds `a` at position 0 and replaces the 1, and the names are then
  // cut to two.
  static void KeepLastOfEqualNames(Node& node) {
    std::unordered_map<String, std::size_t> places;
    std::vector<Variant> values;
    for (std::size_t i = 0; i < node.names.size(); ++i) {
      const auto [entry, isNew] = places.try_emplace(node.names[i], values.size());
      if (isNew) {
        // The condition avoids moving a string onto itself, which could empty it. While no name
        // has been repeated, both positions are equal.
        if (values.size() < i) node.names[values.size()] = std::move(node.names[i]);
        values.push_back(std::move(node.values[i]));
      } else {
        values[entry->second] = std::move(node.values[i]);
      }
    }
    node.names.resize(values.size());
    node.values = std::move(values);
    node.IndexNames();
  }

  Node& m_root;
  std::vector<Node*> m_open;
};

// Returns false, with the node empty, if the text is not JSON of the node's type.
bool Fill(Node& node, TextView text) {
  // Runs before parsing to drop the old content, and again after a failure, because the parser may
  // have added part of the tree before it stopped.
  const auto clear = [&] {
    node.names.clear();
    node.values.clear();
    node.places.Clear();
    node.invalidText.clear();
  };
  clear();
  Builder builder(node);
  if (nlohmann::json::sax_parse(ToUtf8(text), &builder)) return true;
  clear();
  return false;
}

template <class I, bool hasNames>
HRESULT NodeObject<I, hasNames>::Parse(const char16_t* text) {
  return Guard([&]() -> HRESULT {
    if (Fill(*this, View(text))) return S_OK;
    // Has to follow Fill, which clears this member. From here on the node has no values, and Write
    // returns this text.
    invalidText = View(text);
    return E_FAIL;
  });
}

// Wraps an object, and records the names of the members that are requested.
class WatchedObject final : public Object<IJSONObjectEx> {
 public:
  WatchedObject(IJSONObject* json, std::shared_ptr<std::set<String>> requestedNames)
      : m_json(json), m_requestedNames(std::move(requestedNames)) {}

  HRESULT Parse(const char16_t* text) override { return m_json->Parse(text); }
  HRESULT get_Count(std::int32_t* out) override { return m_json->get_Count(out); }
  HRESULT get_Member(std::int32_t index, BSTR* name, VARIANT* value) override {
    // Listing members counts as requesting them, so a reader that walks through the whole object
    // marks each name it receives.
    RETURN_IF_FAILED(m_json->get_Member(index, name, value));
    return RecordName(View(*name));
  }
  HRESULT TryGetValue(const char16_t* name, VARIANT* out, VARIANT_BOOL* found) override {
    // The name is recorded before the lookup and whatever its result, so that Known also contains
    // names that the document lacks.
    RETURN_IF_FAILED(RecordName(View(name)));
    return m_json->TryGetValue(name, out, found);
  }
  HRESULT AddValue(const char16_t* name, const VARIANT& value) override { return m_json->AddValue(name, value); }
  HRESULT Remove(const char16_t* name) override { return m_json->Remove(name); }
  HRESULT ToText(std::int32_t reserved, BSTR* out) override { return m_json->ToText(reserved, out); }

 protected:
  void* Find(const GUID& wanted) noexcept override {
    // Hands out the Node of the wrapped object, so writing or storing the wrapper works on the
    // real data and records nothing. The temporary Variant may release its reference, as m_json
    // holds another.
    return wanted == Node::iid ? const_cast<Node*>(NodeOf(Variant(m_json))) : Object::Find(wanted);
  }

 private:
  HRESULT RecordName(TextView name) {
    return Guard([&] { m_requestedNames->emplace(name); });
  }

  ComPtr<IJSONObject> m_json;
  std::shared_ptr<std::set<String>> m_requestedNames;
};

// Lets SourceOf recognize a lazy list and take its source without creating the elements.
struct ILazyList : Interface<> {
  static constexpr GUID iid = "0B8E6F3D-2A57-4C19-B6E4-7D90C1A5F832"_guid;
  virtual HRESULT get_Source(IListSource** out) = 0;
};

struct LazyElements {
  ComPtr<JSONArray> list = Make<JSONArray>();
};

// Creates the real list at the first call, and passes all calls on to it.
class LazyList final : public Object<IJSONArrayEx, IPersistStream, ILazyList> {
 public:
  explicit LazyList(ComPtr<IListSource> source) : m_source(std::move(source)) {}

  HRESULT get_Source(IListSource** out) override { return CopyToOut(m_source, out); }

  HRESULT Parse(const char16_t* text) override { return CallList(&JSONArray::Parse, text); }
  HRESULT get_Count(std::int32_t* out) override { return CallList(&JSONArray::get_Count, out); }
  HRESULT get_Element(std::int32_t index, VARIANT* out) override {
    return CallList(&JSONArray::get_Element, index, out);
  }
  HRESULT AddValue(const VARIANT& value) override { return CallList(&JSONArray::AddValue, value); }
  HRESULT ToText(std::int32_t reserved, BSTR* out) override { return CallList(&JSONArray::ToText, reserved, out); }

  // Answers without creating the list. The ID is that of the ordinary array, so a saved lazy list
  // is loaded as one, with its elements and without the source.
  HRESULT GetClassID(GUID* out) override { return SetOut(arrayClass, out); }
  HRESULT Load(IStream* stream) override { return CallList(&JSONArray::Load, stream); }
  HRESULT Save(IStream* stream, bool clearDirty) override { return CallList(&JSONArray::Save, stream, clearDirty); }

 protected:
  void* Find(const GUID& wanted) noexcept override {
    if (wanted != Node::iid) return Object::Find(wanted);
    JSONArray* list = nullptr;
    // This method is noexcept, so errors while the list is created must end here; the query then
    // fails as if there were no Node.
    return Succeeded(Guard([&] { return GetList(list); })) ? static_cast<Node*>(list) : nullptr;
  }

 private:
  // The pointer returned is owned by m_elements and lives as long as this object. If the source
  // fails, its error goes to the caller of the list method.
  HRESULT GetList(JSONArray*& out) {
    const LazyElements* elements = nullptr;
    const auto create = [&](LazyElements& created) { return m_source->AddElements(*created.list); };
    RETURN_IF_FAILED(m_elements.Get(elements, create));
    out = elements->list.Get();
    return S_OK;
  }
  template <class Operation, class... Values>
  HRESULT CallList(Operation operation, Values&&... values) {
    return Guard([&]() -> HRESULT {
      JSONArray* list = nullptr;
      RETURN_IF_FAILED(GetList(list));
      return (list->*operation)(values...);
    });
  }

  const ComPtr<IListSource> m_source;
  Lazy<LazyElements> m_elements;
};

// In JSON, NaN and infinities are texts.
bool IsNumber(const VARIANT& element) {
  double number = 0;
  return element.vt == VT_BSTR ? ParseReal(View(element.bstrVal), number) && !std::isfinite(number)
                               : IsNumeric(element) && element.vt != VT_BOOL;
}

// Whether all elements of a list are numbers, and whether any number is not a 32-bit integer. Both are false if the
// list is empty or contains anything else.
struct Numbers {
  bool areAll = false, isAnyNotLong = false;
};
Numbers ClassifyNumbers(IJSONArray* array) {
  Numbers found;
  for (const Variant& element : ElementsOf(array)) {
    if (!IsNumber(element)) return {};
    found.areAll = true;
    // [1, 2] leaves this false; 2.5, 3000000000 or the text "NaN" sets it, as none of them is
    // stored as VT_I4.
    found.isAnyNotLong |= element.vt != VT_I4;
  }
  return found;
}

template <class T>
bool ReadAll(IJSONArray* array, std::vector<T>& out) {
  for (const Variant& element : ElementsOf(array))
    if (!JSONTo(element, out.emplace_back())) return false;
  return true;
}

}  // namespace

ComPtr<IJSONObjectEx> MakeJSONObject() { return Make<JSONObject>(); }
ComPtr<IJSONArrayEx> MakeJSONArray() { return Make<JSONArray>(); }

ComPtr<IJSONArrayEx> MakeLazyList(ComPtr<IListSource> source) { return Make<LazyList>(std::move(source)); }
ComPtr<IListSource> SourceOf(IJSONArray* list) { return CallGetter(Query<ILazyList>(list), &ILazyList::get_Source); }

ComPtr<IJSONObjectEx> ParseJSONObject(TextView text) {
  const auto json = Make<JSONObject>();
  return Succeeded(Guard([&] { return Fill(*json, text) ? S_OK : E_FAIL; })) ? json : nullptr;
}

HRESULT TextOf(IUnknown* json, String& out) {
  const Node* node = NodeOf(Variant(json));
  // Cleared before the check, so `out` is also empty when the object is no JSON. At depth 1
  // unreadable text comes back without quotes.
  out.clear();
  return node ? node->Write(/*depth=*/1, out) : E_INVALIDARG;
}

// m_requestedNames is passed on here, so the class must declare it before m_shown: members are
// initialized in the order of their declaration.
WatchedMembers::WatchedMembers(IJSONObject* json)
    : m_shown(Make<WatchedObject>(json, m_requestedNames)), m_json(json) {}

std::vector<String> WatchedMembers::NeverRequested() const {
  std::vector<String> unread;
  // Reads the names from the Node of the original object, because a call of get_Member on the
  // watched one would mark them as requested.
  const Node* node = NodeOf(Variant(m_json));
  for (const String& name : node ? node->names : std::vector<String>())
    if (name != u"type" && !m_requestedNames->contains(name)) unread.push_back(name);
  return unread;
}

std::vector<String> WatchedMembers::Known() const {
  std::map<String, String> names;  // keeps the last spelling, which starts in lower case, like in documents
  // The set is sorted and capitals come before small letters, so after "PixelType" the entry
  // "pixelType" overwrites it under the same lower-case key. GetPixelType, for example, may
  // request both.
  for (const String& name : *m_requestedNames)
    if (name != u"type" && !name.starts_with(u'_')) names[MakeLower(name)] = name;
  std::vector<String> known;
  for (auto& [lower, name] : names) known.push_back(std::move(name));
  return known;
}

// Returns a copy, so callers may change the list while they loop over the result. Null gives no
// elements.
std::vector<Variant> ElementsOf(IJSONArray* array) {
  const Node* node = NodeOf(Variant(static_cast<IUnknown*>(array)));
  return node ? node->values : std::vector<Variant>();
}

std::vector<JSONMember> MembersOf(IJSONObject* json) {
  std::vector<JSONMember> members;
  // Goes through the interface on purpose of its effect: for a watched object, each member listed
  // here is recorded as requested, unlike with ElementsOf.
  const std::int32_t count = CallGetter(json, &IJSONObject::get_Count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    if (Failed(json->get_Member(i, &name, &value)))
      throw std::bad_alloc();  // the index is valid, so only memory can be missing
    members.push_back({String(name.Text()), std::move(value)});
  }
  return members;
}

template <class T>
bool JSONTo(const VARIANT& value, T& out) {
  if constexpr (std::is_same_v<T, Variant>) {
    // A null member is treated as missing for any type; the other branches refuse VT_NULL by their
    // own type tests.
    if (value.vt == VT_NULL) return false;
    out = Variant(value);
  } else if constexpr (std::is_same_v<T, String>) {
    if (value.vt != VT_BSTR) return false;
    out = View(value.bstrVal);
  } else if constexpr (std::is_same_v<T, bool>) {
    if (value.vt != VT_BOOL) return false;
    out = value.boolVal != 0;
  } else {
    double number = 0;
    // Texts are parsed, so "NaN" and also "1.5" are accepted as numbers, while booleans are
    // refused although To could convert them.
    if (value.vt == VT_BSTR ? !ParseReal(View(value.bstrVal), number)
                            : value.vt == VT_BOOL || !IsNumeric(value) || !To(value, number))
      return false;
    if constexpr (std::is_same_v<T, std::int32_t>)
      if (number != std::trunc(number) || number < INT32_MIN || number > INT32_MAX) return false;
    out = static_cast<T>(number);
  }
  return true;
}
template bool JSONTo(const VARIANT&, Variant&);
template bool JSONTo(const VARIANT&, String&);
template bool JSONTo(const VARIANT&, bool&);
template bool JSONTo(const VARIANT&, std::int32_t&);
template bool JSONTo(const VARIANT&, double&);

// Lowers the leading capitals, but leaves the last one if a small letter follows: "PixelType"
// gives "pixelType", "NDVIIndex" gives "ndviIndex", and "DEM" gives "dem".
String AsJSONName(TextView name) {
  const auto isCapital = [](char16_t c) { return c >= u'A' && c <= u'Z'; };
  const auto end = std::find_if_not(name.begin(), name.end(), isCapital);
  auto capitals = end - name.begin();
  if (capitals > 1 && end != name.end() && *end >= u'a' && *end <= u'z') --capitals;  // it begins the next word
  String json(name);
  std::transform(json.begin(), json.begin() + capitals, json.begin(), LowerCase);
  return json;
}

// True for [1, 2], but not for [1, 2.5], for which IsArrayDouble is true. An empty list is
// neither.
bool IsArrayLong(IJSONArray* array) {
  const Numbers numbers = ClassifyNumbers(array);
  return numbers.areAll && !numbers.isAnyNotLong;
}
bool IsArrayDouble(IJSONArray* array) {
  const Numbers numbers = ClassifyNumbers(array);
  return numbers.areAll && numbers.isAnyNotLong;
}

// A single element that is no 32-bit integer makes the result null. An empty list gives an empty
// array, not null.
ComPtr<ILongArray> ToLongArray(IJSONArray* array) {
  std::vector<std::int32_t> numbers;
  return ReadAll(array, numbers) ? MakeLongArray(numbers) : nullptr;
}
ComPtr<IDoubleArray> ToDoubleArray(IJSONArray* array) {
  std::vector<double> numbers;
  return ReadAll(array, numbers) ? MakeDoubleArray(numbers) : nullptr;
}
ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array) {
  std::vector<String> texts;
  for (const Variant& element : ElementsOf(array)) {
    String text;
    // Numbers are accepted and become their text, so [1, "a"] gives "1" and "a". One boolean or
    // object makes the whole result null.
    if (element.vt != VT_BSTR && (!IsNumeric(element) || element.vt == VT_BOOL)) return nullptr;
    if (!To(element, text)) return nullptr;
    texts.push_back(std::move(text));
  }
  return MakeStringArray(texts);
}

ComPtr<IStringArray> ToStringArray(IJSONArray* array) {
  const ComPtr<IStringArray> all = ToStringArrayWithEmptyValues(array);
  if (!all) return nullptr;
  std::vector<String> texts = ElementsOf(all);
  // Later elements move up, so positions no longer match those in the JSON list.
  std::erase(texts, String());
  return MakeStringArray(texts);
}

const ClassRegistration JSONObjectClass{objectClass, u"JSONObject", CreateObject<JSONObject>};
const ClassRegistration JSONArrayClass{arrayClass, u"JSONArray", CreateObject<JSONArray>};

HRESULT GetPixelType(IJSONObject* json, const char16_t* name, rstPixelType& out) {
  Variant member;
  // Tries the JSON spelling first, then the name as given. If neither is there, `out` keeps the
  // caller's value and the call succeeds.
  if (!TryGet(json, AsJSONName(name).c_str(), member) && !TryGet(json, name, member)) return S_OK;
  std::int32_t number = rstUnknown;
  const String text = To<String>(member);
  const rstPixelType named = PixelTypeFromName(text);
  // PixelTypeFromName gives rstUnknown both for the name of that type and for a text it does not
  // know. This tells them apart: only the second is an error, and blank text counts as unknown.
  const bool isUnknown = Trim(text).empty() || EqualNoCase(text, PixelTypeName(rstUnknown));
  if (named != rstUnknown) out = named;
  else if (JSONTo(member, number)) out = static_cast<rstPixelType>(number);
  else if (!isUnknown) return ChainError(E_PIXEL_TYPE, {}, name, u"There is no pixel type " + text + u".");
  else out = rstUnknown;
  return S_OK;
}

// Returns the position after the bracket that exceeds the maximum depth. Ignores brackets inside texts.
static std::size_t FindTooDeep(std::string_view json) {
  int depth = 0;
  bool isText = false;
  for (std::size_t i = 0; i < json.size(); ++i) {
    const char c = json[i];
    if (c == '"') isText = !isText;
    else if (isText && c == '\\') ++i;
    else if (!isText && (c == '{' || c == '[') && ++depth > deepest) return i + 1;
    else if (!isText && (c == '}' || c == ']')) --depth;
  }
  return 0;
}

String FaultInJSON(TextView text) {
  const std::string bytes = ToUtf8(text);
  // Chooses the root to match the first character. With an object as root, a faulty list would be
  // refused at its opening bracket and the place of the real fault would stay unknown.
  const bool isList = Trim(text).starts_with(u'[');
  const auto object = Make<JSONObject>();
  const auto list = Make<JSONArray>();
  Builder builder(isList ? static_cast<Node&>(*list) : *object);
  if (nlohmann::json::sax_parse(bytes, &builder)) return isList ? u"The text is no object in JSON." : u"";
  // The parser stopped without a syntax error, for example because the document is a single
  // number.
  if (!builder.isTooDeep && builder.faultAt == 0) return u"The text is no object in JSON.";
  const std::size_t end = builder.isTooDeep ? FindTooDeep(bytes) : builder.faultAt;
  const String fault = builder.isTooDeep ? FormatString(u"JSON documents have at most %d levels.", deepest)
                                         : u"The text is no valid JSON.";
  if (end == 0) return fault;
  const std::string_view read = std::string_view(bytes).substr(0, end - 1);
  const auto line = static_cast<std::int32_t>(std::ranges::count(read, '\n')) + 1;
  const auto column = static_cast<std::int32_t>(read.size() - (read.rfind('\n') + 1)) + 1;
  const bool isInEscape = read.rfind('\\') + 1 > read.rfind('"') + 1;  // npos + 1 is 0; as in "winds.nc\u10"
  return fault + FormatString(u" See line %d, column %d.", line, column) +
         (isInEscape ? u" Write each backslash twice." : u"");
}

}  // namespace tovi
