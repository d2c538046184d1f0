/*
 * Keeps a function's arguments by name and interprets them when they are read, not when they are
 * stored. A read goes through Stored, which falls back to the alias, and then EffectiveValueOf,
 * which unwraps holders and variables and replaces the name of a choice by its value. Get adds the
 * row's default on top. Because the stored form stays untouched, a variable that changes later
 * shows its new value at the next read. Free functions turn the result into lists of numbers,
 * texts or property sets.
 */
#include "platform/toolkit/arguments/Arguments.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// An exact name wins at once, whatever its position. Otherwise the longest matching ending of a
// constant decides; null if nothing fits.
const Choice* FindChoice(std::span<const Choice> choices, TextView name) {
  name = Trim(name);
  const Choice* found = nullptr;
  for (const Choice& choice : choices) {
    const TextView known = choice.name;
    if (EqualNoCase(known, name)) return &choice;
    // A constant begins with the name of its type, and ends with that of the choice.
    const bool isConstant = name.size() > known.size() && StartsNoCase(name, u"tovi") &&
                            EqualNoCase(name.substr(name.size() - known.size()), known);
    // If the choices include both "Rise" and "PercentRise", "toviSlopePercentRise" ends with
    // either, and the longer one must win regardless of the order in the table.
    if (isConstant && (!found || known.size() > View(found->name).size())) found = &choice;
  }
  return found;
}

// Removes one wrapper per round, so wrappers may be nested in any order. A variable that is also a
// template is itself the value and is returned as it is.
Variant Dereference(const VARIANT& value) {
  Variant current(value);
  for (int depth = 0; depth < 64; ++depth) {  // limits cycles of variables
    Variant next;
    if (const auto holder = ObjectOf<IObjectHolder>(current)) {
      next = CallGetter(holder, &IObjectHolder::get_Object);
    } else if (const auto scalar = ObjectOf<IScalar>(current)) {
      scalar->get_Value(&next);
    } else if (const auto variable = ObjectOf<IRasterFunctionVariable>(current);
               variable && !variable.Query<IRasterFunctionTemplate>()) {
      variable->get_Value(&next);
    } else {
      return current;
    }
    current = std::move(next);
  }
  // Reached after 64 wrappers without a plain value, as in a cycle; callers then see an empty
  // value.
  return {};
}

// Wraps a plain value in a scalar, which Dereference removes again. An object passes through
// unchanged, even a null one.
ComPtr<IUnknown> AsObject(const VARIANT& value) {
  if (value.vt == VT_UNKNOWN) return value.punkVal;
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  if (!scalar) throw ResultError(REGDB_E_CLASSNOTREG);
  scalar->put_Value(value);
  return scalar.Query<IUnknown>();
}

BasicFunctionArguments::BasicFunctionArguments(const ArgumentsClass& about)
    : PropertySetObject(about.clsid, about.name, about.firstDocumentVersion), m_about(about) {
  if (about.supportsErrorInfo) m_errorSource = FormatString(u"\"toviDataSourcesRaster.%s\"", about.name);
}

// Searches all names before any alias, so that a row's own name takes precedence over the same
// word used as another row's alias.
const ArgumentRow* BasicFunctionArguments::FindRow(TextView name) const {
  for (const ArgumentRow& row : m_about.rows)
    if (EqualNoCase(row.name, name)) return &row;
  for (const ArgumentRow& row : m_about.rows)
    if (row.alias && EqualNoCase(row.alias, name)) return &row;
  return nullptr;
}

// No result means never stored, which differs from a stored empty value: the latter is returned
// and hides a value under the alias.
std::optional<Variant> BasicFunctionArguments::Stored(TextView name) const {
  std::optional<Variant> stored = m_values.Find(name);
  if (stored) return stored;
  const ArgumentRow* row = FindRow(name);
  return row && row->alias ? m_values.Find(row->alias) : std::nullopt;
}

// With the choices Degree (1) and PercentRise (2), the text "PercentRise" becomes 2. Blank text
// counts as no value where rasters are expected; other text is returned untrimmed.
static Variant EffectiveValueOf(const Variant& stored, const ArgumentRow* row) {
  Variant value = Dereference(stored);
  if (!row || value.vt != VT_BSTR) return value;
  const TextView text = Trim(View(value.bstrVal));
  if (text.empty() && TakesRasters(*row)) return {};
  if (const Choice* choice = FindChoice(row->choices, text)) return choice->value;
  return value;
}

