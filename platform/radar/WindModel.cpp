/*
 * Computes the radar backscatter for a wind speed and direction, and searches for the speed that
 * belongs to a given backscatter. The constructor evaluates what depends only on the incidence
 * angle, and LogarithmOf adds speed and direction. SpeedOf inverts LogarithmOf numerically: it
 * walks up a list of speeds until the wanted value is enclosed or the curve falls, then narrows
 * the interval with FindPeak and FindRoot.
 */
#include "platform/radar/WindModel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace tovi {

// The coefficients are numbered like in the paper, from 1.
constexpr double c[] = {0,      -0.6878, -0.7957, 0.3380,  -0.1728, 0,      0.0040, 0.1103, 0.0159, 6.7329,
                        2.7713, -2.2885, 0.4971,  -0.7250, 0.0450,  0.0066, 0.3222, 0.0120, 22.7,   2.0813,
                        3.0,    8.3659,  -3.3428, 1.3236,  6.2437,  2.3893, 0.3249, 4.1590, 1.6930};

constexpr double noSpeed = std::numeric_limits<double>::quiet_NaN();
constexpr double minimumSpeed = 0.2, maximumSpeed = 50;

// Finds the zero of a function that rises from below 0 at `low` to 0 or more at `high`: false position with the
// Illinois rule, for an end that does not move.
template <class Function>
static double FindRoot(const Function& function, double low, double high) {
  constexpr double precision = 1e-10;
  constexpr int maximumSteps = 100;
  double below = function(low), above = function(high);
  for (int i = 0, side = 0; i < maximumSteps && above > precision; ++i) {
    // The point where the straight line between both ends crosses 0: ends 3 and 6 with values -1
    // and 2 give 4.
    const double middle = low + (high - low) * below / (below - above), value = function(middle);
    if (std::fabs(value) < precision) return middle;
    if (value < 0) {
      low = middle;
      below = value;
      // The low end has moved twice in a row. Halving the value kept for the high end pulls the
      // next point towards it; otherwise that end could stay fixed and slow the search.
      if (side < 0) above /= 2;
      side = -1;
    } else {
      high = middle;
      above = value;
      if (side > 0) below /= 2;
      side = 1;
    }
  }
  return high;
}

// Finds the maximum of a function with one peak between two positions, by golden-section search.
template <class Function>
static double FindPeak(const Function& function, double low, double high) {
  constexpr double precision = 1e-5, section = 1 / std::numbers::phi;
  // Each step keeps about 0.618 of the interval, so 16 m/s shrink to the precision in 30 steps.
  while (high - low > precision) {
    const double part = section * (high - low);
    if (function(high - part) < function(low + part)) low = high - part;
    else high = low + part;
  }
  return (low + high) / 2;
}

// Scales the angle: 40 degrees give 0, and 65 degrees give 1.
WindModel::WindModel(double incidence) : m_x((incidence - 40) / 25) {
  const double x = m_x, x2 = x * x;
  m_a0 = c[1] + c[2] * x + c[3] * x2 + c[4] * x2 * x;
  m_a1 = c[5] + c[6] * x;
  m_a2 = c[7] + c[8] * x;
  m_gamma = c[9] + c[10] * x + c[11] * x2;
  m_s0 = c[12] + c[13] * x;
  // With this exponent, the power law below m_s0 meets the logistic curve above it with the same
  // slope.
  m_exponentBelowS0 = m_s0 * (1 - 1 / (1 + std::exp(-m_s0)));
  m_v0 = c[21] + c[22] * x + c[23] * x2;
  m_d1 = c[24] + c[25] * x + c[26] * x2;
  m_d2 = c[27] + c[28] * x;
}

double WindModel::LogarithmOf(double speed, double cosine) const {
  const double s = m_a2 * speed;
  // The logarithm of the logistic function, which turns the power m_gamma into a product below.
  double a3 = -std::log1p(std::exp(-std::max(s, m_s0)));
  if (s < m_s0) a3 += m_exponentBelowS0 * std::log(s / m_s0);
  const double b0 = m_gamma * a3 + (m_a0 + m_a1 * speed) * std::numbers::ln10;

  const double b1 = (c[14] * (1 + m_x) - c[15] * speed * (0.5 + m_x - std::tanh(4 * (m_x + c[16] + c[17] * speed)))) /
                    (std::exp(0.34 * (speed - c[18])) + 1);

  constexpr double y0 = c[19], n = c[20], a = y0 - (y0 - 1) / n;
  constexpr double b = 1 / (n * (y0 - 1) * (y0 - 1));  // (y0 - 1) ^ (n - 1)
  static_assert(n == 3);
  double w = speed / m_v0;
  // The cubic replaces w + 1 for low speeds. Both have value y0 and slope 1 where w = y0 - 1, so
  // the curve has no step or kink there.
  w = w + 1 < y0 ? a + b * w * w * w : w + 1;
  const double b2 = (m_d2 * w - m_d1) * std::exp(-w);

  return b0 + 1.6 * std::log(1 + b1 * cosine + b2 * (2 * cosine * cosine - 1));
}

double WindModel::SigmaNoughtOf(double speed, double cosine) const { return std::exp(LogarithmOf(speed, cosine)); }

// Sigma nought grows with the speed, but may fall again in a storm.
double WindModel::SpeedOf(double sigmaNought, double cosine) const {
  const double wanted = std::log(sigmaNought);
  const auto excess = [&](double speed) { return LogarithmOf(speed, cosine) - wanted; };
  double before = minimumSpeed, low = minimumSpeed, below = excess(low);
  // The negation also catches NaN, which the logarithm of a negative sigma nought gives. For 0 the
  // excess is infinite, and there is no speed either.
  if (!(below <= 0)) return noSpeed;
  constexpr double speeds[] = {3, 6, 12, 20, 28, 36, 43, maximumSpeed};
  for (const double high : speeds) {
    const double above = excess(high);
    if (above >= 0) return FindRoot(excess, low, high);
    // The curve has fallen, or the list ends. The peak may lie before `low`, so the search starts
    // one speed earlier: if the value at 36 is below that at 28, it covers 20 to 36. The excess at
    // `before` is not above 0, as FindRoot needs.
    if (above < below || high == maximumSpeed) {
      const double peak = FindPeak(excess, before, high);
      return excess(peak) >= 0 ? FindRoot(excess, before, peak) : noSpeed;
    }
    before = low;
    low = high;
    below = above;
  }
  return noSpeed;
}

}  // namespace tovi
