// Merges the slices of several rasters, and intersects definitions, which select slices.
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
// Series with one slice a month, or a day, are combined by month or day. Otherwise, a slice matches the one whose
// period or season contains it. A raster with a single date is used for all slices of a series, and any single
// slice if nothing else matches. The times are those of the first series, unless another one has shorter periods. With
// unionDimension, the output has the values of all rasters instead.
CubeInfo MergeCubes(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Whether rasters follow each other in time, like files of single days, which may share their last and first hour.
// Similarly named files may share more (`maximumShared`), but less than half of their slices, because different models
// must stay apart.
bool AreOneSeries(std::span<const CubeInfo* const> cubes, std::ptrdiff_t maximumShared = 1);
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

// Computes the definition of the slices that both definitions select. False if there are none.
bool Intersect(const SliceDefinition& a, const SliceDefinition& b, SliceDefinition& out);

}  // namespace tovi
