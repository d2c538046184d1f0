// What people are told about variables and dimensions. Those that a raster does not have: "There is no dimension time,
// but StdTime." The answers are empty for names that it has.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

String Listed(const std::vector<String>& names);  // "a, b and c"
String NoSuchVariable(const CubeInfo& cube, TextView name);
String NoSuchDimension(const CubeInfo& cube, TextView name);
// For the first such name in a definition. A raster with one variable takes any name for it.
String NoSuchSlices(const CubeInfo& cube, const SliceDefinition& definition);
// Where all slices of a variable are joined, along several dimensions; empty when only one has several values.
String WhatIsJoined(const CubeInfo& cube);

}  // namespace tovi
