// Arguments of the LandTrendr function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ILandTrendrFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8D4DF7CC-CAAF-464E-8DD0-F6DAD028DF41"_guid;
  ARGUMENT(
      IUnknown*, Raster,
      .help = u"A multidimensional raster of images over several years. Of several variables only the first counts.")
  ARGUMENT(String, ProcessingBand, .resolves = false,
           .help = u"The name of the band in which changes are looked for; without it the first band.")
  ARGUMENT(String, SnappingDate, .resolves = false,
           .help = u"The day that stands for each year, like \"06-30\"; without it the first of July.")
  ARGUMENT(std::int32_t, MaxSegments, .fallback = 6, .low = 1, .resolves = false,
           .help = u"Into how many straight pieces the history of a pixel is divided at the most.")
  ARGUMENT(double, SpikeThreshold, .fallback = 0.9, .low = 0, .high = 1, .resolves = false,
           .help = u"How much a single odd year is flattened: 0 flattens all, 1 none.")
  ARGUMENT(std::int32_t, MinObs, .fallback = 6, .low = 1, .resolves = false,
           .help = u"How many years with valid pixels a fit needs.")
  ARGUMENT(
      std::int32_t, VertexCountOvershoot, .fallback = 3, .low = 0, .resolves = false,
      .help = u"How many more turning points than MaxSegments allows are tried first, before the weakest are dropped.")
  ARGUMENT(bool, PreventOneYearRecovery, .resolves = false, .putsShort = true,
           .help = u"Whether a recovery within a single year is taken for noise.")
  ARGUMENT(double, RecoveryThreshold, .fallback = 0.25, .low = above0, .high = 1, .resolves = false,
           .help = u"The fastest recovery that is believed, as a share of the range of values in a year.")
  ARGUMENT(double, PValueThreshold, .fallback = 0.01, .low = above0, .high = below1, .resolves = false,
           .help = u"How likely a model may be to fit by chance; a lower number keeps fewer models.")
  ARGUMENT(
      double, BestModelProportion, .fallback = 1.25, .low = 1, .resolves = false,
      .help =
          u"How much less significant than the best model one with more pieces may be and still be taken, as a factor.")
  ARGUMENT(bool, RecoveryIncreaseTrend, .fallback = 1, .resolves = false, .putsShort = true,
           .help = u"Whether recovering pixels gain in value, as those of vegetation indices do.")
  ARGUMENT(bool, OutputOtherBands, .fallback = 1, .resolves = false, .putsShort = true,
           .help = u"Whether the other bands are modelled too, between the turning points of the first.")
};

}  // namespace tovi
