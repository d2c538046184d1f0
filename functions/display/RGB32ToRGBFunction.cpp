// Unpacks the colours of U32 pixels into bands of bytes. A pixel whose alpha is 0 is NoData.
#include "functions/display/ColourPixels.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/PackedColours.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct IRGB32ToRGBFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "AE92B353-B8F9-4866-A06E-0B0F5A3D23EB"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster with one band, whose values pack a colour into 32 bits.")
  ARGUMENT(bool, UseAlpha, .help = u"Whether the output has opacity (alpha) as the fourth band.")
};

using Args = FunctionArguments<IRGB32ToRGBFunctionArguments>;

class RGB32ToRGBFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    // Packed colours cannot be averaged.
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input, {.resampling = rstNearest}));
    RETURN_IF_FAILED(binding.CheckBandCount(m_input, {1}));
    if (m_input.PixelType() != rstU32) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
    m_bands = Args::UseAlpha(binding) ? 4 : 3;
    constexpr const char16_t* multispectral = u"MS";
    for (std::int32_t band = 0; band < m_bands; ++band)
      binding.DefineBandProperty(band, c_name_DatasetTag, multispectral);
    binding.DeclareRedGreenBlue();
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity, .pixelType = rstU8, .bands = m_bands});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != m_bands) return S_FALSE;  // for hosts, this is no error
    if (out.Type() == rstS8 || !IsReal(out.Type())) return RefusePixels(/*argument=*/nullptr, out.Type());
    return MapBands<1>(m_input, request, out, Store::TruncateWrap, [](double packed) {
      const ColourEntry colour = UnpackColour(static_cast<std::uint32_t>(packed));
      return ValidIf(AlphaOf(colour) != 0, std::array{RedOf(colour), GreenOf(colour), BlueOf(colour), AlphaOf(colour)});
    });
  }

 private:
  Input m_input;
  std::int32_t m_bands = 3;
};

constexpr const char16_t* inputPropertiesNotPassedOn[] = {c_name_WavelengthMax, c_name_WavelengthMin};

constexpr FunctionClass about{
    .clsid = "EE26ADD9-F748-45CD-B0AE-795979090A79"_guid,
    .name = u"RGB32ToRGBFunction",
    .title = u"RGB32-To-RGB Conversion Function",
    .description = u"Performs Packed RGB32 to 3-band RGB conversion.",
    .help = u"Unpacks 32-bit colours into red, green and blue bands.",
    .acceptsRasterAsArguments = true,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .reads = Reads::StoredValues,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RGB32ToRGBFunction> entry({.clsid = "66DEF254-5A61-4A03-BEC0-9587A2183D89"_guid,
                                                            .firstDocumentVersion = 11});

}  // namespace
}  // namespace tovi
