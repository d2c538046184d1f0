// Computes red, green and blue from three expressions over the input's bands, and stacks the results.
#include "module/ObjectMap.h"
#include "platform/radar/RadarUtil.h"
#include "platform/toolkit/binding/AssumedBands.h"

namespace tovi {
namespace {

// How the expressions refer to bands.
enum toviColorCompositeMethod : std::int32_t {
  toviCompositeByName = 0,
  toviCompositeByID = 1,  // B1, B2, …; also for any other value
};
constexpr Choice colorCompositeMethods[] = {{u"BandNames", toviCompositeByName}, {u"BandIDs", toviCompositeByID}};

struct ICreateColorCompositeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F1DBA2B9-C1A8-4214-8570-BE3C09B54A42"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, BandIndexesR, .need = Need::Always,
           .help = u"The red band: a band like B4, which is the fourth one, or an expression like \"B4 / B3\".")
  ARGUMENT(String, BandIndexesG, .need = Need::Always, .help = u"The green band, or an expression.")
  ARGUMENT(String, BandIndexesB, .need = Need::Always, .help = u"The blue band, or an expression.")
  ARGUMENT_WITHOUT_ACCESSORS(toviColorCompositeMethod, Method, .fallback = toviCompositeByID,
                             .choices = colorCompositeMethods, .acceptsCatalogFields = false,
                             .help = u"Whether B1, B2 and so on are names of bands, or numbers of bands.")
};

using Args = FunctionArguments<ICreateColorCompositeFunctionArguments>;

// Whether this position is within a word or a number.
bool IsInside(TextView text, std::size_t index) {
  const auto isOfWord = [](char16_t c) { return IsDigit(c) || LowerCase(c) != UpperCase(c) || c == u'_'; };
  return index > 0 && index < text.size() && isOfWord(text[index - 1]) && isOfWord(text[index]);
}

// Replaces the names of bands in the expression by B001, B002 and so on, which are always read as band numbers. If
// several names match, the longest one counts. Names that are numbers are not replaced.
String WithBandNumbers(const Raster& raster, TextView expression) {
  const std::vector<String> names = NamesOfBands(raster);
  String written;
  for (std::size_t at = 0; at < expression.size();) {
    std::size_t length = 0;
    String piece(1, expression[at]);
    for (std::size_t i = 0; i < names.size(); ++i) {
      const String& name = names[i];
      double number = 0;
      if (name.size() <= length || !expression.substr(at).starts_with(name) || ParseNumber(name, number) ||
          IsInside(expression, at) || IsInside(expression, at + name.size()))
        continue;
      length = name.size();
      piece = FormatString(u"B%03d", static_cast<std::int32_t>(i) + 1);
    }
    written += piece;
    at += std::max<std::size_t>(length, 1);
  }
  return written;
}

class CreateColorCompositeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    Input input;
    RETURN_IF_FAILED(binding.Open(Args::Raster, input));
    if (input.PixelType() > rstF64) return binding.Refuse(Args::Raster, E_COMPLEX_REFUSED);
    constexpr std::int32_t userDefined = 0;  // value of the band arithmetic function's Method
    const bool haveNames = Args::Method(binding) == toviCompositeByName;
    std::vector<Input> channels;
    bool areSingleBands = true;
    for (const Argument<String>& channel : {Args::BandIndexesR, Args::BandIndexesG, Args::BandIndexesB}) {
      const String written = channel(binding),
                   expression = haveNames ? WithBandNumbers(*input.raster, written) : written;
      // A band without arithmetic keeps its name, its unit and its statistics.
      const std::int32_t band = BandOfWord(*input.raster, Trim(expression));
      areSingleBands = areSingleBands && band != noBand;
      if (band != noBand) WarnIfNameOfOtherBand(binding, *input.raster, Trim(expression));
      const FunctionCall call =
          band != noBand ? FunctionCall{u"ExtractBandFunction",
                                        {{u"Raster", input}, {u"BandIDs", Variant(MakeLongArray(std::vector{band}))}}}
                         : FunctionCall{u"BandArithmeticFunction",
                                        {{u"Raster", input}, {u"BandIndexes", expression}, {u"Method", userDefined}}};
      RETURN_IF_FAILED(binding.OpenResult(channel, call, channels.emplace_back()));
    }
    RETURN_IF_FAILED(
        binding.OpenResult(Args::Raster, {u"CompositeBandFunction", {{u"Rasters", channels}}}, m_composite));
    RETURN_IF_FAILED(binding.Describe(
        m_composite, {.values = ResultValues::AllFromInput, .pixelType = rstF32, .onlyRequestedBands = true}));
    binding.DeclareRedGreenBlue();
    if (!areSingleBands) binding.ForgetKeyProperty(c_name_Unit);  // because there is only one unit for all bands
    if (FindNoCase(To<String>(input.raster->Property(c_name_SensorName)), u"SENTINEL-1") >= 0)
      RadarUtil::SetRadarNoDataValue(binding.info);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_composite.Read(request, out); }

 private:
  Input m_composite;
};

constexpr const char16_t* inputPropertiesNotPassedOn[] = {u"BAND_COUNT"};

constexpr FunctionClass about{
    .clsid = "F293615F-594E-422F-90AE-9DFD1941CA5B"_guid,
    .name = u"CreateColorCompositeFunction",
    .description = u"Calculates indexes for red, green and blue bands using the user-defined expressions.",
    .help = u"Colour composite: shows three bands, or formulas of bands, as RGB.",
    .acceptsRasterAsArguments = true,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .pixelType = rstF32,
};

const FunctionEntry<about, Args, CreateColorCompositeFunction> entry(
    {.clsid = "F32843DF-3D79-4108-BFF1-8F31524039B9"_guid, .firstDocumentVersion = 10});

}  // namespace
}  // namespace tovi
