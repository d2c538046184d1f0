/*
 * Tests the raster function that looks through a stack of values at each pixel and returns the
 * position of the highest, lowest, median or sought value, or counts the values within limits.
 * Most rules are rows of a table, which one parameterized test turns into small rasters, applies
 * and compares. The separate tests after it cover inputs that do not fit the table, such as
 * several bands, mixed types, cubes and series of dates. Positions start at 0 and run through the
 * bands of all rasters, or along a dimension if one is given. Expected pixels use hole for a
 * missing value.
 */
#include "functions/aggregation/ArgStatisticsFunctionArguments.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char function[] = "ArgStatisticsFunction";
constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// Each line becomes a raster with one band, so the index of a line is its position in the stack.
// All of them get the same type. Rasters with several bands or different types are built in the
// tests themselves.
Variant RastersOf(rstPixelType type, const std::vector<Values>& lines) {
  std::vector<Variant> rasters;
  for (const Values& line : lines) rasters.push_back(ValueOf(Line(type, {line})));
  return Objects(rasters);
}

// Inputs are read by column: the first value of each raster belongs to the first pixel. In the
// first case below, the pixels see 5, 7, 7, then 7, 7, 9, then 9, 7, 7. The highest value is tied
// in the first, at position 2 in the second and at position 0 in the third.
struct Case {
  const char* what;
  // Duration and RangeCount return a number of values, not a position. With limits of 6 and 9, the
  // values 5, 7, 9, 7, 5 have a longest run of 3. RangeCount does not need the values to be
  // adjacent.
  std::int32_t statistic;  // 0 ArgMax, 1 ArgMin, 2 ArgMedian, 3 Duration, 4 RangeCount, 8 Occurrence
  rstPixelType type;
  std::vector<Values> inputs;  // one raster each
  Values expected;
  // Added to the rasters and the statistic, which the test sets itself.
  Named more = {};
};

// By default, ties get the class 100.
const Named first{{u"AllowTies", false}}, last{{u"AllowTies", false}, {u"UseLastOccurrence", true}};
const Named tiesAreMissing{{u"UndefinedClass", -1}}, missingIsIgnored{{u"IgnoreNoData", true}};
// Both limits belong to the range: with 6 and 9, the values 6 and 9 count.
Named Range(double low, double high) { return {{u"MinValue", low}, {u"MaxValue", high}}; }
// comparison: 0 equal to the value, 1 less, 2 greater
Named Search(double value, std::int32_t comparison) {
  // Ties are switched off, so if several values match, the first one gives the position: 1, 2, 2
  // searched for 2 gives 1, not the class of ties.
  return {{u"Value", value}, {u"ComparisonType", comparison}, {u"AllowTies", false}};
}

class ArgStatistics : public ::testing::TestWithParam<Case> {};

TEST_P(ArgStatistics, Computes) {
  const Case& c = GetParam();
  const auto output =
      Apply(function, With({{u"Rasters", RastersOf(c.type, c.inputs)}, {u"ArgStatisticsType", c.statistic}}, c.more));
  // Holds for the whole table, as no case has more than five inputs or a class of ties above 100.
  // A case with larger numbers needs a test of its own.
  EXPECT_EQ(output->view.pixelType, rstU8);
  ExpectConsistentReads(output);
  ExpectValues(Read(output), c.expected);
}

