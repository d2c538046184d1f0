// Decides whether the results of a formula have the unit of its operands.
#pragma once

#include "platform/toolkit/inputs/Input.h"

namespace tovi {

class Binding;

enum class UnitOf {
  Sums,     // also differences; those of temperatures and dates get no unit, because their zero point differs
  Totals,   // sums of a list or series; those of rates, like mm/day, get no unit, because they may be amounts
  Choices,  // also means and rounded values
};
struct KeptUnit {
  UnitOf results = UnitOf::Choices;
  std::vector<Input> inputs = {};

  // States the unit that all inputs share for the variables and bands of the output. Warns if units differ.
  void PutInto(Binding& binding) const;
};

// Returns a warning if two bands with the same number have different units; otherwise empty.
String DifferingUnits(const Raster& first, const Raster& other);

}  // namespace tovi
