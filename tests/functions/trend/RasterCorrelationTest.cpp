/*
 * Checks the function that correlates two rasters pixel by pixel along their slices: its methods,
 * p-values, lags, gaps, pairing of dates, refusals and argument types. Helpers turn short series
 * of numbers into one-row cubes and join two of them with options into named arguments. The table
 * cases share one test body, which applies the function to a single pixel and compares the bands,
 * and where given their names. The later tests build their own cubes, and some only bind the
 * function to look at its result code.
 */
#include "functions/trend/RasterCorrelationFunctionArguments.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"

namespace tovi::test {
namespace rasterCorrelation {

constexpr char function[] = "RasterCorrelationFunction";

// Makes a raster of one row, whose pixels have these series.
ComPtr<Raster> Series(const std::vector<Values>& series, rstPixelType type = rstF64) {
  // Transposes the input: {1, 2} and {3, 4} become the rows (1, 3) and (2, 4), at the StdTime
  // values 1 and 2. The first series sets the number of slices, so a shorter one after it would be
  // read past its end.
  CubePicture cube{.dimensions = {{u"StdTime"}}};
  for (std::size_t slice = 0; slice < series.front().size(); ++slice) {
    Values line;
    for (const Values& values : series) line.push_back(values[slice]);
    cube.slices.push_back({static_cast<std::int32_t>(series.size()), 1, type, {line}});
    cube.dimensions[0].values.push_back({slice + 1.0, slice + 1.0});
  }
  return MakeCube(cube);
}

Named Correlating(const ComPtr<Raster>& first, const ComPtr<Raster>& second, const Named& more) {
  Named arguments{{u"Raster1", ValueOf(first)}, {u"Raster2", ValueOf(second)}};
  arguments.insert(arguments.end(), more.begin(), more.end());
  return arguments;
}

// Asks the dataset behind the raster, in band order, so that the result can be compared as one
// list.
std::vector<String> BandNames(const ComPtr<Raster>& raster) {
  const auto properties = Query<IRasterKeyProperties>(raster->view.Dataset());
  std::vector<String> names;
  for (std::int32_t band = 0; band < raster->BandCount(); ++band) {
    Variant name;
    properties->GetBandProperty(c_name_BandName, band, &name);
    names.push_back(To<String>(name));
  }
  return names;
}

// One pixel's input and expected output. A hole in bands means that the result must be invalid
// there, and empty names leave the band names unchecked.
struct Case {
  const char* what;
  Values first, second;
  Named options;
  Values bands;
  std::vector<String> names = {};
};

// Pearson for rising and uneven: the deviations from the means 3 and 4 have the product sum 6 and
// the square sums 10 and 6, so r = 6 / sqrt(60) = 0.7746.
const Values rising{1, 2, 3, 4, 5}, uneven{2, 4, 5, 4, 5}, constant{0.1, 0.1, 0.1, 0.1, 0.1};
const std::pair<const char16_t*, Variant> kendall{u"CorrelationMethod", 1}, spearman{u"CorrelationMethod", 2},
    withProbability{u"ComputePValue", true}, largest{u"ComputeMaxCorrelation", true},
    atEachLag{u"ComputeCrossCorrelation", true};
// Takes the options by value, so the shared constants can be passed without being changed.
Named Lag(std::int32_t lag, Named more = {}) {
  more.emplace_back(u"Lag", lag);
  return more;
}

// The expected numbers are those of scipy.stats, except that Kendall's correlation is his tau-a instead of tau-b.
class RasterCorrelation : public ::testing::TestWithParam<Case> {};

TEST_P(RasterCorrelation, Computes) {
  const Case& c = GetParam();
  const auto output = Apply(function, Correlating(Series({c.first}), Series({c.second}), c.options));
  EXPECT_EQ(output->view.pixelType, rstF64);
  // Each input has one pixel, so position 0 of a band is its whole content.
  Values bands;
  for (std::int32_t band = 0; band < output->BandCount(); ++band) bands.push_back(Read(output, band).at(0));
  ExpectValues(bands, c.bands, 1e-9);
  if (!c.names.empty()) EXPECT_EQ(BandNames(output), c.names);
}

// Kendall for rising and uneven: of 10 pairs 7 agree, 1 disagrees and 2 are tied, so (7 - 1) / 10
// = 0.6. Spearman gives tied values their mean rank, here 1, 2.5, 4.5, 2.5, 4.5, hence 7 /
// sqrt(90) = 0.7379. Lag 1 pairs 1, 2, 3, 4 with 4, 5, 4, 5. The order of shifting and dropping
// gaps matters: shifted first, the pairs are (1, 1), (2, 2), (3, 3) and correlate with 1, whereas
// dropping the gap first would give 0.5.
INSTANTIATE_TEST_SUITE_P(
    Methods, RasterCorrelation,
    ::testing::Values(
        Case{"Pearson", rising, uneven, {withProbability}, {0.7745966692, 0.1240270627}, {u"Correlation", u"pValue"}},
        Case{"Kendall", rising, uneven, {kendall, withProbability}, {0.6, 0.1171850872}},
        Case{"Kendall's p-value allows for ties",
             {1, 1, 1, 2, 2, 3, 3, 3, 4, 4},
             {1, 2, 2, 2, 3, 3, 3, 4, 4, 5},
             {kendall, withProbability},
             {32.0 / 45, 0.0021356935}},
        Case{"Spearman", rising, uneven, {spearman, withProbability}, {0.7378647874, 0.1546185231}},
        Case{"an unknown method is Kendall's", rising, uneven, {{u"CorrelationMethod", 7}}, {0.6}},
        Case{"tied pairs stay in the denominator", {1, 2, 2}, {1, 2, 3}, {kendall}, {2.0 / 3}},
        Case{"one rank throughout correlates with nothing", {3, 3, 3, 3}, {1, 2, 3, 4}, {spearman}, {hole}},
        Case{"one value throughout correlates with nothing", constant, uneven, {withProbability}, {hole, hole}},
        Case{"with Kendall's method, their correlation is 0", constant, uneven, {kendall, withProbability}, {0, 1}},
        Case{"perfect", rising, {2, 4, 6, 8, 10}, {withProbability}, {1, 0}},
        Case{"perfectly opposed", rising, {9, 7, 5, 3, 1}, {spearman, withProbability}, {-1, 0}},
        Case{"two pairs prove nothing", {1, 2}, {0.1, 0.7}, {withProbability}, {1, 1}},
        Case{"pairs with a later value of the second raster", rising, uneven, Lag(1), {0.4472135955}},
        Case{"pairs with an earlier value of the second raster", rising, uneven, Lag(-1, {spearman}), {0.632455532}},
        Case{"the longer series is cut", {1, 2, 3, 4, 5, 0}, {2, 4, 5, 4}, {kendall}, {0.5}},
        Case{"a pair with a gap is left out", rising, {2, 4, hole, 4, 5}, {withProbability}, {0.8705715, 0.1294285}},
        Case{"a gap is left out after shifting", {1, 2, hole, 3, 4}, {7, 1, 2, 5, 3}, Lag(1), {1}},
        Case{"one pair is not enough", {1, hole, 3}, {1, 2, hole}, {withProbability}, {hole, hole}}));

// With these two options the sign of Lag doesn't matter: -1 and 1 both cover the lags -1, 0 and 1,
// in ascending order. "Highest" compares signed values: the third case has -1, -0.8 and -2/3 at
// these lags, so the result is -2/3 at lag 1. Equal correlations leave the lowest lag, -2 among
// five perfect ones.
INSTANTIATE_TEST_SUITE_P(
    Lags, RasterCorrelation,
    ::testing::Values(Case{"a band for each lag",
                           rising,
                           uneven,
                           Lag(-1, {atEachLag, kendall}),
                           {0.5, 0.6, 1.0 / 3},
                           {u"CorrelationLag-1", u"CorrelationLag0", u"CorrelationLag1"}},
                      Case{"each lag with its probability; ComputeMaxCorrelation has no effect",
                           {1, 2, 3, 4},
                           {2, 2, 2, 5},
                           Lag(1, {atEachLag, largest, withProbability}),
                           {hole, hole, 0.7745966692, 0.2254033308, 0.8660254038, 1.0 / 3},
                           {u"CorrelationLag-1", u"pValueLag-1", u"CorrelationLag0", u"pValueLag0", u"CorrelationLag1",
                            u"pValueLag1"}},
                      Case{"the highest, even if another is farther from 0",
                           rising,
                           {5, 4, 3, 1, 2},
                           Lag(1, {largest, kendall}),
                           {-2.0 / 3, 1},
                           {u"MaxCorrelation", u"MaxLag"}},
                      Case{"the lowest lag of several with the same correlation",
                           rising,
                           rising,
                           Lag(2, {largest, withProbability}),
                           {1, -2, 0},
                           {u"MaxCorrelation", u"MaxLag", u"pValue"}},
                      Case{"no correlation at any lag", constant, rising, Lag(1, {largest}), {hole, hole}}));

// The four pixels are complete, constant, with a gap in the first raster, and empty in the second.
// A gap in one pixel must not remove that slice from its neighbours. The differing pixel types
// also show that the inputs needn't match.
TEST(RasterCorrelationTest, EachPixelHasItsOwnGaps) {
  const auto first = Series({rising, constant, {1, 2, hole, 4, 5}, rising}, rstF32);
  const auto second = Series({uneven, uneven, uneven, {hole, hole, hole, hole, hole}}, rstU8);
  ExpectValues(Read(Apply(function, Correlating(first, second, {}))), {0.7745966692, hole, 0.8705715001, hole}, 1e-9);
  const auto speckled =
      Correlating(MakeRandomCubeWithHoles(6), MakeRandomCubeWithHoles(5, rstS16), Lag(1, {atEachLag, withProbability}));
  const auto output = Apply(function, speckled);
  // The lags become bands, so the output has no slices of its own.
  EXPECT_FALSE(output->Slices());
  ExpectConsistentReads(output);
}

// Slices are paired by date and variable, whatever their order in the files.
TEST(RasterCorrelationTest, PairsSlicesByDateAndName) {
  // Values are given variable by variable, and within a variable in the order of its dates.
  const auto cube = [](std::vector<CubeVariable> variables, const Values& values) {
    std::vector<ComPtr<Raster>> slices;
    for (const auto& value : values)
      slices.push_back(MakeRaster({.columns = 1, .rows = 1, .type = rstF32, .bands = {{value}}}));
    return MakeCube(std::move(slices), {.variables = std::move(variables)});
  };
  const auto on = [](const char16_t* name, std::initializer_list<double> days) {
    CubeDimension time{u"StdTime"};
    for (const double day : days) time.values.push_back({day, day});
    return CubeVariable{.name = name, .dimensions = {time}};
  };
  // On days 3 to 5 this has the same values as part, 7, 2, 8, so the correlation is 1. Pairing by
  // position would match 9, 1, 7 with them instead.
  const auto longSeries = cube({on(u"rain", {1, 2, 3, 4, 5, 6})}, {9, 1, 7, 2, 8, 3});
  const auto part = cube({on(u"rain", {3, 4, 5})}, {7, 2, 8});
  // Heat comes first and shares the dates, so only matching by name finds the slices of rain.
  const auto weather = cube({on(u"heat", {3, 4, 5}), on(u"rain", {3, 4, 5})}, {1, 2, 3, 7, 2, 8});
  for (const auto& [first, second] :
       {std::pair(longSeries, part), {part, longSeries}, {weather, longSeries}, {part, weather}})
    for (const bool isUnion : {false, true})  // a date that only one raster has never forms a pair
      ExpectValues(Read(Apply(function, Correlating(first, second, {{u"UnionDimension", isUnion}}))), {1}, 1e-9);
  // Recurring months are paired with each matching date: 15 January, 15 February, 1 January and 1 February of the next
  // year.
  CubeVariable usual{.name = u"usual", .dimensions = {{u"StdTime"}}};
  usual.dimensions[0].PutValues({{-7000001, 1}, {-7000001, 2}});  // every January and every February
  // The pairs are (1, 10), (4, 20), (3, 10) and (6, 20), so r = 30 / sqrt(13 * 100) = 0.8321. Each
  // of the two recurring slices is used twice.
  const auto years = cube({on(u"rain", {16, 47, 367, 398})}, {1, 4, 3, 6});
  ExpectValues(Read(Apply(function, Correlating(years, cube({usual}, {10, 20}), {}))), {0.8320502943}, 1e-9);
  ComPtr<BasicRasterDataset> output;
  // No common date at all has its own error code; a single common date, as in the next check, is
  // an invalid argument because one pair can't correlate.
  EXPECT_EQ(Bind(function, Correlating(part, cube({on(u"rain", {8, 9})}, {1, 2}), {}), output), E_EMPTY_SELECTION);
  EXPECT_EQ(Bind(function, Correlating(part, cube({on(u"rain", {5, 9})}, {1, 2}), {}), output), E_INVALIDARG);
}

TEST(RasterCorrelationTest, RefusesLagsThatLeaveFewerThanTwoPairs) {
  const auto ten = MakeRandomCubeWithHoles(10), twelve = MakeRandomCubeWithHoles(12), one = MakeRandomCubeWithHoles(1);
  ComPtr<BasicRasterDataset> output;
  // Ten common slices leave 2 pairs at lag 8 and 1 at lag 9. The two extra slices of the longer
  // raster don't help, since it is cut to the common ones before shifting. The limit is the same
  // in each mode.
  for (const auto& [lag, result] : {std::pair(8, S_OK), {-8, S_OK}, {9, E_INVALIDARG}, {-9, E_INVALIDARG}})
    for (const Named& mode : {Named(), Named{atEachLag}, Named{largest}})
      EXPECT_EQ(Bind(function, Correlating(ten, twelve, Lag(lag, mode)), output), result) << lag;
  // This value has no positive counterpart in 32 bits, so its magnitude can't be had by plain
  // negation.
  EXPECT_EQ(Bind(function, Correlating(ten, twelve, Lag(std::numeric_limits<std::int32_t>::min())), output),
            E_INVALIDARG);
  EXPECT_EQ(Bind(function, Correlating(ten, one, {}), output), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Raster2"), String::npos) << ToUtf8(ErrorText());
  // A raster without slices is refused like one with too few.
  EXPECT_EQ(Bind(function, Correlating(ten, MakeRandomRasterWithHoles(3), {}), output), E_INVALIDARG);
}

TEST(RasterCorrelationTest, ArgumentsKeepTheirTypes) {
  const auto arguments = CreateArguments(function, {});
  const auto typed = Query<IRasterCorrelationFunctionArguments>(arguments.Get());
  ASSERT_TRUE(typed);
  // Starts with a value other than the default, so the check fails if the getter leaves it
  // untouched; the flag below starts with 5 for the same reason.
  toviCorrelationMethod method = toviSpearman;
  EXPECT_EQ(typed->get_CorrelationMethod(&method), S_OK);
  EXPECT_EQ(method, toviPearson);
  VARIANT_BOOL flag = 5;
  // Accepts S_FALSE too, as the flag was never set.
  EXPECT_GE(typed->get_ComputePValue(&flag), S_OK);
  EXPECT_EQ(flag, VARIANT_FALSE);
  EXPECT_EQ(typed->put_ComputePValue(VARIANT_TRUE), S_OK);
  Variant stored;
  EXPECT_EQ(arguments->GetValue(u"ComputePValue", &stored), S_OK);
  // The flag is stored as a 16-bit integer, not as VT_BOOL.
  EXPECT_EQ(stored.vt, VT_I2);
  EXPECT_EQ(typed->get_ComputePValue(&flag), S_OK);
  EXPECT_EQ(flag, VARIANT_TRUE);
}

}  // namespace rasterCorrelation
}  // namespace tovi::test
