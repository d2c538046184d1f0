// Finds the bands that a user names in a formula or a list.
#pragma once

#include "platform/toolkit/binding/Binding.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

// The wavelengths are only read for the first band that is searched, because most users give numbers.
class BandFinder {
 public:
  BandFinder(const Binding& binding, const Raster& raster) : m_binding(binding), m_raster(raster) {}

  // Returns the band with this name, or the fourth one for "B4" and "4". Warns if another band has the 4 in its name.
  std::int32_t FindByName(TextView word) const;
  String MissingBandMessage(TextView word) const;  // like "There is no band NIR, only 1 (Red) and 2 (Green)"

  // Whether wavelengths are known for some of the bands that are not bad.
  bool HasWavelengths() { return !BandsWithWavelength().empty(); }
  // Returns the index of the band that matches the wavelength best; noBand if there is none. Ignores bad bands.
  std::int32_t FindByWavelength(double nanometres);
  // Warns about requested wavelengths that no band has. Fails if FindByWavelength has found one band for two of them.
  HRESULT CheckFoundWavelengths(const char16_t* argument) const;

 private:
  struct Band {
    std::int32_t index;
    BandSpectrum spectrum;
    double Middle() const { return spectrum.Middle().value_or(0); }
  };
  const std::vector<Band>& BandsWithWavelength();
  std::int32_t FindBand(double nanometres);

  const Binding& m_binding;
  const Raster& m_raster;
  std::optional<std::vector<Band>> m_bandsWithWavelength;  // except for bad bands
  std::vector<double> m_requestedWavelengths;
  std::vector<std::int32_t> m_bandsOfWavelengths;  // the band that was found for each of them
};

}  // namespace tovi
