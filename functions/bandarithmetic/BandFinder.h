// Finds bands by their light.
#pragma once

#include <optional>

#include "platform/pelmora/kernels/Wavelengths.h"

namespace tovi {

// The wavelengths are read when the first band is looked for: most users give numbers.
class BandFinder {
 public:
  explicit BandFinder(const Raster& raster) : m_raster(raster) {}
  const Raster& Input() const { return m_raster; }

  // Whether the raster knows the light of its bands.
  bool HasWavelengths();
  // The index of the band that covers the wavelength best; -1 when none does. Bad bands are never found.
  std::int32_t Find(double nanometres);

 private:
  std::ptrdiff_t Search(double nanometres) const;

  const Raster& m_raster;
  std::optional<bool> m_known;
  std::vector<std::int32_t> m_bands;  // that are not bad; the lists hold their wavelengths
  BandWavelengths m_light;
};

}  // namespace tovi
