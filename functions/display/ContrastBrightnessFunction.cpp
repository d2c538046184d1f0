// Changes the contrast and the brightness of 8-bit pixels; other pixel types are not changed.
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {
namespace {

struct IContrastBrightnessFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C00501C8-3CDA-4D36-80C0-0D66634221CE"_guid;
  ARGUMENT(IUnknown*, Raster, .widestIntegerType = rstU8, .help = u"An 8-bit image. Other pixel types are not changed.")
  ARGUMENT_SETTER_FIRST(
      double, ContrastOffset,
      .help = u"The change of contrast, in percent. 100 leaves only black and white, -100 only a middle grey.")
  ARGUMENT(double, BrightnessOffset,
           .help = u"The change of brightness, in percent of white. It is applied before the contrast.")
};

using Args = FunctionArguments<IContrastBrightnessFunctionArguments>;

constexpr double white = 255;

bool IsAdjusted(rstPixelType type) { return type == rstU8 || type == rstS8; }

// Maps the middle 127.5 to 128, so each value rises by 1 after rounding, even if contrast and brightness are 0.
double AdjustGrey(double grey, double contrast, double brightness) {
  const double t = 2 * white * brightness + 200 * grey;  // 200 times the brightened grey
  if (contrast >= 100) return t < 100 * white ? 0 : white;
  if (contrast >= 0) return ((white + 1) * (100 - contrast) + t - 100 * white) / (2 * (100 - contrast));
  if (contrast > -100) return ((t - 100 * white) * (contrast + 100) + (white + 1) * 10000) / 20000;
  return white * 0.5;
}

class ContrastBrightnessFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    const double contrast = Args::ContrastOffset(binding);
    const double brightness = Args::BrightnessOffset(binding);
    for (std::size_t grey = 0; grey < m_greys.size(); ++grey)
      m_greys[grey] =
          StoreValue<std::uint8_t>(AdjustGrey(static_cast<double>(grey), contrast, brightness), Store::RoundClamp);
    for (std::int32_t band = 0; band < m_input.BandCount(); ++band)
      m_isOpacity.push_back(IsOpacity(*m_input.raster, band));
    binding.KeepColours(m_input);
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != m_input.BandCount()) return S_FALSE;
    if (IsAdjusted(m_input.PixelType()) && !IsAdjusted(out.Type())) {
      const auto greys =
          PixelBlock::Create(out.Width(), out.Height(), out.Bands(), m_input.PixelType(), out.SeriesLength());
      RETURN_IF_FAILED(Read(request, *greys));
      return Convert(*greys, out);
    }
    RETURN_IF_FAILED(m_input.Read(request, out));
    if (!IsAdjusted(out.Type())) return S_OK;
    const std::uint8_t sign = out.Type() == rstS8 ? 0x80 : 0;  // flipping it adds or subtracts 128
    const std::int64_t series = out.SeriesLength(), count = out.Count() * series;
    for (std::int32_t band = 0; band < out.Bands(); ++band) {
      if (m_isOpacity[static_cast<std::size_t>(band)]) continue;
      std::uint8_t* const values = out.Pixels(band);
      const BitMask mask = out.Mask(band);
      const bool allValid = mask.AllValid();
      for (std::int64_t i = 0; i < count; ++i)
        if (allValid || mask.IsValid(series == 1 ? i : i / series)) values[i] = m_greys[values[i] ^ sign] ^ sign;
    }
    return S_OK;
  }

 private:
  Input m_input;
  std::vector<bool> m_isOpacity;            // per band; opacity is not changed
  std::array<std::uint8_t, 256> m_greys{};  // the result for each grey level
};

constexpr FunctionClass about{
    .clsid = "E5986C48-1F76-4914-BA6E-5EA65231D7DF"_guid,
    .name = u"ContrastBrightnessFunction",
    .title = u"Contrast And Brightness Function",
    .description = u"Adjusts the raster contrast and brightness.",
    .help = u"Changes contrast and brightness of an 8-bit image.",
    .firstDocumentVersion = 5,
};

const FunctionEntry<about, Args, ContrastBrightnessFunction> entry(
    {.clsid = "634CBD5D-BB9D-4372-A908-230FB8BA5355"_guid});

}  // namespace
}  // namespace tovi
