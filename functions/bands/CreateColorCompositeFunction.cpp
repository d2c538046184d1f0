// Red, green and blue from three expressions over the input's bands: three band arithmetics, stacked.
#include "module/ObjectMap.h"
#include "platform/pelmora/binding/BandWords.h"
#include "platform/sondrel/RadarUtil.h"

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
  ARGUMENT(
      String, BandIndexesR, .need = Need::Always,
      .help =
          u"The band shown in red, or an expression of bands like \"B4 / B3\". B4 is the band of that name, or else "
          u"the fourth.")
  ARGUMENT(String, BandIndexesG, .need = Need::Always, .help = u"The band shown in green, or an expression of bands.")
  ARGUMENT(String, BandIndexesB, .need = Need::Always, .help = u"The band shown in blue, or an expression of bands.")
  ARGUMENT_ROW(toviColorCompositeMethod, Method, .fallback = toviCompositeByID, .choices = colorCompositeMethods,
               .resolves = false,
               .help =
                   u"Whether the expressions call bands by their names or by their numbers, B1, B2 and so on; missing: "
                   u"by names where B1 or B2 is one.")
};

using Args = FunctionArguments<ICreateColorCompositeFunctionArguments>;

// Who chooses no method means the bands' names, where they have such names.
BandWords::Reading ReadingOf(const BasicFunctionArguments& arguments) {
  if (!Args::Method.IsGiven(arguments)) return BandWords::Reading::AsMeant;
  return Args::Method(arguments) == toviCompositeByName ? BandWords::Reading::Names : BandWords::Reading::Places;
}

class CreateColorCompositeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    Input input;
    RETURN_IF_FAILED(binding.Open(Args::Raster, input));
    if (input.PixelType() > rstF64) return binding.Refuse(Args::Raster, E_COMPLEX_REFUSED);
    std::vector<String> expressions;
    for (const Argument<String>& channel : {Args::BandIndexesR, Args::BandIndexesG, Args::BandIndexesB})
      expressions.push_back(channel(binding));
    const BandWords words(binding, *input.raster, expressions, ReadingOf(binding));

    constexpr std::int32_t userDefined = 0;
    std::vector<Input> channels;
    bool arePlain = true;
    for (const Argument<String>& channel : {Args::BandIndexesR, Args::BandIndexesG, Args::BandIndexesB}) {
      const String& expression = expressions[channels.size()];
      // A band as it is keeps its name, its unit and its statistics.
      const std::int32_t band = words.Only(expression);
      arePlain = arePlain && band != noBand;
      const FunctionCall extraction{
          u"ExtractBandFunction",
          {{u"Raster", input}, {u"BandIDs", Variant(MakeLongArray(std::vector{std::max(band, 0)}))}}};
      const FunctionCall arithmetic{
          u"BandArithmeticFunction",
          {{u"Raster", input}, {u"BandIndexes", words.WithPlaces(expression)}, {u"Method", userDefined}}};
      RETURN_IF_FAILED(binding.OpenResult(channel, band != noBand ? extraction : arithmetic, channels.emplace_back()));
    }
    RETURN_IF_FAILED(
        binding.OpenResult(Args::Raster, {u"CompositeBandFunction", {{u"Rasters", channels}}}, m_composite));
    RETURN_IF_FAILED(binding.Describe(m_composite, {.numbers = Numbers::All, .pixelType = rstF32, .picksBands = true}));
    binding.MakeColours();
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
    .description = u"Calculates indexes for red, green and blue bands using the user-defined expressions.",
    .help = u"Shows three bands, or formulas of bands, as red, green and blue.",
    .takesAnyArguments = true,
    .withheld = withheld,
    .pixelType = rstF32,
};

const FunctionEntry<about, Args, CreateColorCompositeFunction> entry(
    {.clsid = "F32843DF-3D79-4108-BFF1-8F31524039B9"_guid, .documentVersion = 10});

}  // namespace
}  // namespace tovi
