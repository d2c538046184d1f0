// Arguments of the speckle filters.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// SpeckleFunction::Bind accepts the range from toviSpeckleEnhancedLee to toviSpeckleRefinedLee, so
// the values must stay without gaps. A new filter also needs a case in SpeckleFilter::Compute,
// which otherwise returns E_INVALIDARG, and a name in the list below.
enum toviSpeckleFilterType : std::int32_t {
  toviSpeckleEnhancedLee,
  toviSpeckleFrost,
  toviSpeckleGammaMAP,
  toviSpeckleKuan,
  toviSpeckleLee,
  toviSpeckleRefinedLee,
};
inline constexpr Choice speckleFilterTypes[] = {{u"EnhancedLee", toviSpeckleEnhancedLee},
                                                {u"Frost", toviSpeckleFrost},
                                                {u"GammaMAP", toviSpeckleGammaMAP},
                                                {u"Kuan", toviSpeckleKuan},
                                                {u"Lee", toviSpeckleLee},
                                                {u"RefinedLee", toviSpeckleRefinedLee}};

// The values are used in arithmetic: the window has 3 + 2 × value pixels on each side, so
// toviSpeckleKernel9x9, which is 3, gives 9. Larger windows are limited by the 32 weights in the
// Frost filter. A 13 × 13 window has 27 different distances and would fit, but 15 × 15 has 34 and
// would write past the end.
enum toviSpeckleFilterKernel : std::int32_t {
  toviSpeckleKernel3x3,
  toviSpeckleKernel5x5,
  toviSpeckleKernel7x7,
  toviSpeckleKernel9x9,
  toviSpeckleKernel11x11,
};
inline constexpr Choice speckleFilterKernels[] = {{u"3x3", toviSpeckleKernel3x3},
                                                  {u"5x5", toviSpeckleKernel5x5},
                                                  {u"7x7", toviSpeckleKernel7x7},
                                                  {u"9x9", toviSpeckleKernel9x9},
                                                  {u"11x11", toviSpeckleKernel11x11}};

// Only the Lee filter uses the model. Multiplicative leaves the additive mean and variance at 0,
// and Additive leaves the factor at 1 without variance. With Both, the one NoiseVar serves as the
// variance of the factor and of the added noise alike.
enum toviSpeckleNoiseModel : std::int32_t {
  toviSpeckleNoiseMultiplicative,
  toviSpeckleNoiseAdditive,
  toviSpeckleNoiseBoth,
};
inline constexpr Choice speckleNoiseModels[] = {{u"Multiplicative", toviSpeckleNoiseMultiplicative},
                                                {u"Additive", toviSpeckleNoiseAdditive},
                                                {u"AdditiveAndMultiplicative", toviSpeckleNoiseBoth}};

// The fallbacks have a second use: SpeckleFunction::Bind puts them in place of impossible values,
// so they must themselves be valid for the filters. A fallback of 0 for NLooks, for example, would
// lead to a division by 0.
struct ISpeckleFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B8099FF7-E990-4418-AD03-EFBD626875D7"_guid;
  // Real samples are filtered as they stand, so they must be powers already. For complex samples,
  // SpeckleFunction computes the powers itself.
  ARGUMENT(IUnknown*, Raster, .help = u"A radar image of powers, not of amplitudes or decibels.")
  ARGUMENT_SETTER_FIRST(toviSpeckleFilterType, FilterType, .choices = speckleFilterTypes, .codeIfAbsent = S_OK,
                        .help = u"The speckle filter. RefinedLee needs the FilterSize 7x7.")
  ARGUMENT_SETTER_FIRST(toviSpeckleFilterKernel, FilterSize, .choices = speckleFilterKernels, .codeIfAbsent = S_OK,
                        .help = u"The window around each pixel. Larger windows smooth more, and blur details.")
  ARGUMENT_SETTER_FIRST(toviSpeckleNoiseModel, NoiseModel, .choices = speckleNoiseModels, .codeIfAbsent = S_OK,
                        .onlyWith = {u"FilterType", {toviSpeckleLee}},
                        .help = u"Whether the noise is multiplicative, additive or both.")
  ARGUMENT_SETTER_FIRST(double, NoiseVar, .fallback = 0.25, .codeIfAbsent = S_OK,
                        .onlyWith = {u"FilterType", {toviSpeckleLee}}, .help = u"The variance of the noise.")
  ARGUMENT_SETTER_FIRST(double, AdditiveNoiseMean, .codeIfAbsent = S_OK, .onlyWith = {u"FilterType", {toviSpeckleLee}},
                        .help = u"The mean of the additive noise.")
  ARGUMENT_SETTER_FIRST(double, MultiplicativeNoiseMean, .fallback = 1, .codeIfAbsent = S_OK,
                        .onlyWith = {u"FilterType", {toviSpeckleLee}}, .help = u"The mean of the multiplicative noise.")
  ARGUMENT_SETTER_FIRST(
      std::int32_t, NLooks, .fallback = 1, .codeIfAbsent = S_OK,
      .onlyWith = {u"FilterType",
                   {toviSpeckleEnhancedLee, toviSpeckleGammaMAP, toviSpeckleKuan, toviSpeckleRefinedLee}},
      .help = u"The number of looks of the image. Fewer looks have stronger speckle. Lee and Frost do not use it.")
  ARGUMENT_SETTER_FIRST(double, DampFactor, .fallback = 1, .codeIfAbsent = S_OK,
                        .onlyWith = {u"FilterType", {toviSpeckleFrost, toviSpeckleEnhancedLee}},
                        .help = u"The damping factor. Larger numbers keep more details, and smooth less.")
};

}  // namespace tovi
