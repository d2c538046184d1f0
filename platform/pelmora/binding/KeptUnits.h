// The unit of numbers that a formula makes of others, where it stays true.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

enum class UnitOf {
  Sums,     // and differences: those of temperatures count from another zero, and state none
  Choices,  // also means, and numbers that are only rounded
};
// After Describe, which takes other numbers than the input's for those of another unit: the output states the unit that
// all of these inputs state. Numbers of the user's beside them count in it, and are none of the inputs. Users are told
// of units that differ.
void KeepUnit(Binding& binding, UnitOf results, const InputList<const Input>& inputs);
// After Describe, for rasters that are subtracted. Nobody takes classes from what was measured, so all of them were.
void TakeForMeasured(const InputList<Input>& inputs, bool picksBands);

// What to say where bands of the same number state two units; else empty.
String DifferingUnits(const Raster& first, const Raster& other);

}  // namespace tovi
