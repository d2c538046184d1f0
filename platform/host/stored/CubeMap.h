// Finds out which dimensions of an array are the columns and rows of a map, and where its cells are.
#pragma once

#include "platform/host/stored/CubeArrays.h"

namespace tovi {

// Finds the arrays that contain the coordinates of other arrays. Call this before the following functions.
void FindCoordinates(CubeArrays& file);

bool IsMap(const CubeArrays& file, const GDALMDArray& array);
// Describes the axes and the grid. `reference` replaces the file's own spatial reference, unless it is empty.
void DescribeMap(const CubeArrays& file, const GDALMDArray& source, const String& reference, CubeArray& array);

}  // namespace tovi
