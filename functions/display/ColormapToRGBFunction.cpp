// Replaces each value by its colour in the raster's colormap, as three bands. Without a colormap, all three are equal.
#include "functions/display/ColourPixels.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct IColormapToRGBFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "EF37B122-FF7B-4729-8375-D1F00E6CE3B3"_guid;
  ARGUMENT(IUnknown*, Raster, .widestIntegerType = rstS32, .help = u"A raster with one band and a colormap.")
  ARGUMENT(bool, UnmappedAsRandomColor, .storesBooleanAsShort = true,
           .help = u"Whether values beyond the colormap repeat its colours. Otherwise, they become NoData.")
};

using Args = FunctionArguments<IColormapToRGBFunctionArguments>;

// Returns the 32 bits of a pixel as a signed number, also for U32.
std::int32_t SignedBits(double value) { return static_cast<std::int32_t>(static_cast<std::int64_t>(value)); }

class ColormapToRGBFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(binding.CheckBandCount(m_input, {1}));
    m_repeatsColours = Args::UnmappedAsRandomColor(binding);
    m_table = ColoursOf(m_input);
    // Codes are whole numbers, even if the pixel type is floating-point.
    if (m_table && IsFloating(m_input.PixelType())) m_input.raster->view.pixelType = rstS32;
    binding.DeclareRedGreenBlue();
    return binding.Describe(
        m_input,
        {.values = ResultValues::NewQuantity, .cells = Cells::OfReaderOnAnyMap, .pixelType = rstU8, .bands = 3});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != 3) return S_FALSE;
    if (!IsInteger(m_input.PixelType())) return RefusePixels(m_input.argument, m_input.PixelType());
    if (!m_table) return CopyToThreeBands(request, out);
    const ColourTable& table = *m_table;
    if (!m_repeatsColours) return MapToColours(request, out, [&](std::int32_t value) { return table.At(value); });
    const bool isUnsigned = m_input.PixelType() == rstU32;
    return MapToColours(request, out, [&](std::int32_t value) {
      if (const ColourEntry colour = table.At(value); colour != noColour) return colour;
      const std::int64_t offset = std::int64_t{value} - table.first;
      return table.RepeatedColour(isUnsigned ? static_cast<std::uint32_t>(offset) : offset);
    });
  }

 private:
  // Narrower integer types keep the low bits.
  HRESULT CopyToThreeBands(const Request& request, PixelBlock& out) const {
    return MapBands<1>(m_input, request, out, Store::TruncateWrap, [wraps = IsInteger(out.Type())](double value) {
      const double grey = wraps ? SignedBits(value) : value;
      return std::array{grey, grey, grey};
    });
  }

  template <class LookUp>
  HRESULT MapToColours(const Request& request, PixelBlock& out, const LookUp& lookUp) const {
    return MapBands<1>(m_input, request, out, Store::TruncateWrap, [&](double value) {
      const ColourEntry colour = lookUp(SignedBits(value));
      return ValidIf(colour != noColour, std::array{RedOf(colour), GreenOf(colour), BlueOf(colour)});
    });
  }

  Input m_input;
  std::optional<ColourTable> m_table;
  bool m_repeatsColours = false;
};

constexpr const char16_t* inputPropertiesNotPassedOn[] = {c_name_BandProperties, c_name_WavelengthMin,
                                                          c_name_WavelengthMax, c_name_DatasetTag};
// Hosts expect exactly these names, although the first band is red.
constexpr ConstantKeyProperty bandColours[] = {
    {u"Band_1", c_band_Blue}, {u"Band_2", c_band_Green}, {u"Band_3", c_band_Red}};

constexpr FunctionClass about{
    .clsid = "6A8D5AAE-8C8E-4B67-89B2-25E1E393557F"_guid,
    .name = u"ColormapToRGBFunction",
    .description = u"Converts a single-band raster with a color map, to a three-band (red, green, and blue) raster.",
    .help = u"Converts a raster with a colour table to red, green and blue bands.",
    .acceptsRasterAsArguments = true,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .dataTypeProperty = c_value_Processed,
    .keyProperties = bandColours,
};

const FunctionEntry<about, Args, ColormapToRGBFunction> entry({.clsid = "853D2265-99B5-4C61-8D13-C7FF1CC2B09F"_guid,
                                                               .supportsErrorInfo = false,
                                                               .firstDocumentVersion = 10});

}  // namespace
}  // namespace tovi
