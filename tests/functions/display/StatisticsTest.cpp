// Focal statistics, attached statistics and thresholds. Expected values are computed by hand; tests/render/stretch.py
// compares with scipy.
#include "functions/display/StatisticsFunctionArguments.h"
#include "functions/display/StatisticsHistogramFunctionArguments.h"
#include "functions/display/ThresholdFunctionArguments.h"
#include "tests/Cubes.h"
#include "tests/functions/bands/Bands.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char focal[] = "StatisticsFunction", attach[] = "StatisticsHistogramFunction";
constexpr char threshold[] = "ThresholdFunction";

// The window is one row high by default. If `fills` is true, valid cells stay as they are and only
// NoData cells get a result.
Named Window(std::int32_t type, std::int32_t columns, std::int32_t rows = 1, bool fills = false) {
  return {{u"Type", type}, {u"Columns", columns}, {u"Rows", rows}, {u"FillNoDataOnly", fills}};
}

TEST(FocalStatistics, CountOnlyValidCells) {
  // Neighbours that are NoData or outside the raster are left out of the count. With three
  // columns, the first cell sees 4 and 1, so its mean is 2.5, rounded to 3, and the third cell
  // sees 1 and 1. The hole itself stays a hole unless filling is asked for.
  const Values line{4, 1, 1, hole, 6, 9};
  const struct {
    const char* what;
    rstPixelType type;
    Values input;
    Named arguments;
    // The deviation divides by the number of cells: 4, 1 and 1 have the mean 2 and the squares 4,
    // 1 and 1, so the result is the root of 6 / 3. When filling, results do not feed further
    // results: the fifth cell stays a hole although its left neighbour was filled.
    Values expected;
  } cases[] = {
      {"minimum", rstU8, line, Window(toviFocalMinimum, 3), {1, 1, 1, hole, 6, 6}},
      {"maximum", rstU8, line, Window(toviFocalMaximum, 3), {4, 4, 1, hole, 9, 9}},
      {"the default is a mean, rounded", rstU8, line, {}, {3, 2, 1, hole, 8, 8}},
      {"deviation", rstF64, line, Window(toviFocalStandardDeviation, 3), {1.5, std::sqrt(2), 0, hole, 1.5, 1.5}},
      {"median", rstF32, line, Window(toviFocalMedian, 3), {2.5, 1, 1, hole, 7.5, 7.5}},
      {"majority, ties to the smallest", rstU8, line, Window(toviFocalMajority, 3), {1, 1, 1, hole, 6, 6}},
      {"minority", rstU8, line, Window(toviFocalMinority, 3), {1, 4, 1, hole, 6, 6}},
      {"an even window reaches to the right", rstF32, line, Window(toviFocalMean, 2), {2.5, 1, 1, hole, 7.5, 9}},
      {"wider than the raster", rstF64, line, Window(toviFocalMean, 99, 99), {4.2, 4.2, 4.2, hole, 4.2, 4.2}},
      {"filling",
       rstF32,
       {4, hole, 1, hole, hole, hole},
       Window(toviFocalMean, 3, 3, /*fills=*/true),
       {4, 2.5, 1, 1, hole, hole}},
      {"a median of nothing", rstF32, {hole, hole}, Window(toviFocalMedian, 7, 7, /*fills=*/true), {hole, hole}},
      {"a huge value spoils no other window",
       rstF64,
       {1e300, 1, 1, 1, 1, 1, 1, 1, 1},
       Window(toviFocalMean, 7),
       {1e300 / 4, 1e300 / 5, 1e300 / 6, 1e300 / 7, 1, 1, 1, 1, 1}},
      {"a high plain does not deviate", rstF64, Values(9, 8848.86e3), Window(toviFocalStandardDeviation, 7),
       Values(9, 0.0)},
  };
  // The last two cases are hard on running sums. After adding 1e300 and subtracting it again, the
  // ones beside it would be lost and the fifth mean would not be 1. On the high plain, rounding
  // errors of large squares would appear as a deviation.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto output = Apply(focal, On(Line(c.type, {c.input}), c.arguments));
    // Results keep the type of the input, which is why means of bytes are rounded.
    EXPECT_EQ(output->view.pixelType, c.type);
    ExpectConsistentReads(output);
    ExpectValues(Read(output), c.expected, 1e-12);
  }
}

