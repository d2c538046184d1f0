// Numbers that count from the way up a map: compass directions, and the parts of vectors. On another map that way
// points elsewhere.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum class VectorPart { Unknown, U, V, Magnitude, Direction };

// By the standard names of climate and forecast data, like "eastward_wind" and "sea_water_y_velocity".
VectorPart PartOf(const CubeVariable& variable);
// In many files only the names tell, which differ in one letter, like u10 and v10.
VectorPart PartBeside(const CubeVariable& variable, const CubeVariable& other);

// What a raster says that it holds, like "Vector_UV". Files of slices are all "Scientific", and their variables have
// such names.
String DataTypeOf(const Raster& raster);

// Whether the band holds directions in degrees, in the slice that the raster shows first.
bool ShowsDirections(const Raster& raster, std::int32_t band);
// The first variable of which a band holds directions in degrees, among those that the raster may show. Its name is
// empty for an ordinary raster.
std::optional<String> FindDirections(const Raster& raster);
// What to tell whoever averages them; empty where there are none.
String WarningOfDirections(const Raster& averaged);
// How far, in degrees, numbers of the raster that count from the way up its map point wrong on another one, at most; 0
// where there are none.
double TurnOn(ISpatialReference* map, const Raster& raster);

}  // namespace tovi
