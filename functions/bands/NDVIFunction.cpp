// The normalized difference vegetation index, (infrared - red) / (infrared + red) (Rouse et al. 1974).
#include "functions/bands/NDVIFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/binding/AssumedBands.h"
#include "platform/pelmora/binding/BandDescriptions.h"
#include "platform/pelmora/binding/PackedValues.h"
#include "platform/pelmora/loops/Maps.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

using Args = FunctionArguments<INDVIFunctionArguments3>;

struct BandPair {
  std::int32_t visible = noBand, infrared = noBand;
};

// Where sensors with so many bands usually have red and near infrared.
BandPair UsualBands(std::int32_t count) {
  if (count == 4) return {2, 3};
  return count >= 7 ? BandPair{3, 4} : BandPair{0, 1};
}

// A raster that names its own bands overrules the arguments, which keep the indices for a saved chain.
BandPair GivenBands(const Binding& binding, const Raster& raster) {
  const auto typed = binding.Typed<INDVIFunctionArguments3>();
  std::int32_t index = noBand;
  if (const Variant value = raster.Property(c_name_InfraredBandID); !IsEmpty(value) && To(value, index))
    typed->put_InfraredBandID(index);
  if (const Variant value = raster.Property(c_name_VisibleBandID); !IsEmpty(value) && To(value, index))
    typed->put_VisibleBandID(index);
  return {Args::VisibleBandID(binding.arguments), Args::InfraredBandID(binding.arguments)};
}

// What is looked for before the given indices count.
BandQuery AskedBands(const BasicFunctionArguments& arguments) {
  BandQuery query{.tolerance = Args::WavelengthMatchTolerance(arguments), .action = Args::MissingBandAction(arguments)};
  const String visibleName = Args::VisibleBandName(arguments), infraredName = Args::InfraredBandName(arguments);
  if (!visibleName.empty() && !infraredName.empty()) query.names = {visibleName, infraredName};
  // Documents hold the default, -1, for a wavelength that nobody chose.
  const double visible = Args::VisibleBandWavelength(arguments), infrared = Args::InfraredBandWavelength(arguments);
  if (visible > 0 && infrared > 0) query.wavelengths = {visible, infrared};
  return query;
}

HRESULT FindAskedBands(const Binding& binding, const Raster& raster, const BandQuery& query, BandPair& out) {
  std::vector<std::int32_t> found;
  const HRESULT result = ComputeBandIndexes(raster, query, found);
  if (Succeeded(result)) {
    out = {found[0], found[1]};
    const bool areFound = out.visible != noBand && out.infrared != noBand;
    return areFound ? CheckFoundBands(binding, Args::InfraredBandWavelength, raster, query, found) : S_OK;
  }
  const bool visibleIsFound = found[0] != noBand;
  if (query.names.empty())
    return binding.Refuse(visibleIsFound ? Args::InfraredBandWavelength : Args::VisibleBandWavelength, result);
  return binding.Refuse(visibleIsFound ? Args::InfraredBandName : Args::VisibleBandName, result);
}

// Those that are not given: what is nearest to red and near infrared light, else where images with so many bands
// usually have them.
HRESULT AssumeUsualBands(const Binding& binding, const Input& image, BandPair& out) {
  const Raster& raster = *image.raster;
  std::vector<std::int32_t> nearest;
  RETURN_IF_FAILED(
      ComputeBandIndexes(raster, {.wavelengths = {c_WavelengthMid_Red, c_WavelengthMid_Infrared}}, nearest));
  if (nearest[0] != noBand && nearest[0] == nearest[1])
    return binding.Refuse(Args::InfraredBandID, E_BAND_MISSING, u"No two bands see red and near infrared light.");
  const BandPair assumed = nearest[0] == noBand ? UsualBands(raster.BandCount()) : BandPair{nearest[0], nearest[1]};
  std::vector<std::int32_t> bands;
  std::vector<String> light;
  const auto assume = [&](std::int32_t band, const char16_t* kind, std::int32_t& missing) {
    if (missing != noBand) return;
    bands.push_back(missing = band);
    light.emplace_back(kind);
  };
  assume(assumed.visible, c_band_Red, out.visible);
  assume(assumed.infrared, c_band_NearInfrared, out.infrared);
  return AssumeBands(binding, image, bands, light,
                     u"VisibleBandID and InfraredBandID, which count from 0, choose others.");
}

