// The unit of numbers that a formula makes of others, where it stays true.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

enum class UnitOf {
  Sums,         // those of temperatures count from another zero, and may be in another unit
  Differences,  // like sums
  Choices,      // also of numbers that are only rounded
};
// After Describe, which takes other numbers than the input's for those of another unit: the output states the unit that
// all of these inputs state, of rates " d-1" and the like behind it. Numbers of the user's beside them count in it, and
// are none of the inputs. Of slices that are summed, `daysOfEach` tells how long one lasts.
void KeepUnit(Binding& binding, UnitOf results, const InputList<const Input>& inputs, const String& perTime = {},
              double daysOfEach = 0);
// After Describe, for rasters that are subtracted. Nobody takes classes from what was measured, so all of them were.
void TakeForMeasured(const InputList<Input>& inputs, bool picksBands);

// "m and ft" for two units that are not the same; else empty, also where one is none.
String DifferingUnits(const String& a, const String& b);
void WarnOfDifferingUnits(const Binding& binding, const String& both);
// What to say where bands of the same number state two units, or seem to have them; else empty.
String DifferingUnits(const Raster& first, const Raster& other);

}  // namespace tovi
