// Arguments of the random function.
#pragma once

#include "functions/expression/RandomDistributions.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// The names under which Distribution can be chosen. A new distribution needs an entry here and in
// the enumeration, and a case in both InfoOf and MakeRandomValues. Without these cases, no
// parameters are read and the values are those of Uniform01.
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

// The arguments as other components see them. Callers find the methods by their position, so the
// order of the declarations is part of the interface and must not change under the same
// identifier.
struct IRandomFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6C9161FF-98EF-44FC-8614-94D2DDC1BD5D"_guid;
  // The value is a Variant because either a description or a raster may be given. That is why the
  // accessors are declared separately: the getter returns an IRasterInfo, whereas the setter takes
  // any IUnknown. There is no default, as the function has no input from which it could take its
  // size.
  ARGUMENT_WITHOUT_ACCESSORS(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .need = Need::Always,
                             .help = u"The extent, cell size and bands of the output, or a raster that has them.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IUnknown*, put_RasterInfo, RasterInfo)
  ARGUMENT(std::int32_t, Seed, .codeIfAbsent = S_OK, .help = u"The same seed returns the same pixels again.")
  ARGUMENT(std::int32_t, GeneratorType, .fallback = 1, .codeIfAbsent = S_OK,
           .help = u"Another number returns other pixels for the same seed.")
  ARGUMENT(toviRandomDistribution, Distribution, .fallback = toviRandomUniform, .choices = randomDistributions,
           .settersAcceptAnyNumber = true, .codeIfAbsent = S_OK, .help = u"The distribution of the values.")
  // The parameters of the distribution, in its order. They take precedence over the named ones.
  ARGUMENT_WITHOUT_ACCESSORS(
      IDoubleArray*, DistributionArgs,
      .help =
          u"The parameters of the distribution in their order, instead of the named ones, such as \"0 5\" for Uniform.")
  ARGUMENT_GET(IDoubleArray*, get_DistributionArgs, DistributionArgs)
  ARGUMENT_PUT(IUnknown*, put_DistributionArgs, DistributionArgs)
  virtual HRESULT SetRasterInfoFromRaster(IRaster* raster) = 0;  // uses the raster's cells and bands
  // Returns the parameter at this index of DistributionArgs or, if the list is too short, the argument with this name.
  // 0 if there is neither.
  virtual HRESULT GetDistributionParameter(std::int32_t index, const char16_t* name, double* out) = 0;

  // RandomFunction requests these by the names in InfoOf, so each `onlyWith` has to agree with the
  // cases there: ExponentialMean also serves Poisson, and Probability serves three distributions.
  // Need::Depends marks those for which 0, the value of an absent argument, is out of range in at
  // least one of their distributions. The integer limits are doubles, too, and MakeRandomValues
  // truncates them, so 2.9 counts as 2.
  ARGUMENT_WITHOUT_ACCESSORS(double, MinimumUniform, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomUniform}}, .help = u"The lowest value.")
  ARGUMENT_WITHOUT_ACCESSORS(double, MaximumUniform, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomUniform}}, .help = u"The highest value.")
  ARGUMENT_WITHOUT_ACCESSORS(double, MinimumInteger, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomUniformInteger}}, .help = u"The lowest value.")
  ARGUMENT_WITHOUT_ACCESSORS(double, MaximumInteger, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomUniformInteger}}, .help = u"The highest value.")
  ARGUMENT_WITHOUT_ACCESSORS(double, NormalMean, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomNormal}}, .help = u"The mean.")
  ARGUMENT_WITHOUT_ACCESSORS(double, StandardDeviation, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomNormal}}, .help = u"The standard deviation.")
  ARGUMENT_WITHOUT_ACCESSORS(double, ExponentialMean, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomExponential, toviRandomPoisson}},
                             .help = u"The mean.")
  ARGUMENT_WITHOUT_ACCESSORS(double, Alpha, .acceptsCatalogFields = false, .helpOmitsDefault = true,
                             .need = Need::Depends, .onlyWith = {u"Distribution", {toviRandomGamma}},
                             .help = u"The shape, above 0.")
  ARGUMENT_WITHOUT_ACCESSORS(double, Beta, .acceptsCatalogFields = false, .helpOmitsDefault = true,
                             .need = Need::Depends, .onlyWith = {u"Distribution", {toviRandomGamma}},
                             .help = u"The scale, above 0.")
  ARGUMENT_WITHOUT_ACCESSORS(double, N, .acceptsCatalogFields = false,
                             .onlyWith = {u"Distribution", {toviRandomBinomial}}, .help = u"The number of trials.")
  ARGUMENT_WITHOUT_ACCESSORS(double, r, .acceptsCatalogFields = false, .helpOmitsDefault = true, .need = Need::Depends,
                             .onlyWith = {u"Distribution", {toviRandomNegativeBinomial}},
                             .help = u"The number of successes that ends a series of trials, above 0.")
  ARGUMENT_WITHOUT_ACCESSORS(double, Probability, .acceptsCatalogFields = false, .helpOmitsDefault = true,
                             .need = Need::Depends,
                             .onlyWith = {u"Distribution",
                                          {toviRandomBinomial, toviRandomGeometric, toviRandomNegativeBinomial}},
                             .help = u"The probability of success in each trial, from 0 to 1.")
};

