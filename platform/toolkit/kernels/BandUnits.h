// The unit, scale and offset of a band's values.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Returns a warning for functions that average decibels; empty if no band is in decibels.
String WarningOfDecibels(const Raster& averaged);

// Whether the file declares anomalies, differences, deviations, errors or ranges. For these, units of temperature have
// no zero point: a difference of 1 °C is 1.8 °F.
bool AreDifferences(const Raster& raster, std::int32_t band);
bool AreDifferences(const CubeVariable& variable);
// The attribute with which files declare temperature differences, and its value.
inline constexpr const char16_t *unitsMetadata = u"units_metadata", *ofDifferences = u"temperature: difference";

std::optional<Packing> PackingOf(const Raster& raster, std::int32_t band);  // empty without a valid scale
// Returns the scale and offset with which values have to be unpacked. Empty for codes, for values that are not packed,
// and for packed values that users know as they are stored, like reflectances times 10000.
std::optional<Packing> PackingToUndo(const Raster& raster, std::int32_t band);

}  // namespace tovi
