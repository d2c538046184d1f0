// Arguments of the stretch function.
#pragma once

#include "platform/host/rasters/StatisticsLists.h"
#include "platform/toolkit/arguments/ObjectLists.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// How the range of a band is determined. Any other number means minimum and maximum.
enum toviStretchType : std::int32_t {
  // Missing from ofAnyStretch, so the arguments under that condition, such as Min, Max and
  // Statistics, have no effect with this type.
  toviStretchNone = 0,
  toviStretchStandardDeviation = 3,
  // Listed in ofClips next to PercentClip, so MinPercent and MaxPercent count here too.
  toviStretchHistogram = 4,
  toviStretchMinimumMaximum = 5,
  toviStretchPercentClip = 6,
  // The only type with which SigmoidStrengthLevel counts. The clip percentages apply to it as
  // well.
  toviStretchSigmoid = 9,
};
// Connects the names of the types with their numbers, some with a remark. A new enumerator needs a
// row here, and an entry in ofAnyStretch or ofClips if the arguments under those conditions are to
// count for it.
inline constexpr Choice stretchTypes[] = {
    {u"None", toviStretchNone, u"only Gamma"},
    {u"StandardDeviation", toviStretchStandardDeviation},
    {u"Histogram", toviStretchHistogram, u"the same as PercentClip"},
    {u"MinimumMaximum", toviStretchMinimumMaximum},
    {u"PercentClip", toviStretchPercentClip},
    {u"Sigmoid", toviStretchSigmoid, u"an S-shaped curve over the range of the output"},
};

// The stretch types with which an argument has an effect.
inline constexpr OtherArgument ofAnyStretch{u"StretchType",
                                            {toviStretchStandardDeviation, toviStretchHistogram,
                                             toviStretchMinimumMaximum, toviStretchPercentClip, toviStretchSigmoid}};
// StandardDeviation and MinimumMaximum are left out, so the percentages have no effect with them.
inline constexpr OtherArgument ofClips{u"StretchType",
                                       {toviStretchPercentClip, toviStretchHistogram, toviStretchSigmoid}};

// COM clients find methods by their position, so the order of the arguments belongs to the iid:
// moving, inserting or removing one would break clients that were built against it.
struct IStretchFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "411BED09-C7D3-4716-9682-77B2B88B0ADA"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviStretchType, StretchType, .choices = stretchTypes,
           .help = u"The range of input values that is stretched to the range from Min to Max.")
  ARGUMENT(IDoubleArray*, Gamma, .fallback = 1, .onlyWith = {u"UseGamma", {true}},
           .help =
               u"The gamma of each band: numbers above 1 brighten the middle tones, numbers below 1 darken them. The "
               u"last number applies to all further bands.")
  ARGUMENT(IArray*, Statistics, .kind = ArgumentKind::Statistics, .onlyWith = ofAnyStretch,
           .help =
               u"The statistics of each band, instead of those of the raster. If a file has none, they are estimated "
               u"from about a million pixels, which may miss the extremes.")
  ARGUMENT(IArray*, Histograms, .kind = ArgumentKind::Statistics, .objectClass = u"RasterHistogram",
           .acceptsCatalogFields = false, .onlyWith = ofAnyStretch,
           .help = u"The histogram of each band, instead of those of the raster.")
  ARGUMENT_SETTER_FIRST(double, NumberOfStandardDeviations, .name = u"NumberOfStandardDeviation", .fallback = 2.5,
                        .alias = u"NumberOfStandardDeviations",
                        .onlyWith = {u"StretchType", {toviStretchStandardDeviation}},
                        .help = u"The distance from the mean to both ends of the range, in standard deviations.")
  ARGUMENT(bool, UseGamma, .help = u"Whether Gamma is applied.")
  ARGUMENT(double, Min, .onlyWith = ofAnyStretch, .help = u"The lowest value of the output.")
  ARGUMENT(double, Max, .fallback = 255, .onlyWith = ofAnyStretch, .help = u"The highest value of the output.")
  ARGUMENT(double, MinPercent, .fallback = 2, .onlyWith = ofClips,
           .help = u"The percentage of the lowest values that PercentClip cuts off.")
  ARGUMENT(double, MaxPercent, .fallback = 2, .onlyWith = ofClips,
           .help = u"The percentage of the highest values that PercentClip cuts off.")
};

// Extends the first interface under an iid of its own, which leaves the layout of the first one
// unchanged for its clients. Later additions should follow the same pattern.
struct IStretchFunctionArguments2 : Interface<IStretchFunctionArguments> {
  static constexpr GUID iid = "248E30E5-B730-487D-822B-0E25E8BBCF1C"_guid;
  ARGUMENT(bool, DRA, .onlyWith = ofAnyStretch,
           .help =
               u"Whether each displayed part is stretched by its own pixels (dynamic range adjustment), instead of the "
               u"whole image.")
  ARGUMENT(bool, EstimateStatsHistogram,
           .help =
               u"Whether PercentClip computes missing histograms from the pixels, instead of using the whole range of "
               u"Statistics.")
  ARGUMENT(bool, ComputeGamma, .onlyWith = {u"UseGamma", {true}},
           .help = u"Whether Gamma is computed from the statistics of each band.")
  ARGUMENT_WITHOUT_ACCESSORS(std::int32_t, SigmoidStrengthLevel, .onlyWith = {u"StretchType", {toviStretchSigmoid}},
                             .help = u"The strength of the sigmoid curve.")
};

// Overrides three getters and inherits the others. The two lists need conversion because their
// arguments may hold something other than an array, and the number of standard deviations because
// it can be stored under two names.
class StretchFunctionArguments final : public FunctionArguments<IStretchFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Returns any list, or a single object, as an array.
  HRESULT get_Statistics(IArray** out) override {
    // Reads the argument as it is stored and leaves the conversion to the helper, whose result
    // goes to the caller unchanged, including failures and S_FALSE.
    return CopyToOutAsArray<IRasterStatisticsArray>(Statistics.Value(*this), out);
  }
  HRESULT get_Histograms(IArray** out) override {
    return CopyToOutAsArray<IRasterHistogramArray>(Histograms.Value(*this), out);
  }
  // The plural name takes precedence, although the setter writes the singular.
  HRESULT get_NumberOfStandardDeviations(double* out) override {
    // Only S_OK ends the search. With any other result, and with a null `out`, the inherited
    // getter decides what is returned, so the alias lookup never gets a null pointer.
    if (out && Get(NumberOfStandardDeviations.alias, out) == S_OK) return S_OK;
    return FunctionArguments::get_NumberOfStandardDeviations(out);
  }
};

}  // namespace tovi