TEST(FocalStatistics, GiveTheSameBitsInAnyBlock) {
  constexpr int quotient = 4;
  // Sevenths have no exact binary form, so a sum that depends on where a block begins would differ
  // in its last bits. Whole numbers would hide that.
  const auto sevenths =
      Apply("ArithmeticFunction", On(MakeRandomRasterWithHoles(2), {{u"Raster2", 7}, {u"Operation", quotient}}));
  for (std::int32_t type = toviFocalMinimum; type <= toviFocalMinority; ++type) {
    SCOPED_TRACE(type);
    // The window has an even and an odd side, and filling alternates with the type, so both modes
    // are read.
    ExpectConsistentReads(Apply(focal, On(sevenths, Window(type, 8, 5, /*fills=*/type % 2 == 0))));
  }
}

TEST(FocalStatistics, FillNothingBeyondTheRaster) {
  const auto output = Apply(focal, On(Line(rstU8, {{4}}), Window(toviFocalMean, 3, 3, /*fills=*/true)));
  // The view is widened by one cell on each side. The windows there reach the 4, but cells outside
  // the raster are not holes to be filled.
  output->view.grid = {{-1, -1, 2, 0}, 3, 1, nullptr};
  ExpectValues(Read(output), {hole, 4, hole});
}

TEST(FocalStatistics, AMeanEqualToTheNoDataValueIsValid) {
  const auto input = Line(rstS16, {{-5, 1, 4, 0}});
  // With 0 as NoData, the last cell is a hole, but the second mean, (-5 + 1 + 4) / 3 = 0, is a
  // valid result and must not turn into one.
  input->view.noData = 0.0;
  ExpectValues(Read(Apply(focal, On(input, Window(toviFocalMean, 3)))), {-2, 0, 3, hole});
  // The output keeps -32768 as its NoData value, the lowest value of S16.
  input->view.noData = -32768.0;
  EXPECT_EQ(To<double>(Apply(focal, On(input, Window(toviFocalMean, 3)))->view.noData), -32768);
}

TEST(FocalStatistics, WarnOfRoundedMeansExceptOfImages) {
  EXPECT_NE(WarningsOf(focal, On(Line(rstU16, {{1, 2}}))).find("rounded"), std::string::npos);
  // The band names red, green and blue mark the raster as an image, for which rounded means need
  // no warning.
  const auto image = Described(Line(rstU16, {{300, 400}, {500, 600}, {700, 900}}),
                               {{c_name_BandName, {c_band_Red, c_band_Green, c_band_Blue}}});
  EXPECT_EQ(WarningsOf(focal, On(image)), "");
}

TEST(FocalStatistics, DoNotPassOnTheBandStatisticsOfTheInput) {
  const auto input = Apply(attach, On(Line(rstU8, {{4}}), {{u"Statistics", Range(1, 9)}}));
  // Makes sure that the input has statistics, since otherwise the next check would hold for the
  // wrong reason.
  EXPECT_TRUE(StatisticsOf(input).isValid);
  EXPECT_FALSE(StatisticsOf(Apply(focal, On(input, Window(toviFocalMinimum, 3)))).isValid);
}

TEST(FocalStatistics, Refuse) {
  const auto input = Line(rstU8, {{4}});
  // The number 8 lies beyond the known types, and the text in the next line names none of them.
  ExpectRefused(focal, On(input, Window(/*type=*/8, 3)), "Type");
  ExpectRefused(focal, On(input, {{u"Type", u"Range"}}), "Type");
  ExpectRefused(focal, On(input, Window(toviFocalMean, 0)), "Columns");
  ExpectRefused(focal, On(input, Window(toviFocalMean, 3, INT32_MAX)), "Rows");
}

TEST(FocalStatistics, ArgumentsHaveOtherNamesInJson) {
  // The JSON names differ from the argument names, and the type may be given as a word: "median"
  // is stored as 5. Writing uses the JSON name again.
  const auto arguments =
      FromJson<BasicFunctionArguments>(focal, uR"({"StatisticsType": "median", "KernelColumns": 5, "KernelRows": 7})");
  EXPECT_EQ(arguments->Get<std::int32_t>(u"Type"), 5);
  EXPECT_EQ(arguments->Get<std::int32_t>(u"Columns"), 5);
  EXPECT_EQ(arguments->Get<std::int32_t>(u"Rows"), 7);
  ComPtr<IJSONObject> json;
  std::int32_t type = 0;
  ASSERT_EQ(arguments->ToJSON(&json), S_OK);
  EXPECT_TRUE(TryGet(json.Get(), u"StatisticsType", type) && type == 5);
}

