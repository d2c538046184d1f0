/*
 * Loads function templates and builds datasets by applying them to a value. ApplyTemplate changes
 * only a copy of the function: it settles the pixel type, runs the caller's hook, updates the
 * variables, and then replaces slice references. The references come after the variables, so that
 * texts which arrive with the new values are replaced too. Only then is the value put under its
 * argument's name and the dataset made.
 */
#include "functions/collections/AppliedTemplate.h"

#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

// Replaces the slice references in the arguments of a template, also in variables and nested templates.
static HRESULT ResolveReferences(IUnknown* object, const SliceReferenceResolver& resolve, std::set<IUnknown*>& seen) {
  // COM gives an object the same IUnknown for all its interfaces, so an object that is reached in
  // two ways is still recognized and visited once.
  if (!object || !seen.insert(Query<IUnknown>(object).Get()).second) return S_OK;  // a template may contain itself
  // Tested before the variable, because one object can be both, as ApplyTemplate demands of its
  // function. Then its arguments are searched, not its value.
  if (const auto nested = Query<IRasterFunctionTemplate>(object)) {
    ComPtr<IUnknown> arguments;
    RETURN_IF_FAILED(nested->get_Arguments(&arguments));
    return ResolveReferences(arguments, resolve, seen);
  }
  if (const auto variable = Query<IRasterFunctionVariable>(object)) {
    Variant value;
    RETURN_IF_FAILED(variable->get_Value(&value));
    if (value.vt == VT_UNKNOWN) return ResolveReferences(value.punkVal, resolve, seen);
    if (value.vt != VT_BSTR) return S_OK;
    // S_OK means that the text was replaced. S_FALSE leaves the variable alone and, not being a
    // failure, lets the callers continue.
    const HRESULT resolved = resolve(value);
    return resolved == S_OK ? variable->put_Value(value) : resolved;
  }
  if (const auto list = Query<IArray>(object)) {
    const std::vector<ComPtr<IUnknown>> elements = ElementsOf(list.Get());
    for (std::size_t i = 0; i < elements.size(); ++i) {
      // The list holds objects, so a text is unwrapped here to be tested, and its replacement is
      // wrapped again before it is put back.
      Variant value = Dereference(Variant(elements[i]));
      const bool isText = value.vt == VT_BSTR;
      const HRESULT resolved = isText ? resolve(value) : ResolveReferences(elements[i], resolve, seen);
      RETURN_IF_FAILED(resolved);
      if (isText && resolved == S_OK)
        RETURN_IF_FAILED(list->put_Element(static_cast<std::int32_t>(i), AsObject(value).Get()));
    }
    return S_OK;
  }
  const auto arguments = Query<IRasterFunctionArguments>(object);
  if (!arguments) return S_OK;
  ComPtr<IStringArray> names;
  RETURN_IF_FAILED(arguments->get_Names(&names));
  for (const String& name : ElementsOf(names)) {
    Variant value;
    RETURN_IF_FAILED(arguments->GetValue(name.c_str(), &value));
    if (value.vt == VT_UNKNOWN) RETURN_IF_FAILED(ResolveReferences(value.punkVal, resolve, seen));
    if (value.vt != VT_BSTR) continue;
    const HRESULT resolved = resolve(value);
    RETURN_IF_FAILED(resolved);
    if (resolved == S_OK) RETURN_IF_FAILED(arguments->PutValue(name.c_str(), value));
  }
  return S_OK;
}

HRESULT LoadTemplate(TextView text, ComPtr<IRasterFunction>& out) {
  ComPtr<IRasterFunctionTemplate> loaded;
  const HRESULT result = LoadRasterFunction(text, loaded);
  out = loaded.Query<IRasterFunction>();
  return Failed(result) ? ChainError(result, {}, {}, FormatString(u"Failed to load raster function: [%s]", text))
                        : result;
}

HRESULT ReadTemplate(const Variant& value, ComPtr<IRasterFunction>& out) {
  // A text stays as it is and a JSON object is written as text, so that both go through
  // LoadTemplate. If there is no text, the result is the function in the value, if it holds one.
  String text(value.vt == VT_BSTR ? View(value.bstrVal) : TextView());
  if (const auto json = ObjectOf<IJSONObject>(value)) {
    BString written;
    RETURN_IF_FAILED(json->ToText(/*reserved=*/0, &written));
    text = written.Text();
  }
  out = ObjectOf<IRasterFunction>(value);
  return text.empty() ? S_OK : LoadTemplate(text, out);
}

HRESULT ApplyTemplate(const TemplateApplication& call, ComPtr<BasicRasterDataset>& out) {
  out = nullptr;
  if (!call.function) return S_FALSE;
  // Both interfaces are used below: the variable takes the new values, and the template goes to
  // the caller's hook.
  if (!Query<IRasterFunctionVariable>(call.function) || !Query<IRasterFunctionTemplate>(call.function)) {
    RasterLogMessage("RCF::ApplyFunction - must be raster function variable");
    return ChainError(E_FAIL, {}, {}, u"The function is not a template.");
  }
  ComPtr<IRasterFunction> copy;
  RETURN_IF_FAILED(CopyFunction(call.function, copy));
  const auto applied = copy.Query<IRasterFunctionTemplate>();
  if (!applied) return E_FAIL;
  rstPixelType pixelType = rstUnknown;
  copy->get_PixelType(&pixelType);
  // The template's own pixel type wins; the requested one only fills a gap.
  if (pixelType == rstUnknown) copy->put_PixelType(call.pixelType);
  if (call.prepareCopy) call.prepareCopy(*applied);
  if (call.arguments) RETURN_IF_FAILED(copy.Query<IRasterFunctionVariable>()->UpdateValue(call.arguments));
  if (call.resolveReference) {
    std::set<IUnknown*> seen;
    RETURN_IF_FAILED(ResolveReferences(copy, call.resolveReference, seen));
  }
  const auto arguments = Create<IRasterFunctionArguments>(CLSID_RasterFunctionTemplateArguments);
  if (!arguments) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(arguments->PutValue(call.argument, call.value));
  const HRESULT result = MakeFunctionDataset(copy, arguments, out);
  if (Failed(result)) RasterLogMessage("RCF::ApplyFunction - FRD->Init() failed");
  return result;
}

std::optional<std::int32_t> ParseSliceReference(TextView text) {
  text = Trim(text);
  // "@-1" gives -1, and " @2" gives 2 because spaces are trimmed first. "Year" gives nothing.
  return text.starts_with(u'@') ? std::optional(ToLong(text.substr(1))) : std::nullopt;
}

}  // namespace tovi
