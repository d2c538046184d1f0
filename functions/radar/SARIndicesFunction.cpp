// Radar indices from the powers in several polarisations: of vegetation, of forest degradation, and the normalised
// difference of the co-polarised bands.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/radar/RadarPower.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

constexpr Choice sarIndices[] = {{u"RadarVegetationIndex", toviRadarVegetationIndex},
                                 {u"RadarForestDegradationIndex", toviRadarForestDegradationIndex},
                                 {u"CopolarisedNormalisedDifference", toviCopolarisedNormalisedDifference}};

struct ISARIndicesFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C8C5F4CE-7852-4FB6-8C76-31F209873E85"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"An image with at least two polarisations, like VV and VH, not in decibels. Amplitudes are squared; "
               u"for exact powers, use RadarCalibration first.")
  ARGUMENT(toviRasterSARIndex, Index, .choices = sarIndices, .codeIfAbsent = S_OK,
           .help = u"The index: vegetation, forest degradation, or the difference of HH and VV.")
};

using Args = FunctionArguments<ISARIndicesFunctionArguments>;

// Returns the bands of an index: HH, HV, VV and VH; the co-polarised and the cross-polarised band; or HH and VV. Empty
// if the raster lacks them.
std::vector<std::int32_t> FindPolarisations(const Raster& raster, std::int32_t index) {
  std::vector<String> names = GetBandNames(raster);
  // The dataset's names only serve if the raster itself has none.
  if (names.empty()) names = DatasetBandNames(raster);
  constexpr const char16_t* spellings[][4] = {{u"HH", u"HV", u"VV", u"VH"}, {u"HHHH", u"HVHV", u"VVVV", u"VHVH"}};
  std::int32_t bands[4] = {noBand, noBand, noBand, noBand};
  // The spellings are not mixed: the search stops at the first that finds any band, and
  // polarisations missing in that spelling stay noBand. Their order must match the names unpacked
  // below.
  for (const auto& spelling : spellings) {
    std::ranges::transform(spelling, bands, [&](const char16_t* name) { return FindBandName(names, name); });
    if (std::ranges::any_of(bands, [](std::int32_t band) { return band != noBand; })) break;
  }

  const auto [hh, hv, vv, vh] = bands;
  const auto has = [](auto... wanted) { return ((wanted != noBand) && ...); };
  if (index == toviCopolarisedNormalisedDifference) return has(hh, vv) ? std::vector{hh, vv} : std::vector<int>();
  // Only the vegetation index uses all four bands. Otherwise a pair is returned, co-polarised band
  // first, as the formulas in Read expect, and HH with HV is preferred. An image with HH, VV and
  // VH gives VV and VH.
  if (index == toviRadarVegetationIndex && has(hh, hv, vv, vh)) return {hh, hv, vv, vh};
  if (has(hh, hv)) return {hh, hv};
  if (has(vv, vh)) return {vv, vh};
  return {};
}

// A pixel whose bands sum to zero gets 0 instead of a NaN or an infinity.
double Ratio(double part, double whole) { return whole == 0 ? 0 : part / whole; }

// Computes an index from powers. Squares amplitudes first.
template <class Index>
struct IndexOfPowers {
  Index index;
  bool holdsAmplitudes;

  // Squaring has to come before the formula, because it changes the ratio: amplitudes 3 and 1 are
  // powers 9 and 1, whose normalised difference is 0.8 and not 0.5.
  double operator()(auto... values) const { return holdsAmplitudes ? index(values * values...) : index(values...); }
};
template <class Index>
IndexOfPowers(Index, bool) -> IndexOfPowers<Index>;

