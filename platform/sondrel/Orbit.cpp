/*
 * Turns a table of state vectors into one polynomial for each gap between neighbouring times, and
 * evaluates these for position, velocity and acceleration. The constructor fills m_arcs and m_ends
 * in step, so that At finds the arc of a time by binary search. FindPassing calls At until the
 * line to a point is square to the path.
 */
#include "platform/sondrel/Orbit.h"

#include <algorithm>

namespace tovi {

Orbit::Orbit(std::vector<StateVector> table) {
  constexpr std::size_t neighbours = 4;
  const auto isEarlier = [](const StateVector& a, const StateVector& b) { return a.time < b.time; };
  const auto isSameTime = [](const StateVector& a, const StateVector& b) { return a.time == b.time; };
  // Stable, so of vectors with equal times the first in the table stays. Two equal times would
  // make a gap of 0, by which Interpolate divides.
  std::ranges::stable_sort(table, isEarlier);
  table.erase(std::unique(table.begin(), table.end(), isSameTime), table.end());
  if (table.size() < 2) return;
  for (std::size_t i = 0; i + 1 < table.size(); ++i) {
    const double from = table[i].time, to = table[i + 1].time;
    const std::size_t count = std::min(neighbours, table.size());
    // The gap's two vectors and one beyond each side, shifted inwards at the ends: of six vectors,
    // gap 0 takes 0 to 3, gap 2 takes 1 to 4, and gap 4 takes 2 to 5.
    const std::size_t first = std::min(i - std::min<std::size_t>(i, 1), table.size() - count);
    m_arcs.push_back(Interpolate(&table[first], count, (from + to) / 2, to - from));
    m_ends.push_back(to);
  }
  // Without the last end, a time after it still finds the last arc in At.
  m_ends.pop_back();
  m_begin = 2 * table[0].time - table[1].time;
  m_end = 2 * table.back().time - table[table.size() - 2].time;
}

// Hermite's polynomial in Newton's form: each vector counts twice, and where two equal times meet, the velocity stands
// for their divided difference.
Orbit::Arc Orbit::Interpolate(const StateVector* first, std::size_t count, double middle, double scale) {
  std::array<double, 8> times{};
  std::array<Vector3, 8> differences{};
  const std::size_t size = 2 * count;
  for (std::size_t i = 0; i < size; ++i) {
    times[i] = (first[i / 2].time - middle) / scale;
    differences[i] = first[i / 2].position;
  }
  for (std::size_t order = 1; order < size; ++order)
    for (std::size_t i = size - 1; i >= order; --i) {
      const bool isSameVector = order == 1 && i % 2 == 1;
      differences[i] = isSameVector ? scale * first[i / 2].velocity
                                    : 1 / (times[i] - times[i - order]) * (differences[i] - differences[i - 1]);
    }

  // Multiplied out from the innermost bracket.
  Arc arc{middle, scale, {}};
  for (std::size_t i = size; i-- > 0;) {
    // Downwards, as each coefficient needs the old value of the one below.
    for (std::size_t power = size - 1; power > 0; --power)
      arc.coefficients[power] = arc.coefficients[power - 1] - times[i] * arc.coefficients[power];
    arc.coefficients[0] = differences[i] - times[i] * arc.coefficients[0];
  }
  return arc;
}

bool Orbit::At(double time, State& out) const {
  // Negated so that a NaN time is refused too.
  if (!(time >= m_begin && time <= m_end) || m_arcs.empty()) return false;
  const Arc& arc = m_arcs[static_cast<std::size_t>(std::ranges::upper_bound(m_ends, time) - m_ends.begin())];
  const double t = (time - arc.middle) / arc.scale;
  Vector3 value, first, halfOfSecond;
  for (std::size_t i = arc.coefficients.size(); i-- > 0;) {
    // Highest derivative first, since each line needs the values from before this round.
    halfOfSecond = first + t * halfOfSecond;
    first = value + t * first;
    value = arc.coefficients[i] + t * value;
  }
  out = {value, 1 / arc.scale * first, 2 / (arc.scale * arc.scale) * halfOfSecond};
  return true;
}

// Newton's method. A step of s seconds leaves an error of about s² / 10⁵ seconds.
bool Orbit::FindPassing(const Vector3& point, double& time, double& range, State& state) const {
  constexpr int mostSteps = 20;
  constexpr double lastStep = 1e-3;
  for (int i = 0; i < mostSteps; ++i) {
    if (!At(time, state)) return false;
    const Vector3 sight = point - state.position;
    const double along = Dot(sight, state.velocity);
    const double slope = Dot(sight, state.acceleration) - Dot(state.velocity, state.velocity);
    const double step = -along / slope;
    // The state handed out remains that from before the last step, less than a millisecond away
    // from the time.
    time += step;
    if (!(std::fabs(step) < lastStep)) continue;
    range = std::sqrt(Dot(sight, sight) + slope * step * step);  // the range after the step, without another look
    return true;
  }
  return false;
}

}  // namespace tovi
