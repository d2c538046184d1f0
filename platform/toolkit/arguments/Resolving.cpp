// Replaces references to a catalog's row in the arguments of an item function: variables whose names are those of
// fields, and texts like "@Field.CloudCover".
#include "platform/toolkit/arguments/Resolving.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/tables/Row.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

constexpr TextView fieldPrefix = u"@Field.";

// Both texts stand for the raster of the row, which ValueSource::Item looks up.
bool IsItem(TextView text) { return text == u"$" || text == u"$$"; }
bool IsField(TextView text) { return StartsNoCase(text, fieldPrefix); }

bool IsReference(const VARIANT& value) {
  return value.vt == VT_BSTR && (IsItem(View(value.bstrVal)) || IsField(View(value.bstrVal)));
}

// A template can also be queried as a variable. It is excluded here, so that a nested chain is not
// replaced by a value as if it were a reference.
ComPtr<IRasterFunctionVariable> VariableOf(const VARIANT& value) {
  const auto variable = ObjectOf<IRasterFunctionVariable>(value);
  return variable.Query<IRasterFunctionTemplate>() ? nullptr : variable;
}

// Returns one element of a value that contains several.
Variant MemberOf(const Variant& whole, TextView key) {
  if (const auto set = ObjectOf<IPropertySet>(whole)) return PropertyOf(set, String(key).c_str());
  auto json = ObjectOf<IJSONObject>(whole);
  if (whole.vt == VT_BSTR && !json) json = ParseJSONObject(View(whole.bstrVal));
  if (Variant member; json && TryGet(json.Get(), String(key).c_str(), member)) return ValueFromJSON(member);
  if (whole.vt == VT_BSTR)
    for (const String& entry : Split(View(whole.bstrVal), u";"))
      if (const std::size_t equal = entry.find(u'=');
          equal != String::npos && EqualNoCase(Trim(TextView(entry).substr(0, equal)), key))
        return Trim(TextView(entry).substr(equal + 1));
  return {};
}

// The row of a catalog and the properties, from which references get their values.
struct ValueSource {
  IRow* row;
  IPropertySet* properties;

  Variant Field(TextView name) const {
    ComPtr<IFields> fields;
    // Stays -1 without a row or its fields, and the result is then empty rather than an error.
    std::int32_t index = -1;
    Variant value;
    if (row && Succeeded(row->get_Fields(&fields)) && fields) fields->FindField(String(name).c_str(), &index);
    if (index >= 0) row->get_Value(index, &value);
    return value;
  }

  Variant Item() const {
    // A raster passed in the properties takes precedence over the one in the row's raster field.
    Variant item = PropertyOf(properties, u"$$RasterValue");
    return IsEmpty(item) ? Field(c_name_RasterField) : item;
  }

  Variant Referred(const FieldReference& reference) const {
    const Variant whole = Field(reference.field);
    return reference.key.empty() ? whole : MemberOf(whole, reference.key);
  }

  // Returns the value to which a text refers; empty if it is not a reference, or if there is no such value.
  Variant ByText(TextView text) const {
    if (IsItem(text)) return Item();
    const std::optional<FieldReference> reference = ParseFieldReference(text);
    return reference ? Referred(*reference) : Variant();
  }

  // Returns the value to which a variable's names or its text refer; empty if there is none.
  Variant ReferredBy(IRasterFunctionVariable& variable) const {
    const BString name = CallGetter(&variable, &IRasterFunctionVariable::get_Name);
    const ComPtr<IStringArray> aliases = CallGetter(&variable, &IRasterFunctionVariable::get_Aliases);
    std::vector<String> names = ElementsOf(aliases);
    // The name goes before the aliases, so that it wins if several of them have a value.
    names.emplace(names.begin(), name.Text());
    for (const String& known : names) {
      Variant found = ByText(known);
      if (IsEmpty(found)) found = PropertyOf(properties, known.c_str());
      if (IsEmpty(found)) found = Field(known);
      if (!IsEmpty(found)) return found;
    }
    const Variant value = Dereference(Variant(&variable));
    return value.vt == VT_BSTR ? ByText(View(value.bstrVal)) : Variant();
  }

