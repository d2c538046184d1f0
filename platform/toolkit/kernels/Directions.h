// Values that are relative to the map's north: compass directions, and the components of vectors. On another map, north
// has another direction.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum class VectorPart { Unknown, U, V, Magnitude, Direction };

// Determines the part of a vector by the standard name, like "eastward_wind" or "sea_water_y_velocity". Without one,
// variables are components if their names are u, v, u10, v10, u100 or v100. A variable u2 may be the speed at 2 m.
VectorPart PartOf(const CubeVariable& variable);

// Returns the declared type of data, like "Vector_UV". For multidimensional files, which are all "Scientific",
// returns the name of the first variable: VectorFieldFunction names its output's variables like their type.
String DataTypeOf(const Raster& raster);

// Whether the band contains directions in degrees, in the first slice that the raster shows.
bool ShowsDirections(const Raster& raster, std::int32_t band);
// Returns the first variable with a band of directions in degrees: the selected variable or, if none is selected, one
// of all variables. The name is empty for a raster without variables.
std::optional<String> FindDirections(const Raster& raster);
// Returns a warning for functions that average directions; empty if there are none.
String WarningOfDirections(const Raster& averaged);
// Returns the largest error, in degrees, if values that are relative to the raster's north are shown on another map; 0
// if there are none.
double NorthRotationOn(ISpatialReference* map, const Raster& raster);

}  // namespace tovi
