// Shaded relief: hue and saturation show the height, or come from an RGB raster, and the brightness is the hillshade.
// All of it is computed by other functions.
#include "functions/terrain/Elevation.h"
#include "functions/terrain/ShadedReliefFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/CommonChoices.h"

namespace tovi {
namespace {

using Args = ShadedReliefFunctionArguments;

// Values of ConversionType in ColorspaceConversionFunction.
constexpr std::int32_t rgbToHsv = 0, hsvToRgb = 1;

// Returns an argument for the hillshade function. It is empty if that function would refuse the number, and the
// function then uses its default.
NamedArgument NamedHillshadeArgument(const Argument<double>& argument, const BasicFunctionArguments& arguments) {
  // An Azimuth of 400 exceeds the limit of 360 and gives an empty Variant, while 360 itself is
  // passed on.
  const double number = argument(arguments);
  return {argument.name, number < argument.low || number > argument.high ? Variant() : Variant(number)};
}

// Forwards the settings under the names they have here, so these have to be names that
// HillshadeFunction knows. The numbers pass through NamedHillshadeArgument, and the enumerations
// are cast to plain 32-bit integers.
HRESULT OpenHillshade(const Binding& binding, const Input& elevation, Input& out) {
  return binding.OpenResult(Args::Raster,
                            {u"HillshadeFunction",
                             {{u"DEM", elevation},
                              NamedHillshadeArgument(Args::ZFactor, binding),
                              NamedHillshadeArgument(Args::Altitude, binding),
                              NamedHillshadeArgument(Args::Azimuth, binding),
                              NamedHillshadeArgument(Args::PSZFactor, binding),
                              NamedHillshadeArgument(Args::PSPower, binding),
                              {Args::HillshadeType, std::int32_t{Args::HillshadeType(binding)}},
                              {Args::SlopeType, std::int32_t{Args::SlopeType(binding)}},
                              {Args::RemoveEdgeEffect, Args::RemoveEdgeEffect(binding)}}},
                            out);
}

// A ramp takes precedence, and the colormap is asked for only if there is none. The result of
// get_Colormap is ignored, since a null `out` already shows that it gave no colours. An error of
// the ramp is reported only if the colormap yields nothing either.
HRESULT ChooseColormap(const Binding& binding, ComPtr<IRasterColormap>& out) {
  ComPtr<IColorRamp> ramp;
  const HRESULT found = binding.Typed<IColorRampSupportImpl>()->get_ColorRamp(&ramp);
  if (ramp) out = ToColormap(Variant(ramp));
  else binding.Typed<IShadedReliefFunctionArguments>()->get_Colormap(&out);
  if (out) return S_OK;
  if (found != S_FALSE) return binding.Refuse(Args::ColorRamp, E_INVALIDARG);  // S_FALSE: no ramp is given
  return binding.Refuse(Args::Colormap, E_INVALIDARG, u"The colours need a ColorRamp, a Colormap or an RGB raster.");
}

constexpr std::int32_t heightSteps = 256;  // one for each colour of a colormap

// Stretches the colormap from the lowest to the highest height.
HRESULT OpenColoursOfHeights(const Binding& binding, const Input& elevation, Input& out) {
  ComPtr<IRasterColormap> colormap;
  // Comes first, so that missing colours are refused before the heights are processed.
  RETURN_IF_FAILED(ChooseColormap(binding, colormap));
  // From here on, `out` is the result of one step and the input of the next: first the heights in
  // 256 steps, then the same with a colormap, at last RGB, which the conversion to hue and
  // saturation needs.
  RETURN_IF_FAILED(SpreadOverColours(binding, elevation, heightSteps, out));
  RETURN_IF_FAILED(
      binding.OpenResult(Args::Colormap, {u"ColormapFunction", {{u"Raster", out}, {u"Colormap", colormap}}}, out));
  return binding.OpenResult(Args::Colormap, {u"ColormapToRGBFunction", {{u"Raster", out}}}, out);
}

HRESULT ConvertColours(const Binding& binding, std::int32_t conversion, Input& picture) {
  return binding.OpenResult(picture.argument,
                            {u"ColorspaceConversionFunction", {{u"Raster", picture}, {u"ConversionType", conversion}}},
                            picture);
}

// Bind builds a chain of functions that ends in m_relief, and Read only reads from that, so this
// class computes no pixel itself.
class ShadedReliefFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    Input elevation, shade, colours;
    RETURN_IF_FAILED(binding.Open(Args::Raster, elevation, {.onlyFirstBand = true}));
    if (elevation.BandCount() < 1) return binding.Refuse(Args::Raster, E_INVALIDARG);
    RETURN_IF_FAILED(OpenHillshade(binding, elevation, shade));
    RETURN_IF_FAILED(binding.Open(Args::RGB, colours, {.isOptional = true}));
    // An RGB raster makes the ramp and the colormap irrelevant: they are not even looked at, so
    // their absence causes no error.
    if (!colours.raster) RETURN_IF_FAILED(OpenColoursOfHeights(binding, elevation, colours));
    RETURN_IF_FAILED(ConvertColours(binding, rgbToHsv, colours));

    // The third band of HSV, the brightness, is left out, and the hillshade takes its place. The
    // order of the bands matters, because the conversion back to RGB tells hue, saturation and
    // brightness apart by position.
    constexpr std::int32_t hueAndSaturation[] = {0, 1};
    const std::vector<ComPtr<Raster>> hsv{colours.raster->WithBands(hueAndSaturation), shade.raster};
    RETURN_IF_FAILED(binding.OpenResult(
        Args::Raster,
        {u"CompositeBandFunction", {{u"Rasters", hsv}, {u"CellsizeType", std::int32_t{toviCellsizeLargest}}}},
        m_relief));
    RETURN_IF_FAILED(ConvertColours(binding, hsvToRgb, m_relief));
    return binding.Describe(m_relief, {.values = ResultValues::AllFromInput});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_relief.Read(request, out); }

 private:
  Input m_relief;
};

constexpr FunctionClass about{
    .clsid = "ECB818C5-BC4E-4359-B40A-D2EF9E6717C2"_guid,
    .name = u"ShadedReliefFunction",
    .description = u"Generates a shaded relief from an elevation model and color ramp.",
    .help = u"Shaded relief: a hillshade in elevation colours, from a DEM.",
    .inputPropertiesNotPassedOn = bandDescriptions,
    .pixelType = rstU8,
};

// The ID in the braces belongs to the class of the arguments, the one in `about` to the function.
const FunctionEntry<about, Args, ShadedReliefFunction> entry({.clsid = "C0C4F4DB-7F2A-4050-A1E2-89CD7868C43A"_guid});

}  // namespace
}  // namespace tovi
