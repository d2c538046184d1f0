#include "platform/radar/Orbit.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr double segmentLength = 2;  // in seconds; so short that four powers are exact to a billionth of a metre
constexpr double maximumTableLength = 2 * 86400;  // in seconds
constexpr double none = std::numeric_limits<double>::quiet_NaN();

// The path between two neighbouring vectors of the table: a polynomial of the time from the arc's middle, in units of
// `scale`.
struct Arc {
  double middle, scale;
  std::array<Vector3, 8> coefficients;
};

// Hermite interpolation in Newton's form: each vector is used twice and, between its two equal times, the velocity
// replaces the divided difference.
Arc Interpolate(const StateVector* first, std::size_t count, double middle, double scale) {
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

  // Expands the nested form to powers, from the innermost bracket.
  Arc arc{middle, scale, {}};
  for (std::size_t i = size; i-- > 0;) {
    for (std::size_t power = size - 1; power > 0; --power)
      arc.coefficients[power] = arc.coefficients[power - 1] - times[i] * arc.coefficients[power];
    arc.coefficients[0] = differences[i] - times[i] * arc.coefficients[0];
  }
  return arc;
}

std::vector<Arc> ArcsOf(const std::vector<StateVector>& table) {
  const std::size_t neighbours = std::min<std::size_t>(4, table.size());
  std::vector<Arc> arcs;
  for (std::size_t i = 0; i + 1 < table.size(); ++i) {
    const double from = table[i].time, to = table[i + 1].time;
    const std::size_t first = std::min(i - std::min<std::size_t>(i, 1), table.size() - neighbours);
    arcs.push_back(Interpolate(&table[first], neighbours, (from + to) / 2, to - from));
  }
  return arcs;
}

// Returns the coefficients for powers of the seconds from `time`.
std::array<Vector3, 5> Expand(const Arc& arc, double time) {
  const double t = (time - arc.middle) / arc.scale;
  std::array<Vector3, 8> shifted = arc.coefficients;
  std::array<Vector3, 5> powers;
  double unit = 1;
  for (std::size_t power = 0; power < powers.size(); ++power) {
    for (std::size_t i = shifted.size() - 1; i-- > power;) shifted[i] = shifted[i] + t * shifted[i + 1];
    powers[power] = 1 / unit * shifted[power];
    unit *= arc.scale;
  }
  return powers;
}

}  // namespace

Orbit::Orbit(std::vector<StateVector> table) {
  const auto isSameTime = [](const StateVector& a, const StateVector& b) { return a.time == b.time; };
  std::ranges::stable_sort(table, {}, &StateVector::time);
  table.erase(std::unique(table.begin(), table.end(), isSameTime), table.end());
  if (table.size() < 2 || !(table.back().time - table.front().time <= maximumTableLength)) return;
  m_begin = 2 * table[0].time - table[1].time;  // one interval before the first vector
  m_end = 2 * table.back().time - table[table.size() - 2].time;
  const std::vector<Arc> arcs = ArcsOf(table);
  auto arc = arcs.begin();
  for (double begin = m_begin; begin <= m_end; begin += segmentLength) {
    const double time = begin + segmentLength / 2;
    while (arc + 1 != arcs.end() && time > arc->middle + arc->scale / 2) ++arc;
    const auto [p0, p1, p2, p3, p4] = Expand(*arc, time);
    const std::array<Vector3, 4> v{p1, 2 * p2, 3 * p3, 4 * p4};
    m_segments.push_back({time,
                          p0,
                          Cross(p1, p0),
                          v,
                          {Dot(p1, v[0]), Dot(p1, v[1]) + Dot(p2, v[0]), Dot(p1, v[2]) + Dot(p2, v[1]) + Dot(p3, v[0]),
                           Dot(p1, v[3]) + Dot(p2, v[2]) + Dot(p3, v[1]) + Dot(p4, v[0])}});
  }
}

const Orbit::Segment* Orbit::SegmentAt(double time) const {
  if (!(time >= m_begin && time <= m_end) || m_segments.empty()) return nullptr;
  const auto index = static_cast<std::size_t>((time - m_begin) / segmentLength);
  return &m_segments[std::min(index, m_segments.size() - 1)];
}

