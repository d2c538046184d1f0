// Computes the normalized difference vegetation index, (infrared - red) / (infrared + red) (Rouse et al. 1974).
#include "functions/bands/NDVIFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

using Args = FunctionArguments<INDVIFunctionArguments3>;

using BandPair = std::array<std::int32_t, 2>;  // red and near infrared

bool IsIncomplete(const BandPair& bands) { return std::ranges::find(bands, noBand) != bands.end(); }

// Returns the red and the near infrared band that sensors with this number of bands usually have, counted from 0.
std::vector<std::int32_t> UsualIndices(std::int32_t count) {
  if (count == 4) return {2, 3};
  return count >= 7 ? std::vector{3, 4} : std::vector{0, 1};
}

// Key properties of the raster replace the arguments, so that saved chains contain the indices.
BandPair GivenBands(const Binding& binding, const Raster& raster) {
  const auto typed = binding.Typed<INDVIFunctionArguments3>();
  std::int32_t index = noBand;
  if (const Variant value = raster.Property(c_name_InfraredBandID); !IsEmpty(value) && To(value, index))
    typed->put_InfraredBandID(index);
  if (const Variant value = raster.Property(c_name_VisibleBandID); !IsEmpty(value) && To(value, index))
    typed->put_VisibleBandID(index);
  return {Args::VisibleBandID(binding), Args::InfraredBandID(binding)};
}

// Returns the names or wavelengths that take precedence over the given indices.
BandQuery RequestedBands(const BasicFunctionArguments& arguments) {
  BandQuery query{.tolerance = Args::WavelengthMatchTolerance(arguments), .action = Args::MissingBandAction(arguments)};
  const String visibleName = Args::VisibleBandName(arguments), infraredName = Args::InfraredBandName(arguments);
  if (!visibleName.empty() && !infraredName.empty()) query.names = {visibleName, infraredName};
  // In documents, an unset wavelength is -1.
  const double visible = Args::VisibleBandWavelength(arguments), infrared = Args::InfraredBandWavelength(arguments);
  if (visible > 0 && infrared > 0) query.wavelengths = {visible, infrared};
  return query;
}

HRESULT FindRequestedBands(const Binding& binding, const Raster& raster, const BandQuery& query, BandPair& out) {
  std::vector<std::int32_t> found;
  const HRESULT result = ComputeBandIndexes(raster, query, found);
  out = {found[0], found[1]};
  if (Succeeded(result))
    return IsIncomplete(out) ? S_OK : CheckFoundBands(binding, Args::InfraredBandWavelength, raster, query, found);
  const bool lacksRed = out[0] == noBand;
  if (query.names.empty())
    return binding.Refuse(lacksRed ? Args::VisibleBandWavelength : Args::InfraredBandWavelength, result);
  return binding.Refuse(lacksRed ? Args::VisibleBandName : Args::InfraredBandName, result);
}

// Finds the bands by their wavelengths, or the nearest ones. If the image has no wavelengths, returns the usual bands.
HRESULT FindDefaultBands(const Binding& binding, const Input& image, BandPair& out) {
  std::vector<std::int32_t> found, usual;
  const BandQuery byWavelength{.wavelengths = {c_WavelengthMid_Red, c_WavelengthMid_Infrared}};
  RETURN_IF_FAILED(ComputeBandIndexes(*image.raster, byWavelength, usual));
  const bool isGuess = usual[0] == usual[1];  // if no wavelengths tell red and infrared apart
  if (isGuess) usual = UsualIndices(image.BandCount());
  constexpr const char16_t* remedy = u"Set others with VisibleBandID and InfraredBandID, which count from 0.";
  RETURN_IF_FAILED(FindSpectralBands(
      binding, image, {{c_band_Red, c_band_NearInfrared}, std::move(usual), remedy, /*failsOnMismatch=*/isGuess},
      found));
  out = {found[0], found[1]};
  return S_OK;
}

HRESULT SelectBands(const Binding& binding, const Input& image, BandPair& out) {
  const Raster& raster = *image.raster;
  const std::int32_t count = raster.BandCount();
  if (count < 2)
    return binding.Refuse(
        Args::InfraredBandID, E_BAND_INDEX,
        u"The image has one band, but the index needs red and near infrared. Stack the band files with CompositeBand.");
  BandPair given{noBand, noBand};
  if (binding.Typed<INDVIFunctionArguments3>()) {  // a raster alone has no arguments
    given = GivenBands(binding, raster);
    if (const BandQuery query = RequestedBands(binding); !query.names.empty() || !query.wavelengths.empty()) {
      RETURN_IF_FAILED(FindRequestedBands(binding, raster, query, out));
      if (!IsIncomplete(out)) return S_OK;
    }
  }
  out = given;
  const auto exists = [&](std::int32_t band) { return band >= 0 && band < count; };
  const bool areDifferent = exists(out[0]) && exists(out[1]) && out[0] != out[1];
  const bool hasWavelengths = raster.FactsOf(0).wavelengthMin.has_value();
  if (!areDifferent && (IsIncomplete(out) || hasWavelengths) && Args::MissingBandAction(binding) != toviMissingBandFail)
    RETURN_IF_FAILED(FindDefaultBands(binding, image, out));
  const std::array selected{std::pair(Args::VisibleBandID, out[0]), std::pair(Args::InfraredBandID, out[1])};
  for (const auto& [argument, band] : selected)
    if (band != noBand && !exists(band))
      return binding.Refuse(argument, E_BAND_INDEX, NoSuchBand(band, count, /*first=*/0));
  for (const auto& [argument, band] : selected)
    if (band == noBand) return binding.Refuse(argument, E_BAND_MISSING);
  return S_OK;
}

class NDVIFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    BandPair bands{};
    RETURN_IF_FAILED(SelectBands(binding, m_input, bands));
    m_input.raster = m_input.raster->WithBands(bands);
    RETURN_IF_FAILED(UnpackInput(binding, Formula::IgnoresCommonScale, /*outputBands=*/1, m_input));
    m_isScientific = Args::ScientificOutput(binding);
    for (const char16_t* const name : {c_name_DataType, c_name_ParentRasterType}) binding.ForgetKeyProperty(name);
    return binding.Describe(
        m_input, {.values = ResultValues::NewQuantity, .pixelType = m_isScientific ? rstF32 : rstU8, .bands = 1});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (m_input.PixelType() == rstS8 || out.Type() == rstS8)
      return ChainError(E_NOTIMPL, {}, m_input.argument, RasterErrorMessage(E_PIXEL_TYPE));
    if (m_isScientific)
      return MapBands<2>(m_input, request, out, Store::RoundWrap, [](double red, double infrared) {
        const double sum = red + infrared;
        return sum == 0 ? 0 : (infrared - red) / sum;
      });
    // 0.5 is part of the result, even for floating-point output.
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
    .description =
        u"Calculates the Normalized Vegetation Differential Index (NDVI) values using a two-band raster consisting of "
        u"the Red and near infrared bands.",
    .help = u"Vegetation index NDVI, on a scale from 0 to 200 or from -1 to 1.",
    .acceptsRasterAsArguments = true,
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, NDVIFunction> entry({.clsid = "F7871DDD-26CD-40D1-B86E-F5308E3828E2"_guid});

}  // namespace
}  // namespace tovi
