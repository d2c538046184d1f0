// Continuous change detection and classification (Zhu and Woodcock 2014): the observations of a pixel are modelled by a
// trend and the seasons. If several successive ones no longer fit, this is a change, and a new model begins.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

struct CCDCSettings {
  std::span<const std::int32_t> bands;       // the bands that are modelled and can show a change
  std::span<const std::int32_t> tmaskBands;  // the bands that show clouds and shadows best; empty: no screening
  double probability = 0.99;                 // of the chi-square distribution; observations beyond it do not fit
  double updatingFrequency = 365.25;  // in days; the model is fitted again after this much time with new observations
  std::int32_t minimumAnomalies = 6;  // this many successive observations that do not fit are a change
};

// The model at day t is slope · t + intercept + Σ sin_k · sin(kωt) + cos_k · cos(kωt), with one year as the period of
// ω. Sines and cosines for k = 2 and 3 follow ccdcCosine1; ccdcRmse is the error of the model.
enum CCDCCoefficient { ccdcSlope, ccdcIntercept, ccdcSine1, ccdcCosine1, ccdcRmse = 8, ccdcCoefficients };
inline constexpr double ccdcOmega = 0.017202423838958484;  // 2π / 365.25

struct CCDCModelSegment {
  std::int32_t first, last;                                  // indices in `dates`, both inclusive
  std::vector<std::array<double, ccdcCoefficients>> models;  // one for each modelled band
};

// `values` has one list for each band of the input, with as many elements as `dates`, which are in days. The segments
// are in order of time, and do not overlap. Fails if the series covers less than a year, or has fewer
// than twelve observations.
HRESULT CCDCRegression(std::span<const double> dates, std::span<const std::vector<double>> values,
                       const CCDCSettings& settings, std::vector<CCDCModelSegment>& out);

}  // namespace tovi