  Variant ReferredBy(const VARIANT& value) const {
    if (const auto variable = VariableOf(value)) return ReferredBy(*variable);
    return value.vt == VT_BSTR ? ByText(Trim(View(value.bstrVal))) : Variant();
  }

  // A variable without a reference keeps its own value.
  Variant Resolve(const VARIANT& value) const {
    // Empty for a plain value that is no reference, from which callers see that the stored
    // argument can stay as it is.
    const Variant found = ReferredBy(value);
    return IsEmpty(found) && VariableOf(value) ? Dereference(value) : found;
  }
};

// Converts the value to the form in which an argument of the row is stored; empty if that is not possible.
Variant Convert(const ArgumentRow& row, const Variant& value) {
  const auto as = [&](VARTYPE kind) {
    Variant converted = value;
    return Succeeded(converted.ChangeType(kind)) ? converted : Variant();
  };
  // An empty list counts as a failed conversion, because a value without any usable elements would
  // otherwise replace the argument by an empty array.
  const auto list = [](const auto& elements, auto make) {
    return elements.empty() ? Variant() : Variant(make(elements));
  };
  if (IsEmpty(value) || value.vt == VT_NULL) return {};
  // The kind in the catalog decides, unless it is kindOfType, which stands for the argument's own
  // kind.
  switch (row.kindInCatalog == kindOfType ? row.kind : row.kindInCatalog) {
    case ArgumentKind::Raster:
      return value.vt == VT_UNKNOWN || value.vt == VT_BSTR || (row.acceptsNumbers && IsNumeric(value)) ? value
                                                                                                       : Variant();
    case ArgumentKind::Long: return as(VT_I4);
    case ArgumentKind::Short: return as(VT_I2);
    case ArgumentKind::Double: return as(VT_R8);
    case ArgumentKind::Boolean: return as(VT_BOOL);
    case ArgumentKind::Text:
    case ArgumentKind::File: return as(VT_BSTR);
    case ArgumentKind::DoubleArray: return list(NumbersOf(value), MakeDoubleArray);
    case ArgumentKind::LongArray: return list(WholeNumbersOf(value), MakeLongArray);
    case ArgumentKind::StringArray: return list(TextsOf(value), MakeStringArray);
    default: return value.vt == VT_UNKNOWN ? value : Variant();
  }
}

// Resolves a list of rasters: either one reference to the whole list, or one for each element.
Variant ResolveList(const ValueSource& source, const VARIANT& value) {
  if (Variant whole = source.Resolve(value); !IsEmpty(whole)) return whole;
  std::vector<Variant> elements;
  if (value.vt == VT_BSTR) {
    const TextView text = View(value.bstrVal);
    // Spaces separate elements only if there is no comma: "a b" has two elements, but "a b,c" has
    // "a b" and "c".
    for (const String& part : Split(text, text.find(u',') == TextView::npos ? u" " : u",")) elements.push_back(part);
  } else {
    for (const auto& element : ElementsOf(ObjectOf<IArray>(value))) elements.push_back(element);
  }
  bool changed = false;
  const ComPtr<IArray> resolved = MakeObjectArray();
  for (const Variant& element : elements) {
    const Variant found = source.Resolve(element);
    changed = changed || !IsEmpty(found);
    // Elements without a value are kept as they are, so that the others do not change their
    // positions in the list.
    resolved->Add(AsObject(IsEmpty(found) ? element : found));
  }
  // If nothing was resolved, the result is empty and the caller keeps the original value instead
  // of an equivalent array.
  return changed ? Variant(resolved) : Variant();
}

