// Sets the key property "IsBadBand" for bands of a hyperspectral image. The pixels are not changed.
#include "functions/bands/BandLists.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

enum toviLabelBadBandsMethod : std::int32_t {
  toviLabelByID = 0,  // by band numbers, counted from 0
  toviLabelByWavelength = 1,
};
constexpr Choice labelBadBandsMethods[] = {{u"BandIDs", toviLabelByID}, {u"BandWavelengths", toviLabelByWavelength}};

struct ILabelBadBandsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9AC2CFD8-FC1B-4967-8F71-18623EF5757D"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviLabelBadBandsMethod, Method, .choices = labelBadBandsMethods, .codeIfAbsent = S_OK,
           .help = u"Whether Bands contains band numbers or wavelengths.")
  ARGUMENT(String, Bands, .codeIfAbsent = S_OK, .need = Need::Always,
           .help =
               u"The bad bands: numbers and ranges like \"0; 5-7\", counted from 0, or wavelengths in the unit that "
               u"the image states.")
};

using Args = BandListArguments<ILabelBadBandsFunctionArguments>;
using BandSet = std::set<std::int32_t>;

HRESULT FindByIndex(const Binding& binding, const std::vector<String>& items, std::int32_t count, BandSet& out) {
  for (const String& text : items) {
    if (text.starts_with(u'-')) continue;  // negative indices are ignored
    BandItem item;
    RETURN_IF_FAILED(ParseBandItem(binding, Args::Bands, text, item));
    if (item.High() >= count)
      return binding.Refuse(Args::Bands, E_BANDS_INDEX, NoSuchBand(item.High(), count, /*first=*/0));
    for (auto band = static_cast<std::int32_t>(item.Low()); band <= item.High(); ++band) out.insert(band);
  }
  return S_OK;
}

HRESULT FindByWavelength(const Binding& binding, const std::vector<String>& items, const Raster& raster, BandSet& out) {
  constexpr double tolerance = 1e-6, unknown = -1;
  std::vector<BandWithWavelength> bands;
  std::int32_t index = 0;
  for (const BandSpectrum& spectrum : SpectraOfBands(raster)) {
    if (const double wavelength = spectrum.Middle().value_or(unknown); wavelength != unknown)
      bands.push_back({index, wavelength});
    ++index;
  }
  if (bands.empty()) return binding.Refuse(Args::Bands, E_BANDS_NO_WAVELENGTHS);
  const auto [shortest, longest] = std::ranges::minmax(bands, {}, &BandWithWavelength::wavelength);

  for (const String& text : items) {
    if (text.starts_with(u'-')) return binding.Refuse(Args::Bands, E_BANDS_MINUS);
    BandItem item;
    RETURN_IF_FAILED(ParseBandItem(binding, Args::Bands, text, item));
    item.first = InNanometres(item.first);
    item.last = InNanometres(item.last);
    if (item.Low() > longest.wavelength + tolerance || item.High() < shortest.wavelength - tolerance)
      return binding.Refuse(Args::Bands, E_BANDS_WAVELENGTH);
    for (const auto& [band, wavelength] : bands) {
      if (item.Low() - wavelength >= tolerance || wavelength - item.High() >= tolerance) continue;
      out.insert(band);
      if (!item.isRange) break;  // a single wavelength marks one band
    }
  }
  return S_OK;
}

class LabelBadBandsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    if (BandCount() < 1) return binding.Refuse(Args::Raster, E_INVALIDARG);
    std::vector<String> items;
    RETURN_IF_FAILED(SplitBandList(binding, Args::Bands, items));
    BandSet bad;
    switch (Args::Method(binding)) {
      case toviLabelByID: RETURN_IF_FAILED(FindByIndex(binding, items, BandCount(), bad)); break;
      case toviLabelByWavelength: RETURN_IF_FAILED(FindByWavelength(binding, items, *m_input.raster, bad)); break;
      default: return binding.Refuse(Args::Method, E_BANDS_METHOD);
    }
    if (bad.empty()) return binding.Refuse(Args::Bands, E_NO_BANDS_SELECTED);
    for (const std::int32_t band : bad) binding.State(band, &BandFacts::isBad, true);
    return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
  std::int32_t BandCount() const { return m_input.BandCount(); }

 private:
  Input m_input;
};

class LabelBadBandsObject final : public FunctionObject<LabelBadBandsFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) override {
    if (!names || !values) return E_POINTER;
    const auto bound = Bound();
    if (band != wholeRaster && (!bound || band < 0 || band >= bound->BandCount())) return E_INVALIDARG;
    return FunctionObject::GetAllBandProperties(band, names, values);
  }
};

constexpr FunctionClass about{
    .clsid = "362A538E-E808-4E99-AEA0-9DC765919ADC"_guid,
    .name = u"LabelBadBandsFunction",
    .title = u"Label Bad Band Function",
    .description = u"Label bad bands in an HSI image.",
    .help = u"Marks bands of a hyperspectral image as bad.",
    .firstDocumentVersion = 350,
    .streamVersions = {{.sinceDocumentVersion = 20}},
};

const FunctionEntry<about, Args, LabelBadBandsObject> entry({.clsid = "F8BEA22F-FD63-4D1F-B79F-E8496114443D"_guid,
                                                             .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
