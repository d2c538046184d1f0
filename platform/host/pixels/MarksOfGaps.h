// Detects NoData values like -999 and -9999.9 that are not declared. They are far below all other values.
#pragma once

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <optional>

namespace tovi {

class MarksOfGaps {
 public:
  void Take(double number) {
    constexpr double usual[] = {999, 9999, 10000, 32767, 32768, 99999, 999999}, emptyFloat = 1e38;
    const double size = std::trunc(-number);
    const bool isMark = size > emptyFloat || std::ranges::find(usual, size) != std::end(usual);
    double& extreme = isMark ? m_highestMark : m_lowestValue;
    extreme = isMark ? std::max(extreme, number) : std::min(extreme, number);
  }
  // Returns the NoData value if it is at least `times` as far below 0 as any other value.
  std::optional<double> Found(double times = 2) const {
    const bool stands = std::isfinite(m_highestMark) && m_lowestValue > m_highestMark / times;
    return stands ? std::optional(m_highestMark) : std::nullopt;
  }

 private:
  double m_highestMark = -std::numeric_limits<double>::infinity();
  double m_lowestValue = std::numeric_limits<double>::infinity();
};

}  // namespace tovi
