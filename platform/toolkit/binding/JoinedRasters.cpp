#include "platform/toolkit/binding/JoinedRasters.h"

#include "platform/host/geometry/Units.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/toolkit/arguments/FunctionCall.h"
#include "platform/toolkit/binding/CommonPacking.h"
#include "platform/toolkit/binding/KeptUnits.h"
#include "platform/toolkit/binding/KeyProperties.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

ComPtr<Raster> WithoutOpacity(const Raster& raster) {
  const std::int32_t opacity = FindOpacity(raster);
  std::vector<std::int32_t> bands;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band)
    if (band != opacity) bands.push_back(band);
  return raster.WithBands(bands);
}

HRESULT ShowInColours(ComPtr<Raster>& raster) {
  if (raster->BandCount() != 1 || !ColormapOf(*raster->view.bands.front().dataset)) return S_FALSE;
  return ApplyFunction({u"ColormapToRGBFunction", {{u"Raster", ComPtr<Raster>(raster)}}}, raster);
}

// Copies the other band's fact if `common` has none. Returns whether it did.
template <class T>
static bool CopyIfUnknown(const T& other, T& common) {
  if (common != T() || other == T()) return false;
  common = other;
  return true;
}

// For facts that are only valid together: clears all of them if one differs.
template <class... Members>
static void ClearIfDifferent(const BandFacts& other, BandFacts& common, Members... members) {
  if (!((common.*members == other.*members) && ...)) ((common.*members = {}), ...);
}

// Reduces `common` to the facts that also hold for the other band. A missing colour or name is no contradiction, but a
// missing calibration is. Returns whether the other band has a name or a wavelength that was unknown before.
static bool ReduceToCommon(const BandFacts& other, BandFacts& common) {
  bool hasNewFact = false;
  const Packing packing = common.packing.value_or(Packing());
  const bool scalesDiffer = packing != other.packing.value_or(Packing()) || !AreSameUnits(common.unit, other.unit);
  if (common.packing != other.packing || (scalesDiffer && !packing.NeedsUnpacking())) common.packing.reset();
  if (scalesDiffer) common.unit.clear();
  ClearIfDifferent(other, common, &BandFacts::isReadAsStored);
  ClearIfDifferent(other, common, &BandFacts::black, &BandFacts::white);
  ClearIfDifferent(other, common, &BandFacts::radianceGain, &BandFacts::radianceBias);
  ClearIfDifferent(other, common, &BandFacts::reflectanceGain, &BandFacts::reflectanceBias);
  ClearIfDifferent(other, common, &BandFacts::solarIrradiance);
  ClearIfDifferent(other, common, &BandFacts::thermalK1, &BandFacts::thermalK2);
  ClearIfDifferent(other, common, &BandFacts::surfaceOffset, &BandFacts::surfaceScale);
  if (!common.colour.empty() && !other.colour.empty() && common.colour != other.colour) common.colour.clear();
  // A band that is bad in one raster has bad pixels in the joined one.
  if (other.isBad.value_or(false)) common.isBad = true;
  for (const auto name : {&BandFacts::name, &BandFacts::productBand})
    hasNewFact = CopyIfUnknown(other.*name, common.*name) || hasNewFact;
  for (const auto wavelength : {&BandFacts::wavelength, &BandFacts::wavelengthMin, &BandFacts::wavelengthMax})
    hasNewFact = CopyIfUnknown(other.*wavelength, common.*wavelength) || hasNewFact;
  return hasNewFact;
}

bool JoinedFacts::HaveSameUnits() const {
  return std::ranges::none_of(changesOfBandFacts,
                              [](const NamedValues& ofBand) { return ofBand.Find(c_name_ValueUnit); });
}

void JoinedRasters::Add(const Raster& raster) {
  const std::vector<BandFacts> stated = StatedFacts(raster);
  for (const ComPtr<Raster>& described : m_rastersWithNewFacts) {
    m_haveSameSunElevation = m_haveSameSunElevation && HaveSameSunElevation(*described, raster);
    m_haveSameSpectrum = m_haveSameSpectrum && !FindSpectralDifference(*described, raster);
  }
  bool addsFacts = m_rastersWithNewFacts.empty();
  if (addsFacts) m_firstFacts = m_commonFacts = stated;
  for (std::size_t band = 0; band < std::min(stated.size(), m_commonFacts.size()); ++band)
    addsFacts = ReduceToCommon(stated[band], m_commonFacts[band]) || addsFacts;
  if (addsFacts) m_rastersWithNewFacts.push_back(raster.Copy());
}

JoinedFacts JoinedRasters::Facts() const {
  JoinedFacts facts{.haveSameSunElevation = m_haveSameSunElevation, .haveSameSpectrum = m_haveSameSpectrum};
  for (std::size_t band = 0; band < m_firstFacts.size(); ++band) {
    BandFacts common = m_commonFacts[band];
    if (!m_haveSameSpectrum) common.ForgetSpectrum();
    facts.changesOfBandFacts.push_back(m_firstFacts[band].ChangesTo(common));
  }
  return facts;
}

std::vector<Difference> JoinedRasters::FindNewDifferences(const Raster& raster) const {
  std::vector<Difference> differences;
  for (const ComPtr<Raster>& described : m_rastersWithNewFacts)
    for (Difference& difference :
         std::array{Difference{u"units", DifferingUnits(*described, raster)},
                    Difference{spectralSubject, DescribeSpectralDifference(*described, raster)}})
      if (!difference.sentence.empty()) differences.push_back(std::move(difference));
  return differences;
}

String DescribeSpectralDifference(const Raster& first, const Raster& other) {
  const std::optional<SpectralDifference> difference = FindSpectralDifference(first, other);
  if (!difference) return {};
  return FormatString(u"Band %d shows %s in %s, and %s in %s. ExtractBand brings bands into one order.",
                      difference->band + 1, difference->one, FileOfRaster(first, u"one raster"), difference->other,
                      FileOfRaster(other, u"another"));
}

}  // namespace tovi
