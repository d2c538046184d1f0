#include "platform/toolkit/binding/ColourArguments.h"

#include "platform/host/colour/RampJson.h"
#include "platform/toolkit/arguments/Resolving.h"
#include "platform/toolkit/inputs/InputSample.h"

namespace tovi {

HRESULT ToColorRamp(const VARIANT& value, ComPtr<IColorRamp>& out) {
  out = ObjectOf<IColorRamp>(value);
  if (out) return S_OK;
  if (const auto json = ObjectOf<IJSONObject>(value)) return CreateRampFromJSON(json, out);
  if (value.vt == VT_BSTR && !View(value.bstrVal).empty()) return CreateRampByName(View(value.bstrVal), out);
  return ObjectOf<IUnknown>(value) ? E_NOINTERFACE : S_FALSE;
}

HRESULT GetColorRamp(const BasicFunctionArguments& arguments, IColorRamp** out) {
  return GuardOut(out, [&] {
    ComPtr<IColorRamp> ramp;
    HRESULT result = ToColorRamp(IColorRampSupportImpl::ColorRamp.Value(arguments), ramp);
    if (result == S_FALSE) result = ToColorRamp(arguments.Value(u"ColorRampName"), ramp);
    CopyToOut(ramp, out);
    return result;
  });
}

ComPtr<IRasterColormap> ToColormap(const VARIANT& value) {
  ComPtr<IRasterColormap> colormap = ObjectOf<IRasterColormap>(value);
  if (colormap || ToRasterColormap(ObjectOf<IJSONArray>(value), colormap) == S_OK) return colormap;
  std::vector<ColourEntry> colours;
  if (value.vt == VT_BSTR && !View(value.bstrVal).empty()) colours = NamedColours(View(value.bstrVal));
  else if (ComPtr<IColorRamp> ramp; ToColorRamp(value, ramp) == S_OK) colours = SampleRamp(*ramp);
  return colours.empty() ? nullptr : MakeColormap(std::move(colours));
}

HRESULT SpreadOverColours(const Binding& binding, const Input& values, std::size_t colours, Input& out,
                          const ComPtr<IRasterStatistics>& range) {
  constexpr std::int32_t minimumMaximumStretch = 5;  // StretchType of StretchFunction
  ComPtr<IRasterStatistics> shown = range;
  std::optional<PixelRange> scale = DeclaredBlackToWhite(*values.raster, /*band=*/0);
  // A function that declares the display range 0 to 255 may also declare a smaller range of possible results, as
  // statistics with the skip factor 0.
  if (BandStatistics possible;
      scale == QueryMinMax(rstU8) && GetStoredStatistics(*values.raster, 0, possible) && possible.skipFactorX == 0)
    scale = PixelRange{possible.minimum, possible.maximum};
  if (scale && !shown) shown = MakeStatistics({.isValid = true, .minimum = scale->low, .maximum = scale->high});
  return binding.OpenResult(values.argument,
                            {u"StretchFunction",
                             {{u"Raster", values},
                              {u"StretchType", minimumMaximumStretch},
                              {u"Max", static_cast<double>(colours) - 1},
                              {u"Min", 0.0},
                              {u"Statistics", shown}},
                             rstU8},
                            out);
}

String ColormapFileOfRow(IRasterFunctionArguments& arguments, IRow* row) {
  const Variant field = ReferredField(arguments, u"ColormapFile", row);
  return field.vt == VT_BSTR ? String(View(field.bstrVal)) : String();
}

}  // namespace tovi
