/*
 * Walks through the arguments of a template to fill in variables, find the highest function type,
 * and list or mark public variables. ResolveTemplateArguments visits each object: variables take
 * their value from the source and are not searched further, while argument objects first receive
 * the slice rules and are then searched. Values come from a property set or from other arguments,
 * both read through NamedValue. PublicVariableList and ApplyPublicVariableList are counterparts:
 * one writes the names of public variables as a text, the other marks variables public from such a
 * text.
 */
#include "framework/TemplateResolution.h"

#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {
namespace {

// Copies the rules for combining multidimensional rasters from the source, unless the template has its own.
void CopySliceRules(IRasterFunctionArguments& arguments, IUnknown* source) {
  for (const char16_t* name : {c_name_MdInfo_MatchVariable, c_name_MdInfo_UnionDimension}) {
    Variant stated;
    // Only the status counts, so a rule that is present with an empty value is still the
    // template's own.
    if (arguments.GetValue(name, &stated) == S_OK) continue;
    if (const Variant value = NamedValue(source, name); !IsEmpty(value)) arguments.PutValue(name, value);
  }
}

// Exists while arguments are resolved. If a template occurs several times, `IsFirstOf` is true only once, so that its
// arguments are resolved once.
class Resolution : NotCopied {
 public:
  Resolution() noexcept { ++s_depth; }
  ~Resolution() {
    // The outermost resolution on this thread clears the record, so a later one resolves the same
    // arguments again.
    if (--s_depth == 0) s_begun.clear();
  }

  bool IsFirstOf(IUnknown* arguments, IUnknown* source) const {
    // COM guarantees one IUnknown pointer for each object, so the same object is recognized
    // through any interface. The pair is recorded before the walk, so a template that reaches
    // itself with the same source ends there, too.
    return s_begun.emplace(Query<IUnknown>(arguments), Query<IUnknown>(source)).second;
  }

 private:
  static inline thread_local int s_depth = 0;
  // Holds references, so no address can be reused by a new object while it is recorded.
  static inline thread_local std::set<std::pair<ComPtr<IUnknown>, ComPtr<IUnknown>>> s_begun;
};

void MakePublic(const VARIANT& value) {
  if (const auto variable = ObjectOf<IRasterFunctionVariable2>(value)) variable->put_IsPublic(VARIANT_TRUE);
}

// "InRaster" is the first raster of the list "Rasters", "InRaster2" the second, and so on.
void MakeInputPublic(IRasterFunctionArguments& arguments, TextView name) {
  Variant rasters;
  arguments.GetValue(u"Rasters", &rasters);
  // The list may itself be the value of a variable.
  const Variant list = Dereference(rasters);
  std::int32_t number = 1;
  for (const auto& element : ElementsOf(ObjectOf<IArray>(list))) {
    if (EqualNoCase(name, number == 1 ? String(u"InRaster") : FormatString(u"InRaster%ld", number))) {
      VARIANT_BOOL isDataset = VARIANT_FALSE;
      const auto variable = element.Query<IRasterFunctionVariable>();
      if (variable && Succeeded(variable->get_IsDataset(&isDataset)) && isDataset) MakePublic(Variant(element));
      // Ends at the raster with that number, even if it is not a dataset variable and was left as
      // it is.
      return;
    }
    ++number;
  }
}

}  // namespace

bool HoldsNamedValues(IUnknown* source) {
  return Query<IPropertySet>(source) || Query<IRasterFunctionArguments>(source);
}

// A property set is preferred if the object offers both interfaces. If it offers neither, the
// value is empty.
Variant NamedValue(IUnknown* source, const char16_t* name) {
  if (const auto set = Query<IPropertySet>(source)) return PropertyOf(set, name);
  Variant value;
  if (const auto arguments = Query<IRasterFunctionArguments>(source)) arguments->GetValue(name, &value);
  return value;
}

HRESULT ResolveTemplateArguments(IUnknown* arguments, IUnknown* source) {
  const Resolution resolution;
  if (!resolution.IsFirstOf(arguments, source)) return S_OK;
  return ForeachDatasetName(
      arguments, {.beforeOperate = [&](IUnknown* object) -> HRESULT {
        if (const auto variable = Query<IRasterFunctionVariable>(object)) {
          // Nested templates are variables, too. UpdateValue also resolves their arguments, so these are skipped here.
          const HRESULT result = variable->UpdateValue(source);
          // S_FALSE keeps the walk from going into the object; a failure ends the resolution.
          return Failed(result) ? result : S_FALSE;
        }
        // A dataset, a raster or a name has no variables that still need values.
        if (Query<IFunctionRasterDataset>(object) || Query<Raster>(object) || Query<IName>(object)) return S_FALSE;
        if (const auto values = Query<IRasterFunctionArguments>(object)) CopySliceRules(*values, source);
        return S_OK;
      }});
}

HRESULT RaiseFunctionType(IUnknown* arguments, std::int32_t& type) {
  return ForeachDatasetName(arguments, {.beforeOperate = [&](IUnknown* object) -> HRESULT {
                              const auto nested = Query<IRasterFunctionTemplate>(object);
                              if (!nested) return S_OK;
                              // Never lowers the type: with 1 given and nested templates of types
                              // 0 and 2, the result is 2.
                              type = std::max(type, CallGetter(nested, &IRasterFunctionTemplate::get_FunctionType));
                              return S_FALSE;  // does not search inside it
                            }});
}

String PublicVariableList(IUnknown* arguments) {
  const auto values = Query<IRasterFunctionArguments>(arguments);
  if (!values) return {};
  const ComPtr<IStringArray> names = CallGetter(values, &IRasterFunctionArguments::get_Names);
  String list;
  for (const String& name : ElementsOf(names)) {
    Variant value;
    values->GetValue(name.c_str(), &value);
    VARIANT_BOOL isPublic = VARIANT_FALSE;
    const auto variable = ObjectOf<IRasterFunctionVariable2>(value);
    if (variable && variable->get_IsPublic(&isPublic) == S_OK && isPublic) list += (list.empty() ? u"" : u",") + name;
  }
  // Public variables Raster and Scale give "__tans__(Raster,Scale)"; without public variables, the
  // text is empty.
  return list.empty() ? list : u"__tans__(" + list + u")";
}

HRESULT ApplyPublicVariableList(IStringArray* aliases, IUnknown* arguments) {
  const std::vector<String> texts = ElementsOf(aliases);
  // Only a single alias is taken as a list of variables; with none or several, nothing is marked.
  if (texts.size() != 1) return S_OK;
  const std::size_t open = texts[0].find(u'('), close = texts[0].find(u')');
  if (open == String::npos || close == String::npos || close < open) return S_OK;
  // For "f(Raster,Scale)", the parentheses are at 1 and 14, so 12 characters from 2 are split into
  // two names. The text before the parenthesis is ignored.
  const std::vector<String> names = Split(TextView(texts[0]).substr(open + 1, close - open - 1), u",");
  const auto values = Query<IRasterFunctionArguments>(arguments);
  if (!values) {  // a function whose raster has no name
    if (names.size() == 1 && StartsNoCase(names[0], u"Raster")) MakePublic(Variant(arguments));
    return S_OK;
  }
  for (const String& name : names) {
    Variant value;
    values->GetValue(name.c_str(), &value);
    // An argument that really has this name goes before the numbered rasters of the list.
    if (!IsEmpty(value)) MakePublic(value);
    else if (StartsNoCase(name, u"InRaster")) MakeInputPublic(*values, name);
  }
  return S_OK;
}

}  // namespace tovi
