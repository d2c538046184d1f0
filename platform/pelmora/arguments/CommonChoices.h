// The names of choices that many functions offer.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"
#include "platform/pelmora/kernels/CommonGrid.h"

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
// "Unknown" leaves the choice to the function.
inline constexpr Choice pixelTypes[] = {
    {u"Unknown", rstUnknown}, {u"U1", rstU1},           {u"U2", rstU2},           {u"U4", rstU4},
    {u"U8", rstU8},           {u"S8", rstS8},           {u"U16", rstU16},         {u"S16", rstS16},
    {u"U32", rstU32},         {u"S32", rstS32},         {u"F32", rstF32},         {u"F64", rstF64},
    {u"CF32", rstComplexF32}, {u"CF64", rstComplexF64}, {u"CS16", rstComplexS16}, {u"CS32", rstComplexS32},
};

}  // namespace tovi
