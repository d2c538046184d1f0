/*
 * Converts between the stored values of arguments and the types that callers of the COM interfaces
 * expect. The first half reads geometries, tables and filters from objects, lists, texts or JSON.
 * In the second, getters and setters reach the stored values through CallOnValues, and the getters
 * report a missing value with the row's own codeIfAbsent. CompletedClass prepares the list of rows
 * that describes a class of arguments.
 */
#include "platform/toolkit/arguments/TypedArguments.h"

#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/geometry/Shape.h"
#include "platform/toolkit/arguments/ArgumentValues.h"
#include "platform/toolkit/arguments/ObjectLists.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

// Accepts a geometry, or the path of a file with shapes.
static HRESULT ReadShapeOrPath(const Variant& element, Variant& out) {
  // Null and geometries pass through unchanged. The result may still be a text, which callers must
  // test for and open as a path.
  out = Dereference(element);
  if (IsNull(out) || ObjectOf<IGeometry>(out)) return S_OK;
  // This copy keeps the input intact while ReadArgument writes to `out`.
  const Variant written = out;
  return ReadArgument({.kind = ArgumentKind::Geometry}, written, /*mapper=*/nullptr, out);
}

HRESULT ReadShapesOf(const VARIANT& value, std::vector<ComPtr<IGeometry>>& out) {
  out.clear();
  for (const Variant& element : ElementsOfAnyList(value)) {
    Variant read;
    RETURN_IF_FAILED(ReadShapeOrPath(element, read));
    // A null element adds a null pointer, which ReadGeometryOf erases later. Any other element
    // that yields neither a text nor a geometry ends the reading with E_NOINTERFACE.
    if (read.vt == VT_BSTR) RETURN_IF_FAILED(ReadShapes(String(View(read.bstrVal)), out));
    else if (!out.emplace_back(ObjectOf<IGeometry>(read)) && !IsNull(Dereference(element))) return E_NOINTERFACE;
  }
  return S_OK;
}

HRESULT ReadGeometryOf(const VARIANT& value, ComPtr<IGeometry>& out) {
  out = ObjectOf<IGeometry>(value);
  if (out) return S_OK;
  // A single path is opened as a whole by OpenShapes. Two paths, or a list of geometries, go on to
  // ReadShapesOf below.
  if (const std::vector<Variant> elements = ElementsOfAnyList(value); elements.size() == 1) {
    Variant read;
    RETURN_IF_FAILED(ReadShapeOrPath(elements.front(), read));
    if (read.vt == VT_BSTR) return OpenShapes(String(View(read.bstrVal)), out);
  }
  std::vector<ComPtr<IGeometry>> shapes;
  RETURN_IF_FAILED(ReadShapesOf(value, shapes));
  std::erase(shapes, nullptr);
  // One shape is returned as it is and several as a bag: a null and a polygon give the polygon,
  // two polygons give a bag. With none, `out` stays null and the result is still S_OK, so callers
  // must test the pointer.
  if (!shapes.empty()) out = shapes.size() == 1 ? shapes.front() : MakeBag(shapes);
  return S_OK;
}

// Drops the error, so null can mean an empty value or one that could not be read. Call
// ReadGeometryOf where the difference matters.
ComPtr<IGeometry> GeometryOf(const VARIANT& value) {
  ComPtr<IGeometry> geometry;
  ReadGeometryOf(value, geometry);
  return geometry;
}

ComPtr<ITable> TableOf(const VARIANT& value) {
  ComPtr<ITable> table;
  // The result of OpenTable is ignored, so callers can only test the returned pointer.
  if (!IsEmpty(value)) OpenTable(value, table);
  return table;
}

ComPtr<IQueryFilter> FilterOf(const VARIANT& value) {
  // A text is taken as the where clause itself, like "Height > 3". JSON that cannot be read as a
  // filter falls through to the last line, which gives null unless the object is itself a filter.
  if (value.vt == VT_BSTR) return MakeQueryFilter({.whereClause = String(View(value.bstrVal))});
  ComPtr<IUnknown> read;
  const auto json = ObjectOf<IJSONObject>(value);
  if (json && Succeeded(ObjectFromJSON(json, u"QueryFilter", read))) return read.Query<IQueryFilter>();
  return ObjectOf<IQueryFilter>(value);
}

}  // namespace tovi

namespace tovi::detail {

// Calls `operation` with the object that stores the values of an interface.
template <class Operation>
static HRESULT CallOnValues(IUnknown* self, const ArgumentRow& row, Operation operation) {
  const auto values = Query<BasicFunctionArguments>(self);
  // An object can implement an interface without having all of its arguments, because
  // CompletedClass can leave rows out. Their getters and setters return E_NOTIMPL.
  if (!values || !values->FindRow(row.name)) return E_NOTIMPL;
  return Guard([&]() -> HRESULT { return operation(*values); });
}

bool Typed<bool>::Read(const ArgumentRow& row, const Variant& value) {
  // An empty value leaves the row's default: a fallback of 0 gives false, any other number true.
  bool flag = row.fallback != 0;
  if (!IsEmpty(value)) To(value, flag);
  return flag;
}

String Typed<String>::Read(const ArgumentRow& row, const Variant& value) {
  String text(View(row.text));
  if (!IsEmpty(value)) To(value, text);
  return text;
}

template <class T>
HRESULT GetNumber(IUnknown* self, const ArgumentRow& row, T* out) {
  if (!out) return E_POINTER;
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) {
    // Any code but S_OK becomes codeIfAbsent, so callers cannot tell a failed conversion from a
    // missing value.
    return values.Get(row.name, out) == S_OK ? S_OK : row.codeIfAbsent;
  });
}
// The template is defined in this file, so a further number type needs its own line here, or its
// callers will not link.
template HRESULT GetNumber(IUnknown*, const ArgumentRow&, std::int16_t*);
template HRESULT GetNumber(IUnknown*, const ArgumentRow&, std::int32_t*);
template HRESULT GetNumber(IUnknown*, const ArgumentRow&, double*);