bool Orbit::At(double time, StateVector& out) const {
  const Segment* segment = SegmentAt(time);
  if (!segment) return false;
  const double s = time - segment->time;
  const auto& v = segment->velocity;
  out.time = time;
  out.position = segment->position + s * (v[0] + s * (1 / 2.0 * v[1] + s * (1 / 3.0 * v[2] + s * (1 / 4.0 * v[3]))));
  out.velocity = v[0] + s * (v[1] + s * (v[2] + s * v[3]));
  return true;
}

inline double Orbit::Segment::EstimateTime(double x, double y, double z) const {
  const Vector3 sight = Vector3{x, y, z} - position;
  return time - Dot(sight, velocity[0]) / (Dot(sight, velocity[1]) - along[0]);
}

// The component of the line of sight along the path is a polynomial of the time. Newton's method finds its zero, and
// its integral gives the squared distance.
inline Orbit::ClosestApproach Orbit::Segment::Solve(double x, double y, double z) const {
  const Vector3 sight = Vector3{x, y, z} - position;
  const double c0 = Dot(sight, velocity[0]), c1 = Dot(sight, velocity[1]) - along[0],
               c2 = Dot(sight, velocity[2]) - along[1], c3 = Dot(sight, velocity[3]) - along[2], c4 = -along[3];
  double s = -c0 / c1;
  s -= (c0 + s * (c1 + s * (c2 + s * (c3 + s * c4)))) / (c1 + s * (2 * c2 + s * (3 * c3 + s * (4 * c4))));
  const double change = s * (c0 + s * (c1 / 2 + s * (c2 / 3 + s * (c3 / 4 + s * (c4 / 5)))));
  return {time + s, std::sqrt(Dot(sight, sight) - 2 * change), Dot(sight, right)};
}

// The segment is chosen by an estimate of the time, so that a single point gets the same result as in a group.
Orbit::ClosestApproach Orbit::FindClosestApproach(const Vector3& point, double guessedTime) const {
  constexpr int maximumSteps = 20;
  const Segment* segment = SegmentAt(guessedTime);
  if (!segment) return {none, none, none};
  double time = segment->EstimateTime(point.x, point.y, point.z);
  for (int i = 0; i < maximumSteps; ++i) {
    segment = SegmentAt(time);
    if (!segment) break;
    const ClosestApproach passing = segment->Solve(point.x, point.y, point.z);
    if (std::fabs(passing.time - segment->time) < segmentLength) {
      if (passing.time >= m_begin && passing.time <= m_end) return passing;
      break;
    }
    time = passing.time;
  }
  return {none, none, none};
}

ALSO_FOR_AVX2 void Orbit::FindClosestApproaches(Group& group, double guessedTime) const {
  const Segment* first = SegmentAt(guessedTime);
  if (!first) {
    group.time.fill(none);
    group.range.fill(none);
    return;
  }
  for (std::size_t i = 0; i < groupSize; ++i) group.time[i] = first->EstimateTime(group.x[i], group.y[i], group.z[i]);
  const Segment* common = SegmentAt(group.time[0]);
  const std::array<double, groupSize> estimates = group.time;
  if (common)
    for (std::size_t i = 0; i < groupSize; ++i) {
      const ClosestApproach passing = common->Solve(group.x[i], group.y[i], group.z[i]);
      group.time[i] = passing.time;
      group.range[i] = passing.range;
      group.sideways[i] = passing.sideways;
    }
  for (std::size_t i = 0; i < groupSize; ++i) {
    const bool isDone = common && SegmentAt(estimates[i]) == common && group.time[i] >= m_begin &&
                        group.time[i] <= m_end && std::fabs(group.time[i] - common->time) < segmentLength;
    if (isDone) continue;
    const ClosestApproach passing = FindClosestApproach({group.x[i], group.y[i], group.z[i]}, guessedTime);
    group.time[i] = passing.time;
    group.range[i] = passing.range;
    group.sideways[i] = passing.sideways;
  }
}

}  // namespace tovi