// Finds the arguments of a function class in those of a template, at any depth.
ComPtr<BasicFunctionArguments> FindArguments(IUnknown* root, const GUID& function) {
  ComPtr<BasicFunctionArguments> found;
  ForeachDatasetName(root, {.beforeOperate = [&](IUnknown* object) {
                       const auto arguments = Query<BasicFunctionArguments>(object);
                       if (!arguments || arguments->About().function != function) return S_OK;
                       found = arguments;
                       // Ends the walk at the first match; the abort is not a failure, and only
                       // the found object is returned.
                       return E_ABORT;
                     }});
  return found;
}

}  // namespace

// "@Field.Tags[Sensor]" gives the field "Tags" and the key "Sensor". "@Field.Tags[]" gives an
// empty key and sets collects, and "@Field.Tags" gives only the field. A bracket directly after
// the prefix does not start a key, because the field would have no name.
std::optional<FieldReference> ParseFieldReference(TextView text) {
  if (!IsField(text)) return std::nullopt;
  text.remove_prefix(fieldPrefix.size());
  const std::size_t open = text.find(u'['), close = open == TextView::npos ? open : text.find(u']', open);
  if (open == 0 || open == TextView::npos) return FieldReference{String(text), /*key=*/{}, /*collects=*/false};
  // Without a closing bracket, the length exceeds the text and substr stops at its end, so
  // "Tags[Sensor" also has the key "Sensor".
  return FieldReference{String(text.substr(0, open)), String(text.substr(open + 1, close - open - 1)),
                        close == open + 1};
}

// Only looks up the value and leaves the argument unchanged. Unlike Resolve, it returns nothing
// for a variable that has a value of its own but no reference.
Variant ReferredField(IRasterFunctionArguments& arguments, const char16_t* name, IRow* row) {
  Variant stored;
  arguments.GetValue(name, &stored);
  return ValueSource{row, /*properties=*/nullptr}.ReferredBy(stored);
}

void ResolveArgument(BasicFunctionArguments& arguments, const ArgumentRow& argument, IRow* row,
                     IPropertySet* properties) {
  Variant stored, mark;
  if (arguments.BasicFunctionArguments::GetValue(argument.name, &stored) != S_OK) return;  // without any conversion
  ArgumentRow adaptedRow = argument;
  // The presence of the property is enough; its value is not read. The row is copied before,
  // because the class's table of arguments must stay unchanged.
  if (properties && properties->GetProperty(acceptsScalarProperty, &mark) == S_OK) adaptedRow.acceptsNumbers = true;
  const ValueSource source{row, properties};
  const bool isList = argument.kind == ArgumentKind::Rasters;
  // Lists skip Convert, so their elements keep the types in which they were found.
  const Variant value = isList ? ResolveList(source, stored) : Convert(adaptedRow, source.Resolve(stored));
  if (!IsEmpty(value)) arguments.PutValue(argument.name, value);
}

HRESULT BasicFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  return Guard([&] {
    for (const ArgumentRow& argument : m_about.rows)
      if (argument.acceptsCatalogFields) ResolveArgument(*this, argument, row, properties);
  });
}

// Takes over the values from the template's arguments for the same function, then resolves them
// against the row. Returns S_FALSE and changes nothing if the template does not contain this
// function.
HRESULT BasicFunctionArguments::Update(IRow* row, IPropertySet* properties,
                                       IRasterFunctionArguments* templateArguments) {
  return Guard([&] {
    const auto found = FindArguments(templateArguments, m_about.function);
    if (!found) return S_FALSE;
    for (const auto& [name, value] : found->m_values.Now()) {
      const ArgumentRow* argument = FindRow(name);
      const bool isRaster = argument && TakesRasters(*argument);
      const std::optional<Variant> current = m_values.Find(name);
      // A raster that already replaced its reference is kept, while other arguments take the
      // template's value. If the template now has 5 instead of 3 for a number, 5 is used, but an
      // opened raster stays.
      const bool isResolved = current && !IsEmpty(*current) && !VariableOf(*current) && !IsReference(*current);
      if (!isRaster || !isResolved) PutValue(name.c_str(), value);
    }
    // Must follow the loop, since the values from the template may themselves be variables or
    // field references.
    return Resolve(row, properties);
  });
}

}  // namespace tovi
