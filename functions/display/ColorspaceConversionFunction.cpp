// Converts between red, green and blue, and hue, saturation and value (Smith, "Color Gamut Transform Pairs", 1978).
// The circle of hues has 240 units: red at 0 and 240, green at 80, blue at 160. Saturation runs from 0 to 255.
#include "functions/display/ColourPixels.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

enum toviConversionType : std::int32_t { toviRGBToHSV = 0, toviHSVToRGB = 1 };
constexpr Choice conversionTypes[] = {{u"RGBToHSV", toviRGBToHSV}, {u"HSVToRGB", toviHSVToRGB}};

struct IColorspaceConversionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "30A52A27-CC15-4185-BFF7-58C7B3C99195"_guid;
  ARGUMENT(IUnknown*, Raster, .widestIntegerType = rstU8,
           .help =
               u"An image with three bands: red, green and blue, or hue, saturation and value. Hue ranges from 0 to "
               u"240, saturation and value to 255. RGB values that are not bytes are assumed to have 12 bits, from 0 "
               u"to 4095; Stretch converts them to bytes.")
  ARGUMENT(toviConversionType, ConversionType, .choices = conversionTypes, .codeIfAbsent = S_OK,
           .help = u"The direction of the conversion.")
};

using Args = FunctionArguments<IColorspaceConversionFunctionArguments>;
using Triple = std::array<double, 3>;

constexpr double unitsOfSextant = 40, sextantsOfUnit = 1 / unitsOfSextant;  // a sextant is a sixth of the circle
constexpr double fullSaturation = 255;

// `Difference` is the type in which pixel values are subtracted. The hue is 0 for grey, and 240 for pure red.
template <class Difference>
Triple ConvertRGBToHSV(double red, double green, double blue, double valueFactor) {
  const double lower = red < green ? red : green, minimum = lower < blue ? lower : blue;
  const double higher = red > green ? red : green, maximum = higher > blue ? higher : blue;
  const double range = static_cast<Difference>(maximum - minimum);
  // The hue is measured from the colour opposite to the weakest primary: cyan, magenta or yellow.
  const double opposite = red == minimum ? 3 : green == minimum ? 5 : 1;
  const double difference = static_cast<Difference>(red == minimum     ? green - blue
                                                    : green == minimum ? blue - red
                                                                       : red - green);
  const double hue = (opposite - difference / range) * unitsOfSextant, saturation = range * fullSaturation / maximum;
  const bool isGrey = !(maximum > minimum);
  return {isGrey ? 0 : hue, isGrey ? 0 : saturation, maximum * valueFactor + 0.0};  // adding 0 turns -0 into 0
}

// Hues may exceed the full circle by one sextant, so that every byte is valid.
bool IsHue(double hue) {
  const double sextants = hue * sextantsOfUnit;
  return (sextants >= 0) & (sextants < 7);
}

Triple ConvertHSVToRGB(double hue, double saturation, double value) {
  const double x = IsHue(hue) ? hue * sextantsOfUnit : 0, sextant = std::floor(x);
  const auto isEither = [sextant](double a, double b) { return (sextant == a) | (sextant == b); };
  const bool isOdd = isEither(1, 3) | (sextant == 5);
  const double fraction = isOdd ? x - sextant : (sextant + 1) - x, share = saturation * (1 / fullSaturation);
  const double minimum = (1 - share) * value, middle = (1 - share * fraction) * value;
  const double red = isEither(2, 3) ? minimum : isEither(1, 4) ? middle : value;
  const double green = isEither(4, 5) ? minimum : isEither(1, 2) ? value : middle;
  const double blue = isEither(3, 4) ? value : isEither(2, 5) ? middle : minimum;
  return {red + 0.0, green + 0.0, blue + 0.0};  // without -0
}

