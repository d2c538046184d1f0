// Several informations or definitions together.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

// How functions of several rasters bring their slices together.
struct MergeRules {
  bool matchVariable = true;    // variables pair by name, else by position
  bool unionDimension = false;  // dimensions have the values of any, else those common to all
};
// The slices that a function over these rasters has; null for rasters that take part in every slice. No variable is
// left when they have nothing in common.
//
// Times are common that are the same. A single date takes part in every slice of the others. Rasters without a common
// time still meet, unless the dimensions have the values of any: a season of every year wherever it recurs, a time in
// the only range or interval around it, and a single range in every slice. A single one does so on other dimensions,
// too.
CubeInfo MergeCubes(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Whether rasters follow each other in time, like the files of single days, which may share their last and first hour.
// Files of one name may share more, but less than half of their slices, where models stay apart.
bool AreOneSeries(std::span<const CubeInfo* const> cubes, std::ptrdiff_t mostShared = 1);
// Whether the merged slices may have other times in some of the rasters.
bool MeetsElsewhere(const CubeInfo& merged);
// What people are told of slices that find no partner in the other rasters; empty when there are none.
String WhatIsLeftOut(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged);
// What people are told where overlapping forecasts, which are dated by when they began, meet the times of others.
String WhatMeetsRuns(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Variables that are not merged, as some raster has none of the name.
struct LackedVariables {
  std::vector<String> names;
  std::size_t raster = 0;  // one that lacks the first of them
};
LackedVariables FindLackedVariables(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// What people are told when nothing is left; empty when no reason is known.
String WhyNothingMeets(std::span<const CubeInfo* const> cubes, const MergeRules& rules);
// Whether the merged variables stand for those of the same position in each raster, whatever their names.
bool PairsByPosition(std::span<const CubeInfo* const> cubes, const MergeRules& rules);

// The slices that both select. False when they have nothing in common.
bool Intersect(const SliceDefinition& a, const SliceDefinition& b, SliceDefinition& out);

}  // namespace tovi
