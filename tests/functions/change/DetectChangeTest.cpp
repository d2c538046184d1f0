/*
 * Feeds handmade change analyses to DetectChangeFunction and checks the dates and counts that it
 * reports. A History lists the values of pixels over time; PictureOf turns it into a cube, and
 * Mark attaches the parameters that declare the kind of analysis. Report and FilterYears make
 * arguments, and AllBands flattens the output so that it fits into a list of expected values.
 * Changes of CCDC are jumps between models, while those of LandTrendr are segments with a start
 * and an end, so each kind has its own tests. Compression, output properties, refused input and
 * stored arguments follow.
 */
#include "functions/change/DetectChangeFunctionArguments.h"
#include "platform/host/rasters/RasterInfo.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char function[] = "DetectChangeFunction";
// Day numbers of each first of January. 2000 and 2004 are leap years, so two of the five intervals
// have 366 days.
constexpr double y2000 = 36526, y2001 = 36892, y2002 = 37257, y2003 = 37622, y2004 = 37987, y2005 = 38353;
const std::vector<double> newYears = {y2000, y2001, y2002, y2003, y2004, y2005};

// The history of each pixel in some bands of a change analysis. All other bands are 0. For each modelled band, CCDC has
// 9 bands: slope, intercept, sine and cosine of three harmonics, and the error. LandTrendr has 5: the third contains
// fitted values, and the last the magnitude of changes.
struct History {
  const char16_t* analysis;
  std::int32_t bands;
  // Pairs of a band and its values, which are indexed by pixel and then by slice. Each pixel needs
  // a value for every entry of times.
  std::vector<std::pair<std::int32_t, std::vector<Values>>> pixels = {};
  std::vector<double> times = newYears;
  const char16_t* dimension = u"StdTime";
};

CubePicture PictureOf(const History& history) {
  CubeDimension time{history.dimension};
  std::vector<DimensionValue> values;
  for (const double at : history.times) values.push_back({at, at});
  time.PutValues(values);
  // The first listed band sets the number of columns, so the other bands need as many pixels.
  // Without any listed band there is a single pixel of zeros, enough for tests that look only at
  // properties or refusals.
  const std::size_t columns = history.pixels.empty() ? 1 : history.pixels[0].second.size();
  std::vector<Picture> slices;
  for (std::size_t s = 0; s < history.times.size(); ++s) {
    std::vector<Values> bands(static_cast<std::size_t>(history.bands), Values(columns, 0.0));
    for (const auto& [band, pixels] : history.pixels)
      for (std::size_t i = 0; i < columns; ++i) bands[static_cast<std::size_t>(band)][i] = pixels[i][s];
    slices.push_back({.columns = static_cast<std::int32_t>(columns), .rows = 1, .bands = bands});
  }
  return {.dimensions = {time}, .slices = slices, .variable = u"Change_Analysis"};
}

// Declares the raster as a change analysis with these parameters.
ComPtr<Raster> Mark(const ComPtr<Raster>& raster, const Variant& parameters) {
  // This changes the dataset of the given raster and returns the same raster, so a second call
  // replaces the parameters of the first.
  raster->view.Dataset()->SetProperty(c_name_ChangeAnalysisParameters, parameters);
  return raster;
}
Variant ParametersOf(const char16_t* analysis) {
  const ComPtr<IPropertySet> parameters = MakePropertySet();
  parameters->SetProperty(u"AnalysisType", Variant(analysis));
  return Variant(parameters.Get());
}
ComPtr<Raster> Analysis(const History& history) {
  return Mark(MakeCube(PictureOf(history)), ParametersOf(history.analysis));
}

