#include "platform/pelmora/kernels/BandMatching.h"

#include <algorithm>

#include "platform/pelmora/kernels/Wavelengths.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

double InNanometres(double wavelength) {
  constexpr double micrometresEnd = 100;  // no imager sees light shorter than 100 nm, or longer than 100 µm
  return wavelength < micrometresEnd ? wavelength * 1000 : wavelength;
}

// Among several ranges that hold the wavelength, like those of a red and a panchromatic band, the nearest centre wins.
std::int32_t FindWavelength(std::span<const BandLight> bands, double wanted, double tolerance) {
  std::int32_t best = noBand;
  std::pair<bool, double> bestRank;
  for (std::size_t band = 0; band < bands.size(); ++band) {
    const std::optional<double> centre = bands[band].Middle();
    if (!centre) continue;
    const bool isOutside = !bands[band].Holds(wanted);
    const double distance = std::fabs(*centre - wanted);
    if (isOutside && !(distance <= tolerance)) continue;
    const std::pair rank(isOutside, distance);
    if (best != noBand && rank >= bestRank) continue;
    best = static_cast<std::int32_t>(band);
    bestRank = rank;
  }
  return best;
}

}  // namespace

std::vector<String> OwnBandNames(const Raster& raster) {
  std::vector<String> names;
  for (const BandOf& band : raster.view.bands) names.push_back(band.dataset->BandName(band.index));
  return names;
}

std::vector<String> GetBandNames(const Raster& raster) {
  std::vector<String> names;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band)
    names.push_back(To<String>(raster.BandProperty(c_name_BandName, band)));
  if (std::ranges::all_of(names, [](const String& name) { return name.empty(); })) names.clear();
  return names;
}

std::int32_t FindBandName(std::span<const String> names, TextView wanted) {
  const auto found = std::ranges::find_if(names, [&](const String& name) { return EqualNoCase(name, wanted); });
  return wanted.empty() || found == names.end() ? noBand : static_cast<std::int32_t>(found - names.begin());
}

HRESULT ComputeBandIndexes(const Raster& raster, const BandQuery& query, std::vector<std::int32_t>& out) {
  const bool mustMatch = query.action == toviMissingBandFail;
  out.assign(query.names.empty() ? query.wavelengths.size() : query.names.size(), noBand);
  if (!query.names.empty()) {
    const std::vector<String> properties = GetBandNames(raster), own = OwnBandNames(raster);
    for (std::size_t i = 0; i < out.size(); ++i) {
      out[i] = FindBandName(properties, query.names[i]);
      if (out[i] == noBand) out[i] = FindBandName(own, query.names[i]);
    }
  }
  if (!query.wavelengths.empty()) {
    const std::vector<BandLight> light = LightOfBands(raster);
    const double tolerance = mustMatch ? query.tolerance : std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i < std::min(out.size(), query.wavelengths.size()); ++i)
      if (out[i] == noBand && query.wavelengths[i] > 0)
        out[i] = FindWavelength(light, InNanometres(query.wavelengths[i]), tolerance);
  }
  return mustMatch && std::ranges::count(out, noBand) > 0 ? E_BAND_MISSING : S_OK;
}

}  // namespace tovi