TEST(StatisticsHistogram, AttachesEachListElementToItsBand) {
  // The position in the list is the band, so null keeps the first place free and 7 goes to the
  // second band. The third element has no band and does nothing. The histogram list is shorter, so
  // the second band gets none.
  const Named given{{u"Statistics", uR"([null, {"min": 2, "max": 7}, {"min": 0, "max": 1}])"},
                    {u"Histograms", Objects({MakeHistogram({0, 2, {3, 4}})})}};
  const auto output = Apply(attach, On(Line(rstU8, {{1, hole}, {2, 3}}), given));
  ExpectConsistentReads(output);
  ExpectValues(Read(output, 1), {2, 3});
  EXPECT_FALSE(StatisticsOf(output, 0).isValid);
  EXPECT_EQ(StatisticsOf(output, 1).maximum, 7);
  EXPECT_EQ(HistogramOf(output, 0).counts, (std::vector<double>{3, 4}));
  EXPECT_TRUE(HistogramOf(output, 1).counts.empty());
  ExpectRefused(attach, On(Line(rstU8, {{1}}), {{u"Statistics", u"nonsense"}}), "Statistics");
}

// Given statistics apply to each slice. Computed ones are those of all slices together, so each slice is stretched by
// its own pixels instead.
TEST(StatisticsHistogram, AppliesToEachSlice) {
  const auto cube = MakeCube({Line(rstF32, {{0, 10, 50}}), Line(rstF32, {{100, 120, 200}})});
  // A range from 0 to 510 halves the values when stretched to bytes, so 50 becomes 25 in the first
  // slice and 200 becomes 100 in the second. A stretch by the pixels of each slice would give 0
  // and 255 at their ends.
  const auto stated = Apply(attach, On(cube, {{u"Statistics", uR"([{"min": 0, "max": 510}])"}}));
  constexpr std::int32_t minimumMaximum = 5;
  const auto output = Apply("StretchFunction", On(stated, {{u"StretchType", minimumMaximum}}));
  ExpectValues(Read(At(output, u"StdTime", 1)), {0, 5, 25});
  ExpectValues(Read(At(output, u"StdTime", 2)), {50, 60, 100});
}

TEST(StatisticsHistogram, ListsKeepNullElementsInDocuments) {
  const auto read = FromJson<IStatisticsHistogramFunctionArguments>(attach,
                                                                    uR"({
      "Statistics": [null, {"min": 2, "max": 7}], "Histograms": [{"min": 0, "max": 2, "counts": [3, 4]}]})");
  ComPtr<IRasterStatisticsArray> statistics;
  ComPtr<IRasterHistogramArray> histograms;
  ASSERT_EQ(read->get_Histograms(&histograms), S_OK);
  EXPECT_EQ(RecordOf(ElementsOf<IRasterHistogram>(histograms.Get()).at(0).Get()).counts.size(), 2u);
  ASSERT_EQ(read->get_Statistics(&statistics), S_OK);
  // Putting back the list that was just read checks that the setter accepts a null element as
  // well.
  ASSERT_EQ(read->put_Statistics(statistics), S_OK);

  ComPtr<IUnknown> json, fromJson;
  ASSERT_EQ(ObjectToJSON(read, json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, fromJson), S_OK);
  for (const auto& copy : {Reloaded(read), fromJson.Query<IStatisticsHistogramFunctionArguments>()}) {
    ASSERT_EQ(copy->get_Statistics(&statistics), S_OK);
    // The record has to be at index 1 still; if null were dropped, it would move to the first
    // band.
    EXPECT_EQ(RecordOf(ElementsOf<IRasterStatistics>(statistics.Get()).at(1).Get()).maximum, 7);
  }
}

Named Thresholds(const std::vector<double>& values) { return {{u"Thresholds", Numbers(values)}}; }

