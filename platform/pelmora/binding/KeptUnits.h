// Decides whether the results of a formula have the unit of its operands.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

enum class UnitOf {
  Sums,     // also differences; those of temperatures and dates get no unit, because their zero point differs
  Totals,   // sums of a list or series; those of rates, like mm/day, get no unit, because they may be amounts
  Choices,  // also means and rounded values
};
// Gives the output the unit that all of these inputs declare. Call this after Describe, which drops the unit of
// computed values. Leave out constants, because they count in the same unit. Warns if units differ.
void KeepCommonUnit(Binding& binding, UnitOf results, const InputList<const Input>& inputs);

// Returns a warning if two bands with the same number have different units; otherwise empty.
String DifferingUnits(const Raster& first, const Raster& other);

}  // namespace tovi
