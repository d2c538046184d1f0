/*
 * Runs CCDCFunction on small artificial time series and compares the fitted models with the
 * formula that made the pixels. SeriesOf turns one function per pixel into a cube with a slice for
 * each date and two bands. Predict evaluates the coefficients of the resulting models at a date,
 * so that tests can compare values and not coefficients. Both rely on the same numbering of dates
 * through DayOf. The remaining tests look at properties, warnings, refused input and the storage
 * of arguments.
 */
#include "functions/change/CCDCFunctionArguments.h"
#include "functions/change/ChangeAnalysis.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

constexpr int dates = 120;
constexpr double firstDay = 40000, interval = 16;
double DayOf(int date) { return firstDay + interval * date; }

// The values of a pixel over the years. Band 1 has the negative values of band 0.
using Course = std::function<std::optional<double>(int date)>;
// A level of 1000 that rises by 0.1 a day and swings by 200 once a year. A slope, an intercept and
// one harmonic can describe it exactly, which is why a tolerance of 1e-4 is enough below.
double Season(int date) { return 1000 + 0.1 * interval * date + 200 * std::sin(ccdcOmega * DayOf(date)); }

// Each course becomes a column of a single row. The step changes only the dates of the slices: a
// course still gets the date number, and Season counts 16 days for it whatever the step is.
// Another step therefore suits only tests that do not compare values.
ComPtr<Raster> SeriesOf(const std::vector<Course>& pixels, int count = dates, rstPixelType type = rstF64,
                        double step = interval) {
  CubePicture picture;
  CubeDimension time{u"StdTime"};
  for (int date = 0; date < count; ++date) {
    Values first, second;
    for (const Course& pixel : pixels) {
      first.push_back(pixel(date));
      second.push_back(first.back() ? std::optional(-*first.back()) : hole);
    }
    picture.slices.push_back(
        {.columns = static_cast<std::int32_t>(pixels.size()), .rows = 1, .type = type, .bands = {first, second}});
    time.values.push_back({firstDay + step * date, firstDay + step * date});
  }
  picture.dimensions = {time};
  return MakeCube(picture);
}

// Returns what the models of a band predict for a date.
Values Predict(const ComPtr<Raster>& models, int date, std::int32_t band = 0) {
  const double day = DayOf(date);
  const ComPtr<Raster> slice = At(models, u"StdTime", day);
  Values sum(static_cast<std::size_t>(models->view.grid.columns), 0.0);
  // The error follows the eight coefficients and is not part of a prediction, so the loop ends
  // before it.
  for (std::int32_t k = 0; k < ccdcRmse; ++k) {
    const Values coefficients = Read(slice, band * ccdcCoefficients + k);
    // The integer division gives the sine and cosine of a harmonic the same number: k = 2 and 3
    // give 1, 4 and 5 give 2, 6 and 7 give 3.
    const double angle = ccdcOmega * day * (k / 2);
    const double factor = k == ccdcSlope       ? day
                          : k == ccdcIntercept ? 1
                          : k % 2 == 0         ? std::sin(angle)
                                               : std::cos(angle);
    // One missing coefficient makes the whole prediction a hole.
    for (std::size_t i = 0; i < sum.size(); ++i)
      sum[i] = sum[i] && coefficients[i] ? std::optional(*sum[i] + factor * *coefficients[i]) : hole;
  }
  return sum;
}

TEST(CCDCFunctionTest, EachSliceHasTheModelOfItsDate) {
  constexpr int changed = 60;
  const auto series = SeriesOf({
      [](int date) { return Season(date); },
      [](int date) { return Season(date) + (date < changed ? 0 : 3000); },
      // Clouds hide the first dates after a change, and some single dates before it.
      [](int date) {
        // Dates 60 to 62 are hidden, so date 63 is the first to show the change. Until then the
        // slices keep the old model, which the expected values for dates 60 and 61 take into
        // account.
        const bool isCloudy = date % 9 == 4 || (date >= changed && date < changed + 3);
        return isCloudy ? hole : std::optional(Season(date) + (date < changed ? 0 : 3000));
      },
  });
  const auto models = Apply("CCDCFunction", {{u"Raster", ValueOf(series)}});
  EXPECT_EQ(models->BandCount(), 2 * 9);  // bands and coefficients
  for (const int date : {0, 30, changed - 1, changed, changed + 1, dates - 1}) {
    SCOPED_TRACE(date);
    const double shift = date < changed ? 0 : 3000;
    Values expected = {Season(date), Season(date) + shift, Season(date) + shift};
    if (date == changed || date == changed + 1) expected[2] = Season(date);  // the change has not been observed yet
    ExpectValues(Predict(models, date), expected, 1e-4);
    for (std::optional<double>& value : expected) value = -*value;
    ExpectValues(Predict(models, date, 1), expected, 1e-4);
  }
}

