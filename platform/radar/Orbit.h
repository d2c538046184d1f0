// The path of a satellite in earth-fixed coordinates, in metres. Times are seconds from a nearby moment, because a
// double that counts seconds over centuries is only exact to microseconds.
#pragma once

#include <array>
#include <cmath>
#include <vector>

namespace tovi {

struct Vector3 {
  double x = 0, y = 0, z = 0;

  friend constexpr Vector3 operator+(const Vector3& a, const Vector3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
  friend constexpr Vector3 operator-(const Vector3& a, const Vector3& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
  friend constexpr Vector3 operator*(double factor, const Vector3& a) {
    return {factor * a.x, factor * a.y, factor * a.z};
  }
  friend constexpr double Dot(const Vector3& a, const Vector3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
  friend constexpr Vector3 Cross(const Vector3& a, const Vector3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
  }
  friend double Length(const Vector3& a) { return std::sqrt(Dot(a, a)); }
};

struct StateVector {
  double time = 0;
  Vector3 position, velocity;
};

class Orbit {
 public:
  Orbit() = default;
  // The vectors may be in any order. The orbit is empty if they have fewer than two different times, or span more than
  // two days.
  explicit Orbit(std::vector<StateVector> table);
  bool IsEmpty() const { return m_segments.empty(); }

  // Returns false if the time is more than one step of the table before its first or after its last vector.
  bool At(double time, StateVector& out) const;

  // The time at which the satellite passed a point (zero Doppler: the line of sight is perpendicular to the path), and
  // the distance. Only the sign of `sideways` has a meaning: it is positive if the point was to the right. All are NaN
  // if the satellite did not pass the point.
  struct ClosestApproach {
    double time, range, sideways;
  };
  ClosestApproach FindClosestApproach(const Vector3& point, double guessedTime) const;

  // Does the same for many points at once, with identical results. Three times as fast if the points are near each
  // other.
  static constexpr std::size_t groupSize = 64;
  struct Group {
    std::array<double, groupSize> x{}, y{}, z{}, time{}, range{}, sideways{};
  };
  void FindClosestApproaches(Group& group, double guessedTime) const;

 private:
  // A short part of the path, as a polynomial of the seconds from its middle, `time`.
  struct Segment {
    double time;
    Vector3 position, right;          // in the middle; `right` points to the right of the path, with any length
    std::array<Vector3, 4> velocity;  // its coefficients
    std::array<double, 4> along;  // dot product of the velocity and the path from `position`, from the first power on

    ClosestApproach Solve(double x, double y, double z) const;
    double EstimateTime(double x, double y, double z) const;
  };
  const Segment* SegmentAt(double time) const;

  std::vector<Segment> m_segments;
  double m_begin = 0, m_end = 0;
};

}  // namespace tovi
