#include "functions/display/ColormapFunctionArguments.h"

#include "platform/host/colour/RampJson.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {

// Returns the text of a JSON member; empty for other values, and for "$Name", which refers to a variable.
static String PlainText(IJSONObject* json, const char16_t* name) {
  String text;
  TryGet(json, name, text);
  return text.starts_with(u'$') ? String() : text;
}

void ColormapFunctionArguments::ClearColours() {
  for (const char16_t* name : {Colormap.name, ColormapName.name, ColormapFile.name, ColorRamp.name}) Remove(name);
}

bool ColormapFunctionArguments::HoldsVariable(const char16_t* name) const {
  ComPtr<IUnknown> stored;
  GetObject(name, &stored);
  return stored.Query<IRasterFunctionVariable>() != nullptr;
}

HRESULT ColormapFunctionArguments::get_ColormapName(BSTR* out) {
  return Guard([&]() -> HRESULT {
    const std::optional<String> name = ColormapName.IfGiven(*this);
    RETURN_IF_FAILED(CopyToOut(name.value_or(u"Gray"), out));
    return name ? S_OK : S_FALSE;
  });
}

// Uses the first argument that gives colours. A ramp in "Colormap" replaces "ColorRamp".
ComPtr<IRasterColormap> ColormapFunctionArguments::BuildColormap() const {
  const Variant given = Colormap.Value(*this);
  const bool holdsRamp = ObjectOf<IUnknown>(given) && !ObjectOf<IJSONArray>(given);
  if (auto colormap = holdsRamp ? nullptr : ToColormap(given)) return colormap;
  const String name = ColormapName(*this);
  if (auto colormap = ToColormap(Variant(name))) return colormap;
  ComPtr<IColorRamp> ramp;
  if (name.empty()) ToColorRamp(ColorRampName.Value(*this), ramp);
  if (!ramp) ToColorRamp(holdsRamp ? given : ColorRamp.Value(*this), ramp);
  return ToColormap(Variant(ramp));
}

// Creates the colours of each argument again, to compare them. Random colours differ each time, so none is found.
Variant ColormapFunctionArguments::NameOrRampOf(const ColourTable& colours) const {
  for (const TextView name :
       {TextView(Colormap), TextView(ColormapName), TextView(ColorRampName), TextView(ColorRamp)}) {
    const Variant source = Value(name);
    if (ObjectOf<IRasterColormap>(source) || ObjectOf<IJSONArray>(source)) continue;
    const bool isRamp = name == TextView(ColorRampName) || name == TextView(ColorRamp);
    ComPtr<IColorRamp> ramp;
    if (isRamp) ToColorRamp(source, ramp);
    const ComPtr<IRasterColormap> colormap = ToColormap(isRamp ? Variant(ramp) : source);
    if (colormap && ColourTable(*colormap).colours == colours.colours) return source;
  }
  return {};
}

HRESULT ColormapFunctionArguments::get_Colormap(IRasterColormap** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (const auto given = Colormap(*this)) return CopyToOut(given, out);
    const Variant source = Colormap.Value(*this);
    const ComPtr<IRasterColormap> colormap = BuildColormap();
    // Colours of a variable are not stored, since its value may change before the next Bind.
    const bool mayChange = HoldsVariable(Colormap) || HoldsVariable(ColormapName) || HoldsVariable(ColorRampName) ||
                           HoldsVariable(ColorRamp);
    if (!colormap || mayChange) return CopyToOut(colormap, out);
    RETURN_IF_FAILED(put_Colormap(colormap));
    // Stores the replaced value in the argument for names or for ramps.
    if (source.vt == VT_BSTR) RETURN_IF_FAILED(PutValue(ColormapName, source));
    else if (!ObjectOf<IJSONArray>(source) && !IsEmpty(source)) RETURN_IF_FAILED(PutValue(ColorRamp, source));
    return CopyToOut(colormap, out);
  });
}

