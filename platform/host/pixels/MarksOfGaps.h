// Numbers like -999 and -9999.9, which many write where nothing was measured. They lie far below all others.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

namespace tovi {

class MarksOfGaps {
 public:
  void Take(double number) {
    constexpr double emptyFloat = 1e38, emptyShort = 32768;
    const double size = std::trunc(-number);
    const bool isMark =
        size == 999 || size == 9999 || size == 99999 || size == 999999 || size == emptyShort || size > emptyFloat;
    double& extreme = isMark ? m_highestMark : m_lowestValue;
    extreme = isMark ? std::max(extreme, number) : std::min(extreme, number);
  }
  std::optional<double> Found() const {
    const bool stands = std::isfinite(m_highestMark) && m_lowestValue > m_highestMark / 2;
    return stands ? std::optional(m_highestMark) : std::nullopt;
  }

 private:
  double m_highestMark = -std::numeric_limits<double>::infinity();
  double m_lowestValue = std::numeric_limits<double>::infinity();
};

}  // namespace tovi