// An argument that is not stored gives an empty value here, not the row's default.
Variant BasicFunctionArguments::Value(TextView name) const {
  const std::optional<Variant> stored = Stored(name);
  return stored ? EffectiveValueOf(*stored, FindRow(name)) : Variant();
}

Variant BasicFunctionArguments::ValueOf(const ArgumentRow& row) const {
  std::optional<Variant> stored = Stored(row.name);
  if (!stored && row.alias) stored = m_values.Find(row.alias);  // the class's table may not have the row
  return stored ? EffectiveValueOf(*stored, &row) : Variant();
}

// S_OK means that the stored value was used; S_FALSE means that it was missing or not convertible,
// and that the output holds the row's default, or zero or empty text without a row.
template <class T>
HRESULT BasicFunctionArguments::Get(TextView name, T* out) const {
  if (!out) return E_POINTER;
  const Variant value = Value(name);
  if (!IsEmpty(value) && To(value, *out)) return S_OK;
  const ArgumentRow* row = FindRow(name);
  if constexpr (std::is_same_v<T, String>) *out = row ? String(View(row->text)) : String();
  else *out = row ? static_cast<T>(row->fallback) : T{};
  return S_FALSE;
}
// The template's body is visible only here, so each further type needs its own line, or callers in
// other files fail to link.
template HRESULT BasicFunctionArguments::Get(TextView, bool*) const;
template HRESULT BasicFunctionArguments::Get(TextView, std::int16_t*) const;
template HRESULT BasicFunctionArguments::Get(TextView, std::int32_t*) const;
template HRESULT BasicFunctionArguments::Get(TextView, double*) const;
template HRESULT BasicFunctionArguments::Get(TextView, String*) const;

// Skips EffectiveValueOf on purpose of identity: the caller receives the stored holder or variable
// itself, not its content.
HRESULT BasicFunctionArguments::GetObject(TextView name, IUnknown** out) const {
  if (!out) return E_POINTER;
  const std::optional<Variant> stored = Stored(name);
  *out = nullptr;
  if (!stored || stored->vt != VT_UNKNOWN) return S_FALSE;
  return CopyToOut(stored->punkVal, out);
}

// Returns false if the value is neither a list of numbers nor a number. The list may be empty.
static bool ReadNumbers(const VARIANT& value, std::vector<double>& out) {
  // Appends the element before converting it, so after a failure the list has a surplus entry and
  // must not be used.
  const auto add = [&out](const VARIANT& one) { return To(one, out.emplace_back()); };
  if (const auto numbers = ObjectOf<IDoubleArray>(value)) {
    out = ElementsOf(numbers.Get());
  } else if (const auto whole = ObjectOf<ILongArray>(value)) {
    for (const std::int32_t number : ElementsOf(whole.Get())) out.push_back(number);
  } else if (const auto json = ObjectOf<IJSONArray>(value)) {
    const ComPtr<IDoubleArray> read = ToDoubleArray(json);
    out = ElementsOf(read.Get());
    return read != nullptr;
  } else if (const auto pair = ObjectOf<IPnt>(value)) {
    out = {CoordsOf(pair).x, CoordsOf(pair).y};
  } else if (const auto written = ObjectOf<IJSONObject>(value)) {  // a pair
    out.resize(2);
    return TryGet(written.Get(), u"x", out[0]) && TryGet(written.Get(), u"y", out[1]);
  } else if (const auto values = ObjectOf<IVariantArray>(value)) {
    return std::ranges::all_of(ElementsOf(values.Get()), add);
  } else if (value.vt & VT_ARRAY) {
    // A null array reads as an empty list, which is a success.
    const std::size_t count = value.parray ? value.parray->Count() : 0;
    for (std::size_t i = 0; i < count; ++i)
      if (!add(ArrayElement(value, i))) return false;
  } else if (value.vt == VT_BSTR) {
    // One piece that is not a number makes the whole text unreadable: "1 2 x" gives no list, not 1
    // and 2.
    for (const String& text : Split(View(value.bstrVal), u",; []"))
      if (!ParseReal(text, out.emplace_back())) return false;
  } else {
    return IsNumeric(value) && add(value);
  }
  return true;
}

// All or nothing: an unreadable value gives the same empty list as an empty one. FindUnreadable
// calls ReadNumbers itself to tell them apart.
std::vector<double> NumbersOf(const VARIANT& value) {
  std::vector<double> numbers;
  return ReadNumbers(value, numbers) ? numbers : std::vector<double>();
}

std::vector<std::int32_t> WholeNumbersOf(const VARIANT& value) {
  return ListOf(NumbersOf(value), [](double number) { return To<std::int32_t>(Variant(number)); });
}

