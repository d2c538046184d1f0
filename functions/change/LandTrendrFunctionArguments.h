// Arguments of the LandTrendr function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Several limits act together. 6 segments have 7 vertices, so an overshoot of 3 lets the search
// start with up to 10. A recovery threshold of 0.25 means that regaining the full range of values
// takes at least 4 years. With a best model proportion of 1.25 and a best p-value of 0.004, a
// model with more segments is still preferred up to 0.005. The limits above0 and below1 exclude 0
// and 1 themselves.
struct ILandTrendrFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8D4DF7CC-CAAF-464E-8DD0-F6DAD028DF41"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  // ProcessingBand and SnappingDate state no fallback, so their defaults are applied where they
  // are used: for an empty band name, ReadSettings skips the search and leaves the band as it was
  // initialised. The minimum of observations is compared with the number of years, not of images.
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A multidimensional raster of images over several years. If it has several variables, the first one is "
               u"used.")
  ARGUMENT(String, ProcessingBand,
           .help = u"The name of the band in which changes are searched. Default: the first band.")
  ARGUMENT(String, SnappingDate,
           .help = u"The day whose image represents a year, like \"06-30\". Default: the first of July.")
  ARGUMENT(std::int32_t, MaxSegments, .fallback = 6, .low = 1,
           .help = u"The maximum number of straight segments that are fitted to a pixel's time series.")
  ARGUMENT(double, SpikeThreshold, .fallback = 0.9, .low = 0, .high = 1,
           .help = u"How strongly single outliers are dampened: 0 removes all, 1 none.")
  ARGUMENT(std::int32_t, MinObs, .fallback = 6, .low = 1, .help = u"The minimum number of years with valid pixels.")
  ARGUMENT(std::int32_t, VertexCountOvershoot, .fallback = 3, .low = 0,
           .help = u"The number of additional vertices (turning points) that are tried before the weakest are removed.")
  ARGUMENT(bool, PreventOneYearRecovery, .storesBooleanAsShort = true,
           .help = u"Whether a recovery within a single year counts as noise.")
  ARGUMENT(double, RecoveryThreshold, .fallback = 0.25, .low = above0, .high = 1,
           .help = u"The fastest valid recovery per year, as a fraction of the range of values.")
  ARGUMENT(double, PValueThreshold, .fallback = 0.01, .low = above0, .high = below1,
           .help = u"The highest p-value of a valid model. Lower numbers keep fewer models.")
  ARGUMENT(double, BestModelProportion, .fallback = 1.25, .low = 1,
           .help = u"How much less significant than the best model a model with more segments may be, as a factor.")
  ARGUMENT(bool, RecoveryIncreaseTrend, .fallback = 1, .storesBooleanAsShort = true,
           .help = u"Whether values increase during recovery, like vegetation indices.")
  ARGUMENT(bool, OutputOtherBands, .fallback = 1, .storesBooleanAsShort = true,
           .help = u"Whether the other bands are modelled too, between the vertices of the first band.")
};

}  // namespace tovi