// Whether every valid pixel is grey or has a valid hue.
bool AllHaveHues(const PixelBlock& hsv) {
  if (hsv.Type() == rstU8) return true;
  bool all = true;
  VisitPixelType(hsv.Type(), [&](auto tag) {
    const auto *const hues = hsv.Pixels<decltype(tag)>(0), *const saturations = hsv.Pixels<decltype(tag)>(1);
    for (std::int64_t i = 0; all && i < hsv.Count(); ++i)
      all = IsHue(hues[i]) || saturations[i] == 0 ||
            !(hsv.Mask(0).IsValid(i) && hsv.Mask(1).IsValid(i) && hsv.Mask(2).IsValid(i));
  });
  return all;
}

bool IsSupported(rstPixelType type) { return IsReal(type) && type >= rstU8 && type != rstS8; }

class ColorspaceConversionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(binding.CheckBandCount(m_input, {3}));
    m_conversion = Args::ConversionType(binding);
    if (m_conversion != toviRGBToHSV && m_conversion != toviHSVToRGB)
      return binding.Refuse(Args::ConversionType, E_INVALIDARG);
    // If a host sets "Resampling", an image with a geodata transform is resampled before the conversion.
    const bool isResampledFirst =
        binding.arguments.Get<std::int32_t>(u"Resampling") != 0 && MovesPixels(m_input.raster->view.transform);
    // Hues are circular: the mean of the reds 1 and 239 would be cyan. Red, green and blue can be averaged.
    const bool makesRGB = m_conversion == toviHSVToRGB;
    if (makesRGB) binding.DeclareRedGreenBlue();
    return binding.Describe(m_input, {.values = makesRGB ? ResultValues::NewQuantity : ResultValues::Codes,
                                      .cells = isResampledFirst ? Cells::OfReaderOnAnyMap : Cells::OfReader,
                                      .pixelType = rstU8});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != 3) return S_FALSE;
    if (!IsSupported(m_input.PixelType())) return RefusePixels(m_input.argument, m_input.PixelType());
    if (!IsSupported(out.Type())) return RefusePixels(/*argument=*/nullptr, out.Type());
    if (m_conversion == toviHSVToRGB) return ToRGB(request, out);
    return m_input.PixelType() == rstF32 ? ToHSV<float>(request, out) : ToHSV<double>(request, out);
  }

 private:
  template <class Difference>
  HRESULT ToHSV(const Request& request, PixelBlock& out) const {
    const double factor = m_input.PixelType() == rstU8 ? 1 : 255.0 / 4095;  // from 12 bits, also for wider types
    return MapBands<3>(m_input, request, out, Store::HalfTruncateWrap.Within({0, 255}),
                       [factor](double red, double green, double blue) {
                         return ConvertRGBToHSV<Difference>(red, green, blue, factor);
                       });
  }

  HRESULT ToRGB(const Request& request, PixelBlock& out) const {
    ComPtr<PixelBlock> hsv;
    RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, /*bands=*/3, m_input.PixelType(), hsv));
    if (!AllHaveHues(*hsv))
      return ChainError(E_FAIL, {}, m_input.argument, u"Hues must be at least 0 and less than 280.");
    return MapBands<3>(*hsv, request, out, Store::HalfTruncateWrap, [](double hue, double saturation, double value) {
      return ConvertHSVToRGB(hue, saturation, value);
    });
  }

  Input m_input;
  toviConversionType m_conversion = toviRGBToHSV;
};

constexpr FunctionClass about{
    .clsid = "13B16685-CA39-478E-9B4C-02F12A73552E"_guid,
    .name = u"ColorspaceConversionFunction",
    .title = u"Color Model Conversion Function",
    .description = u"Converts between color models, for example RGB to HSV.",
    .help = u"Converts colours from RGB to HSV (hue, saturation, value), or back.",
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, ColorspaceConversionFunction> entry(
    {.clsid = "069B72CD-D41C-4C1F-8784-76609830AB8A"_guid});

}  // namespace
}  // namespace tovi