// The same pixels as if they were read from a file of this format, with an error of up to 0.001.
struct Compressed final : BasicRasterDataset {
  // Only the description changes. The pixels stay exact, so a test can choose differences that lie
  // just inside or outside the declared error.
  Compressed(const ComPtr<Raster>& raster, const char16_t* format) : dataset(raster->view.Dataset()) {
    m_about = dataset->About();
    m_about.format = format;
  }
  HRESULT ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster, PixelBlock& block) override {
    return dataset->ReadPixels(column, row, raster, block);
  }
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override {
    // The parameters of the analysis were set on the wrapped dataset, so questions about the whole
    // raster go there. Otherwise the function could not recognise the analysis.
    return band == wholeRaster ? dataset->GetProperty(name, out) : BasicRasterDataset::GetBandProperty(name, band, out);
  }
  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    const HRESULT result = BasicRasterDataset::get_RasterInfo(out);
    // 1000 millionths are the error of 0.001. The base class has to provide the object first, and
    // after a failure there is none to change.
    return Succeeded(result) ? (*out)->put_CompressionQuality(/*millionths=*/1000) : result;
  }

  const ComPtr<BasicRasterDataset> dataset;
};

// The first band of all pixels comes first: five pixels with three reported changes give 15
// values.
Values AllBands(const ComPtr<Raster>& raster) {
  Values all;
  for (std::int32_t band = 0; band < raster->BandCount(); ++band)
    for (const auto& value : Read(raster, band)) all.push_back(value);
  return all;
}
// Both years belong to the range, so 2003 to 2004 keeps a change on the first day of 2004.
Named FilterYears(std::int32_t first, std::int32_t last) {
  return {{u"FilterByYear", true}, {u"MinimumYear", first}, {u"MaximumYear", last}};
}
Named Report(std::int32_t type, std::int32_t count = 1) {
  return {{u"ChangeType", type}, {u"MaxNumberChanges", count}};
}

// Intercepts of CCDC models in five pixels: two changes; models in two slices, in one, and in none; no change.
TEST(DetectChangeTest, DatesAndCountsChangesOfModels) {
  // The first pixel changes from 5 to 9 in 2002 and from 9 to 2 in 2004. A change has the date of
  // the first slice with the new model.
  const auto input = Analysis({u"CCDC",
                               9,
                               {{1,
                                 {{5, 5, 9, 9, 2, 2},
                                  {hole, 5, hole, hole, 6, hole},
                                  {hole, hole, 7, hole, hole, hole},
                                  {hole, hole, hole, hole, hole, hole},
                                  {4, 4, 4, 4, 4, 4}}}}});
  // A count is 0 for a pixel with a model but no change, and a hole for a pixel without models.
  // Dates have holes in the bands beyond the last change.
  const struct {
    const char* what;
    Named arguments;
    Values expected;  // one band after the other
  } cases[] = {
      {"latest",
       Report(toviLatestChange, 3),
       {y2004, hole, hole, hole, hole, y2002, hole, hole, hole, hole, hole, hole, hole, hole, hole}},
      {"earliest", Report(toviEarliestChange, 2), {y2002, y2004, hole, hole, hole, y2004, hole, hole, hole, hole}},
      {"number", Report(toviNumberOfChanges), {2, 1, 0, hole, 0}},
      {"number of some years", With(Report(toviNumberOfChanges), FilterYears(2003, 2004)), {1, 1, 0, hole, 0}},
      {"the last day of the last year",
       With(Report(toviEarliestChange), FilterYears(2001, 2002)),
       {y2002, hole, hole, hole, hole}},
      {"the default years are 1 to 1",
       With(Report(toviNumberOfChanges), {{u"FilterByYear", true}}),
       {0, 0, 0, hole, 0}},
      {"filters for segments do nothing",
       With(Report(toviNumberOfChanges), {{u"FilterByMagnitude", true}, {u"MinimumMagnitude", 99.0}}),
       {2, 1, 0, hole, 0}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto output = Apply(function, On(input, c.arguments));
    ExpectValues(AllBands(output), c.expected);
  }
}

// The second modelled band is used too. Models are compared at the date where they meet: the trend that begins in 2002
// starts from the old level.
TEST(DetectChangeTest, FindsTheLargestChangeOfPredictedValues) {
  // This intercept makes the new model predict 10 on the first day of 2002: 10 - 0.01 * 37257 =
  // -362.57. The prediction falls only from 11 to 10 there, whereas the intercept alone falls by
  // more than 373.
  const double trend = 0.01, meeting = 10 - trend * y2002;
  const auto input =
      Analysis({u"CCDC",
                18,
                {{0, {{0, 0, 0, 0, 0, 0}, {0, 0, trend, trend, trend, trend}, {0, 0, 0, 0, 0, 0}}},
                 {1, {{1, 4, 4, 5, 5, 5}, {10, 11, meeting, meeting, meeting, meeting}, {1, 2, 2, 3, 3, 4}}},
                 {10, {{0, 0, 0, 7, 7, 7}, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}}}}});
  // Band 10 is the intercept of the second modelled band. Its jump of 7 puts 2003 before 2001,
  // where the first band changes by 3. The last pixel has three equal changes of 1, which are
  // reported from the latest to the earliest.
  const auto output = Apply(function, On(input, Report(toviLargestChange, 3)));
  ExpectValues(AllBands(output), {y2003, y2002, y2005, y2001, y2001, y2003, hole, hole, y2001});
}

