// Divides the spectrum of each pixel by its continuum, the upper convex hull of the spectrum. NoData bands are ignored
// for that pixel. Bands that are marked as bad are ignored for all pixels, and are NoData in the output.
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/kernels/Continuum.h"
#include "platform/toolkit/kernels/Wavelengths.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct IContinuumRemovalFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FB0D9F2B-064C-40EA-96D3-A1FEC88832CA"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image that states the wavelengths of all its bands.")
};

using Args = FunctionArguments<IContinuumRemovalFunctionArguments>;

// Returns the middle of each band's range or, if the image states no ranges, the centre wavelengths that it states.
std::vector<double> CentralWavelengths(const BandWavelengths& wavelengths) {
  if (wavelengths.minimums.empty()) return wavelengths.centres;
  std::vector<double> middles;
  for (std::size_t band = 0; band < wavelengths.minimums.size(); ++band)
    middles.push_back((wavelengths.minimums[band] + wavelengths.maximums[band]) * 0.5);
  return middles;
}

class ContinuumRemovalFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    BandWavelengths wavelengths;
    if (const HRESULT result = QueryWavelengths(*m_input.raster, wavelengths); Failed(result))
      return binding.Refuse(Args::Raster, result, u"Every band needs a wavelength.");
    m_wavelengths = CentralWavelengths(wavelengths);
    m_badBands = BadBandsOf(*m_input.raster);
    RETURN_IF_FAILED(UnpackInput(binding, Formula::IgnoresCommonScale, m_input.BandCount(), m_input));
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity, .pixelType = rstF32});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() < 2) return E_INVALIDARG;
    if (!IsFloating(out.Type()) || m_input.PixelType() == rstS8) return E_NOTIMPL;
    ComPtr<PixelBlock> spectra;
    RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, out.Bands(), m_input.PixelType(), spectra));
    for (const std::int32_t band : m_badBands)
      if (band < out.Bands()) spectra->Mask(band).SetAllInvalid();

    const auto bandCount = static_cast<std::size_t>(out.Bands());
    // If the block has another number of bands, their wavelengths are unknown, and they are treated as equidistant.
    auto remover = bandCount == m_wavelengths.size() ? ContinuumRemover(m_wavelengths) : ContinuumRemover(bandCount);
    RETURN_IF_FAILED(MapSpectra(InvalidAsNaN(*spectra), request, out, Store::RoundClamp,
                                [remover](std::span<const double> values, std::span<double> results) mutable {
                                  remover.Remove(values, results);
                                  return true;  // all pixels stay valid
                                }));
    for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).Intersect(spectra->Mask(band));
    return S_OK;
  }

 private:
  Input m_input;
  std::vector<double> m_wavelengths;
  std::vector<std::int32_t> m_badBands;
};

constexpr FunctionClass about{
    .clsid = "8C33D618-5957-4D71-8123-84E8352D75C5"_guid,
    .name = u"ContinuumRemovalFunction",
    .description = u"Continuum Removal Function",
    .help = u"Removes the continuum of each spectrum, to compare its absorption.",
    .acceptsRasterAsArguments = true,
    .streamVersions = {{.sinceDocumentVersion = 21}},
};

const FunctionEntry<about, Args, ContinuumRemovalFunction> entry(
    {.clsid = "9300AC3B-D9DB-4FB8-9466-276BF81B947E"_guid});

}  // namespace
}  // namespace tovi
