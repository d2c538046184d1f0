// For functions that use the sensor model of an image.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

inline constexpr const char16_t* helpOfCorrectGeoid =
    u"True for heights above sea level (the geoid), false for heights above the ellipsoid. Default: as stated by the "
    u"DEM, otherwise above the ellipsoid.";

// For Binding::WarnIfGiven: why ZFactor and ZOffset have no effect.
inline constexpr const char16_t* whyNoHeightsChange =
    u"neither DEM nor ConstantZ sets a height, and the height in the sensor model needs no conversion.";

// Warns that there is no DEM. `remedy` is a sentence that says what to set.
void WarnOfNoHeights(const Binding& binding, TextView remedy);

// Returns whether the ground's heights are above sea level, instead of above the ellipsoid. The argument decides; if it
// is missing, the elevation raster does. Warns if neither declares it, and if the raster does not cover the whole
// image. The raster may be null. `image` has the map extent of the image, or of its requested part.
bool AreHeightsAboveSea(const Binding& binding, const Argument<bool>& correctsGeoid, const Raster* elevation,
                        const Grid& image);

// Fails if the image already lies on the map, because a sensor model refers to the sensor's own columns and rows.
HRESULT RefuseIfOnMap(const Binding& binding, const Input& image);

}  // namespace tovi
