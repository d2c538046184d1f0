/*
 * Checks the function that fits straight segments to the yearly values of a pixel and describes
 * them in a group of bands for each input band. SeriesOf turns functions of the year into a cube
 * with two images a year, so that slopes, intercepts and magnitudes are known beforehand. The
 * models are read slice by slice or passed on to DetectChangeFunction. Other tests cover pixels
 * with too few values, the names and properties of the output, and the arguments, which are
 * refused either by their setters or when the function is bound.
 */
#include "functions/change/ChangeAnalysis.h"
#include "functions/change/LandTrendrFunctionArguments.h"
#include "platform/host/multidimensional/StdTime.h"
#include "tests/Cubes.h"

namespace tovi::test {
namespace landTrendr {

// The series runs from 1990 to 2009. With two images a year it has 40 slices, but 20 yearly
// values.
constexpr int firstYear = 1990, years = 20;

// A date that cannot be parsed fails the test without ending it, so look for this failure first
// when later values are wrong.
double TimeOf(const std::string& date) {
  double time = 0;
  EXPECT_EQ(StringToTime(FromUtf8(date), time), S_OK);
  return time;
}

// Two images a year. That of July is used; the other one has very different values. Band 1 has twice the values of band
// 0.
using Course = std::function<std::optional<double>(int year)>;
// Each course becomes one pixel of a single row, and may return no value to leave a hole in that
// year. Slices are added in order of time, February before July.
ComPtr<Raster> SeriesOf(const std::vector<Course>& pixels, const char16_t* dimension = u"StdTime") {
  CubePicture picture;
  CubeDimension time{dimension};
  for (int year = firstYear; year < firstYear + years; ++year)
    for (const bool isJuly : {false, true}) {
      Values first, second;
      for (const Course& pixel : pixels) {
        // The 9e5 of February is far above the values of the courses, so a wrong choice of image
        // shows up at once in the fitted values.
        first.push_back(isJuly ? pixel(year) : std::optional(9e5));
        // Reads the value just added to the first band, so the order of these two lines matters. A
        // hole is passed on as a hole.
        second.push_back(first.back() ? std::optional(2 * *first.back()) : hole);
      }
      picture.slices.push_back(
          {.columns = static_cast<std::int32_t>(pixels.size()), .rows = 1, .bands = {first, second}});
      const double day = TimeOf(std::to_string(year) + (isJuly ? "-07-05" : "-02-01"));
      time.values.push_back({day, day});
    }
  picture.dimensions = {time};
  return MakeCube(picture);
}

// Drops from 800 to 200 in the year after 1999, then gains 20 per year.
std::optional<double> Felled(int year) { return year <= 1999 ? 800.0 : 200.0 + 20 * (year - 2000); }

TEST(LandTrendrFunctionTest, EachYearHasTheSegmentThatBeginsInIt) {
  const auto series = SeriesOf({Felled, [](int) { return 500.0; }});
  // Band_2 is the processing band, which makes it the first group of output bands although it is
  // second in the input.
  const auto models = Apply("LandTrendrFunction", {{u"Raster", ValueOf(series)}, {u"ProcessingBand", u"Band_2"}});
  ASSERT_EQ(models->BandCount(), 2 * landTrendrBands);
  EXPECT_EQ(models->SliceCount(), years);
  // In band 2 the pixel has 1600 up to 1999 and 400 in 2000, so the segment that begins in 1999
  // has slope and magnitude -1200. The next one rises by 40 a year for 9 years, a magnitude of
  // 360. No segment begins in 2009, the last year, so it repeats the one that ends there.
  const struct {
    int year;
    double slope, fitted, magnitude;  // of band 2
  } cases[] = {
      {1990, 0, 1600, 0}, {1998, 0, 1600, 0}, {1999, -1200, 1600, -1200}, {2000, 40, 400, 360}, {2009, 40, 760, 360}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.year);
    // Slices of the result are looked up at 1 July, whereas the images used are of 5 July.
    const auto slice = At(models, u"StdTime", TimeOf(std::to_string(c.year) + "-07-01"));
    for (const std::int32_t band : {0, 1}) {  // the processing band comes first
      // Band 1 has half the values of band 2, and the same vertices, so its slopes, fitted values
      // and magnitudes are half as large.
      const double part = band == 0 ? 1 : 0.5;
      const std::int32_t first = band * landTrendrBands;
      ExpectValues(Read(slice, first + landTrendrSlopeBand), {part * c.slope, 0}, 1e-6);
      // The intercept is the value of the line at year 0, not at the start of the segment: for
      // 2000 it is 400 - 40 * 2000 = -79600. Such large numbers need the wider tolerance.
      ExpectValues(Read(slice, first + landTrendrInterceptBand), {part * (c.fitted - c.slope * c.year), part * 1000},
                   1e-3);
      ExpectValues(Read(slice, first + landTrendrFittedValueBand), {part * c.fitted, part * 1000}, 1e-6);
      // Both courses consist of straight segments, so the fit leaves no error.
      ExpectValues(Read(slice, first + landTrendrRmseBand), {0, 0}, 1e-6);
      ExpectValues(Read(slice, first + landTrendrMagnitudeBand), {part * c.magnitude, 0}, 1e-6);
    }
  }
}

// A result of zero is valid, even if 0 is the NoData value of the images.
TEST(LandTrendrFunctionTest, UnchangedPixelsHaveZeroChanges) {
  for (const bool hasNoDataValue : {false, true}) {
    // The constant pixel has no change. The other one rises by 10 every year, which is a single
    // segment and counts as one change.
    const auto series = SeriesOf({[](int) { return 500.0; }, [](int year) { return 10.0 * year; }});
    // Zero now marks missing pixels in the input. The slope and the number of changes of the
    // constant pixel are 0 too, and must not be taken for missing.
    if (hasNoDataValue) series->view.noData = Variant(0);
    const auto models = Apply("LandTrendrFunction", {{u"Raster", ValueOf(series)}, {u"ProcessingBand", u"Band_2"}});
    constexpr std::int32_t numberOfChanges = 3;
    const auto changes =
        Apply("DetectChangeFunction", {{u"Raster", ValueOf(models)}, {u"ChangeType", numberOfChanges}});
    ExpectValues(Read(changes), {0, 1});
  }
}

TEST(LandTrendrFunctionTest, PixelsWithoutEnoughYearsAreInvalid) {
  CubePicture picture;
  CubeDimension time{u"StdTime"};
  for (int year = 0; year < 10; ++year) {
    const double value = year;
    // The four pixels have values in 5 years, values in 6 years, NaN throughout and holes
    // throughout. MinObs is left at its default, for which 5 years are too few and 6 are enough.
    // NaN has to count as a missing value.
    picture.slices.push_back({.columns = 4,
                              .rows = 1,
                              .bands = {{year < 5 ? std::optional(value) : hole, year < 6 ? std::optional(value) : hole,
                                         std::nan(""), hole}}});
    time.values.push_back({33000 + 365.25 * year, 33000 + 365.25 * year});
  }
  picture.dimensions = {time};
  const auto models = Apply("LandTrendrFunction", {{u"Raster", ValueOf(MakeCube(picture))}});
  for (std::int32_t band = 0; band < landTrendrBands; ++band) {
    const Values values = Read(models, band);
    // This asks whether the pixels have a value, not whether it is nonzero, so a valid 0 in the
    // RMSE band passes below.
    EXPECT_FALSE(values[0] || values[2] || values[3]) << band;
    EXPECT_TRUE(values[1]) << band;
  }
}

TEST(LandTrendrFunctionTest, SaysWhatItsBandsAre) {
  const auto series = SeriesOf({Felled});
  // Without other bands, only the group of the processing band is left. None is named here, so the
  // first band is used.
  const auto models = Apply("LandTrendrFunction", {{u"Raster", ValueOf(series)}, {u"OutputOtherBands", false}});
  EXPECT_EQ(models->BandCount(), landTrendrBands);
  const char16_t* const names[] = {u"Band_1_Slope", u"Band_1_Intercept", u"Band_1_Fitted_Value", u"Band_1_RMSE",
                                   u"Band_1_Change_Magnitude"};
  for (std::int32_t band = 0; band < landTrendrBands; ++band)
    EXPECT_EQ(To<String>(models->BandProperty(u"BandName", band)), names[band]);
  EXPECT_EQ(models->Slices()->cube.variables[0].name, u"Change_Analysis");
  const auto parameters = ObjectOf<IPropertySet>(models->Property(u"ChangeAnalysisParameters"));
  EXPECT_EQ(To<String>(PropertyOf(parameters, u"AnalysisType")), u"LandTrendr");
  EXPECT_EQ(To<String>(PropertyOf(parameters, u"DimensionName")), u"StdTime");
  EXPECT_TRUE(IsEmpty(PropertyOf(parameters, u"Frequency")));
}

// The first case fails because the dimension is not time, while the lower-case name in the second
// one is accepted. MinObs is compared with years and not with slices: 20 fits, but 21 is too many
// although the cube has 40 slices.
TEST(LandTrendrFunctionTest, RefusesWhatItCannotAnalyse) {
  const struct {
    ComPtr<Raster> raster;
    Named more;
    HRESULT result;
    const char* message = "";
  } cases[] = {
      {SeriesOf({Felled}, u"Depth"), {}, E_INVALIDARG},
      {SeriesOf({Felled}, u"stdtime"), {{u"MinObs", years}}, S_OK},
      {SeriesOf({Felled}), {{u"MinObs", years + 1}}, E_TOO_FEW_SLICES},
      {SeriesOf({Felled}),
       {{u"ProcessingBand", u"Green"}},
       E_INVALIDARG,
       "The input of 'Processing Band Name' is invalid"},
      {SeriesOf({Felled}), {{u"SnappingDate", u"midsummer"}}, E_INVALIDARG, "SnappingDate"},
  };
  for (const auto& c : cases) {
    Named arguments = {{u"Raster", ValueOf(c.raster)}};
    arguments.insert(arguments.end(), c.more.begin(), c.more.end());
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind("LandTrendrFunction", arguments, dataset), c.result);
    // Cases without a message have an empty one, which is found in any text, so for them only the
    // code is checked.
    if (Failed(c.result)) EXPECT_NE(ToUtf8(ErrorText()).find(c.message), std::string::npos) << ToUtf8(ErrorText());
  }
}