// A later identifier of the same interface.
struct IRandomFunctionArguments2 : Interface<IRandomFunctionArguments> {
  // It adds no methods, so a pointer obtained with either identifier offers the same ones.
  // ReadDistribution asks for this one.
  static constexpr GUID iid = "E3758340-C297-4816-9EB9-0476CF78CD36"_guid;
};

// Has no fields of its own: what the methods return comes from the argument values that the base
// class manages, so a description set by SetRasterInfoFromRaster is what get_RasterInfo returns
// later.
class RandomFunctionArguments final : public FunctionArguments<IRandomFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Null and S_OK if there is none.
  HRESULT get_RasterInfo(IRasterInfo** out) override {
    return CopyToOut(ObjectOf<IRasterInfo>(RasterInfo.Value(*this)), out);
  }
  HRESULT SetRasterInfoFromRaster(IRaster* raster) override {
    return Guard([&]() -> HRESULT {
      ComPtr<IRasterInfo> info;
      // If the raster cannot be described, the method returns here, and the previous RasterInfo
      // stays in place.
      RETURN_IF_FAILED(DescribeCells(raster, info));
      return put_RasterInfo(info);
    });
  }
  // Looks in DistributionArgs by index first, and then among the named arguments. With Uniform and
  // the list "0 5", the indexes 0 and 1 return 0 and 5, and MinimumUniform and MaximumUniform are
  // ignored. With the list "3", index 1 is beyond its end, so MaximumUniform supplies the second
  // parameter.
  HRESULT GetDistributionParameter(std::int32_t index, const char16_t* name, double* out) override {
    if (!out) return E_POINTER;
    return Guard([&]() -> HRESULT {
      const std::vector<double> listed = DistributionArgs(*this);
      // The sign is tested before the cast, which would turn a negative index into a huge one.
      // Such an index goes straight to the name.
      if (index >= 0 && static_cast<std::size_t>(index) < listed.size())
        return SetOut(listed[static_cast<std::size_t>(index)], out);
      const Variant value = Value(View(name));
      // Absent arguments return 0 and S_OK, so a caller cannot tell them from a given 0.
      // ReadDistribution relies on its range check to refuse 0 where the distribution does not
      // allow it.
      if (IsEmpty(value)) return SetOut(0.0, out);
      // A value that is present but cannot be converted to a number is an error, and does not
      // count as 0 like an absent one.
      return To(value, *out) ? S_OK : DISP_E_TYPEMISMATCH;
    });
  }
};

}  // namespace tovi
