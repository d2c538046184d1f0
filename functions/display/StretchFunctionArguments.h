// Arguments of the stretch function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

// Where the range of a band comes from. Any other number means minimum and maximum.
enum toviStretchType : std::int32_t {
  toviStretchNone = 0,  // only gamma
  toviStretchStandardDeviation = 3,
  toviStretchHistogram = 4,  // the same as percent clip
  toviStretchMinimumMaximum = 5,
  toviStretchPercentClip = 6,
  toviStretchSigmoid = 9,  // no range: an S-shaped curve over the output's
};
inline constexpr Choice stretchTypes[] = {
    {u"None", toviStretchNone},
    {u"StandardDeviation", toviStretchStandardDeviation},
    {u"Histogram", toviStretchHistogram},
    {u"MinimumMaximum", toviStretchMinimumMaximum},
    {u"PercentClip", toviStretchPercentClip},
    {u"Sigmoid", toviStretchSigmoid},
};

struct IStretchFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "411BED09-C7D3-4716-9682-77B2B88B0ADA"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviStretchType, StretchType, .choices = stretchTypes)
  ARGUMENT(IDoubleArray*, Gamma)
  ARGUMENT(IArray*, Statistics, .kind = ArgumentKind::Statistics)
  ARGUMENT(IArray*, Histograms, .resolves = false, .inJson = false)
  ARGUMENT_PUT_FIRST(double, NumberOfStandardDeviations, .name = u"NumberOfStandardDeviation", .fallback = 2.5,
                     .alias = u"NumberOfStandardDeviations")
  ARGUMENT(bool, UseGamma)
  ARGUMENT(double, Min)
  ARGUMENT(double, Max, .fallback = 255)
  ARGUMENT(double, MinPercent, .fallback = 2)
  ARGUMENT(double, MaxPercent, .fallback = 2)
};

struct IStretchFunctionArguments2 : Interface<IStretchFunctionArguments> {
  static constexpr GUID iid = "248E30E5-B730-487D-822B-0E25E8BBCF1C"_guid;
  ARGUMENT(bool, DRA)  // dynamic range adjustment: each block is stretched by its own statistics
  // Of an input without statistics, from a sample. Otherwise integers are stretched over the range of their type.
  ARGUMENT(bool, EstimateStatsHistogram)
  ARGUMENT(bool, ComputeGamma)
  ARGUMENT_ROW(std::int32_t, SigmoidStrengthLevel)
};

class StretchFunctionArguments final : public FunctionArguments<IStretchFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Whatever lists them, or a single one, comes out as an array.
  HRESULT get_Statistics(IArray** out) override;
  HRESULT get_Histograms(IArray** out) override;
  // A value under the name in the plural wins, though the put writes the singular.
  HRESULT get_NumberOfStandardDeviations(double* out) override;
};

}  // namespace tovi
