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
  // In any order. A table of fewer than two different times, or of more than two days, says nothing.
  explicit Orbit(std::vector<StateVector> table);
  bool IsEmpty() const { return m_stretches.empty(); }

  // False more than one step of the table before its first or after its last vector.
  bool At(double time, StateVector& out) const;

  // When the satellite passed a point, which is when that lay square to its path, and how far away. `aside` is positive
  // when the point lay to the right. All are NaN when it did not pass.
  struct Passing {
    double time, range, aside;
  };
  // `from` is a time to begin with.
  Passing FindPassing(const Vector3& point, double from) const;

  // The same for many points at once, and with the same bits. It is three times as fast when they lie near each other.
  static constexpr std::size_t groupSize = 64;
  struct Group {
    std::array<double, groupSize> x{}, y{}, z{}, time{}, range{}, aside{};
  };
  void FindPassings(Group& group, double from) const;

 private:
  // The path around a time, by powers of the seconds from then.
  struct Stretch {
    double time;
    Vector3 position, right;
    std::array<Vector3, 4> velocity;
    std::array<double, 4> along;  // the velocity times the way from `position`, from the first power on

    Passing Pass(double x, double y, double z) const;
    double Estimate(double x, double y, double z) const;
  };
  const Stretch* StretchAt(double time) const;

  std::vector<Stretch> m_stretches;
  double m_begin = 0, m_end = 0;
};

}  // namespace tovi