// In the median case, equal values are ordered by position and are not a tie. The third pixel has
// 7, 5, 5, 7; sorted, the upper of the two middle values is the 7 at position 0. The fourth has 4,
// 4, 4 and a missing value, so the middle one is at position 1. In the last case, only the value
// is given: the comparison defaults to equality and ties are allowed, hence 100 where both rasters
// contain 3.
INSTANTIATE_TEST_SUITE_P(
    Statistics, ArgStatistics,
    ::testing::Values(
        Case{"ties get the undefined class", 0, rstU8, {{5, 7, 9}, {7, 7, 7}, {7, 9, 7}}, {100, 2, 0}},
        Case{"or are missing if it is negative", 0, rstU8, {{5, 7}, {7, 7}, {7, 9}}, {hole, 2}, tiesAreMissing},
        Case{"without ties, the first one counts", 0, rstU8, {{5}, {7}, {7}}, {1}, first},
        Case{"or the last one", 0, rstU8, {{5}, {7}, {7}}, {2}, last},
        Case{"unsigned numbers", 0, rstU16, {{65535}, {1}}, {0}}, Case{"signed numbers", 0, rstS16, {{-1}, {1}}, {1}},
        Case{"the smallest", 1, rstS16, {{-1, 1}, {1, -3}}, {0, 1}},
        Case{"a NaN counts only when it comes first", 0, rstF32, {{nan, 3}, {3, nan}, {5, 5}}, {0, 2}},
        Case{"a missing value makes the result missing", 0, rstU8, {{1, hole}, {2, 2}}, {1, hole}},
        Case{"unless missing values are ignored",
             0,
             rstU8,
             {{hole, 9, hole}, {2, 2, hole}, {1, hole, hole}},
             {1, 0, hole},
             missingIsIgnored},
        Case{"the upper median",
             2,
             rstU16,
             {{3, 30, 7, 4}, {9, 10, 5, 4}, {hole, 20, 5, 4}, {hole, hole, 7, hole}},
             {1, 2, 0, 1},
             missingIsIgnored},
        Case{"the longest run",
             3,
             rstU8,
             {{5, 6, 1, 6}, {7, 9, 6, 1}, {9, 6, 7, 6}, {7, 1, 1, 6}, {5, 2, 1, 7}},
             {3, 3, 2, 3},
             Range(6, 9)},
        Case{"a missing value does not break a run, but a NaN does",
             3,
             rstF32,
             {{7, 7}, {hole, nan}, {7, 7}},
             {2, 1},
             With(Range(6, 9), missingIsIgnored)},
        Case{"the number of values in a range", 4, rstU8, {{5, 1}, {7, 2}, {5, 3}}, {2, 0}, Range(5, 5.9)},
        Case{"limits outside the range of the type have no effect", 4, rstU8, {{0}, {255}}, {2}, Range(-1, 300)},
        Case{"but no value is in a range above that of the type", 4, rstU8, {{44}, {255}}, {0}, Range(300, 400)},
        Case{"limits are rounded to single precision like the values", 4, rstF32, {{0.1}}, {1}, Range(0.1, 0.1)},
        Case{"without limits, all values except NaN count", 4, rstF64, {{1e300}, {nan}, {-1e300}}, {2}},
        Case{"integers above a fractional limit", 4, rstU8, {{0, 1}, {1, 0}, {2, 0}}, {2, 1}, Range(0.5, 9)},
        Case{"the first value that is equal", 8, rstS16, {{1, 2}, {2, 1}, {2, 1}}, {1, 0}, Search(2, 0)},
        Case{"no whole number is equal to a fraction", 8, rstS16, {{2}, {3}}, {hole}, Search(2.7, 0)},
        Case{"the first value that is less", 8, rstS16, {{-1, 0}, {-3, 1}}, {1, hole}, Search(-2.5, 1)},
        Case{"the first value that is greater", 8, rstU8, {{0}, {1}}, {0}, Search(-1, 2)},
        Case{"no value of the type is equal to one beyond it", 8, rstU8, {{0}}, {hole}, Search(256, 0)},
        Case{
            "pixels without a match are missing", 8, rstU8, {{1, 3, 3}, {1, 3, 1}}, {hole, 100, 0}, {{u"Value", 3.0}}}),
    [](const auto& test) { return std::to_string(test.index); });

TEST(ArgStatisticsTest, CountsTheBandsOfAllRasters) {
  const auto two = [](double a, double b) { return ValueOf(Line(rstU8, {{a}, {b}})); };
  // The bands of both rasters form one stack of 1, 2, 9, 3, so the 9 is at position 2 although it
  // is the first band of its raster.
  ExpectValues(Read(Apply(function, {{u"Rasters", Objects({two(1, 2), two(9, 3)})}})), {2});
  // A single raster can be given as "Raster", and the statistic by its name in any case of letters
  // tested here, which is lower case.
  ExpectValues(Read(Apply(function, {{u"Raster", two(1, 2)}, {u"ArgStatisticsType", u"argmax"}})), {1});
  // The limit for the small type lies between these two calls. 255 bands have positions up to 254
  // and fit U8. With 256 bands the result is S16.
  EXPECT_EQ(Apply(function, {{u"Rasters", ValueOf(Line(rstU8, std::vector<Values>(255, {1})))}})->view.pixelType,
            rstU8);
  EXPECT_EQ(Apply(function, {{u"Rasters", ValueOf(Line(rstU8, std::vector<Values>(256, {1})))}})->view.pixelType,
            rstS16);
}