// A quarter of a year after the beginning of a year, only the sines of harmonics 1 and 3 and the cosine of harmonic 2
// are not 0.
TEST(DetectChangeTest, ModelsHaveSeasons) {
  // 36525 is 100 * 365.25, so at new year all sines are 0 and all cosines 1. The slice at 30000
  // only supplies the model before the first change.
  const double newYear = 36525, spring = newYear + 365.25 / 4, never = 30000;
  // The coefficient starts at 0, grows by the first number at new year and by the second in
  // spring.
  const auto change = [](double first, double second) { return std::vector<Values>{{0, first, first + second}}; };
  // In spring, the second harmonic has done half a turn and the third three quarters, so the
  // cosine of one and the sine of the other are -1. There a coefficient of -5 adds 5 to the 2 of
  // the intercept. The last case changes a cosine that is 0 in spring and the error in band 8,
  // which is not part of a prediction.
  const struct {
    std::vector<std::pair<std::int32_t, std::vector<Values>>> seasons;
    double dateOfLargestChange;
  } cases[] = {
      {{{1, change(1, 2)}}, spring},
      {{{1, change(1, 2)}, {3, change(5, 0)}}, newYear},                     // 6, then 2
      {{{1, change(1, 2)}, {2, change(5, 0)}}, spring},                      // the sine is 0 at new year
      {{{1, change(3, 2)}, {2, change(0, 5)}}, spring},                      // 3, then 7
      {{{1, change(3, 2)}, {5, change(0, -5)}}, spring},                     // 3, then 7
      {{{1, change(3, 2)}, {6, change(0, -5)}}, spring},                     // 3, then 7
      {{{1, change(3, 2)}, {7, change(0, 5)}, {8, change(0, 9)}}, newYear},  // 3, then 2
  };
  for (const auto& c : cases) {
    const auto input = Analysis({u"CCDC", 9, c.seasons, {never, newYear, spring}});
    EXPECT_EQ(Read(Apply(function, On(input, Report(toviLargestChange))))[0], c.dateOfLargestChange) << &c - cases;
  }
}

