// Finds the bands that a formula or a list asks for.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/BandMatching.h"

namespace tovi {

// The wavelengths are read when the first band is looked for: most users give numbers.
class BandFinder {
 public:
  BandFinder(const Binding& binding, const Raster& raster) : m_binding(binding), m_raster(raster) {}

  // See BandOfWord. Warns where another band is called by the number.
  std::int32_t Called(TextView word) const;
  String NoSuch(TextView word) const;  // "There is no band NIR, only Red, Green and Blue."

  // Whether the raster knows the light of some bands that are not bad.
  bool HasWavelengths() { return !Bands().empty(); }
  // The index of the band that covers the wavelength best; -1 when none does. Bad bands are never found.
  std::int32_t Find(double nanometres);
  // See CheckFoundBands: for all that were looked for.
  HRESULT CheckFound(const char16_t* argument) const;

 private:
  struct Band {
    std::int32_t index;
    BandLight light;
    double Middle() const { return light.Middle().value_or(0); }
  };
  const std::vector<Band>& Bands();
  std::int32_t FindNearest(double nanometres);

  const Binding& m_binding;
  const Raster& m_raster;
  std::optional<std::vector<Band>> m_bands;  // that are not bad and know their light
  std::vector<double> m_wavelengths;         // that were looked for,
  std::vector<std::int32_t> m_found;         // and the band of each
};

}  // namespace tovi