// Bind narrows m_image to the bands of the index, in the order that FindPolarisations returns.
// Read relies on this: it passes the bands to the formulas by position, and takes four bands as
// the sign for the full vegetation index.
class SARIndicesFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    m_index = Args::Index(binding);
    if (m_image.BandCount() < 2) return binding.Refuse(Args::Raster, E_TOO_FEW_BANDS);
    if (!IsReal(m_image.PixelType())) return binding.Refuse(Args::Raster, E_COMPLEX_REFUSED);
    const std::vector<std::int32_t> bands = FindPolarisations(*m_image.raster, m_index);
    // If no bands were found, the whole raster stands in, so that a raster in decibels is reported
    // as such before missing polarisations are.
    const ComPtr<Raster> selected = bands.empty() ? m_image.raster : m_image.raster->WithBands(bands);
    if (HoldsDecibels(*selected))
      return binding.Refuse(
          Args::Raster, E_DECIBEL_REFUSED,
          u"The raster is in decibels. Convert it with UnitConversion, FromUnit=IntensityDB and ToUnit=Intensity.");
    if (bands.empty())
      return binding.Refuse(Args::Raster, E_POLARIZATION,
                            m_index == toviCopolarisedNormalisedDifference
                                ? u"The index needs bands with the descriptions HH and VV."
                                : u"The index needs bands with the descriptions HH and HV, or VV and VH.");
    m_holdsAmplitudes = StatesUnit(*selected, u"Amplitude");
    // Replaced before DescribeRadar, so that the description and Read both see the selected bands
    // and not the whole raster.
    m_image.raster = selected;

    RETURN_IF_FAILED(
        DescribeRadar(binding, m_image, {.values = ResultValues::NewQuantity, .pixelType = rstF32, .bands = 1}));
    binding.DefineProcessingHistory(m_image, u"SARIndex",
                                    MakePropertySet({{u"Index", RadarUtil::SARIndexToString(m_index)}}));
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    // A range test that depends on the order of the enumeration: types up to rstF64 pass, except
    // rstS8. The output must also not be a 32-bit integer.
    const auto isSupported = [](rstPixelType type) { return type != rstS8 && type <= rstF64; };
    const bool isSupportedOutput = isSupported(out.Type()) && out.Type() != rstU32 && out.Type() != rstS32;
    if (!isSupported(m_image.PixelType()) || !isSupportedOutput) return E_NOTIMPL;
    switch (m_index) {
      case toviRadarVegetationIndex:
        // Both forms agree if the two pairs are alike. With co-polarised powers of 4 and
        // cross-polarised powers of 1, four bands give 8 * 1 / 10 = 0.8, and two bands give 4 * 1
        // / 5 = 0.8.
        if (m_image.BandCount() == 4)
          return MapBands<4>(
              m_image, request, out, Store::RoundWrap,
              IndexOfPowers{[](double hh, double hv, double vv, double vh) { return Ratio(8 * hv, hh + hv + vv + vh); },
                            m_holdsAmplitudes});
        return MapBands<2>(
            m_image, request, out, Store::RoundWrap,
            IndexOfPowers{[](double co, double cross) { return Ratio(4 * cross, co + cross); }, m_holdsAmplitudes});
      // These two share a formula and differ only in the bands that Bind selected: co-polarised
      // and cross-polarised, or HH and VV. Powers of 0.3 and 0.1 give 0.5.
      case toviRadarForestDegradationIndex:
      case toviCopolarisedNormalisedDifference:
        return MapBands<2>(m_image, request, out, Store::RoundWrap,
                           IndexOfPowers{[](double a, double b) { return Ratio(a - b, a + b); }, m_holdsAmplitudes});
      default: return E_NOTIMPL;
    }
  }

 private:
  std::int32_t m_index = toviRadarVegetationIndex;
  bool m_holdsAmplitudes = false;
};

// An index is not a radar image, so it has no radar properties.
class SARIndicesObject final : public FunctionObject<SARIndicesFunction, IRadarRasterFunction> {
 public:
  using FunctionObject::FunctionObject;
  // S_FALSE counts as success in COM, so callers must test the pointer and not only the code.
  HRESULT GetRadarProperties(IRadarAdapter** out) override {
    if (!out) return E_INVALIDARG;
    *out = nullptr;
    return S_FALSE;
  }
};

// Band descriptions and the unit belong to the input's polarisations and would be wrong for a
// single band of index values.
constexpr auto inputPropertiesNotPassedOn = BandDescriptionsAnd(c_name_Unit);

constexpr FunctionClass about{
    .clsid = "8F0B9452-FCCB-4CF3-8CC2-82A3CA096D8B"_guid,
    .name = u"SARIndicesFunction",
    .description = u"Computes SAR Indices.",
    .help = u"Radar indices of vegetation and of forest degradation.",
    .acceptsRasterAsArguments = true,
    .firstDocumentVersion = 320,
    .streamVersions = {{.sinceDocumentVersion = 12}},
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .dataTypeProperty = c_value_Generic,
    .pixelType = rstF32,
};

// Registered with SARIndicesObject, because RadarObject would hand out the radar properties of the
// input image.
const FunctionEntry<about, Args, SARIndicesObject> entry({.clsid = "68E8A9A7-D9D4-4A45-8249-1C668DA1C8C4"_guid});

}  // namespace
}  // namespace tovi
