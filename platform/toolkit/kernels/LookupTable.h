// A function of integers, stored as a table.
#pragma once

#include <cstdint>
#include <vector>

namespace tovi {

class LookupTable {
 public:
  // Stores formula(n) for the integers n = first … last.
  template <class Formula>
  LookupTable(double first, double last, const Formula& formula)
      : m_first(first), m_outputs(static_cast<std::size_t>(last - first) + 1) {
    for (std::size_t i = 0; i < m_outputs.size(); ++i) m_outputs[i] = formula(first + static_cast<double>(i));
  }

  // Uses the nearest entry for each value, and the first or last one for values outside the table. NaN is not changed.
  // `results` may be the same array as `values`.
  void Apply(const double* values, std::int64_t count, double* results) const;

 private:
  double m_first;
  std::vector<double> m_outputs;
};

}  // namespace tovi
