// Opens and checks the elevations that terrain functions read.
#pragma once

#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// Makes numbers like the lowest float invalid. Many elevation models contain them at missing cells, without declaring
// them as NoData.
void MaskMissingHeights(Input& input);

// Opens the first band of an argument as elevations. `resampling` applies to readers on another grid.
HRESULT OpenElevation(Binding& binding, const char16_t* argument, rstResamplingTypes resampling, Input& out);
// The same for a given value. Errors are reported for `argument`.
HRESULT OpenElevation(Binding& binding, const Variant& value, const char16_t* argument, rstResamplingTypes resampling,
                      Input& out);

// Slopes of depths are as steep as those of heights, but face the opposite way. So a function that only returns the
// steepness needs no warning.
enum class Depths { WithWarning, WithoutWarning };

// Returns the cells on which slopes of the input are computed, and warns of degrees and depths. The native cells of
// images that are rotated or placed by control points have no size on the ground, so their slopes use the cells of the
// reader.
Cells ChooseSlopeCells(const Binding& binding, const Input& input, Depths depths = Depths::WithWarning);

// Returns whether the raster has a cell size. A new Raster object has none yet.
bool HasCellSize(const Input& input);

}  // namespace tovi
