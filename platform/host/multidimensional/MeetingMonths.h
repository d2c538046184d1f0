// What people are told of slices that meet though they describe different times: yearly pictures, which meet by year
// whatever their month is, and sums.
#pragma once

#include "platform/host/multidimensional/Merging.h"

namespace tovi {

// Where pictures of different months have met in the merged slices. Empty for means of years, whatever day stands for
// these.
String WhatMeetsOtherMonths(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged);
// Where sums over a month, say, have met those of its days. A mean of the month may stand for each day, but no sum.
String WhatMeetsOtherSums(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged);

}  // namespace tovi
