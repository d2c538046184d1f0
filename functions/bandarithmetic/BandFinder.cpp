#include "functions/bandarithmetic/BandFinder.h"

#include <algorithm>

#include "platform/pelmora/kernels/NamedLight.h"

namespace tovi {

const std::vector<BandFinder::Band>& BandFinder::Bands() {
  if (m_bands) return *m_bands;
  m_bands.emplace();
  std::vector<BandLight> all = LightOfBands(m_raster);
  if (std::ranges::none_of(all, [](const BandLight& light) { return light.Middle().has_value(); }))
    if (auto ofSatellites = LightByNumbers(m_raster); ofSatellites.size() == 1) all = std::move(ofSatellites[0]);
  std::int32_t index = 0;
  for (const BandLight& light : all) {
    if (light.Middle() && !IsBadBand(m_raster, index)) m_bands->push_back({index, light});
    ++index;
  }
  return *m_bands;
}

// The band with exactly this centre, else one whose range holds the wavelength, else the nearest one. Where several
// ranges hold it, the first one counts in a list that ascends, and in others that with the nearest centre.
std::int32_t BandFinder::Find(double nanometres) {
  const std::vector<Band>& bands = Bands();
  if (!(nanometres > 0) || bands.empty()) return -1;
  for (const Band& band : bands)
    if (band.light.centre == nanometres) return band.index;

  const auto distance = [=](const Band& band) { return std::fabs(band.Middle() - nanometres); };
  std::vector<Band> holding;
  std::ranges::copy_if(bands, std::back_inserter(holding),
                       [=](const Band& band) { return band.light.Holds(nanometres); });
  if (!holding.empty()) {
    const bool ascends = std::ranges::is_sorted(bands, {}, &Band::Middle);
    return (ascends ? holding.front() : *std::ranges::min_element(holding, {}, distance)).index;
  }
  // A single centre says nothing about what lies beside it.
  return bands.size() > 1 ? std::ranges::min_element(bands, {}, distance)->index : -1;
}

}  // namespace tovi