TEST(Threshold, DividesValuesIntoTwoClasses) {
  const struct {
    const char* what;
    rstPixelType type;
    // A value equal to the threshold belongs to the upper class. In the given histogram, bins are
    // 1 wide and the lower class fills the first two, so the split lies at their end, 2: 1.9 gives
    // 0 although it is above the centre of its bin.
    Values input;
    Named arguments;
    Values expected;
  } cases[] = {
      {"given", rstU8, {99, 100, 101, hole}, Thresholds({100}), {0, 1, 1, hole}},
      {"NaN is below", rstF32, {std::nan(""), 1}, Thresholds({0}), {0, 1}},
      {"the whole lower class stays 0", rstU8, {10, 12, 12, 200, 201}, {}, {0, 0, 0, 1, 1}},
      {"16 bits", rstS16, {-300, -298, 500, 510}, {}, {0, 0, 1, 1}},
      {"floats", rstF32, {10, 21, 200, 210}, {}, {0, 0, 1, 1}},
      {"one value has no threshold", rstU8, {7, 7}, {}, {0, 0}},
      {"a given histogram", rstF32, {1.9, 2}, {{u"Histograms", MakeHistogram({0, 5, {1, 1, 0, 0, 2}})}}, {0, 1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto output = Apply(threshold, On(Line(c.type, {c.input}), c.arguments));
    EXPECT_EQ(output->view.pixelType, rstU8);
    // The maximum is 1 even if no pixel reaches it, as in the case of two equal values, because
    // the statistics describe the two classes.
    EXPECT_EQ(StatisticsOf(output).maximum, 1);
    ExpectConsistentReads(output);
    ExpectValues(Read(output), c.expected);
  }
}

TEST(Threshold, TheLastOneAppliesToFurtherBands) {
  // Two thresholds serve three bands: 15 is above 10 in the first band, but below 20, which the
  // third band shares with the second.
  const auto output = Apply(threshold, On(Line(rstU8, {{15}, {15}, {15}}), Thresholds({10, 20})));
  ExpectConsistentReads(output);
  ExpectValues(Read(output, 0), {1});
  ExpectValues(Read(output, 2), {0});
  ExpectConsistentReads(Apply(threshold, On(MakeRandomRasterWithHoles(3))));
}

// A saved function keeps its computed threshold for any input, until Update.
TEST(Threshold, IsComputedForEachInputUnlessItWasLoaded) {
  // The inputs are far apart, so a threshold taken from the low one puts both pixels of the high
  // one into the upper class.
  const auto low = CreateArguments(threshold, On(Line(rstU8, {{1, 9}})));
  const auto high = CreateArguments(threshold, On(Line(rstU8, {{100, 200}})));
  const auto function = CreateFunction(threshold);
  auto first = Output(function, low);
  ExpectValues(Read(first), {0, 1});
  // The copy has to be made after the first read and before another input is used, so that it
  // carries the threshold of the low raster.
  const auto loaded = Reloaded(function);
  ExpectValues(Read(Output(function, high)), {0, 1});  // computed by a copy, since the first dataset is still in use
  // Releasing the dataset lets the function object itself be bound again, which must also compute
  // a new threshold.
  first = nullptr;
  ExpectValues(Read(Output(function, high)), {0, 1});
  ExpectValues(Read(Output(loaded, high)), {1, 1});
  // Update discards the loaded threshold, so the next output computes its own.
  ASSERT_EQ(loaded->Update(), S_OK);
  ExpectValues(Read(Output(loaded, high)), {0, 1});
}

TEST(Threshold, IsComputedForEachSlice) {
  const auto cube = MakeCube({Line(rstU8, {{1, 2, 9}}), Line(rstU8, {{100, 101, 200}})});
  const auto function = CreateFunction(threshold);
  const auto output = Output(function, CreateArguments(threshold, On(cube)));
  // The slices are read in reverse order from one output. A threshold kept from the high slice
  // would turn the low one into zeros.
  ExpectValues(Read(At(output, u"StdTime", 2)), {0, 0, 1});
  ExpectValues(Read(At(output, u"StdTime", 1)), {0, 0, 1});
  // Thresholds of single slices are not saved.
  ExpectValues(Read(At(Output(Reloaded(function), CreateArguments(threshold, On(cube))), u"StdTime", 2)), {0, 0, 1});
  // A given threshold applies to all slices.
  ExpectValues(Read(At(Apply(threshold, On(cube, Thresholds({101}))), u"StdTime", 2)), {0, 1, 1});
}

TEST(Threshold, IsComputedForAHost) {
  const auto function = CreateFunction(threshold).Query<IThresholdFunction>();
  double found = 0;
  // No raster is bound: the histogram has five bins, each 2 wide, and the lower class fills those
  // from 10 to 14. The last of them has the centre 13.
  EXPECT_EQ(function->ComputeThreshold(MakeHistogram({10, 20, {1, 1, 0, 0, 2}}), &found), S_OK);
  EXPECT_EQ(found, 13);  // the centre of the last bin of the lower class
  EXPECT_EQ(function->ComputeThreshold(nullptr, &found), E_INVALIDARG);
}

TEST(Threshold, Refuses) {
  const auto input = Line(rstU8, {{1}});
  // A constant threshold has to be given, as it cannot be computed.
  ExpectRefused(threshold, On(input, {{u"ThresholdType", toviThresholdConstant}}), "Thresholds");
  ExpectRefused(threshold, On(input, {{u"ThresholdType", toviThresholdOtsu + 1}}), "ThresholdType");
  // Statistics are passed where a histogram is expected.
  ExpectRefused(threshold, On(input, {{u"Histograms", Range(0, 1)}}), "Histograms");
  // Signed bytes pass the binding, but the read reports that a threshold cannot be computed for
  // them.
  EXPECT_EQ(Apply(threshold, On(Line(rstS8, {{1}})))->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstU8)), E_NOTIMPL);
}

}  // namespace
}  // namespace tovi::test::one_row
