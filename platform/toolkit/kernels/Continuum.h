// Continuum removal (Clark and Roush 1984): divides a spectrum by its upper convex hull, which removes brightness and
// slope, and leaves the absorption features.
#pragma once

#include <span>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

// For many spectra with the same wavelengths. It contains buffers, so each thread needs its own copy.
class ContinuumRemover {
 public:
  // The wavelengths must be finite, and may be in any order.
  explicit ContinuumRemover(std::span<const double> wavelengths);
  // For bands without wavelengths, which are treated as equidistant.
  explicit ContinuumRemover(std::size_t bands);

  // Expects one value and one result for each band. Values that are not finite are ignored and returned unchanged. The
  // result is 1 if the hull is not above 0.
  void Remove(std::span<const double> values, std::span<double> results);

 private:
  struct BandAtWavelength {
    double wavelength;
    std::size_t band;
  };
  struct Corner {
    double wavelength, value;
  };
  std::size_t FindHull(std::span<const double> values);

  std::vector<BandAtWavelength> m_bandsByWavelength;
  std::vector<Corner> m_hull;
};

// For a single spectrum. Pass either no wavelengths or a finite one for each value, else E_INVALIDARG is returned.
HRESULT RemoveContinuum(std::span<const double> values, std::span<const double> wavelengths, std::vector<double>& out);

}  // namespace tovi
