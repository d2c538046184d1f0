// Places on the ellipsoid, and heights above the geoid.
#pragma once

#include "platform/runtime/Result.h"

namespace tovi::SARUtilCoordSys {

// WGS 84
inline constexpr double equatorialRadius = 6378137.0, squaredEccentricity = 0.006694379990141381;

// Degrees and metres. False, with the outs untouched, when a number is not finite.
bool FromGeodeticToGeocentric(double squaredEccentricity, double equatorialRadius, double height, double latitude,
                              double longitude, double& x, double& y, double& z) noexcept;

// From heights above the ellipsoid to those above the geoid; `out` may be `heights`. False when the geoid's grid is not
// installed, or a place has no height.
bool GetOrthometricHeights(const double* latitudes, const double* longitudes, const double* heights, std::int64_t count,
                           double* out);

}  // namespace tovi::SARUtilCoordSys
