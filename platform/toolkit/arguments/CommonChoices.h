// Choices that many functions have in common.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/kernels/CommonGrid.h"

namespace tovi {

inline constexpr Choice extentTypes[] = {
    {u"First", toviExtentFirst}, {u"Intersection", toviExtentIntersection}, {u"Union", toviExtentUnion}};
inline constexpr Choice cellsizeTypes[] = {
    {u"First", toviCellsizeFirst},
    {u"Smallest", toviCellsizeSmallest},
    {u"Largest", toviCellsizeLargest},
    {u"Mean", toviCellsizeMean},
};
inline constexpr Choice resamplingTypes[] = {
    {u"Nearest", rstNearest},   {u"Bilinear", rstBilinear},       {u"Cubic", rstCubic},
    {u"Majority", rstMajority}, {u"CubicSpline", rstCubicSpline},
};

}  // namespace tovi