TEST(CCDCFunctionTest, PixelsWithoutEnoughFiniteValuesAreInvalid) {
  // Returns a pixel with this number of values, which are eight dates apart. A model needs more than twelve.
  const auto sparse = [](int count) {
    // Thirteen values lie at dates 0, 8 and so on up to 96, which fits into the 120 dates of a
    // series.
    return [count](int date) { return date % 8 == 0 && date / 8 < count ? std::optional(Season(date)) : hole; };
  };
  const double infinite = std::numeric_limits<double>::infinity();
  // Only the second and the fifth pixel get a model: NaN and infinity count as missing, while a
  // constant is a course like any other.
  const auto series = SeriesOf({sparse(12), sparse(13), [](int) { return std::nan(""); }, [=](int) { return infinite; },
                                [](int) { return 7.0; }, sparse(0)});
  // An array counts from 0, so this selects the band with the negative values. It is the only one
  // analysed and has its coefficients in the first nine output bands.
  const auto models = Apply("CCDCFunction", {{u"Raster", ValueOf(series)},
                                             {u"BandIDs", Variant(MakeLongArray(std::vector<std::int32_t>{1}))}});
  EXPECT_EQ(models->BandCount(), ccdcCoefficients);
  for (const std::int32_t band : {0, 4, 8}) {
    // The sparse pixels have no value at date 5, since 5 is not a multiple of 8, but the slice
    // must have their model all the same.
    const Values values = Read(At(models, u"StdTime", DayOf(5)), band);
    std::vector<bool> valid;
    for (const auto& value : values) valid.push_back(value.has_value());
    EXPECT_EQ(valid, (std::vector<bool>{false, true, false, false, true, false})) << band;
  }
  // A model of only 13 values is far from exact.
  ExpectValues(Predict(models, 50), {hole, -Season(50), hole, hole, -7, hole}, 300);
}

// A coefficient of zero is valid, even if 0 is the NoData value of the images.
TEST(CCDCFunctionTest, CoefficientsAreNeverNoData) {
  // The first pixel is 0, and so missing, at every fifth date. Its other values are all 7, which
  // gives a slope and an error of 0. The second pixel has no valid value.
  const auto series =
      SeriesOf({[](int date) { return date % 5 == 0 ? 0.0 : 7.0; }, [](int) { return 0.0; }}, dates, rstS16);
  series->view.noData = Variant(0);
  const auto models = Apply("CCDCFunction", {{u"Raster", ValueOf(series)},
                                             {u"BandIDs", Variant(MakeLongArray(std::vector<std::int32_t>{0}))}});
  EXPECT_EQ(To<double>(models->view.noData), 0);
  ExpectValues(Read(At(models, u"StdTime", DayOf(5)), ccdcSlope), {0, hole}, 1e-9);
  ExpectValues(Read(At(models, u"StdTime", DayOf(5)), ccdcRmse), {0, hole}, 1e-9);
}

// The selection reverses the bands: output bands 0 to 8 belong to Band_2, and 9 to 17 to Band_1.
// Band 10 is thus coefficient 1 of the second selected band, its intercept.
TEST(CCDCFunctionTest, SaysWhatItsBandsAre) {
  const auto series = SeriesOf({[](int date) { return Season(date); }});
  // in a text, bands count from 1
  const auto models = Apply("CCDCFunction", {{u"Raster", ValueOf(series)}, {u"BandIDs", u"2 1"}});
  const auto parameters = ObjectOf<IPropertySet>(models->Property(u"ChangeAnalysisParameters"));
  EXPECT_EQ(To<String>(PropertyOf(parameters, u"AnalysisType")), u"CCDC");
  EXPECT_EQ(To<int>(PropertyOf(parameters, u"RegressionType")), 1);
  EXPECT_EQ(To<int>(PropertyOf(parameters, u"Frequency")), 3);
  EXPECT_EQ(To<String>(PropertyOf(parameters, u"DimensionName")), u"StdTime");
  const std::pair<std::int32_t, const char16_t*> names[] = {
      {0, u"Band_2_Slope"}, {5, u"Band_2_Harmonic_cos_2"}, {8, u"Band_2_RMSE"}, {10, u"Band_1_Intercept"}};
  for (const auto& [band, name] : names) EXPECT_EQ(To<String>(models->BandProperty(u"BandName", band)), name);
  const CubeInfo cube = models->Slices()->cube;
  ASSERT_EQ(cube.variables.size(), 1u);
  EXPECT_EQ(cube.variables[0].name, u"Change_Analysis");
  ASSERT_EQ(cube.variables[0].dimensions.size(), 1u);
  EXPECT_EQ(cube.variables[0].dimensions[0].values, series->Slices()->cube.variables[0].dimensions[0].values);
}

TEST(CCDCFunctionTest, WarnsOfIgnoredVariables) {
  CubeDimension time{u"StdTime"};
  // Twelve dates that are 48 days apart span 528 days, enough for an analysis of either cube.
  for (int date = 0; date < 12; ++date) time.values.push_back({DayOf(3 * date), DayOf(3 * date)});
  const auto warnings = [&](const std::vector<String>& names) {
    CubeInfo cube;
    for (const String& name : names) cube.variables.push_back({.name = name, .dimensions = {time}});
    std::vector<ComPtr<Raster>> slices;
    for (std::size_t i = 0; i < 12 * names.size(); ++i)
      slices.push_back(MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}}));
    return one_row::WarningsOf("CCDCFunction", {{u"Raster", ValueOf(MakeCube(slices, cube))}});
  };
  EXPECT_NE(warnings({u"red", u"nir"}).find("Only the variable red"), std::string::npos);
  EXPECT_EQ(warnings({u"red"}), "");
}

