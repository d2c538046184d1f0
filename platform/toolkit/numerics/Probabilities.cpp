#include "platform/toolkit/numerics/Probabilities.h"

#include <boost/math/special_functions/beta.hpp>
#include <cmath>
#include <numbers>

namespace tovi {

double BothTailsOfNormal(double z) { return std::erfc(std::fabs(z) / std::numbers::sqrt2); }

double BothTailsOfStudent(double t, double degreesOfFreedom) {
  if (std::isnan(t)) return t;
  if (std::isinf(t)) return 0;
  // Of two equivalent integrals, this uses the one whose argument loses no digits.
  const double square = t * t, sum = degreesOfFreedom + square;
  return square > degreesOfFreedom ? boost::math::ibeta(degreesOfFreedom / 2, 0.5, degreesOfFreedom / sum)
                                   : boost::math::ibetac(0.5, degreesOfFreedom / 2, square / sum);
}

}  // namespace tovi