TEST(ArgStatisticsTest, ComparesRastersOfDifferentTypes) {
  const Variant mixed =
      Objects({ValueOf(Line(rstU8, {{200}})), ValueOf(Line(rstF32, {{1000}})), ValueOf(Line(rstF32, {{2000.5}}))});
  // If the values were converted to the U8 of the first raster, 1000 and 2000.5 could no longer be
  // told apart.
  ExpectValues(Read(Apply(function, {{u"Rasters", mixed}})), {2});

  // As F32, 0.7 is smaller than as F64.
  const Named sevenTenths{{u"Rasters", Objects({ValueOf(Line(rstF64, {{0.7}})), ValueOf(Line(rstF32, {{0.7}}))})}};
  const auto count = [&](const Named& more) { return Read(Apply(function, With(sevenTenths, more))); };
  // The number 0.7 has to be rounded to the type of each raster before it is compared. Against the
  // F64 value, the F32 pixel of about 0.69999999 would be below the limit, and the count would be
  // 1.
  ExpectValues(count(With(Range(0.7, 1), {{u"ArgStatisticsType", 4}})), {2});
  // Asking for the last match gives position 1 only if the F32 raster is equal to 0.7 as well.
  ExpectValues(count(With(Search(0.7, 0), {{u"ArgStatisticsType", 8}, {u"UseLastOccurrence", true}})), {1});
}

TEST(ArgStatisticsTest, ReadsConsistently) {
  const Variant rasters =
      Objects({ValueOf(MakeRandomRasterWithHoles(2)), ValueOf(MakeRandomRasterWithHoles(2, rstF32, /*seed=*/2))});
  // All twelve combinations get the same limits, value and comparison, whether or not the
  // statistic needs them. No expected pixels are given, as the rasters are random.
  for (const std::int32_t statistic : {0, 1, 2, 3, 4, 8})
    for (const bool ignoresNoData : {false, true})
      ExpectConsistentReads(Apply(function, {{u"Rasters", rasters},
                                             {u"ArgStatisticsType", statistic},
                                             {u"IgnoreNoData", ignoresNoData},
                                             {u"MinValue", 30.0},
                                             {u"Value", 50.0},
                                             {u"ComparisonType", 2}}));
}

TEST(ArgStatisticsTest, NumbersDefaultToOneForHosts) {
  const auto arguments = CreateArguments(function, {}).Query<IArgStatisticsFunctionArguments2>();
  // The variables start at 0, so a getter that writes nothing would not pass for the default of 1.
  double low = 0, high = 0, value = 0;
  std::int32_t undefinedClass = 0;
  arguments->get_MinValue(&low);
  arguments->get_MaxValue(&high);
  arguments->get_Value(&value);
  arguments->get_UndefinedClass(&undefinedClass);
  ExpectValues({low, high, value, undefinedClass}, {1, 1, 1, 1});
  EXPECT_EQ(arguments->get_MinValue(nullptr), E_POINTER);
  toviArgStatisticsType type = toviArgMax;
  // The statistic is set by its name and read back through the typed getter, which must return the
  // matching constant.
  arguments.Query<IRasterFunctionArguments>()->PutValue(u"ArgStatisticsType", Variant(u"rangecount"));
  EXPECT_EQ(arguments->get_ArgStatisticsType(&type), S_OK);
  EXPECT_EQ(type, toviRangeCount);
  const auto json = ParseJSONObject(uR"({"IgnoreNoData": true, "AllowTies": false})");
  ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), S_OK);
  Variant ignores, ties;
  arguments.Query<IRasterFunctionArguments>()->GetValue(u"IgnoreNoData", &ignores);
  arguments.Query<IRasterFunctionArguments>()->GetValue(u"AllowTies", &ties);
  EXPECT_EQ(ignores.vt, VT_I2);  // hosts read it as a 16-bit integer
  // In COM, true is -1 in a 16-bit integer, so a 1 here would not equal VARIANT_TRUE.
  EXPECT_EQ(ignores.iVal, -1);
  EXPECT_EQ(ties.vt, VT_BOOL);
  EXPECT_FALSE(ties.boolVal);
}

