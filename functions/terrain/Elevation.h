// The elevations that terrain functions take.
#pragma once

#include "platform/pelmora/binding/BandDescriptions.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

// Numbers like the lowest float mark missing cells in many elevation models, also where nothing says so.
void LeaveOutMissingHeights(Input& input);

// Opens an argument as elevations: its first band, with the resampling that serves a reader on another grid.
HRESULT OpenElevation(Binding& binding, const char16_t* argument, rstResamplingTypes resampling, Input& out);
// The same for a value that stands elsewhere; a failure is filed under `argument`.
HRESULT OpenElevation(Binding& binding, const Variant& value, const char16_t* argument, rstResamplingTypes resampling,
                      Input& out);

// Depths are as steep as heights, but face the other way.
enum class Depths { Turned, Serve };

// Where slopes over the input are computed; warns of degrees and depths. The native cells of a rotated image, or of one
// that control points place, have no size on the ground: then it is the grid of the map.
Cells CellsOfSlopes(const Binding& binding, const Input& input, Depths depths = Depths::Turned);

// Whether a raster lies on the map at all: a new one has no cells yet.
bool HasCells(const Input& input);

}  // namespace tovi
