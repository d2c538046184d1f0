// Merges the slices of several rasters, or several definitions.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

// How functions of several rasters combine their slices.
struct MergeRules {
  bool matchVariable = true;    // pairs variables by name, otherwise by position
  bool unionDimension = false;  // keeps all values of the dimensions, otherwise the common ones
};
// Returns the slices of the output of a function with these rasters. Null stands for a raster without slices, which is
// used for every slice of the output. The result has no variables if the rasters have nothing in common.
//
// Two times match if they are equal, or if one is in a range or interval that the other raster declares. If each raster
// has at most one slice a month, or a day, times in the same one match. A raster with a single date is used for every
// slice of the others. If no times match, a season is used for its months in every year, and a single range for every
// slice. On other dimensions, a single value is used for every slice, too. With unionDimension, the output has the
// values of all rasters instead.
CubeInfo MergeCubes(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Whether rasters follow each other in time, like files of single days, which may share their last and first hour.
// Similarly named files may share more (`mostShared`), but less than half of their slices, because different models
// must stay apart.
bool AreOneSeries(std::span<const CubeInfo* const> cubes, std::ptrdiff_t mostShared = 1);
// Whether a merged slice may combine different times.
bool CombinesDifferentTimes(const CubeInfo& merged);
// Returns a message about slices that match none in the other rasters; empty if there are none.
String DescribeUnmatchedSlices(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged);
// Variables that are not merged, because a raster has none of that name.
struct MissingVariables {
  std::vector<String> names;
  std::size_t raster = 0;  // a raster that lacks the first of them
};
MissingVariables FindMissingVariables(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Returns a message that explains why nothing is left; empty if no reason is known.
String WhyNothingMatches(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Whether variables are paired by position, whatever their names.
bool PairsByPosition(std::span<const CubeInfo* const> cubes, const MergeRules& rules);

// Computes the slices that both select. False if there are none.
bool Intersect(const SliceDefinition& a, const SliceDefinition& b, SliceDefinition& out);

}  // namespace tovi
