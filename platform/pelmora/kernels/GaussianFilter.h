// Smoothing with a Gaussian that passes over invalid pixels.
#pragma once

#include <span>
#include <vector>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Where a Gaussian has fallen to a twentieth of its peak, in standard deviations. What lies farther away does not
// count.
inline constexpr double gaussianReach = 2.447746830680816;  // sqrt(-2 ln 0.05)

// Weights of the pixels from -radius to radius; the one in the middle is 1.
std::vector<double> GaussianWeights(double sigma, std::int32_t radius);

// Fills a band of `out`, a block that lacks the pixels of the source's edge under which the weights would reach out of
// it. Each pixel that is valid in the source becomes `factor` times the weighted mean of the valid pixels around it,
// taken down the columns and then along the row; the others stay invalid. Both lists of weights have an odd length.
void SmoothBand(const BandOfBlock& source, std::span<const double> across, std::span<const double> down, double factor,
                PixelBlock& out, std::int32_t band, const Store& rule);

}  // namespace tovi