// Magnitudes and fitted values of segments: -30 over two years, then 20 over three. The last slice only ends a segment.
TEST(DetectChangeTest, DatesSegments) {
  // In the first pixel, the fitted values fall from 80 in 2000 to 50 in 2002 and then rise to 70
  // in 2005. A magnitude of 0 is no change. Holes are bridged: the third pixel has one segment
  // from 2001 to 2003, because its last valid slice only ends it. The fourth has a single valid
  // slice and so no segment.
  const auto input =
      Analysis({u"LandTrendr",
                5,
                {{4,
                  {{-30, -30, 20, 20, 20, 0},
                   {0, 0, -30, -30, -30, 0},
                   {hole, 5, hole, 5, hole, hole},
                   {hole, hole, 5, hole, hole, hole}}},
                 {2, {{80, 65, 50, 57, 64, 70}, {80, 80, 80, 70, 60, 50}, {1, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}}}}});
  const auto between = [](const char16_t* filter, const char16_t* low, double from, const char16_t* high, double to) {
    return Named{{filter, true}, {low, from}, {high, to}};
  };
  // Speed is magnitude over time, so 30 in two years is faster than 20 in three. 2000 to 2002 has
  // 731 days and 2001 to 2003 has 730, but both must count as exactly 2 years. Limits are
  // inclusive, as the magnitude 20 and the fitted values 80 and 50 show. If a filter leaves no
  // segment, a date is a hole but a count is 0.
  const struct {
    const char* what;
    Named arguments;
    Values expected;
  } cases[] = {
      {"latest", Report(toviLatestChange, 2), {y2002, y2002, y2001, hole, y2000, hole, hole, hole}},
      {"earliest", Report(toviEarliestChange), {y2000, y2002, y2001, hole}},
      {"the end of the earliest", With(Report(toviEarliestChange), {{u"SegmentDate", 1}}), {y2002, y2005, y2003, hole}},
      {"any other SegmentDate is the end, too",
       With(Report(toviEarliestChange), {{u"SegmentDate", 7}}),
       {y2002, y2005, y2003, hole}},
      {"largest", Report(toviLargestChange), {y2000, y2002, y2001, hole}},
      {"number", Report(toviNumberOfChanges), {2, 1, 1, hole}},
      {"longest", Report(toviLongestChange), {y2002, y2002, y2001, hole}},
      {"shortest", Report(toviShortestChange), {y2000, y2002, y2001, hole}},
      {"fastest", Report(toviFastestChange), {y2000, y2002, y2001, hole}},
      {"slowest", Report(toviSlowestChange), {y2002, y2002, y2001, hole}},
      {"increases", With(Report(toviNumberOfChanges), {{u"ChangeDirection", 1}}), {1, 0, 1, hole}},
      {"decreases", With(Report(toviLatestChange), {{u"ChangeDirection", 2}}), {y2000, y2002, hole, hole}},
      {"both ends lie in the years", With(Report(toviNumberOfChanges), FilterYears(2001, 2005)), {1, 1, 1, hole}},
      {"years of duration",
       With(Report(toviNumberOfChanges), between(u"FilterByDuration", u"MinimumDuration", 2.5, u"MaximumDuration", 4)),
       {1, 1, 0, hole}},
      {"years with and without a leap day",
       With(Report(toviNumberOfChanges), between(u"FilterByDuration", u"MinimumDuration", 2, u"MaximumDuration", 2)),
       {1, 0, 1, hole}},
      {"magnitudes without sign",
       With(Report(toviNumberOfChanges),
            between(u"FilterByMagnitude", u"MinimumMagnitude", 20, u"MaximumMagnitude", 29)),
       {1, 0, 0, hole}},
      {"values at the start",
       With(Report(toviLatestChange),
            between(u"FilterByStartValue", u"MinimumStartValue", 80, u"MaximumStartValue", 81)),
       {y2000, y2002, hole, hole}},
      {"values at the end",
       With(Report(toviLatestChange), between(u"FilterByEndValue", u"MinimumEndValue", 50, u"MaximumEndValue", 60)),
       {y2000, y2002, hole, hole}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    ExpectValues(AllBands(Apply(function, On(input, c.arguments))), c.expected);
  }
  // An unknown direction is accepted when the function is applied and reported only when pixels
  // are read.
  const auto unknown = Apply(function, On(input, {{u"ChangeDirection", 3}}));
  EXPECT_EQ(unknown->Read(0, 0, *PixelBlock::Create(4, 1, 1, rstF64)), E_UNEXPECTED);
}

// LERC compression may change values by 0.001.
TEST(DetectChangeTest, ToleratesTheErrorOfCompression) {
  // Returns the number of changes in one pixel whose intercept takes these values in three slices.
  const auto number = [](const char16_t* format, const Values& intercepts) {
    const auto exact = Analysis({u"CCDC", 9, {{1, {intercepts}}}, {1, 2, 3}});
    return Read(Apply(function, On(Make<Compressed>(exact, format)->FullRaster(), Report(toviNumberOfChanges))))[0]
        .value();
  };
  // Two values that are each off by up to 0.001 can differ by 0.002. The steps of 0.0015 and
  // 0.0025 lie on either side of that.
  EXPECT_EQ(number(u"LERC", {5, 5.0015, 5}), 0);
  EXPECT_EQ(number(u"LERC2D", {5, 5.0025, 5.0025}), 1);
  // Each step of 0.0015 could be an error of compression, but the total of 0.003 could not.
  // Comparing only neighbouring slices would miss this change.
  EXPECT_EQ(number(u"LERC", {5, 5.0015, 5.003}), 1);  // in small steps
  EXPECT_EQ(number(u"TIFF", {5, 5.0015, 5.0015}), 1);
}

TEST(DetectChangeTest, DescribesItsOutput) {
  const auto input = Analysis({u"CCDC", 18});
  const auto dates = Apply(function, On(input, Report(toviLatestChange, 3)));
  EXPECT_EQ(dates->view.pixelType, rstF64);
  ASSERT_EQ(dates->BandCount(), 3);
  EXPECT_EQ(To<String>(dates->BandProperty(c_name_BandName, 2)), u"Latest_Change_3");
  EXPECT_EQ(To<String>(dates->Property(c_name_DataType)), u"StdTime");
  // The output contains dates and no models, so it must not pass for a change analysis itself.
  EXPECT_TRUE(IsEmpty(dates->Property(c_name_ChangeAnalysisParameters)));
  EXPECT_EQ(dates->SliceCount(), 1);
  // The number of changes to report has no effect on a count, which has a single band.
  const auto number = Apply(function, On(input, Report(toviNumberOfChanges, 3)));
  EXPECT_EQ(number->view.pixelType, rstU16);
  ASSERT_EQ(number->BandCount(), 1);
  EXPECT_EQ(To<String>(number->BandProperty(c_name_BandName, 0)), u"Number_Of_Changes");
  EXPECT_NE(To<String>(number->Property(c_name_DataType)), u"StdTime");
}

TEST(DetectChangeTest, ReadsConsistently) {
  for (const char16_t* const analysis : {u"CCDC", u"LandTrendr"}) {
    // The loop replaces the size and the pixels of each slice but keeps the dates. Nine bands suit
    // both analyses: one model of CCDC, and more than the five that LandTrendr needs.
    CubePicture picture = PictureOf({analysis, 9});
    std::uint32_t random = 1;
    for (Picture& slice : picture.slices) {
      slice.columns = 23;
      slice.rows = 17;
      for (Values& band : slice.bands) {
        band.assign(23 * 17, hole);
        // The highest two bits decide whether there is a value, which leaves about a quarter as
        // holes. The next two bits give a number from 0 to 3, so consecutive slices are sometimes
        // equal and sometimes not.
        for (auto& value : band)
          if (random = random * 1664525 + 1013904223; random >> 30) value = random >> 28 & 3;
      }
    }
    const auto input = Mark(MakeCube(picture), ParametersOf(analysis));
    for (const std::int32_t type : {toviLatestChange, toviLargestChange, toviNumberOfChanges})
      ExpectConsistentReads(Apply(function, On(input, Report(type, 2))));
  }
}

TEST(DetectChangeTest, RefusesRastersWithoutAnAnalysis) {
  const auto refuse = [](const History& history, const char* culprit, const Named& more = {},
                         HRESULT code = E_INVALIDARG) {
    ExpectRefused(function, On(Analysis(history), more), culprit, code);
  };
  refuse({u"ccdc", 9}, "Raster", {}, E_NOT_CHANGE_ANALYSIS);  // the name is case-sensitive
  refuse({u"CCDC", 17}, "Raster");                            // not a multiple of 9 bands
  refuse({u"LandTrendr", 4}, "Raster");                       // fewer than 5 bands
  refuse({u"CCDC", 9, {}, newYears, u"Depth"}, "Raster");     // no dates
  // The models of CCDC have no duration, so the longest change exists only for segments.
  refuse({u"CCDC", 9}, "ChangeType", Report(toviLongestChange));
  refuse({u"LandTrendr", 5}, "ChangeType", Report(/*type=*/8));
  refuse({u"LandTrendr", 5}, "MaxNumberChanges", Report(toviLatestChange, 0));
  refuse({u"CCDC", 9}, "MinimumYear", FilterYears(2010, 2005));
  // Magnitudes are compared without their sign, so a negative limit is refused, but only while its
  // filter is on. The same limit passes further down without the flag, where the dimension name in
  // lower case is accepted too.
  refuse({u"LandTrendr", 5}, "MinimumMagnitude", {{u"FilterByMagnitude", true}, {u"MinimumMagnitude", -1.0}});
  refuse({u"LandTrendr", 5}, "MinimumEndValue",
         {{u"FilterByEndValue", true}, {u"MinimumEndValue", 2.0}, {u"MaximumEndValue", 1.0}});
  EXPECT_NO_THROW(
      Apply(function, On(Analysis({u"LandTrendr", 5, {}, newYears, u"stdtime"}), {{u"MinimumMagnitude", -1.0}})));
  ExpectRefused(function, On(MakeRaster({.columns = 1, .rows = 1, .bands = {{0}}})), "Raster", E_NOT_CHANGE_ANALYSIS);

  // The parameters may also be a plain text with the name of the analysis. Both calls of Mark
  // change the same raster, so the first check has to be done before the second call.
  const auto text = Analysis({u"CCDC", 9});
  EXPECT_NO_THROW(Apply(function, On(Mark(text, u"CCDC"))));
  ExpectRefused(function, On(Mark(text, u"Trend")), "Raster", E_NOT_CHANGE_ANALYSIS);
}

TEST(DetectChangeTest, ArgumentsHaveLimitsAndDefaults) {
  const auto arguments = CreateArguments(function, {}).Query<IDetectChangeFunctionArguments3>();
  toviSegmentDate date{};
  std::int32_t year = 0;
  double highest = 0;
  EXPECT_EQ(arguments->get_SegmentDate(&date), S_OK);
  EXPECT_EQ(arguments->get_MaximumYear(&year), S_FALSE);  // not given
  arguments->get_MaximumMagnitude(&highest);
  EXPECT_EQ(year, 1);
  EXPECT_EQ(highest, std::numeric_limits<double>::max());
  EXPECT_EQ(arguments->put_MaxNumberChanges(0), E_INVALIDARG);
  EXPECT_EQ(arguments->put_MinimumDuration(-1), E_INVALIDARG);
  // A fitted value may be negative, unlike a duration, so its limit may be too.
  EXPECT_EQ(arguments->put_MinimumStartValue(-1), S_OK);
  EXPECT_EQ(arguments->get_FilterByYear(nullptr), E_POINTER);
  ASSERT_EQ(arguments->put_FilterByYear(VARIANT_TRUE), S_OK);
  Variant stored;
  // The general interface shows the type in which the flag is stored, which the typed getter would
  // hide.
  arguments.Query<IRasterFunctionArguments>()->GetValue(u"FilterByYear", &stored);
  EXPECT_EQ(stored.vt, VT_I2);  // see storesBooleanAsShort
  VARIANT_BOOL flag = VARIANT_FALSE;
  // The short integer has to come back as VARIANT_TRUE after the arguments are saved and loaded.
  EXPECT_EQ(Reloaded(arguments)->get_FilterByYear(&flag), S_OK);
  EXPECT_EQ(flag, VARIANT_TRUE);
}

}  // namespace
}  // namespace tovi::test::one_row
