// Incidence angles as the products of several satellites give them, in degrees.
#pragma once

#include <optional>

#include "platform/sondrel/SARProperties.h"
#include "platform/sondrel/TiePointGrid.h"

namespace tovi {

// Along the columns, as a polynomial of the distance from the first one.
class RangeAngles {
 public:
  HRESULT Read(const SARProperties& keys);  // E_FAIL when a part is missing
  double At(std::int64_t column) const;

 private:
  double m_spacing = 0;
  std::vector<double> m_coefficients;
};

// A grid over the whole image. Its points stand in the order of time and of slant range, unlike the image's pixels.
class AngleGrid {
 public:
  bool Read(const SARProperties& keys);  // false for a product without a whole grid
  double At(std::int64_t column, std::int64_t row) const;

 private:
  std::optional<TiePointGrid> m_grid;
  bool m_isDescending = false;
};

}  // namespace tovi
