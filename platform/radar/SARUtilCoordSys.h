// Places on the ellipsoid, and heights above the geoid.
#pragma once

#include "platform/runtime/Result.h"

namespace tovi::SARUtilCoordSys {

// WGS 84
inline constexpr double equatorialRadius = 6378137.0, squaredEccentricity = 0.006694379990141381;

// In degrees and metres. Returns false, and changes nothing, if a number is not finite.
bool FromGeodeticToGeocentric(double squaredEccentricity, double equatorialRadius, double height, double latitude,
                              double longitude, double& x, double& y, double& z) noexcept;

// Converts heights above the ellipsoid to heights above the geoid. `out` may be `heights`. Returns false if the grid of
// the geoid is not installed, or if a place has no height.
bool GetOrthometricHeights(const double* latitudes, const double* longitudes, const double* heights, std::int64_t count,
                           double* out);

}  // namespace tovi::SARUtilCoordSys