HRESULT SelectBands(const Binding& binding, const Input& image, BandPair& out) {
  const Raster& raster = *image.raster;
  const std::int32_t count = raster.BandCount();
  if (count < 2)
    return binding.Refuse(Args::InfraredBandID, E_BAND_INDEX,
                          u"The image has one band, but the index needs red and near infrared light. The function "
                          u"CompositeBand joins the bands of several files.");
  BandPair given;
  if (binding.Typed<INDVIFunctionArguments3>()) {  // a bare raster has no arguments
    given = GivenBands(binding, raster);
    if (const BandQuery query = AskedBands(binding.arguments); !query.names.empty() || !query.wavelengths.empty())
      RETURN_IF_FAILED(FindAskedBands(binding, raster, query, out));
  }
  if (out.visible != noBand && out.infrared != noBand) return S_OK;

  out = given;
  const auto exists = [&](std::int32_t band) { return band >= 0 && band < count; };
  if (exists(out.visible) && exists(out.infrared) && out.visible != out.infrared) return S_OK;
  const bool lacksOne = out.visible == noBand || out.infrared == noBand;
  if (lacksOne && Args::MissingBandAction(binding.arguments) == toviMissingBandFail)
    return binding.Refuse(out.visible == noBand ? Args::VisibleBandID : Args::InfraredBandID, E_BAND_MISSING);
  if (const std::vector<std::int32_t> known = FindBands(raster, {c_band_Red, c_band_NearInfrared}); !known.empty()) {
    if (!lacksOne)
      binding.Warn(u"VisibleBandID and InfraredBandID are no two bands of the image. Its own red and infrared count.");
    if (!lacksOne || out.visible == noBand) out.visible = known[0];
    if (!lacksOne || out.infrared == noBand) out.infrared = known[1];
  } else if (lacksOne) {
    RETURN_IF_FAILED(AssumeUsualBands(binding, image, out));
  }
  if (lacksOne && out.visible == out.infrared)
    return binding.Refuse(given.visible == noBand ? Args::VisibleBandID : Args::InfraredBandID, E_BAND_MISSING,
                          u"The other band that is given is the only one that may be it.");
  if (!exists(out.visible)) return binding.Refuse(Args::VisibleBandID, E_BAND_INDEX, NoSuchBand(out.visible, count, 0));
  return exists(out.infrared) ? S_OK
                              : binding.Refuse(Args::InfraredBandID, E_BAND_INDEX, NoSuchBand(out.infrared, count, 0));
}

class NDVIFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    BandPair bands;
    RETURN_IF_FAILED(SelectBands(binding, m_input, bands));
    m_input.raster = m_input.raster->WithBands(std::array{bands.visible, bands.infrared});
    RETURN_IF_FAILED(Unpack(binding, Formula::OfQuotients, 1, m_input));
    m_isScientific = Args::ScientificOutput(binding.arguments);
    for (const char16_t* const name : {c_name_DataType, c_name_ParentRasterType}) binding.ForgetKeyProperty(name);
    return binding.Describe(m_input,
                            {.numbers = Numbers::Measured, .pixelType = m_isScientific ? rstF32 : rstU8, .bands = 1});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (m_input.PixelType() == rstS8 || out.Type() == rstS8)
      return ChainError(E_NOTIMPL, {}, m_input.argument, RasterErrorMessage(E_PIXEL_TYPE));
    if (m_isScientific)
      return MapBands<2>(m_input, request, out, Store::RoundWrap, [](double red, double infrared) {
        const double sum = red + infrared;
        return sum == 0 ? 0 : (infrared - red) / sum;
      });
    // The half is part of the value: a reader of floating pixels gets it too.
    return MapBands<2>(m_input, request, out, Store::TruncateWrap, [](double red, double infrared) {
      const double sum = red + infrared;
      return sum == 0 ? 0 : (infrared - red) / sum * 100 + 100 + 0.5;
    });
  }

 private:
  Input m_input;  // red, then infrared
  bool m_isScientific = false;
};

constexpr FunctionClass about{
    .clsid = "1F3AC8E8-3011-4B87-8D4A-8150A81FDC58"_guid,
    .name = u"NDVIFunction",
    .title = u"NDVI Function",
    .description =
        u"Calculates the Normalized Vegetation Differential Index (NDVI) values using a two-band raster consisting of "
        u"the Red and near infrared bands.",
    .help = u"NDVI, the vegetation index, on a scale from 0 to 200 or from -1 to 1.",
    .make = MakeFunction<NDVIFunction>,
    .withheld = bandDescriptions,
};

const FunctionEntry<about, Args> entry({.clsid = "F7871DDD-26CD-40D1-B86E-F5308E3828E2"_guid});

}  // namespace
}  // namespace tovi
