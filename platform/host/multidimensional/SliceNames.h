// Messages about variables and dimensions. Those about missing names are like "There is no dimension time, but
// StdTime.", and empty if the raster has the name.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

String JoinNames(const std::vector<String>& names);  // "a, b and c"
String NoSuchVariable(const CubeInfo& cube, TextView name);
String NoSuchDimension(const CubeInfo& cube, TextView name);
// Returns the message about the first missing name in a definition. A raster with one variable accepts any name for it.
String NoSuchSlices(const CubeInfo& cube, const SliceDefinition& definition);
// Returns a message if all slices of a variable are joined along several dimensions; empty if only one has several
// values.
String DescribeJoinedDimensions(const CubeInfo& cube);

}  // namespace tovi