TEST(LandTrendrFunctionTest, ArgumentsHaveLimitsAndDefaults) {
  const auto arguments = CreateArguments("LandTrendrFunction", {}).Query<ILandTrendrFunctionArguments>();
  VARIANT_BOOL hasOthers = VARIANT_FALSE;
  // S_FALSE tells that the argument was not set; the default is still written to the output.
  EXPECT_EQ(arguments->get_OutputOtherBands(&hasOthers), S_FALSE);
  EXPECT_EQ(hasOthers, VARIANT_TRUE);
  EXPECT_EQ(arguments->get_OutputOtherBands(nullptr), E_POINTER);
  EXPECT_EQ(arguments->put_SpikeThreshold(0), S_OK);
  EXPECT_EQ(arguments->put_VertexCountOvershoot(0), S_OK);
  // Both ends of the range are excluded. NaN needs its own case because it compares false with
  // everything, so a check for values that are too low or too high would let it pass.
  for (const double wrong : {0.0, 1.0, std::nan("")}) EXPECT_EQ(arguments->put_PValueThreshold(wrong), E_INVALIDARG);
  EXPECT_EQ(arguments->put_RecoveryThreshold(0), E_INVALIDARG);
  EXPECT_EQ(arguments->put_BestModelProportion(0.99), E_INVALIDARG);
}

// Steps of 366 days never put two slices in the same year. The low MinObs lets pixels with several
// holes still get a model, so that the reads compare values and not just missing pixels.
TEST(LandTrendrFunctionTest, ReadsConsistently) {
  ExpectConsistentReads(
      Apply("LandTrendrFunction", {{u"Raster", ValueOf(MakeRandomCubeWithHoles(7, rstF32, /*days=*/366))},
                                   {u"MinObs", 3},
                                   {u"MaxSegments", 1},
                                   {u"VertexCountOvershoot", 0}}));
}

}  // namespace landTrendr
}  // namespace tovi::test
