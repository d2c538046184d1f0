// Red, green and blue from three expressions over the input's bands: three band arithmetics, stacked.
#include "module/ObjectMap.h"
#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/pelmora/kernels/BandMatching.h"
#include "platform/sondrel/RadarUtil.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

// How the expressions refer to bands.
enum toviColorCompositeMethod : std::int32_t {
  toviCompositeByName = 0,
  toviCompositeByID = 1,  // B1, B2, …; other values too
};
constexpr Choice colorCompositeMethods[] = {{u"BandNames", toviCompositeByName}, {u"BandIDs", toviCompositeByID}};

struct ICreateColorCompositeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F1DBA2B9-C1A8-4214-8570-BE3C09B54A42"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, BandIndexesR, .need = Need::Always,
           .help = u"The band shown in red, or an expression of bands like \"B4 / B3\"; B1 is the first band.")
  ARGUMENT(String, BandIndexesG, .need = Need::Always, .help = u"The band shown in green, or an expression of bands.")
  ARGUMENT(String, BandIndexesB, .need = Need::Always, .help = u"The band shown in blue, or an expression of bands.")
  ARGUMENT_ROW(toviColorCompositeMethod, Method, .fallback = toviCompositeByID, .choices = colorCompositeMethods,
               .resolves = false,
               .help = u"Whether the expressions call bands by their names or by their numbers, B1, B2 and so on.")
};

using Args = FunctionArguments<ICreateColorCompositeFunctionArguments>;

bool IsOfWord(char16_t c) {
  return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c == u'_' || c > 0x7F;
}

// Whether the place lies between two characters of one word.
bool IsInsideWord(TextView text, std::size_t place) {
  return place > 0 && place < text.size() && IsOfWord(text[place - 1]) && IsOfWord(text[place]);
}

// The band with the longest name that stands there as a whole.
std::optional<std::size_t> BandNamedAt(TextView text, std::size_t place, const std::vector<String>& names) {
  std::optional<std::size_t> found;
  if (IsInsideWord(text, place)) return found;
  for (std::size_t band = 0; band < names.size(); ++band) {
    const String& name = names[band];
    if (name.empty() || !text.substr(place).starts_with(name) || IsInsideWord(text, place + name.size())) continue;
    if (!found || name.size() > names[*found].size()) found = band;
  }
  return found;
}

// In one pass, since a band may well be named like the identifier of another.
String ReplaceBandNames(TextView expression, const std::vector<String>& names) {
  String replaced;
  for (std::size_t place = 0; place < expression.size();) {
    if (const auto band = BandNamedAt(expression, place, names)) {
      replaced += FormatString(u"B%ld", *band + 1);
      place += names[*band].size();
    } else {
      replaced += expression[place++];
    }
  }
  return replaced;
}

// "B3" is the third band as it is, which keeps its name, its unit and its statistics.
std::optional<std::int32_t> PlainBand(TextView expression, std::int32_t bands) {
  const std::vector<String> words = Split(expression, u" ");
  double number = 0;
  if (words.size() != 1 || (words[0][0] != u'B' && words[0][0] != u'b')) return std::nullopt;
  if (!ParseNumber(TextView(words[0]).substr(1), number) || !(number >= 1 && number <= bands)) return std::nullopt;
  return number == std::trunc(number) ? std::optional(static_cast<std::int32_t>(number) - 1) : std::nullopt;
}

class CreateColorCompositeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    Input input;
    RETURN_IF_FAILED(binding.Open(Args::Raster, input));
    if (input.PixelType() > rstF64) return binding.Refuse(Args::Raster, E_COMPLEX_REFUSED);
    const bool byName = Args::Method(binding.arguments) == toviCompositeByName;

    constexpr std::int32_t userDefined = 0;
    std::vector<Input> channels;
    bool arePlain = true;
    for (const Argument<String>& channel : {Args::BandIndexesR, Args::BandIndexesG, Args::BandIndexesB}) {
      String expression = channel(binding.arguments);
      if (byName) expression = ReplaceBandNames(expression, OwnBandNames(*input.raster));
      const std::optional<std::int32_t> band = PlainBand(expression, input.BandCount());
      arePlain = arePlain && band;
      const FunctionCall extraction{
          u"ExtractBandFunction",
          {{u"Raster", input}, {u"BandIDs", Variant(MakeLongArray(std::vector{band.value_or(0)}))}}};
      const FunctionCall arithmetic{u"BandArithmeticFunction",
                                    {{u"Raster", input}, {u"BandIndexes", expression}, {u"Method", userDefined}}};
      RETURN_IF_FAILED(binding.OpenResult(channel, band ? extraction : arithmetic, channels.emplace_back()));
    }
    RETURN_IF_FAILED(
        binding.OpenResult(Args::Raster, {u"CompositeBandFunction", {{u"Rasters", channels}}}, m_composite));
    RETURN_IF_FAILED(binding.Describe(m_composite, {.numbers = Numbers::All, .pixelType = rstF32, .picksBands = true}));
    if (!arePlain) binding.ForgetKeyProperty(c_name_Unit);  // one for all bands
    if (FindNoCase(To<String>(input.raster->Property(c_name_SensorName)), u"SENTINEL-1") >= 0)
      RadarUtil::SetRadarNoDataValue(binding.info);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_composite.Read(request, out); }

 private:
  Input m_composite;
};

constexpr const char16_t* withheld[] = {u"BAND_COUNT"};

constexpr FunctionClass about{
    .clsid = "F293615F-594E-422F-90AE-9DFD1941CA5B"_guid,
    .name = u"CreateColorCompositeFunction",
    .title = u"Create Color Composite Function",
    .description = u"Calculates indexes for red, green and blue bands using the user-defined expressions.",
    .help = u"Shows three bands, or formulas of bands, as red, green and blue.",
    .make = MakeFunction<CreateColorCompositeFunction>,
    .withheld = withheld,
    .pixelType = rstF32,
};

const FunctionEntry<about, Args> entry({.clsid = "F32843DF-3D79-4108-BFF1-8F31524039B9"_guid, .documentVersion = 10});

}  // namespace
}  // namespace tovi