HRESULT GetBoolean(IUnknown* self, const ArgumentRow& row, VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) {
    // Reading the short directly keeps its number: a stored 1 can come back as 1, while the
    // conversion below turns true into -1.
    if (row.storesBooleanAsShort && values.Get(row.name, out) == S_OK) return S_OK;
    bool flag = false;
    const bool isGiven = values.Get(row.name, &flag) == S_OK;
    return SetOut(ToVariantBool(flag), out, isGiven ? S_OK : row.codeIfAbsent);
  });
}

HRESULT GetText(IUnknown* self, const ArgumentRow& row, BSTR* out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) -> HRESULT {
    String text;
    const bool isGiven = values.Get(row.name, &text) == S_OK;
    // An empty text stays a null BSTR, which COM treats as an empty string. The returned code
    // tells whether it was given.
    if (!text.empty()) RETURN_IF_FAILED(CopyToOut(text, out));
    return isGiven ? S_OK : row.codeIfAbsent;
  });
}

HRESULT GetVariant(IUnknown* self, const ArgumentRow& row, VARIANT* out) {
  if (!out) return E_POINTER;
  // This frees what `out` holds, so callers must pass an initialized VARIANT. It stays empty if
  // the argument is absent.
  VariantClear(out);
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) {
    const Variant value = values.ValueOf(row);
    return IsEmpty(value) ? row.codeIfAbsent : VariantCopy(out, value);
  });
}

HRESULT GetUnknown(IUnknown* self, const ArgumentRow& row, IUnknown** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) {
    if (!row.getsValueOfVariable) return values.GetObject(row.name, out) == S_OK ? S_OK : row.codeIfAbsent;
    const Variant value = values.ValueOf(row);
    // Only VT_UNKNOWN counts here; a number or a text is reported like a missing value.
    return value.vt == VT_UNKNOWN ? CopyToOut(value.punkVal, out) : row.codeIfAbsent;
  });
}

HRESULT GetInterface(IUnknown* self, const ArgumentRow& row, const GUID& iid, void** out) {
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) {
    const Variant value = values.ValueOf(row);
    // If a list of integers is requested as IDoubleArray, the caller gets a new array, and changes
    // to it do not reach the stored list.
    auto object = ObjectOf<IUnknown>(value);
    // Documents may contain integers for floating-point numbers.
    if (iid == IDoubleArray::iid && ObjectOf<ILongArray>(value))
      object = MakeDoubleArray(NumbersOf(value)).Query<IUnknown>();
    return object && Succeeded(object->QueryInterface(iid, out)) ? S_OK : row.codeIfAbsent;
  });
}

HRESULT GetFilter(IUnknown* self, const ArgumentRow& row, IQueryFilter** out) {
  if (!out) return E_POINTER;
  return CallOnValues(self, row, [&](const BasicFunctionArguments& values) {
    const Variant value = values.ValueOf(row);
    if (IsEmpty(value)) return row.codeIfAbsent;
    const ComPtr<IQueryFilter> filter = FilterOf(value);
    // Unlike in GetInterface, a value of the wrong kind is an error here and is not reported as
    // absent.
    return filter ? CopyToOut(filter, out) : E_NOINTERFACE;
  });
}

HRESULT PutVariant(IUnknown* self, const ArgumentRow& row, const VARIANT& value) {
  return CallOnValues(self, row, [&](BasicFunctionArguments& values) { return values.PutInRange(row.name, value); });
}

HRESULT PutBoolean(IUnknown* self, const ArgumentRow& row, VARIANT_BOOL value) {
  // The type of the Variant decides what is stored: a short keeps the caller's number, while the
  // comparison makes a bool, so 1 and -1 both become true.
  return PutVariant(self, row, row.storesBooleanAsShort ? Variant(value) : Variant(value != 0));
}

HRESULT PutText(IUnknown* self, const ArgumentRow& row, const char16_t* value) {
  // The Variant is built before PutVariant enters its own Guard, so a failure while copying the
  // text needs this one.
  return Guard([&] { return PutVariant(self, row, Variant(value)); });
}

CompletedClass::CompletedClass(const ArgumentsClass& given, TextView functionName,
                               const std::vector<ArgumentRow>& declared, std::initializer_list<const char16_t*> without)
    : name(given.name ? String(given.name) : String(functionName) + u"Arguments"), about(given) {
  // This list starts with the excluded names and grows with each row taken, so one search handles
  // both exclusions and duplicates. Rows A, B, A without B give just the first A.
  std::vector<TextView> skipped(without.begin(), without.end());
  for (const ArgumentRow& row : declared) {
    if (std::find(skipped.begin(), skipped.end(), row.name) != skipped.end()) continue;
    skipped.emplace_back(row.name);  // two interfaces may contain the same argument
    rows.push_back(row);
  }
  // `about` points into `name`, so `name` must not change afterwards.
  about.name = name.c_str();
  // Without a given CLSID, the identifier depends on the name, so renaming such a class changes
  // it.
  if (about.clsid == GUID()) about.clsid = GuidOfName(name);
  about.rows = rows;
}

}  // namespace tovi::detail
