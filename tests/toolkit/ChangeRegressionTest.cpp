/*
 * Tests two regressions that split the time series of a pixel into segments: CCDCRegression, with
 * seasonal models of dated observations, and LandTrendrRegression, with straight lines through
 * yearly values. The series are synthetic, so the tests know where a change lies and which
 * coefficients to expect. Random generators have fixed seeds, and tests with noise over many
 * pixels count the right results and tolerate a few misses. Segments refer to observations or
 * years by index, which the tests compare directly or turn back into years.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "platform/toolkit/kernels/CCDCRegression.h"
#include "platform/toolkit/kernels/LandTrendrRegression.h"

namespace tovi {
namespace {

// ---- continuous change detection

struct Observed {
  // Day numbers in ascending order, with one entry for each value of a band.
  std::vector<double> dates;
  std::vector<std::vector<double>> values{2};

  // One observation every 16 days, with a seasonal pattern and a trend. Band 1 has twice the values of band 0. `level`
  // is what changes have added by that day.
  template <class Level>
  Observed(int count, double noise, const Level& level) {
    std::mt19937 generator(7);
    std::normal_distribution<double> error(0, noise);
    for (int i = 0; i < count; ++i) {
      const double day = 30000 + 16.0 * i;
      const double value = 1000 + 0.1 * (day - 30000) + 200 * std::sin(ccdcOmega * day) + level(day);
      dates.push_back(day);
      // Noise is drawn for each band separately and is not doubled with the values, so the
      // expected RMSE is the same in both bands.
      for (std::size_t band = 0; band < values.size(); ++band)
        values[band].push_back(value * static_cast<double>(band + 1) + (noise > 0 ? error(generator) : 0));
    }
  }
};

TEST(CCDCRegression, SteadySeriesHaveOneModel) {
  // The models of a segment follow the order of this list and not that of the values, so models[0]
  // belongs to band 1.
  const std::int32_t bands[] = {1, 0};
  for (const double noise : {0.0, 20.0}) {
    const Observed series(300, noise, [](double) { return 0; });
    std::vector<CCDCModelSegment> segments;
    ASSERT_EQ(CCDCRegression(series.dates, series.values, {.bands = bands}, segments), S_OK);
    ASSERT_EQ(segments.size(), 1u) << noise;
    EXPECT_EQ(segments[0].first, 0);
    EXPECT_EQ(segments[0].last, 299);
    ASSERT_EQ(segments[0].models.size(), 2u);
    const auto& second = segments[0].models[0];  // of band 1
    // Band 1 doubles the trend of 0.1 per day. The tolerances grow with the noise: at a noise of
    // 20, the slope may be off by 0.002 and the sine by 5.
    EXPECT_NEAR(second[ccdcSlope], 0.2, 1e-9 + noise / 10000);
    // The intercept applies to day 0, far from the data, where a small error of the slope has a
    // large effect. The line is therefore compared at day 30000, where the trend has added nothing
    // to 2 × 1000.
    EXPECT_NEAR(second[ccdcIntercept] + 30000 * second[ccdcSlope], 2000, 1e-6 + noise / 4);
    EXPECT_NEAR(second[ccdcSine1], 400, 1e-6 + noise / 4);
    EXPECT_NEAR(second[ccdcRmse], noise, 1e-6 + noise / 10);
    EXPECT_NEAR(segments[0].models[1][ccdcSine1], 200, 1e-6 + noise / 4);
  }
}

TEST(CCDCRegression, FindsTheDateOfAChangeAndPassesOverClouds) {
  const std::int32_t bands[] = {0, 1}, cloudBands[] = {0};
  const double changed = 30000 + 16.0 * 140;
  for (const bool hasClouds : {false, true}) {
    const Observed series(300, 20, [&](double day) {
      // Images 5, 42, 79 and so on are cloudy. They are 4000 brighter, eight times the size of the
      // real change, and must not begin a segment.
      const bool isCloudy = hasClouds && static_cast<int>((day - 30000) / 16) % 37 == 5;
      return (day >= changed ? -500 : 0) + (isCloudy ? 4000 : 0);
    });
    // The mask for clouds is used only in the second round, with band 0 alone.
    CCDCSettings settings{.bands = bands, .tmaskBands = {}};
    if (hasClouds) settings.tmaskBands = cloudBands;
    std::vector<CCDCModelSegment> segments;
    ASSERT_EQ(CCDCRegression(series.dates, series.values, settings, segments), S_OK);
    ASSERT_EQ(segments.size(), 2u) << hasClouds;
    EXPECT_EQ(segments[0].last, 139);
    // Image 140 is the first one after the change. The new segment may begin up to three images
    // later, while the old one has to end exactly at 139.
    EXPECT_GE(segments[1].first, 140);
    EXPECT_LE(segments[1].first, 143);
  }
}

// A change of ten times the noise in five bands is detected if there are eight clear images before it and eight after
// it.
TEST(CCDCRegression, FindsChangesAtAnyTime) {
  std::mt19937 generator(5);
  std::normal_distribution<double> error(0, 20);
  const std::int32_t bands[] = {0, 1, 2, 3, 4};
  // A case in which changed equals count has no change, as no index reaches it. Clouds fall on the
  // images whose index leaves a remainder of 11: 11, 28, 45 and so on for 17, and image 11 for the
  // default of 1000.
  const struct {
    const char* what;
    double interval;
    int count, changed;  // observations, and the index of the first one after the change
    int clouds = 1000;   // one image in this number has a cloud that is not masked
  } cases[] = {{"in the first months", 16, 120, 8},          {"in the second year", 16, 120, 30},
               {"in the fourth year", 16, 120, 70},          {"in the last year", 16, 120, 108},
               {"in the last months", 16, 120, 112},         {"between few images", 50, 70, 40},
               {"among the first of few images", 50, 70, 9}, {"in the last of few images", 50, 70, 62},
               {"between clouds", 16, 120, 70, 17},          {"never", 16, 120, 120},
               {"never, with clouds", 16, 120, 120, 17}};
  for (const auto& c : cases) {
    int right = 0;
    constexpr int pixels = 20;
    for (int pixel = 0; pixel < pixels; ++pixel) {
      std::vector<double> dates;
      std::vector<std::vector<double>> values(std::size(bands));
      for (int i = 0; i < c.count; ++i) {
        dates.push_back(30000 + c.interval * i);
        // The bands share the season, the step of 200 and the clouds, but each draws its own
        // noise. Only evidence from several bands together separates the step from chance.
        for (std::vector<double>& band : values)
          band.push_back(1000 + 150 * std::sin(ccdcOmega * dates.back()) + (i < c.changed ? 0 : 200) +
                         (i % c.clouds == 11 ? 3000 : 0) + error(generator));
      }
      std::vector<CCDCModelSegment> segments;
      ASSERT_EQ(CCDCRegression(dates, values, {.bands = bands}, segments), S_OK) << c.what;
      // A pixel is right if it has a single segment where nothing changed, or two segments of
      // which the second begins at most one image from the change.
      right += c.changed == c.count ? segments.size() == 1
                                    : segments.size() == 2 && std::abs(segments[1].first - c.changed) <= 1;
    }
    // One of the 20 pixels may fail.
    EXPECT_GE(right, pixels - 1) << c.what;
  }
}

// Few images of many bands. The first ones reveal little of the seasonal pattern.
TEST(CCDCRegression, FindsNoChangeInSparseSteadySeries) {
  std::mt19937 generator(11);
  std::normal_distribution<double> error(0, 50);
  std::bernoulli_distribution isClear(0.3);
  std::vector<std::int32_t> bands(10);
  std::iota(bands.begin(), bands.end(), 0);
  int changed = 0;
  constexpr int pixels = 400;
  for (int pixel = 0; pixel < pixels; ++pixel) {
    std::vector<double> dates;
    std::vector<std::vector<double>> values(bands.size());
    for (int i = 0; i < 450; ++i) {
      // About 135 of the 450 dates remain, at irregular intervals over almost 20 years. The dates
      // are skipped before any noise is drawn, so the bands keep the same length as the dates.
      if (!isClear(generator)) continue;
      // The second term repeats twice a year, so a model with a single yearly wave would leave
      // residuals that look like changes.
      const double day = 30000 + 16.0 * i,
                   season = 300 * std::sin(ccdcOmega * day) + 100 * std::cos(2 * ccdcOmega * day);
      dates.push_back(day);
      for (std::vector<double>& band : values) band.push_back(2000 + season + error(generator));
    }
    std::vector<CCDCModelSegment> segments;
    ASSERT_EQ(CCDCRegression(dates, values, {.bands = bands}, segments), S_OK);
    changed += segments.size() > 1;
  }
  // At most 2 of the 400 pixels may show a change.
  EXPECT_LE(changed, pixels / 200);
}

// No change is found in pixels that do not change, whatever the number of bands.
TEST(CCDCRegression, FindsNoChangeInManyBandsOfRoundedValues) {
  std::mt19937 generator(6);
  std::vector<std::int32_t> bands(10);
  std::iota(bands.begin(), bands.end(), 0);
  // With a noise of 0.3, most values round to exactly 100 and a few to 99 or 101. The residuals
  // are then nearly zero, and a single step of 1 must not count as a change. With 30, rounding
  // hardly matters.
  for (const double noise : {0.3, 30.0}) {
    std::normal_distribution<double> error(0, noise);
    int single = 0;
    constexpr int pixels = 20;
    for (int pixel = 0; pixel < pixels; ++pixel) {
      std::vector<double> dates;
      std::vector<std::vector<double>> values(bands.size());
      // 46 images span 45 × 16 = 720 days, a little less than two years.
      for (int i = 0; i < 46; ++i) {
        dates.push_back(30000 + 16.0 * i);
        for (std::vector<double>& band : values) band.push_back(std::round(100 + error(generator)));
      }
      std::vector<CCDCModelSegment> segments;
      // A failed regression does not count as a single segment, so it lowers the result like a
      // false change.
      single += CCDCRegression(dates, values, {.bands = bands}, segments) == S_OK && segments.size() == 1;
    }
    EXPECT_GE(single, pixels - 1) << noise;
  }
}

// The setting requires more anomalies to confirm a change than there are observations.
TEST(CCDCRegression, FindsNoChangeThatIsNeverConfirmed) {
  const std::int32_t bands[] = {0};
  // The step begins with image 126, as image 125 falls on day 32000 itself. It is 45 times the
  // noise, so only the required number of anomalies can suppress it.
  const Observed series(300, 20, [](double day) { return day > 32000 ? 900 : 0; });
  std::vector<CCDCModelSegment> segments;
  // The largest 32-bit integer also shows that calculations with this setting do not overflow.
  const CCDCSettings settings{.bands = bands, .tmaskBands = {}, .minimumAnomalies = 2147483647};
  ASSERT_EQ(CCDCRegression(series.dates, series.values, settings, segments), S_OK);
  EXPECT_EQ(segments.size(), 1u);
}

TEST(CCDCRegression, NeedsAYearOfObservations) {
  const std::int32_t bands[] = {0}, missing[] = {2};
  std::vector<CCDCModelSegment> segments;
  // Eleven observations are too few, and twenty of them, 16 days apart, take less than a year.
  const Observed few(11, 0, [](double) { return 0; }), brief(20, 0, [](double) { return 0; });
  EXPECT_EQ(CCDCRegression(few.dates, few.values, {.bands = bands}, segments), E_FAIL);
  EXPECT_EQ(CCDCRegression(brief.dates, brief.values, {.bands = bands}, segments), E_FAIL);
  Observed unequal(100, 0, [](double) { return 0; });
  // The series has bands 0 and 1 only. A band outside of them is an invalid argument, while data
  // that cannot be modelled gives E_FAIL.
  EXPECT_EQ(CCDCRegression(unequal.dates, unequal.values, {.bands = missing}, segments), E_INVALIDARG);
  // Band 1 now has 99 values for 100 dates. That is refused although only band 0 is requested.
  unequal.values[1].pop_back();
  EXPECT_EQ(CCDCRegression(unequal.dates, unequal.values, {.bands = bands}, segments), E_FAIL);
  // A single date, repeated many times.
  const std::vector<double> same(50, 30000.0);
  EXPECT_EQ(CCDCRegression(same, std::vector{same, same}, {.bands = bands}, segments), E_FAIL);
}

// ---- temporal segmentation

struct Years {
  // Holds 1990 to 2020, so that index i stands for the year 1990 + i. The tests use it to turn the
  // indices of segments into years.
  std::vector<double> years;
  std::vector<LandTrendrObservation> series;

  template <class Value>
  explicit Years(const Value& value) {
    for (int year = 1990; year <= 2020; ++year) {
      years.push_back(year);
      // The value is requested once per band. A callback that adds noise therefore gives band 1
      // its own noise, and not exactly twice band 0. The observation lies three days after the
      // snapping day, within its year.
      series.push_back({SnappingDay{}.In(year) + 3, {1.0 * value(year), 2.0 * value(year)}});
    }
  }
  // The settings that the tests start from; they change single members for their own case.
  LandTrendrSettings Settings() const {
    return {.snappingDate = {},
            .bestModelProportion = 1.25,
            .maximumSegments = 5,
            .minimumObservations = 6,
            .spikeThreshold = 0.9,
            .vertexCountOvershoot = 2,
            .recoveryThreshold = 0.25,
            .pValueThreshold = 0.1,
            .preventsOneYearRecovery = true,
            .recoveryIncreases = true,
            .startYear = 1990,
            .endYear = 2020,
            .outputYears = years,
            .band = 0,
            .modelsOtherBands = false};
  }
};

// A loss in 2004, followed by a slow recovery.
double Disturbed(int year) { return year < 2004 ? 800 : 300 + 20 * (year - 2004); }

TEST(LandTrendrRegression, FindsTheYearsInWhichALineTurns) {
  const Years years(Disturbed);
  LandTrendrSettings settings = years.Settings();
  settings.modelsOtherBands = true;
  std::vector<LandTrendrSegment> segments;
  ASSERT_EQ(LandTrendrRegression(years.series, settings, segments), S_OK);
  ASSERT_EQ(segments.size(), 3u);
  // A segment ends at the year in which the line turns. The first is flat until 2003, the second
  // falls from 800 to 300 in 2004, and the third rises to 620 in 2020.
  EXPECT_EQ(years.years[static_cast<std::size_t>(segments[0].last)], 2003);
  EXPECT_EQ(years.years[static_cast<std::size_t>(segments[1].last)], 2004);
  EXPECT_EQ(segments[0].first, 0);
  EXPECT_EQ(segments[2].last, 30);
  ASSERT_EQ(segments[2].models.size(), 2u);
  const auto& recovery = segments[2].models[0];
  EXPECT_NEAR(recovery[landTrendrSlope], 20, 1e-6);
  // The intercept belongs to the year 0: the line has 420 in 2010, so the intercept is 420 - 20 ×
  // 2010 = -39780.
  EXPECT_NEAR(recovery[landTrendrSlope] * 2010 + recovery[landTrendrIntercept], Disturbed(2010), 1e-6);
  // The magnitude is the change over the whole segment, with its sign: 620 - 300 = 320 here, and
  // -500 for the loss below.
  EXPECT_NEAR(recovery[landTrendrMagnitude], 320, 1e-6);
  // Other bands have models only because modelsOtherBands is set. Band 1 has twice the slope on
  // the same segments.
  EXPECT_NEAR(segments[2].models[1][landTrendrSlope], 40, 1e-6);
  EXPECT_NEAR(segments[1].models[0][landTrendrMagnitude], -500, 1e-6);
}

TEST(LandTrendrRegression, FindsALossInItsYear) {
  std::mt19937 generator(4);
  std::normal_distribution<double> error(0, 20);
  std::uniform_int_distribution<int> anyYear(1994, 2017);
  int right = 0;
  for (int i = 0; i < 100; ++i) {
    const int lost = anyYear(generator);
    const Years years([&](int year) { return (year < lost ? 800 : 600) + error(generator); });
    LandTrendrSettings settings = years.Settings();
    settings.vertexCountOvershoot = 3;
    std::vector<LandTrendrSegment> segments;
    ASSERT_EQ(LandTrendrRegression(years.series, settings, segments), S_OK);
    // The loss is the segment with the lowest magnitude. It ends in the first year with the lower
    // value, which is the year that was drawn.
    const auto loss = std::ranges::min_element(
        segments, {}, [](const LandTrendrSegment& segment) { return segment.models[0][landTrendrMagnitude]; });
    right += years.years[static_cast<std::size_t>(loss->last)] == lost;
  }
  // The loss of 200 is ten times the noise, and still 3 of the 100 series may miss the year.
  EXPECT_GE(right, 97);
}

// Of all lines with three vertices, that with 2003, 2004 and 2008 fits best (computed with numpy for all combinations
// of years). From a vertex in 2011, a search that moves by single years would not get there.
TEST(LandTrendrRegression, FindsTheBestYearsBeyondNearlyGoodOnes) {
  // One value for each of the 17 years from 2004 to 2020.
  const double since2004[] = {100, 350, 300, 500, 550, 600, 550, 700, 800, 650, 700, 700, 750, 800, 800, 850, 800};
  const Years years([&](int year) { return year < 2004 ? 800 : since2004[year - 2004]; });
  LandTrendrSettings settings = years.Settings();
  settings.maximumSegments = 6;
  settings.vertexCountOvershoot = 3;
  settings.pValueThreshold = 0.01;
  settings.preventsOneYearRecovery = false;
  std::vector<LandTrendrSegment> segments;
  ASSERT_EQ(LandTrendrRegression(years.series, settings, segments), S_OK);
  std::vector<double> turns;
  for (const LandTrendrSegment& segment : segments)
    turns.push_back(years.years[static_cast<std::size_t>(segment.last)]);
  // The last entry is the end of the series and no turn, so the three vertices between the ends
  // are 2003, 2004 and 2008.
  EXPECT_EQ(turns, (std::vector<double>{2003, 2004, 2008, 2020}));
}

TEST(LandTrendrRegression, NoiseAndSpikesAreNoTurns) {
  std::mt19937 generator(3);
  std::normal_distribution<double> error(0, 20);
  int flat = 0;
  for (int i = 0; i < 100; ++i) {
    const Years years([&](int) { return 500 + error(generator); });
    std::vector<LandTrendrSegment> segments;
    ASSERT_EQ(LandTrendrRegression(years.series, years.Settings(), segments), S_OK);
    // A magnitude of exactly 0 is expected where the slope is not significant: the result is then
    // a level line and not a slightly tilted one.
    flat += segments.size() == 1 && segments[0].models[0][landTrendrMagnitude] == 0;
  }
  EXPECT_GT(flat, 75);  // a tenth of them have a significant slope by chance

  // The spike of 5000 in 2005 exceeds the whole rise of 300 by far. Unless it is removed first, it
  // would add turns or tilt the line.
  const Years spiked([](int year) { return 10.0 * (year - 1990) + (year == 2005 ? 5000 : 0); });
  std::vector<LandTrendrSegment> segments;
  ASSERT_EQ(LandTrendrRegression(spiked.series, spiked.Settings(), segments), S_OK);
  EXPECT_EQ(segments.size(), 1u);
  EXPECT_NEAR(segments[0].models[0][landTrendrSlope], 10, 1);
}

TEST(LandTrendrRegression, TakesTheObservationNearestToTheSnappingDate) {
  SnappingDay day;
  ASSERT_EQ(ParseSnappingDate(u"02-29", day), S_OK);
  EXPECT_EQ(day.In(2021), day.In(2020) + 365);  // the 28th
  EXPECT_EQ(ParseSnappingDate(u"1999-09-15", day), S_OK);
  EXPECT_EQ(day.month, 9u);
  // The year in front is optional, but month and day need two digits each and must exist in the
  // calendar.
  for (const char16_t* wrong : {u"13-01", u"02-30", u"summer", u"9-15"})
    EXPECT_EQ(ParseSnappingDate(wrong, day), E_INVALIDARG) << ToUtf8(wrong);

  Years years([](int) { return 7; });
  // A copy, as the loop below appends to the series and must not iterate over it at the same time.
  const std::vector<LandTrendrObservation> near = years.series;
  // Each year gets a second observation, 43 days after the snapping day instead of 3. Its values
  // exceed 1000, so a wrong choice in a single year would move the intercept away from 7. The new
  // ones follow all others, so the series is not in order of time.
  for (const LandTrendrObservation& one : near) years.series.push_back({one.time + 40, {1000 + one.time, 0}});
  std::vector<LandTrendrSegment> segments;
  ASSERT_EQ(LandTrendrRegression(years.series, years.Settings(), segments), S_OK);
  ASSERT_EQ(segments.size(), 1u);
  EXPECT_EQ(segments[0].models[0][landTrendrIntercept], 7);

  LandTrendrSettings settings = years.Settings();
  // There are 62 observations but only 31 years, and the minimum applies to what remains after one
  // has been taken per year.
  settings.minimumObservations = 32;
  EXPECT_EQ(LandTrendrRegression(years.series, settings, segments), E_FAIL);
}

TEST(LandTrendrYears, AreThoseOfTheImages) {
  CubeDimension time{u"StdTime"};
  std::vector<double> times, years;
  std::vector<DimensionValue> dates;
  std::int32_t start = 0, end = 0;
  // A dimension without values has no range of years.
  EXPECT_EQ(GetLandTrendrYearRange(time, start, end, times), E_INVALIDARG);
  // 2001-12-31, a range across the turn of that year with its middle in 2002, and 2004-03-01.
  time.values = {{37256, 37256}, {37250, 37270}, {38047, 38047}};
  ASSERT_EQ(GetLandTrendrYearRange(time, start, end, times), S_OK);
  EXPECT_EQ(start, 2001);
  EXPECT_EQ(end, 2004);
  // A range of dates is represented by its middle: (37250 + 37270) / 2 = 37260.
  EXPECT_EQ(times, (std::vector<double>{37256, 37260, 38047}));
  ASSERT_EQ(GetLandTrendrYearValues(time, u"02-29", years, dates), S_OK);
  // 2003 lies within the range from start to end, but has no image and is left out.
  EXPECT_EQ(years, (std::vector<double>{2001, 2002, 2004}));
  // The last days of February.
  EXPECT_EQ(dates, (std::vector<DimensionValue>{{36950, 36950}, {37315, 37315}, {38046, 38046}}));
  EXPECT_EQ(GetLandTrendrYearValues(time, u"summer", years, dates), E_INVALIDARG);
}

}  // namespace
}  // namespace tovi