TEST(ArgStatisticsTest, RefusesWhatItCannotCompute) {
  const Variant one = RastersOf(rstU8, {{1}});
  ExpectRefused(function, {}, "Rasters");
  ExpectRefused(function, {{u"Rasters", Objects({})}}, "Rasters");
  // Limits in reverse order are refused, not swapped, and the message names the lower one.
  ExpectRefused(function, With({{u"Rasters", one}, {u"ArgStatisticsType", 3}}, Range(5, 4)), "MinValue");
  // An unknown statistic has its own error code, unlike the refusals above, which use the default
  // code of the check.
  ExpectRefused(function, {{u"Rasters", one}, {u"ArgStatisticsType", 10}}, "ArgStatisticsType", E_NOTIMPL);
}

// Two depths and three times.
ComPtr<Raster> DeepCube(const std::vector<Values>& slices, rstPixelType type = rstF32) {
  // The last dimension changes fastest, so the slices come in pairs: for each time, first depth 10
  // and then depth 20. Slices 0, 2 and 4 are the series at depth 10. The dimensions require
  // exactly six slices.
  std::vector<Picture> pictures;
  for (const Values& slice : slices) pictures.push_back({.columns = 2, .rows = 1, .type = type, .bands = {slice}});
  return MakeCube({.dimensions = {{u"StdTime", {{100, 100}, {104, 104}, {109, 109}}}, {u"depth", {{10, 10}, {20, 20}}}},
                   .slices = pictures});
}

TEST(ArgStatisticsTest, WorksAlongADimensionOfACube) {
  const auto cube = DeepCube({{1, 5}, {7, 7}, {3, hole}, {8, 7}, {2, 4}, {9, 1}});
  const Named along{{u"Rasters", ValueOf(cube)}, {u"Dimension", u"stdtime"}, {u"IgnoreNoData", true}};
  const auto positions = Apply(function, along);
  EXPECT_EQ(positions->view.pixelType, rstU8);
  ExpectConsistentReads(positions);
  // Without a choice of depth, the first one is read. Its series are 1, 3, 2 and 5, missing, 4, so
  // the highest values are at positions 1 and 0. At depth 20, the second pixel has 7 twice, which
  // is a tie.
  ExpectValues(Read(positions), {1, 0});
  ExpectValues(Read(At(positions, u"depth", 20)), {2, 100});

  // This statistic returns the time at the position instead of the position: 1 becomes 104. The
  // result needs F64 for this. A negative class makes the tie at depth 20 a missing pixel, so it
  // cannot be taken for a time.
  const auto times = Apply(function, With(along, {{u"ArgStatisticsType", u"ArgMaxValue"}, {u"UndefinedClass", -1}}));
  EXPECT_EQ(times->view.pixelType, rstF64);
  ExpectValues(Read(times), {104, 100});
  ExpectValues(Read(At(times, u"depth", 20)), {109, hole});
  EXPECT_EQ(To<String>(times->Property(c_name_DataType)), u"stdtime");  // the pixels are values of this dimension

  const Named medians{{u"Rasters", ValueOf(cube)}, {u"Dimension", u"StdTime"}, {u"ArgStatisticsType", 2}};
  // Missing values are not ignored here, so the gap in the second pixel makes its median missing.
  ExpectValues(Read(Apply(function, medians)), {2, hole});
  ExpectValues(Read(Apply(function, {{u"Rasters", ValueOf(cube)}, {u"IgnoreNoData", true}, {u"AllowTies", false}})),
               {5, 1});  // all slices are one stack
  ExpectRefused(function, {{u"Rasters", ValueOf(cube)}, {u"Dimension", u"height"}}, "Dimension");
}

