#include "platform/toolkit/kernels/Continuum.h"

#include <algorithm>
#include <cmath>

namespace tovi {

ContinuumRemover::ContinuumRemover(std::span<const double> wavelengths) : m_hull(wavelengths.size()) {
  for (const double wavelength : wavelengths) m_bandsByWavelength.push_back({wavelength, m_bandsByWavelength.size()});
  std::ranges::sort(m_bandsByWavelength, {}, &BandAtWavelength::wavelength);
}

ContinuumRemover::ContinuumRemover(std::size_t bands) : m_hull(bands) {
  for (std::size_t band = 0; band < bands; ++band) m_bandsByWavelength.push_back({static_cast<double>(band), band});
}

// Computes the upper half of Andrew's monotone chain (1979). Returns the number of corners.
std::size_t ContinuumRemover::FindHull(std::span<const double> values) {
  const auto isAbove = [](const Corner& middle, const Corner& left, const Corner& right) {
    return (middle.value - left.value) * (right.wavelength - left.wavelength) >
           (right.value - left.value) * (middle.wavelength - left.wavelength);
  };
  std::size_t count = 0;
  for (const BandAtWavelength& each : m_bandsByWavelength) {
    const Corner next{each.wavelength, values[each.band]};
    if (!std::isfinite(next.value)) continue;
    // Of several values at a wavelength, the highest one is used.
    if (count > 0 && m_hull[count - 1].wavelength == next.wavelength) {
      if (m_hull[count - 1].value >= next.value) continue;
      --count;
    }
    while (count > 1 && !isAbove(m_hull[count - 1], m_hull[count - 2], next)) --count;
    m_hull[count++] = next;
  }
  return count;
}

void ContinuumRemover::Remove(std::span<const double> values, std::span<double> results) {
  const std::size_t corners = FindHull(values);
  std::size_t next = 0;  // the corner at the end of the hull's current edge
  Corner left{};
  double slope = 0;
  for (const auto& [wavelength, band] : m_bandsByWavelength) {
    results[band] = values[band];
    if (!std::isfinite(values[band])) continue;
    if (next < corners && m_hull[next].wavelength == wavelength) {
      left = m_hull[next++];
      if (next < corners) slope = (m_hull[next].value - left.value) / (m_hull[next].wavelength - left.wavelength);
    }
    const double continuum = left.value + slope * (wavelength - left.wavelength);
    results[band] = continuum > 0 ? values[band] / continuum : 1;
  }
}

HRESULT RemoveContinuum(std::span<const double> values, std::span<const double> wavelengths, std::vector<double>& out) {
  if (!wavelengths.empty() && wavelengths.size() != values.size()) return E_INVALIDARG;
  if (!std::ranges::all_of(wavelengths, [](double wavelength) { return std::isfinite(wavelength); }))
    return E_INVALIDARG;
  ContinuumRemover remover = wavelengths.empty() ? ContinuumRemover(values.size()) : ContinuumRemover(wavelengths);
  std::vector<double> results(values.size());
  remover.Remove(values, results);
  out = std::move(results);
  return S_OK;
}

}  // namespace tovi
