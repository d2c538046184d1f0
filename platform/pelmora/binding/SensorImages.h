// What functions share that know from where an image's pixels were seen.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/Binding.h"

namespace tovi {

inline constexpr const char16_t* helpOfCorrectGeoid =
    u"True for heights above sea level, false for heights above the ellipsoid; missing: what the DEM's file says of "
    u"its "
    u"heights, and if it says nothing, above the ellipsoid.";

inline constexpr const char16_t* whyNoHeightsChange =
    u"neither DEM nor ConstantZ gives a height, and the one that the image's sensor model assumes is true already.";

void WarnOfNoHeights(const Binding& binding);

// Whether the heights of the ground are above the sea, instead of above the ellipsoid: as the argument says or, where
// it is missing, as the elevation raster does. Tells the user when neither does, and when the raster has no
// heights for the image or a part of it. The raster may be null; `image` is the place on the map
// that the image is wanted for.
bool AreHeightsAboveSea(const Binding& binding, const Argument<bool>& correctsGeoid, const Raster* elevation,
                        const Grid& image);

// Refuses an image that lies on the map already, since a model of its sensor speaks of the sensor's own columns and
// rows.
HRESULT RefuseImageOnMap(const Binding& binding, const Input& image);

}  // namespace tovi
