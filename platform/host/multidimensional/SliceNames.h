// What people are told about a variable or a dimension that a raster does not have: "There is no dimension time, but
// StdTime." The answers are empty for names that it has.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

String Listed(const std::vector<String>& names);  // "a, b and c"
String NoSuchVariable(const CubeInfo& cube, TextView name);
String NoSuchDimension(const CubeInfo& cube, TextView name);
// For the first such name in a definition. A raster with one variable takes any name for it.
String NoSuchSlices(const CubeInfo& cube, const SliceDefinition& definition);

}  // namespace tovi
