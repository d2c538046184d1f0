// Yearly pictures, which meet by year whatever their month is.
#pragma once

#include "platform/host/multidimensional/Merging.h"

namespace tovi {

// What people are told where those of different months have met in the merged slices. Empty for means of years,
// whatever day stands for these.
String WhatMeetsOtherMonths(std::span<const CubeInfo* const> cubes, const MergeRules& rules, const CubeInfo& merged);

}  // namespace tovi
