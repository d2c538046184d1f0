// Continuum removal (Clark and Roush 1984): a spectrum divided by its upper convex hull, which leaves the absorption
// features and takes away brightness and slope.
#pragma once

#include <span>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

// For many spectra over the same wavelengths. It keeps room to work in, so each thread needs its own copy.
class ContinuumRemover {
 public:
  // Finite, in any order.
  explicit ContinuumRemover(std::span<const double> wavelengths);
  // Bands without wavelengths lie at equal distances.
  explicit ContinuumRemover(std::size_t bands);

  // One value and one result for each band. Values that are not finite stay as they are and take no part. Where the
  // hull is not above 0 the result is 1.
  void Remove(std::span<const double> values, std::span<double> results);

 private:
  struct Place {
    double wavelength;
    std::size_t band;
  };
  struct Corner {
    double wavelength, value;
  };
  std::size_t FindHull(std::span<const double> values);

  std::vector<Place> m_places;  // by ascending wavelength
  std::vector<Corner> m_hull;
};

// One spectrum. The wavelengths are none, or a finite one for each value: else E_INVALIDARG.
HRESULT RemoveContinuum(std::span<const double> values, std::span<const double> wavelengths, std::vector<double>& out);

}  // namespace tovi