std::vector<String> TextsOf(const VARIANT& value) {
  if (const auto texts = ObjectOf<IStringArray>(value)) return ElementsOf(texts.Get());
  if (const auto json = ObjectOf<IJSONArray>(value)) return ElementsOf(ToStringArray(json).Get());
  if (value.vt == VT_BSTR) {
    const TextView text = View(value.bstrVal);
    // Semicolons separate only if there is no comma: "a;b" gives "a" and "b", but "a;b,c" gives
    // "a;b" and "c".
    return Split(text, text.find(u',') == TextView::npos ? u";" : u",");
  }
  std::vector<String> found;
  if (const auto values = ObjectOf<IVariantArray>(value))
    for (const Variant& element : ElementsOf(values.Get())) found.push_back(To<String>(element));
  return found;
}

// Null if the value is neither a property set nor JSON that can be read as one.
ComPtr<IPropertySet> PropertiesOf(const VARIANT& value) {
  if (auto properties = ObjectOf<IPropertySet>(value)) return properties;
  ComPtr<IUnknown> read;
  const auto json = ObjectOf<IJSONObject>(value);
  return json && Succeeded(ObjectFromJSON(json, u"PropertySet", read)) ? read.Query<IPropertySet>() : nullptr;
}

ComPtr<BasicFunctionArguments> BasicFunctionArguments::Copy() const {
  const bool isBare = m_about.clsid == GUID();  // made for a raster that was given instead of arguments
  const auto copy = isBare ? Make<BasicFunctionArguments>(m_about) : Create<BasicFunctionArguments>(m_about.clsid);
  if (!copy) throw ResultError(REGDB_E_CLASSNOTREG);
  // Nothing here clones objects inside the values, so both sets of arguments refer to the same
  // ones.
  copy->m_values.Replace(m_values.Now());
  return copy;
}

// Returns the name of the first row whose value cannot be read, or null. Missing values are
// skipped, so they are not reported here.
const char16_t* BasicFunctionArguments::FindUnreadable(std::span<const ArgumentRow> rows) const {
  for (const ArgumentRow& row : rows) {
    const Variant value = ValueOf(row);
    if (IsEmpty(value)) continue;
    if (row.kind == ArgumentKind::Filter && !FilterOf(value)) return row.name;
    if (row.acceptsUnknownNames) continue;
    const bool isList = row.kind == ArgumentKind::DoubleArray || row.kind == ArgumentKind::LongArray;
    if (std::vector<double> numbers; isList && !ReadNumbers(value, numbers)) return row.name;
    // ValueOf has already replaced known choices, so any text left in a numeric argument must
    // itself be a number; a misspelled choice is reported.
    const bool isText = value.vt == VT_BSTR && !View(value.bstrVal).empty();
    if (double number = 0; isText && TakesNumber(row) && !To(value, number)) return row.name;
  }
  return nullptr;
}

// For a range from 0 to 360, 400 is rejected, and -5 is stored as 0 if the row raises to the
// lowest, otherwise rejected. Values that are not numeric and names without a row are stored
// unchecked.
HRESULT BasicFunctionArguments::PutInRange(const char16_t* name, Variant value) {
  const ArgumentRow* row = FindRow(View(name));
  if (double number = 0; row && !row->settersAcceptAnyNumber && IsNumeric(value) && To(value, number)) {
    constexpr double unlimited = std::numeric_limits<double>::infinity();
    const bool hasLimits = row->low > -unlimited || row->high < unlimited;
    if (number < row->low && row->raisesToLowest) {
      // Keeps the raised value a whole number for a Long argument.
      value = row->kind == ArgumentKind::Long ? Variant(static_cast<std::int32_t>(row->low)) : Variant(row->low);
    } else if (hasLimits && !(number >= row->low && number <= row->high)) {  // also rejects NaN
      return E_INVALIDARG;
    }
  }
  return PutValue(name, value);
}

HRESULT BasicFunctionArguments::get_Names(IStringArray** out) {
  return Guard([&] { return CopyToOut(MakeStringArray(ListOf(m_values.Now(), &NamedValues::Entry::name)), out); });
}

// Returns the values as stored, wrappers included, in the order of get_Names, so equal positions
// belong together while nothing is stored between the two calls.
HRESULT BasicFunctionArguments::get_Values(IVariantArray** out) {
  return Guard([&] {
    const ComPtr<IVariantArray> values = MakeVariantArray();
    for (const auto& [name, value] : m_values.Now()) values->Add(value);
    return CopyToOut(values, out);
  });
}

}  // namespace tovi
