// The names of choices that many functions offer.
#pragma once

#include "platform/pelmora/function/Arguments.h"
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

}  // namespace tovi
