// Continuous change detection and classification, after Zhu and Woodcock (2014): a pixel's observations are described
// by a trend and the seasons, and where several in a row no longer fit, something has changed and a new description
// begins.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

struct CCDCSettings {
  std::span<const std::int32_t> bands;       // that are modelled and can show a change
  std::span<const std::int32_t> tmaskBands;  // in which clouds and shadows stand out; none: nothing is screened
  double probability = 0.99;                 // of chi-square, above which an observation does not fit
  double updatingFrequency = 365.25;         // days of new observations, after which the model is fitted again
  std::int32_t minimumAnomalies = 6;         // so many in a row are a change
};

// The model at day t is slope · t + intercept + Σ sin_k · sin(kωt) + cos_k · cos(kωt), where ω is a year's.
enum CCDCCoefficient { ccdcSlope, ccdcIntercept, ccdcSine1, ccdcCosine1, ccdcRmse = 8, ccdcCoefficients };
inline constexpr double ccdcOmega = 0.017202423838958484;  // 2π / 365.25

struct CCDCModelSegment {
  std::int32_t first, last;                                  // observations
  std::vector<std::array<double, ccdcCoefficients>> models;  // of each modelled band
};

// `values` has one list for each band of the input, as long as `dates`, which are in days. Segments are in time order
// and do not overlap. A series of less than a year, or of fewer than twelve observations, has none, and fails.
HRESULT CCDCRegression(std::span<const double> dates, std::span<const std::vector<double>> values,
                       const CCDCSettings& settings, std::vector<CCDCModelSegment>& out);

}  // namespace tovi
