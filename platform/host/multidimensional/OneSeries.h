// Whether several rasters are parts of one.
#pragma once

#include "platform/host/multidimensional/Merging.h"

namespace tovi {

// Whether rasters follow each other in time, like the files of single days or years, which may share their last and
// first hour. Models of the same days don't, and none does whose slices are to stand beside each other.
bool AreOneSeries(std::span<const CubeInfo* const> cubes, const MergeRules& rules = {});

}  // namespace tovi
