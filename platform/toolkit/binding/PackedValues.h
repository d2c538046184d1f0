// For functions whose formula is valid for unpacked values, but not for stored ones.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

enum class Formula {
  NeedsUnpacked,       // packed values give another result
  NeedsReflectances,   // has constants for reflectances, so that the result for other values is meaningless
  IgnoresCommonScale,  // quotients of sums, which do not change if all bands have the same scale
};
// Replaces an input by its unpacked values or, for known satellite products, by its reflectances. Declares that the
// output's bands are not packed. If nothing declares what integers mean, they are used as they are, with a warning.
HRESULT UnpackInput(Binding& binding, Formula formula, std::int32_t outputBands, Input& input);
// For an output that is the input's image in the same stored values: declares their scale and offset. In the first
// `bandsFromZero` bands, haze was removed, so their offset is 0.
void KeepPacking(Binding& binding, const Input& input, std::int32_t bandsFromZero = 0);
// Returns the stored value of pixels without any light.
double FindDarkValue(const Raster& image);
// Unpacks a raster if all of its bands have a scale and an offset.
HRESULT UnpackRaster(ComPtr<Raster>& raster);

// Returns the pairs of limits in an argument, which refer to unpacked values. Warns if one has the wrong order.
std::vector<double> RangesFor(const Binding& binding, const Raster& raster, const Argument<IDoubleArray*>& argument);
// Warns if typed numbers with fractions are compared with a satellite product, whose stored whole numbers are read.
void WarnOfFractions(const Binding& binding, const Raster& raster, std::span<const double> typed);
// For formulas of users, which read satellite products as they are stored: warns if the formula divides, and a band has
// an offset, or if the rasters have different ones.
void WarnOfOffsets(const Binding& binding, bool divides, std::span<const ComPtr<Raster>> rasters);
bool IsOfSentinel2(const Raster& raster);  // according to SensorName
// Returns the command that gives a file the scale and offset of its product, for bands of Landsat and Sentinel-2 that
// are known only by their names. Empty for other rasters.
String HowToStateScale(const Raster& raster);

}  // namespace tovi
