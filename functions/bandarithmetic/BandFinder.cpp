#include "functions/bandarithmetic/BandFinder.h"

#include "platform/host/multidimensional/SliceNames.h"
#include "platform/toolkit/binding/AssumedBands.h"

namespace tovi {

std::int32_t BandFinder::FindByName(TextView word) const {
  WarnIfNameOfOtherBand(m_binding, m_raster, word);
  return BandOfWord(m_raster, word);
}

String BandFinder::MissingBandMessage(TextView word) const {
  const TextView number = DigitsOfBand(word);
  return FormatString(u"There is no band %s, only %s", number.empty() ? word : number,
                      JoinNames(LabelsOfBands(m_raster)));
}

const std::vector<BandFinder::Band>& BandFinder::BandsWithWavelength() {
  if (m_bandsWithWavelength) return *m_bandsWithWavelength;
  m_bandsWithWavelength.emplace();
  std::int32_t index = 0;
  for (const BandSpectrum& spectrum : SpectraOfBands(m_raster)) {
    if (spectrum.Middle() && !IsBadBand(m_raster, index)) m_bandsWithWavelength->push_back({index, spectrum});
    ++index;
  }
  return *m_bandsWithWavelength;
}

std::int32_t BandFinder::FindByWavelength(double nanometres) {
  const std::int32_t band = FindBand(nanometres);
  if (band == noBand) return noBand;
  m_requestedWavelengths.push_back(nanometres);
  m_bandsOfWavelengths.push_back(band);
  return band;
}

HRESULT BandFinder::CheckFoundWavelengths(const char16_t* argument) const {
  return m_bandsOfWavelengths.empty() ? S_OK
                                      : CheckFoundBands(m_binding, argument, m_raster,
                                                        {.wavelengths = m_requestedWavelengths}, m_bandsOfWavelengths);
}

// Returns the band with exactly this centre, else one whose range contains the wavelength, else the nearest one. If
// several ranges contain it, returns the first one if the bands are in ascending order, otherwise the one with the
// nearest centre.
std::int32_t BandFinder::FindBand(double nanometres) {
  const std::vector<Band>& bands = BandsWithWavelength();
  if (!(nanometres > 0) || bands.empty()) return noBand;
  for (const Band& band : bands)
    if (band.spectrum.centre == nanometres) return band.index;

  const auto distance = [=](const Band& band) { return std::fabs(band.Middle() - nanometres); };
  std::vector<Band> matching;
  std::ranges::copy_if(bands, std::back_inserter(matching),
                       [=](const Band& band) { return band.spectrum.Holds(nanometres); });
  if (!matching.empty()) {
    const bool ascends = std::ranges::is_sorted(bands, {}, &Band::Middle);
    return (ascends ? matching.front() : *std::ranges::min_element(matching, {}, distance)).index;
  }
  // The nearest of several bands counts at any distance, but a single band only if it matches.
  return bands.size() > 1 ? std::ranges::min_element(bands, {}, distance)->index : noBand;
}

}  // namespace tovi