TEST(ArgStatisticsTest, FindsTheExtremesOfLongSeries) {
  // One, two, and all slices with the highest value; one before a missing pixel; all missing except the last.
  constexpr std::size_t length = 37;
  std::vector<Picture> slices(length, {.columns = 5, .rows = 1, .bands = {{1, 1, 4, 1, 1}}});
  // The background is 1, except for the third pixel, which is 4 in all slices. Each call places a
  // single 4 or a gap.
  const auto put = [&](std::size_t slice, std::size_t pixel, std::optional<double> value) {
    slices[slice].bands[0][pixel] = value;
  };
  put(20, 0, 4);
  put(3, 1, 4);
  put(35, 1, 4);
  put(7, 3, 4);
  put(30, 3, hole);
  put(36, 4, 4);
  std::vector<DimensionValue> times;
  for (std::size_t i = 0; i < length; ++i) times.push_back({static_cast<double>(i), static_cast<double>(i)});
  const Named highest{{u"Rasters", ValueOf(MakeCube({.dimensions = {{u"StdTime", times}}, .slices = slices}))}};
  // With the signs reversed, the highest values become the lowest at the same positions, so both
  // cubes share the expected results below. The first cube must be built before this loop changes
  // the slices.
  for (Picture& slice : slices)
    for (std::optional<double>& value : slice.bands[0])
      if (value) value = -*value;
  const Named lowest{{u"Rasters", ValueOf(MakeCube({.dimensions = {{u"StdTime", times}}, .slices = slices}))},
                     {u"ArgStatisticsType", 1}};
  for (const Named& arguments : {highest, lowest}) {
    // The second and third pixels have ties and get 100. The fourth has its 4 in slice 7, but the
    // gap in slice 30 makes it missing until gaps are ignored. Without ties, the third pixel gives
    // 0 for the first slice or 36 for the last.
    ExpectValues(Read(Apply(function, arguments)), {20, 100, 100, hole, 36});
    ExpectValues(Read(Apply(function, With(With(arguments, first), missingIsIgnored))), {20, 3, 0, 7, 36});
    ExpectValues(Read(Apply(function, With(With(arguments, last), missingIsIgnored))), {20, 35, 36, 7, 36});
  }
}

TEST(ArgStatisticsTest, WholeNumbersOfACubeAreComparedWithFractionsToo) {
  const std::vector<Values> slices{{1, 5}, {2, 2}, {3, 3}, {4, 9}, {2, 2}, {0, 0}};
  for (const rstPixelType type : {rstS16, rstS32}) {
    const Named cube{{u"Rasters", ValueOf(DeepCube(slices, type))}};
    // No dimension is given, so all six slices count. The first pixel has 1, 2, 3, 4, 2, 0, of
    // which 3 and 4 lie between 2.9 and 4.9. Limits cut to 2 and 4 would also count both 2s and
    // give 4.
    ExpectValues(Read(Apply(function, With(With(cube, {{u"ArgStatisticsType", 4}}), Range(2.9, 4.9)))), {2, 1});
    // Cutting 2.7 would find the 2, and rounding it would find the 3. Neither is equal to it.
    ExpectValues(Read(Apply(function, With(With(cube, {{u"ArgStatisticsType", 8}}), Search(2.7, 0)))), {hole, hole});
  }
}

TEST(ArgStatisticsTest, PixelTypeCanHoldTheClassOfTies) {
  // Both rasters contain 7, so the result is the class of ties itself, and the output type has to
  // hold it. The values tested lie at the limits of U8 and S16.
  const auto expect = [](std::int32_t undefinedClass, const Named& more, rstPixelType type, double result) {
    const Named tied{{u"Rasters", RastersOf(rstU8, {{7}, {7}})}, {u"UndefinedClass", undefinedClass}};
    const auto output = Apply(function, With(tied, more));
    EXPECT_EQ(output->view.pixelType, type) << undefinedClass;
    ExpectValues(Read(output), {result});
  };
  expect(255, {}, rstU8, 255);
  expect(256, {}, rstS16, 256);
  expect(32768, {}, rstS32, 32768);
  // If ties are not allowed, the class cannot occur, and 256 does not widen the type.
  expect(256, first, rstU8, 0);
}

