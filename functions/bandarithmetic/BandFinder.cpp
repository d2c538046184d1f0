#include "functions/bandarithmetic/BandFinder.h"

#include <algorithm>

namespace tovi {
namespace {

constexpr std::ptrdiff_t none = -1;

// Between two neighbours of the list, the nearer one.
std::ptrdiff_t NearerNeighbour(const std::vector<double>& list, double wanted) {
  for (std::size_t i = 0; i + 1 < list.size(); ++i)
    if (list[i] <= wanted && wanted <= list[i + 1])
      return static_cast<std::ptrdiff_t>(wanted - list[i] <= list[i + 1] - wanted ? i : i + 1);
  return none;
}

// The end of a list of bands beyond which the wavelength lies.
std::ptrdiff_t EndBeyond(const std::vector<double>& lower, const std::vector<double>& upper, double wanted) {
  if (lower.size() < 2) return none;
  return wanted < lower.front() ? 0 : wanted > upper.back() ? static_cast<std::ptrdiff_t>(upper.size()) - 1 : none;
}

}  // namespace

bool BandFinder::HasWavelengths() {
  if (m_known) return *m_known;
  BandWavelengths all;
  m_known = Succeeded(QueryWavelengths(m_raster, all));
  for (std::int32_t band = 0; *m_known && band < m_raster.BandCount(); ++band) {
    if (IsBadBand(m_raster, band)) continue;
    const auto take = [&](const std::vector<double>& from, std::vector<double>& to) {
      if (!from.empty()) to.push_back(from[static_cast<std::size_t>(band)]);
    };
    m_bands.push_back(band);
    take(all.centres, m_light.centres);
    take(all.minimums, m_light.minimums);
    take(all.maximums, m_light.maximums);
  }
  return *m_known;
}

std::int32_t BandFinder::Find(double nanometres) {
  if (!(nanometres > 0) || !HasWavelengths()) return -1;
  const std::ptrdiff_t found = Search(nanometres);
  return found == none ? -1 : m_bands[static_cast<std::size_t>(found)];
}

// The first rule that finds a band counts.
std::ptrdiff_t BandFinder::Search(double wanted) const {
  const auto& [minimums, maximums, centres] = m_light;
  const auto exact = std::find(centres.begin(), centres.end(), wanted);
  if (exact != centres.end()) return exact - centres.begin();
  std::vector<double> middles;
  for (std::size_t i = 0; i < minimums.size(); ++i) {
    if (minimums[i] <= wanted && wanted <= maximums[i]) return static_cast<std::ptrdiff_t>(i);
    middles.push_back((minimums[i] + maximums[i]) * 0.5);
  }
  std::ptrdiff_t found = NearerNeighbour(centres, wanted);
  if (found == none) found = NearerNeighbour(middles, wanted);
  if (found == none) found = EndBeyond(centres, centres, wanted);
  return found == none ? EndBeyond(minimums, maximums, wanted) : found;
}

}  // namespace tovi
