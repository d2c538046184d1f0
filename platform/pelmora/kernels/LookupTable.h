// A function of whole numbers, written out.
#pragma once

#include <cstdint>
#include <vector>

namespace tovi {

class LookupTable {
 public:
  // Holds formula(n) for n = first … last, which are whole and in order.
  template <class Formula>
  LookupTable(double first, double last, const Formula& formula)
      : m_first(first), m_outputs(static_cast<std::size_t>(last - first) + 1) {
    for (std::size_t i = 0; i < m_outputs.size(); ++i) m_outputs[i] = formula(first + static_cast<double>(i));
  }

  // Each value takes the nearest entry, so one outside the table takes an end. NaN stays. `results` may be `values`.
  void Apply(const double* values, std::int64_t count, double* results) const;

 private:
  double m_first;
  std::vector<double> m_outputs;
};

}  // namespace tovi
