// The path of a satellite in earth-fixed metres. Times are seconds from a moment nearby, since a double that counts
// them over centuries holds no more than whole microseconds.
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
  explicit Orbit(std::vector<StateVector> table);  // in any order

  // A table of fewer than two different times says nothing.
  bool IsEmpty() const { return m_arcs.empty(); }

  struct State {
    Vector3 position, velocity, acceleration;
  };
  // False more than one step of the table before its first or after its last vector.
  bool At(double time, State& out) const;

  // When the satellite passed a point and how far away, which is when it lay square to the path. `time` is the guess
  // to begin with, and `state` that of the satellite within a millisecond. False when it did not pass.
  bool FindPassing(const Vector3& point, double& time, double& range, State& state) const;

 private:
  // From one vector of the table to the next, a polynomial of the time from the arc's middle in units of `scale`.
  struct Arc {
    double middle, scale;
    std::array<Vector3, 8> coefficients;
  };
  static Arc Interpolate(const StateVector* first, std::size_t count, double middle, double scale);

  std::vector<Arc> m_arcs;
  std::vector<double> m_ends;  // of all arcs but the last
  double m_begin = 0, m_end = 0;
};

}  // namespace tovi
