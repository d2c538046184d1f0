// Matches slices by their day or month, whatever the time of day and the calendar of their files.
#pragma once

#include "platform/host/multidimensional/SourceTime.h"

namespace tovi {

// Whether each of the series has at most one slice a day or a month, which lasts no longer. Two days in different
// months are no months.
bool HaveOneSliceEach(toviTimeUnits dayOrMonth, std::span<const CubeDimension* const> series);

// Returns the position of the only slice on the same day, or in the same month; empty if there are none or several.
std::vector<std::size_t> FindSameDate(const CubeDimension& series, const DimensionValue& time,
                                      toviTimeUnits dayOrMonth);

}  // namespace tovi