HRESULT ColormapFunctionArguments::put_ColormapName(const char16_t* name) {
  ClearColours();
  return FunctionArguments::put_ColormapName(name);
}

HRESULT ColormapFunctionArguments::put_ColormapFile(const char16_t* path) {
  return Guard([&]() -> HRESULT {
    const String file(View(path));
    ComPtr<IRasterColormap> colormap;
    RETURN_IF_FAILED(LoadColormap(file, colormap));
    ClearColours();
    RETURN_IF_FAILED(put_Colormap(colormap));
    return PutValue(ColormapFile, Variant(file));
  });
}

HRESULT ColormapFunctionArguments::put_ColorRamp(IUnknown* ramp) {
  const Variant held(ramp);  // keeps the ramp alive, because ClearColours may release it
  ClearColours();
  return PutValue(ColorRamp, held);
}

// If the colormap file of an item cannot be read, the colours of the arguments are kept.
HRESULT ColormapFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
  return Guard([&] {
    const String path = ColormapFileOfRow(*this, row);
    if (!path.empty() && Failed(put_ColormapFile(path.c_str()))) PutValue(ColormapFile, Variant(path));
  });
}

// The order matters: a name removes the colours given before, a ramp removes name and file, a colormap removes nothing.
HRESULT ColormapFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(UpdateFromJSON(Raster, json, mapper));
    if (!PlainText(json, ColormapName).empty()) ClearColours();
    RETURN_IF_FAILED(UpdateFromJSON(ColormapName, json, mapper));
    RETURN_IF_FAILED(UpdateFromJSON(ColormapFile, json, mapper));
    RETURN_IF_FAILED(ReadColorRamp(json));
    return UpdateFromJSON(Colormap, json, mapper);
  });
}

// Reads the name of a ramp from either argument, or the ramp itself from "ColorRamp".
HRESULT ColormapFunctionArguments::ReadColorRamp(IJSONObject* json) {
  for (const char16_t* member : {ColorRampName.name, ColorRamp.name}) {
    String name;
    Variant written, value;
    if (TryGet(json, member, written))
      RETURN_IF_FAILED(ReadMember(About().name, *FindRow(member), written, /*mapper=*/nullptr, value));
    if (ObjectOf<IRasterFunctionVariable>(value) && View(member) == View(ColorRampName.name))
      return PutValue(member, value);
    if (!TryGet(json, member, name) || name.empty()) continue;
    if (name.starts_with(u'$')) return UpdateFromJSON(member, json, /*mapper=*/nullptr);
    ComPtr<IColorRamp> preset;
    return Succeeded(CreateRampByName(name, preset)) ? put_ColorRamp(preset) : S_OK;
  }
  ComPtr<IJSONObject> member;
  return TryGet(json, ColorRamp, member) ? ReadColorRampObject(json, member) : S_OK;
}

HRESULT ColormapFunctionArguments::ReadColorRampObject(IJSONObject* json, IJSONObject* member) {
  String type;
  if (!TryGet(member, u"type", type) || type.empty()) return ChainRampError(E_RAMP_TYPE);
  ComPtr<IColorRamp> ramp;
  if (EqualNoCase(type, u"RasterFunctionVariable")) {
    ComPtr<IUnknown> variable;
    ObjectFromJSON(member, u"RasterFunctionVariable", variable);
    if (const Variant value = Dereference(Variant(variable)); value.vt == VT_UNKNOWN) ToColorRamp(value, ramp);
    if (!ramp) return UpdateFromJSON(ColorRamp, json, /*mapper=*/nullptr);  // the variable may get a ramp later
  } else if (RampTypeOf(type) == RampType::Random) {
    return UpdateFromJSON(ColorRamp, json, /*mapper=*/nullptr);
  } else if (const HRESULT result = CreateRampFromJSON(member, ramp); Failed(result)) {
    return ChainError(result, About().name, ColorRamp);
  }
  return ramp ? put_ColorRamp(ramp) : S_OK;
}

}  // namespace tovi