TEST(CCDCFunctionTest, RefusesWhatItCannotAnalyse) {
  const auto plain = [](int date) { return Season(date); };
  const auto series = SeriesOf({plain});
  Variant names;
  ASSERT_TRUE(TryGet(ParseJSONObject(uR"({"list": ["Band_1"]})").Get(), u"list", names));
  // The first three cases lie at the limits. Eleven slices are too few even over 400 days, 12
  // steps of 365.25 / 12 days make exactly a year, and 12 slices with 11 steps of 34 days reach
  // 374 days and pass.
  const struct {
    ComPtr<Raster> raster;
    Named more;
    HRESULT result;
  } cases[] = {
      {SeriesOf({plain}, 11, rstF64, 40), {}, E_TOO_FEW_SLICES},
      {SeriesOf({plain}, 13, rstF64, 365.25 / 12), {}, E_CCDC_TIME_SPAN},  // exactly a year is too short
      {SeriesOf({plain}, 12, rstF64, 34), {}, S_OK},
      {MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}}), {}, E_INVALIDARG},
      {series, {{u"BandIDs", Variant(MakeLongArray(std::vector<std::int32_t>{2}))}}, E_CCDC_BAND},
      {series, {{u"BandIDs", u"2"}}, S_OK},  // bands count from 1 in a text, and from 0 in an array
      {series, {{u"BandIDs", names}}, E_INVALIDARG},
      {series, {{u"TmaskBandIDs", u"1 0"}}, E_CCDC_TMASK_BAND},
      {series, {{u"ChiSquareProb", 0}}, E_INVALIDARG},
      {series, {{u"ChiSquareProb", 1}, {u"UpdatingFrequency", 0}}, S_OK},
  };
  for (const auto& c : cases) {
    Named arguments = {{u"Raster", ValueOf(c.raster)}};
    arguments.insert(arguments.end(), c.more.begin(), c.more.end());
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind("CCDCFunction", arguments, dataset), c.result);
  }
}

TEST(CCDCFunctionTest, ArgumentsHaveLimitsAndDefaultsAndPersist) {
  const auto arguments = CreateArguments("CCDCFunction", {}).Query<ICCDCFunctionArguments>();
  double probability = 0;
  std::int32_t anomalies = 0;
  ComPtr<ILongArray> bands;
  // S_FALSE tells that the argument was not given, but the default is written to the output
  // anyway.
  EXPECT_EQ(arguments->get_ChiSquareProb(&probability), S_FALSE);
  EXPECT_EQ(arguments->get_MinNumberAnomaly(&anomalies), S_FALSE);
  EXPECT_EQ(probability, 0.99);
  EXPECT_EQ(anomalies, 6);
  EXPECT_EQ(arguments->get_BandIDs(nullptr), E_POINTER);
  // NaN compares false with every limit, so a check such as value <= 0 alone would let it through.
  for (const double wrong : {0.0, 1.5, std::nan("")}) EXPECT_EQ(arguments->put_ChiSquareProb(wrong), E_INVALIDARG);
  for (const double wrong : {-0.5, std::nan("")}) EXPECT_EQ(arguments->put_UpdatingFrequency(wrong), E_INVALIDARG);
  EXPECT_EQ(arguments->put_MinNumberAnomaly(0), E_INVALIDARG);
  EXPECT_EQ(arguments->put_UpdatingFrequency(0), S_OK);
  // The numbers are not in ascending order, so the copy also shows that the stream keeps their
  // order.
  ASSERT_EQ(arguments->put_TmaskBandIDs(MakeLongArray(std::vector<std::int32_t>{1, 0})), S_OK);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), copy), S_OK);
  ASSERT_EQ(copy.Query<ICCDCFunctionArguments>()->get_TmaskBandIDs(&bands), S_OK);
  EXPECT_EQ(ElementsOf(bands.Get()), (std::vector<std::int32_t>{1, 0}));
}

TEST(CCDCFunctionTest, AnySelectionOfBandsHasTheSameValues) {
  const auto models = Apply("CCDCFunction", {{u"Raster", ValueOf(SeriesOf({[](int date) { return Season(date); }}))}});
  // The selection is unsorted and spans both image bands: 10 is the intercept of the second, 1
  // that of the first, and 8 the error of the first.
  const std::vector<std::int32_t> bands = {10, 1, 8};
  const auto some = models->WithBands(bands);
  for (std::size_t i = 0; i < bands.size(); ++i)
    ExpectValues(Read(some, static_cast<std::int32_t>(i)), Read(models, bands[i]));
}

TEST(CCDCFunctionTest, ReadsConsistently) {
  ExpectConsistentReads(
      Apply("CCDCFunction", {{u"Raster", ValueOf(MakeRandomCubeWithHoles(16, rstF32, /*days=*/40))}}));
}

}  // namespace
}  // namespace tovi::test
