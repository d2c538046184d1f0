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

  // Whether the raster knows the light of some bands that are not bad.
  bool HasWavelengths() { return !Bands().empty(); }
  // The index of the band that covers the wavelength best; -1 when none does. Bad bands are never found.
  std::int32_t Find(double nanometres);

 private:
  struct Band {
    std::int32_t index;
    BandLight light;
    double Middle() const { return light.Middle().value_or(0); }
  };
  const std::vector<Band>& Bands();

  const Raster& m_raster;
  std::optional<std::vector<Band>> m_bands;  // that are not bad and know their light
};

}  // namespace tovi
