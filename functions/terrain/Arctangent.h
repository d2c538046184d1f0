// Arctangents that the compiler can vectorise, accurate to 1.5 units in the last place. Those of the standard library
// are exact, but would take most of a slope function's time.
#pragma once

#include <cmath>
#include <cstddef>
#include <iterator>

namespace tovi {

// Returns the angle of the point (x, y) in the first quadrant; 0 for the origin.
inline double AngleOf(double y, double x) {
  // `rightAngleRest` contains the digits of pi / 2 that do not fit into a double.
  constexpr double rightAngle = 1.5707963267948966, rightAngleRest = 6.123233995736766e-17;
  constexpr double limit = 0.6;
  // Measures steep angles from the vertical and medium ones from the diagonal, which keeps the tangent below 0.6.
  const bool steep = y * limit > x, middle = y > limit * x;
  const double numerator = steep ? -x : middle ? y - x : y;
  const double denominator = steep ? y : middle ? y + x : x;
  const double startAngle = steep ? 1 : middle ? 0.5 : 0;  // in right angles
  const double t = numerator / (denominator == 0 ? 1 : denominator), z = t * t;
  // (1 - atan(t) / t) / t², interpolated at the Chebyshev nodes
  constexpr double series[] = {0.3333333333333333,   -0.19999999999998042, 0.14285714285359047,  -0.11111111085648334,
                               0.09090908134710703,  -0.07692286079557459, 0.06666348255849319,  -0.058791426453816326,
                               0.052403368923188545, -0.04645586875371673, 0.039197524928630406, -0.028626737677711442,
                               0.015276880305113916, -0.004237517356622216};
  double sum = 0;
  for (std::size_t i = std::size(series); i-- > 0;) sum = sum * z + series[i];
  return startAngle * rightAngle + (t - (t * z * sum - startAngle * rightAngleRest));
}

// Like std::atan, for x >= 0.
inline double Arctangent(double x) { return AngleOf(x, 1); }

// Like std::atan2, for finite numbers.
inline double Arctangent(double y, double x) {
  constexpr double halfTurn = 3.141592653589793;
  const double angle = AngleOf(std::fabs(y), std::fabs(x));
  return std::copysign(std::copysign(1, x) < 0 ? halfTurn - angle : angle, y);
}

}  // namespace tovi
