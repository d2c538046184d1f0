/*
 * Turns each value into an index of the table and returns the entry there.
 */
#include "platform/toolkit/kernels/LookupTable.h"

namespace tovi {

void LookupTable::Apply(const double* values, std::int64_t count, double* results) const {
  const double* const outputs = m_outputs.data();
  const double first = m_first, last = static_cast<double>(m_outputs.size() - 1);
  for (std::int64_t i = 0; i < count; ++i) {
    const double value = values[i];
    // Adding 0.5 makes the cast round: if the table starts at -10, -7.6 gives 2.9 and thus the
    // entry for -8.
    double place = value - first + 0.5;
    place = place > 0 ? place : 0;  // also for NaN
    place = place < last ? place : last;
    results[i] = value == value ? outputs[static_cast<std::int32_t>(place)] : value;
  }
}

}  // namespace tovi
