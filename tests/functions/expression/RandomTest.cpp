/*
 * Binds "RandomFunction" to a model raster, a distribution and a list of parameters, then checks
 * the pixels, the chosen pixel type or the error text. Model builds the raster, and Distribution
 * packs it with the other two values into the named list that Apply, CreateArguments and Bind
 * take. One test asks the arguments object for its parameters directly, without binding a
 * function. The tests share no changing state, so they can run in any order.
 */
#include "functions/expression/RandomFunctionArguments.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

constexpr char random[] = "RandomFunction";

// Makes a raster whose cells and number of bands the random one gets.
ComPtr<Raster> Model(std::int32_t columns = 23, std::int32_t rows = 17) {
  // Both factors are widened before they are multiplied, so the product is not computed in 32
  // bits. The default size gives 23 × 17 = 391 ones, and the same list serves as both bands.
  const Values pixels(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows), 1.0);
  return MakeRaster({.columns = columns, .rows = rows, .type = rstU8, .bands = {pixels, pixels}});
}

Named Distribution(toviRandomDistribution distribution, const std::vector<double>& parameters,
                   const ComPtr<Raster>& model = Model()) {
  return {{u"RasterInfo", ValueOf(model)},
          {u"Distribution", distribution},
          {u"DistributionArgs", MakeDoubleArray(parameters)}};
}

TEST(Random, DependsOnlyOnThePositionOfACell) {
  // The cast below needs the enumerators from the first to the last to be consecutive numbers.
  for (std::int32_t distribution = toviRandomUniform01; distribution <= toviRandomNegativeBinomial; ++distribution) {
    // The binomial distribution gets 9 and a probability of 0.5. The pair 0.5 and 0.75 suits the
    // others, and as a minimum and maximum it is in ascending order. No two different whole
    // numbers lie between them, so uniform integers are exempt from the inequality below.
    const std::vector<double> parameters =
        distribution == toviRandomBinomial ? std::vector{9, 0.5} : std::vector{0.5, 0.75};
    const auto output = Apply(random, Distribution(static_cast<toviRandomDistribution>(distribution), parameters));
    ExpectConsistentReads(output);
    if (distribution != toviRandomUniformInteger) EXPECT_NE(Read(output, 0), Read(output, 1)) << distribution;
  }
}

TEST(Random, ChoosesATypeThatHoldsTheValues) {
  // Without a request, the limits decide: -5 to 100 fits into a signed byte, 200 exceeds its 127,
  // and -40000 is below the -32768 of 16 bits. A request for U8 that cannot hold -40000 gives way
  // to S32, while the requested floating-point types are kept.
  const struct {
    toviRandomDistribution distribution;
    std::vector<double> parameters;
    rstPixelType requested, expected;
  } cases[] = {{toviRandomUniform01, {}, rstUnknown, rstF32},
               {toviRandomUniform, {}, rstUnknown, rstF32},
               {toviRandomUniformInteger, {-5, 100}, rstUnknown, rstS8},
               {toviRandomUniformInteger, {-5, 200}, rstUnknown, rstS16},
               {toviRandomUniformInteger, {-40000, 200}, rstUnknown, rstS32},
               {toviRandomUniformInteger, {0, 254}, rstUnknown, rstU8},
               {toviRandomUniformInteger, {0, 255}, rstUnknown, rstU16},  // the limit already gets the next type
               {toviRandomUniformInteger, {-5, 100}, rstF64, rstF64},
               {toviRandomUniformInteger, {-40000, 200}, rstF32, rstF32},
               {toviRandomUniformInteger, {-40000, 200}, rstU8, rstS32},
               {toviRandomNormal, {0, 1}, rstUnknown, rstF32},
               {toviRandomPoisson, {4}, rstUnknown, rstU32},
               {toviRandomBinomial, {300, 0.5}, rstUnknown, rstU16},
               {toviRandomDistribution{12}, {}, rstUnknown, rstU8}};  // unknown
  for (const auto& c : cases) {
    const auto function = CreateFunction(random);
    // The request must precede Bind, because the type read afterwards is the one that Bind has
    // settled on.
    function->put_PixelType(c.requested);
    const auto arguments = CreateArguments(random, Distribution(c.distribution, c.parameters));
    ASSERT_EQ(function->Bind(arguments), S_OK) << ToUtf8(ErrorText());
    rstPixelType type = rstUnknown;
    function->get_PixelType(&type);
    EXPECT_EQ(type, c.expected) << c.distribution << " " << c.requested;
  }
}

TEST(Random, ParametersInTheListHavePriorityOverNamedOnes) {
  const auto arguments = CreateArguments(random, {{u"DistributionArgs", MakeDoubleArray(std::vector{3.0})},
                                                  {u"MinimumUniform", 1},
                                                  {u"MaximumUniform", 4}})
                             .Query<IRandomFunctionArguments2>();
  double value = 0;
  // The list has a single entry, so index 0 finds 3 there and the named value 1 is ignored.
  EXPECT_EQ(arguments->GetDistributionParameter(0, u"MinimumUniform", &value), S_OK);
  EXPECT_EQ(value, 3);
  // Index 1 is past the end of the list, so the named value 4 is used.
  EXPECT_EQ(arguments->GetDistributionParameter(1, u"MaximumUniform", &value), S_OK);
  EXPECT_EQ(value, 4);
  // Neither the list nor a name supplies this parameter, which yields 0 and success, not an error.
  EXPECT_EQ(arguments->GetDistributionParameter(1, u"Beta", &value), S_OK);
  EXPECT_EQ(value, 0);

  ASSERT_EQ(arguments->SetRasterInfoFromRaster(Model(500, 3)), S_OK);
  ComPtr<IRasterInfo> info;
  ASSERT_EQ(arguments->get_RasterInfo(&info), S_OK);
  std::int32_t columns = 0, bands = 0;
  info->get_Width(&columns);
  info->get_BandCount(&bands);
  EXPECT_EQ(columns, 500);
  EXPECT_EQ(bands, 2);
}

TEST(Random, RefusesParametersThatTheDistributionDoesNotAllow) {
  const struct {
    Named arguments;
    const char* culprit;
  } cases[] = {{{{u"Seed", 1}}, "RasterInfo"},
               {Distribution(toviRandomUniform, {5}), "MaximumUniform"},  // 0 by default, which is below 5
               {Distribution(toviRandomNormal, {0, -1}), "StandardDeviation"},
               {Distribution(toviRandomBinomial, {3, 1.5}), "Probability"},
               {Distribution(toviRandomGamma, {}), "Alpha"}};
  for (const auto& c : cases) {
    ComPtr<BasicRasterDataset> dataset;
    // The error text must contain the name of the parameter at fault, so a refusal for another
    // reason does not pass.
    EXPECT_EQ(Bind(random, c.arguments, dataset), E_INVALIDARG) << c.culprit;
    EXPECT_NE(ToUtf8(ErrorText()).find(c.culprit), std::string::npos) << ToUtf8(ErrorText());
  }
}

}  // namespace
}  // namespace tovi::test
