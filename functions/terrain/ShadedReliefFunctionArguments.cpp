/*
 * Keeps the colours of a shaded relief consistent, whether they come from a setter, a catalog row
 * or JSON. The setters pass through ReplaceColours, which clears the earlier colours, so that the
 * object set last counts. Resolve and FromJSON therefore depend on the order of their calls: what
 * has to survive is stored after the step that clears it.
 */
#include "functions/terrain/ShadedReliefFunctionArguments.h"

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

HRESULT ShadedReliefFunctionArguments::get_Colormap(IRasterColormap** out) {
  return GuardOut(out, [&]() -> HRESULT {
    // Colormap may hold text as well as an object, because ReadColormap stores a value that is no
    // colormap object as it is.
    const Variant value = Colormap.IsGiven(*this) ? Colormap.Value(*this) : ColormapName.Value(*this);
    return value.vt == VT_BSTR || ObjectOf<IUnknown>(value) ? CopyToOut(ToColormap(value), out) : S_FALSE;
  });
}

HRESULT ShadedReliefFunctionArguments::ReplaceColours(const char16_t* name, const Variant& value) {
  // Without this, a ramp set earlier would still win over a new colormap, since ChooseColormap
  // asks for the ramp first.
  for (const char16_t* earlier : {Colormap.name, ColorRamp.name, ColormapFile.name}) Remove(earlier);
  return PutValue(name, value);
}

// Keeps the colours of the arguments if the file that the catalog row names cannot be read.
HRESULT ShadedReliefFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
  return Guard([&]() -> HRESULT {
    const String path = ColormapFileOfRow(*this, row);
    ComPtr<IRasterColormap> colormap;
    if (path.empty() || Failed(LoadColormap(path, colormap))) return S_OK;
    RETURN_IF_FAILED(put_Colormap(colormap));
    // Has to follow put_Colormap, which removes ColormapFile.
    return PutValue(ColormapFile, Variant(path));
  });
}

// Reads the colormap last, so that it replaces a ramp.
HRESULT ShadedReliefFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    for (const ArgumentRow& row : About().rows) {
      const bool isColours = View(row.name) == Colormap.name || View(row.name) == ColorRamp.name;
      if (!isColours) RETURN_IF_FAILED(UpdateFromJSON(row.name, json, mapper));
    }
    RETURN_IF_FAILED(ReadColorRamp(json));
    return ReadColormap(json);
  });
}

// A string contains the JSON of a ramp, or its name.
HRESULT ShadedReliefFunctionArguments::ReadColorRamp(IJSONObject* json) {
  String text;
  // If there is no text to parse, the member is read like the other arguments, but without the
  // mapper.
  if (!TryGet(json, ColorRamp, text) || text.empty() || text.starts_with(u'$'))  // a template's variable
    return UpdateFromJSON(ColorRamp, json, /*mapper=*/nullptr);
  Variant value;
  ComPtr<IColorRamp> ramp;
  RETURN_IF_FAILED(ReadMember(About().name, ColorRamp, Variant(text), /*mapper=*/nullptr, value));
  if (const HRESULT result = ToColorRamp(value, ramp); Failed(result))
    return ChainError(result, About().name, ColorRamp);
  return put_ColorRamp(ramp);
}

HRESULT ShadedReliefFunctionArguments::ReadColormap(IJSONObject* json) {
  Variant written, value;
  // Without a Colormap in the JSON, the ramp that was read before stays.
  if (!TryGet(json, Colormap, written)) return S_OK;
  RETURN_IF_FAILED(ReadMember(About().name, Colormap, written, /*mapper=*/nullptr, value));
  const auto colormap = ObjectOf<IRasterColormap>(value);
  return colormap ? put_Colormap(colormap) : PutValue(Colormap, value);
}

}  // namespace tovi