TEST(ArgStatisticsTest, PixelTypeCanHoldEveryPosition) {
  const auto positionIn = [](const std::vector<std::size_t>& bandCounts) {
    std::vector<Variant> rasters;
    for (const std::size_t count : bandCounts) {
      std::vector<Values> bands(count, {0});
      // The last band of each raster gets a value one higher than that of the raster before, and
      // the other bands are 0. The highest value is therefore in the very last band: with 1 and
      // 300 bands at position 300, with twice 20000 at 39999, which is too large for S16.
      bands.back() = {static_cast<double>(rasters.size() + 1)};
      rasters.push_back(ValueOf(Line(rstU8, bands)));
    }
    return Read(Apply(function, {{u"Rasters", Objects(rasters)}}));
  };
  ExpectValues(positionIn({1, 300}), {300});
  ExpectValues(positionIn({20000, 20000}), {39999});
}

TEST(ArgStatisticsTest, ComputesManyBandsInParts) {
  std::vector<Values> bands(2100, Values(150, 0));
  Values expected;
  for (std::size_t pixel = 0; pixel < 150; ++pixel) {
    // Every pixel has its only 1 in a different band, 13 bands after that of the previous pixel.
    // The last one, pixel 149, is in band 1937 of 2100. A part that lost its offset would give a
    // position that is too small.
    bands[pixel * 13][pixel] = 1;
    expected.push_back(static_cast<double>(pixel * 13));
  }
  const auto raster = MakeRaster({.columns = 75, .rows = 2, .type = rstF64, .bands = bands});
  ExpectValues(Read(Apply(function, {{u"Rasters", ValueOf(raster)}})), expected);
}

TEST(ArgStatisticsTest, VariablesDoNotFormASeries) {
  const CubeDimension time{u"StdTime", {{1, 1}, {2, 2}}};
  std::vector<ComPtr<Raster>> slices;
  // The first two slices belong to rain and the others to heat. As one stack, the 200 at position
  // 3 would win everywhere. Separately, rain has its highest value at 0 and heat at 1.
  for (const double value : {5, 3, 100, 200}) slices.push_back(Line(rstF32, {{value}}));
  const auto weather = MakeCube(std::move(slices), {.variables = {{u"rain", {time}}, {u"heat", {time}}}});
  const auto highest = Apply(function, {{u"Rasters", ValueOf(weather)}});
  ExpectValues(Read(highest), {0});
  highest->view.slices = {.entries = {{.variable = u"heat"}}};
  ExpectValues(Read(highest), {1});
}

TEST(ArgStatisticsTest, TakesTheSlicesOfACubeAsRasters) {
  ComPtr<IRasterEnumeration> slices;
  DeepCube({{1, 5}, {7, 7}, {3, 8}, {8, 7}, {2, 4}, {9, 1}})->GetSliceEnumeration(&slices);
  // The enumeration yields six separate rasters, so times and depths are not told apart. The first
  // pixel has 1, 7, 3, 8, 2, 9, and its highest value is at position 5.
  ExpectValues(Read(Apply(function, {{u"Rasters", Variant(slices)}})), {5, 2});
}

TEST(ArgStatisticsTest, CubesWithTheSameDatesShareTheirPositions) {
  const auto early = DeepCube({{3, 1}, {0, 0}, {8, 1}, {0, 0}, {1, 1}, {0, 0}});
  const auto late = DeepCube({{9, 1}, {0, 0}, {1, 1}, {0, 0}, {1, 2}, {0, 0}});
  const auto output =
      Apply(function, {{u"Rasters", Objects({ValueOf(early), ValueOf(late)})}, {u"Dimension", u"StdTime"}});
  // At the first depth, the 9 is in the first slice of the second cube and the 2 in its last. They
  // count as positions 0 and 2 of the shared dates; counted through both cubes, they would be 3
  // and 5.
  ExpectValues(Read(output), {0, 2});
}

