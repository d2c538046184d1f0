// Arguments of the random function.
#pragma once

#include "functions/expression/RandomDistributions.h"
#include "platform/host/rasters/RasterInfo.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr Choice randomDistributions[] = {{u"Uniform01", toviRandomUniform01},
                                                 {u"Uniform", toviRandomUniform},
                                                 {u"UniformInteger", toviRandomUniformInteger},
                                                 {u"Normal", toviRandomNormal},
                                                 {u"Exponential", toviRandomExponential},
                                                 {u"Poisson", toviRandomPoisson},
                                                 {u"Gamma", toviRandomGamma},
                                                 {u"Binomial", toviRandomBinomial},
                                                 {u"Geometric", toviRandomGeometric},
                                                 {u"NegativeBinomial", toviRandomNegativeBinomial}};

struct IRandomFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6C9161FF-98EF-44FC-8614-94D2DDC1BD5D"_guid;
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo)  // of the output; or a raster that is like it
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IUnknown*, put_RasterInfo, RasterInfo)
  ARGUMENT(std::int32_t, Seed, .whenAbsent = S_OK)
  ARGUMENT(std::int32_t, GeneratorType, .fallback = 1, .whenAbsent = S_OK)
  ARGUMENT(toviRandomDistribution, Distribution, .fallback = toviRandomUniform, .choices = randomDistributions,
           .putsAny = true, .whenAbsent = S_OK)
  // The parameters of the distribution in its order, which count before those that have names.
  ARGUMENT_ROW(IDoubleArray*, DistributionArgs)
  ARGUMENT_GET(IDoubleArray*, get_DistributionArgs, DistributionArgs)
  ARGUMENT_PUT(IUnknown*, put_DistributionArgs, DistributionArgs)
  virtual HRESULT SetRasterInfoFromRaster(IRaster* raster) = 0;  // its cells and bands
  virtual HRESULT GetDistributionParameter(std::int32_t index, const char16_t* name, double* out) = 0;

  ARGUMENT_ROW(double, MinimumUniform, .resolves = false)
  ARGUMENT_ROW(double, MaximumUniform, .resolves = false)
  ARGUMENT_ROW(double, MinimumInteger, .resolves = false)
  ARGUMENT_ROW(double, MaximumInteger, .resolves = false)
  ARGUMENT_ROW(double, NormalMean, .resolves = false)
  ARGUMENT_ROW(double, StandardDeviation, .resolves = false)
  ARGUMENT_ROW(double, ExponentialMean, .resolves = false)  // of Poisson too
  ARGUMENT_ROW(double, Alpha, .resolves = false)
  ARGUMENT_ROW(double, Beta, .resolves = false)
  ARGUMENT_ROW(double, N, .resolves = false)
  ARGUMENT_ROW(double, r, .resolves = false)
  ARGUMENT_ROW(double, Probability, .resolves = false)
};

struct IRandomFunctionArguments2 : Interface<IRandomFunctionArguments> {
  static constexpr GUID iid = "E3758340-C297-4816-9EB9-0476CF78CD36"_guid;
};

class RandomFunctionArguments final : public FunctionArguments<IRandomFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_RasterInfo(IRasterInfo** out) override;  // null and S_OK when there is none
  HRESULT SetRasterInfoFromRaster(IRaster* raster) override;
  HRESULT GetDistributionParameter(std::int32_t index, const char16_t* name, double* out) override;
};

}  // namespace tovi