TEST(ArgStatisticsTest, FilesOfOneDateEachHaveAPositionEach) {
  const auto day = [](double time, const Values& line) {
    return ValueOf(MakeCube(
        {.dimensions = {{u"StdTime", {{time, time}}}}, .slices = {{.columns = 3, .rows = 1, .bands = {line}}}}));
  };
  const Variant days = Objects({day(100, {1, 5, 2}), day(101, {7, 1, 3}), day(102, {2, 2, 9})});
  // Three cubes with one date each form a series of three, with or without the name of the
  // dimension. The first pixel has 1, 7, 2, so its highest value is on the second day.
  for (const Variant& dimension : {Variant(), Variant(u"StdTime")})
    ExpectValues(Read(Apply(function, {{u"Rasters", days}, {u"Dimension", dimension}})), {1, 0, 2});
}

TEST(ArgStatisticsTest, CubesOfDifferentTimesKeepTheirDates) {
  const auto cube = [](const std::vector<Values>& lines, std::vector<DimensionValue> times) {
    std::vector<Picture> slices;
    for (const Values& line : lines) slices.push_back({.columns = 3, .rows = 1, .bands = {line}});
    return ValueOf(MakeCube({.dimensions = {{u"StdTime", std::move(times)}}, .slices = slices}));
  };
  const Variant years = Objects(
      {cube({{5, 1, 7}, {1, 1, 1}}, {{100, 100}, {110, 110}}), cube({{1, 1, 1}, {2, 9, 7}}, {{465, 465}, {475, 475}})});
  const auto latest = Apply(function, {{u"Rasters", years}, {u"ArgStatisticsType", u"ArgMaxValue"}});
  ExpectValues(Read(latest), {100, 475, 100});  // the last pixel has a tie, which is class 100
  // Along the dimension, a position counts within its own cube. The 9 is in the second slice of
  // the second cube and gives 1, not 3. The third pixel has its 7 at position 0 of one cube and
  // position 1 of the other, which is still a tie.
  ExpectValues(Read(Apply(function, {{u"Rasters", years}, {u"Dimension", u"StdTime"}})), {0, 1, 100});

  // The first raster may have no slices. Its date is known only from its acquisition date.
  const Variant dated = cube({{5, 1, 7}, {1, 9, 1}}, {{100, 100}, {110, 110}});
  for (const bool isDated : {false, true}) {
    const ComPtr<Raster> scene = Apply("IdentityFunction", On(Line(rstF32, {{1, 1, 8}})));
    if (isDated) EXPECT_EQ(scene->view.Dataset()->SetProperty(c_name_AcquisitionDate, Variant::Date(90)), S_OK);
    const auto output =
        Apply(function, {{u"Rasters", Objects({ValueOf(scene), dated})}, {u"ArgStatisticsType", u"ArgMaxValue"}});
    // Only the third pixel has its highest value in the scene, so only this one depends on the
    // scene's date. Without a date there is no time to return, and the pixel is missing.
    ExpectValues(Read(output), {100, 110, isDated ? std::optional(90.0) : hole});
    EXPECT_EQ(To<String>(output->Property(c_name_DataType)), u"StdTime");
  }
}

TEST(ArgStatisticsTest, KnowsItsSlicesOnceItIsBound) {
  const auto object = CreateFunction(function);
  const auto aggregation = object.Query<IRasterAggregationFunction>();
  ASSERT_TRUE(aggregation);
  // Starts with a number that is not a possible count, so a value left unwritten is noticed.
  std::int32_t count = -7;
  EXPECT_EQ(aggregation->get_SliceCount(&count), E_PENDING);
  ASSERT_EQ(object->Bind(CreateArguments(function, {{u"Rasters", RastersOf(rstU8, {{1}})}})), S_OK);
  EXPECT_EQ(aggregation->get_SliceCount(&count), S_OK);
  EXPECT_EQ(count, 0);  // the raster has no slices
  // The same object is bound a second time, and the count must follow the new arguments instead of
  // keeping the 0.
  ASSERT_EQ(object->Bind(CreateArguments(function, {{u"Rasters", ValueOf(MakeRandomCubeWithHoles(3))}})), S_OK);
  aggregation->get_SliceCount(&count);
  EXPECT_EQ(count, 3);
}

}  // namespace
}  // namespace tovi::test::one_row
