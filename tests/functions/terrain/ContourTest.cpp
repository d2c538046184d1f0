/*
 * Checks the lines, zones and surfaces that ContourFunction derives from heights. Profile makes a
 * raster of a single row, and Contour applies the function with settings that are easy to follow
 * by hand, which a test can override. The parametrized cases fix the rules along such profiles
 * with exact results. The other tests cover what a profile cannot show: reading in blocks, slices
 * of a cube, conversion to bytes, and the limits and errors of the settings.
 */
#include <algorithm>

#include "functions/terrain/ContourFunctionArguments.h"
#include "platform/host/documents/Json.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

ComPtr<Raster> Profile(const Values& heights) {
  return MakeRaster({.columns = static_cast<std::int32_t>(heights.size()), .rows = 1, .bands = {heights}});
}

// Computes contours of heights without smoothing, one every 10 and every second one bold, unless `more` changes this.
ComPtr<Raster> Contour(const ComPtr<Raster>& dem, const Named& more = {}) {
  Named arguments{
      {u"DEM", ValueOf(dem)}, {u"SigmaGaussian", 0}, {u"ContourInterval", 10}, {u"NthContourLineInBold", 2}};
  // The given settings are appended, so a name can occur twice, and the later value prevails. They
  // must not be put before the defaults.
  for (const auto& [name, value] : more) arguments.emplace_back(name, value);
  return Apply("ContourFunction", arguments);
}

// Contour lines are 1, and bold ones 2. With the type Fill, zones between the levels are numbered from 0.
struct Case {
  // Tells the reader which rule the case shows. It is not part of the test's name, because
  // GoogleTest allows no blanks there; the index is used instead.
  const char* what;
  Values heights, contours;
  Named more = {};
};
class Contours : public ::testing::TestWithParam<Case> {};

TEST_P(Contours, AlongAProfile) {
  const Case& c = GetParam();
  const auto contours = Contour(Profile(c.heights), c.more);
  ExpectConsistentReads(contours);
  ExpectValues(Read(contours), c.contours);
}

// Zones are counted from the lowest level in the heights: for 12, 25, 33 and 45 the level 10
// starts zone 0. In 45, 33, 25 the zones would be 2, 1 and 0, but a pixel takes the lower zone of
// the one after it, which gives 1, 0 and 0. A lower zone before the pixel does not matter, as 25
// after 12 stays in zone 1.
const Named fill{{u"ContourType", toviContourFill}};
// Here the interval follows from the range of heights. From 0 to 1600, ten contours would be 160
// apart, which is rounded to 200: the level 600 is the third one and thin. From 0 to 1500 they
// would be 150 apart, which gives 100, and 500 as the fifth level is bold.
const Named count{{u"NumberOfContours", 10}, {u"NthContourLineInBold", 5}};
// A short name keeps the profiles below readable, where holes are frequent.
constexpr std::nullopt_t o = hole;

// With levels every 10, the level 10 runs between 9 and 14 and marks the 9, which is nearer.
// Between 8 and 12 both are equally near, so the first one is marked. The level 20 is the second
// and therefore bold, and marks both 18 and 23. Counted from a base of -10, the level 10 is the
// second one instead. With a factor of 2.5, the heights 4 and 9 are 10 and 22.5, and 20 lies
// between them. In the last case, zone 257 is shown as 257 - 256 = 1.
INSTANTIATE_TEST_SUITE_P(
    Profiles, Contours,
    ::testing::Values(Case{"a line runs at the nearer pixel", {4, 9, 14, 17}, {o, 1, o, o}},
                      Case{"at the first one of two equally near", {8, 12, 8}, {1, 1, o}},
                      Case{"bold lines are two pixels wide", {14, 18, 23, 28}, {o, 2, 2, o}},
                      Case{"levels are counted from the base", {4, 9, 14}, {o, 2, 2}, {{u"ZBase", -10}}},
                      Case{"bold lines below the base", {-22, -19}, {2, 2}},
                      Case{"none is bold", {18, 23}, {1, o}, {{u"NthContourLineInBold", 0}}},
                      Case{"heights are scaled first", {4, 9}, {2, 2}, {{u"ZFactor", 2.5}}},
                      Case{"a pixel on a level belongs above it", {10, 9, 10, 11}, {1, o, o, o}},
                      Case{"on a steep slope the nearest level shows", {12, 45, 8}, {2, 2, 2}},
                      Case{"nothing runs towards unknown pixels", {4, o, 14}, {o, o, o}},
                      Case{"a plain has none", {10, 10, 10}, {o, o, o}},
                      Case{"the lowest float means unknown", {4, -3.4028234663852886e38, 14, 17}, {o, o, o, o}},
                      // 160 is nearer to 200 than to 100, 150 is not: levels at 600, or at 500 and 600.
                      Case{"the interval that fits best", {450, 550, 650, o, 0, o, 1600}, {o, 1, o, o, o, o, o}, count},
                      Case{"the smaller one of two", {450, 550, 650, o, 0, o, 1500}, {2, 1, o, o, o, o, o}, count},
                      Case{"zones are counted from the lowest level", {12, 25, 33, 45}, {0, 1, 2, 3}, fill},
                      Case{"a pixel belongs to the lower zone beside it", {45, 33, 25}, {1, 0, 0}, fill},
                      Case{"after 256 they begin anew",
                           {0.5, o, 255.5, o, 256.5, o, 257.5},
                           {0, o, 255, o, 256, o, 1},
                           {{u"ContourType", toviContourFill}, {u"ContourInterval", 1}}}),
    [](const auto& test) { return std::to_string(test.index); });

TEST(ContourTest, DoNotDependOnTheBlocks) {
  // Steep ground with missing cells, and several levels between many neighbours.
  constexpr std::int32_t columns = 23, rows = 17;
  Values heights;
  // A fixed start makes the heights the same in each run. The multiplication wraps around, which
  // is defined for unsigned numbers.
  std::uint32_t state = 1;
  for (std::int32_t i = 0; i < columns * rows; ++i) {
    state = state * 1664525 + 1013904223;
    // The top four bits are 0 for about one cell in 16, which becomes a hole. The others get the
    // top eight bits, a height from 16 to 255.
    if (state >> 28 == 0) heights.push_back(hole);
    else heights.push_back(state >> 24);
  }
  const auto dem = MakeRaster({.columns = columns, .rows = rows, .bands = {heights}});
  for (const double sigma : {0.0, 0.5, 2.5})
    for (const auto& [type, levels] : {std::pair{toviContourLines, 0},
                                       {toviContourLines, 7},
                                       {toviContourFill, 0},
                                       {toviContourFill, 7},
                                       {toviContourSmoothSurface, 0}}) {
      const auto contours =
          Contour(dem, {{u"SigmaGaussian", sigma}, {u"ContourType", type}, {u"NumberOfContours", levels}});
      ExpectConsistentReads(contours);
      // A block of one pixel has all its neighbours outside, and blocks of 4 and 7 do not divide
      // 23 or 17 evenly. The result must not show where blocks meet or end.
      for (const std::int32_t size : {1, 4, 7}) ExpectValues(Read(contours, /*band=*/0, size), Read(contours));
    }
}

TEST(ContourTest, EachSliceCountsItsOwnZones) {
  // The zones of the second day are read. Its lowest level is 20, so 22 is in zone 0.
  const auto zones = [](const std::vector<ComPtr<Raster>>& days) {
    return Read(At(Contour(MakeCube(days), fill), u"StdTime", 2));
  };
  // If the zones were counted from the lowest height of the cube, the 12 of the first day would
  // shift them to 1, 2 and 3. The plain of the next line has no level at all, which must not
  // matter either.
  ExpectValues(zones({Profile({12, 25, 33}), Profile({22, 35, 43})}), {0, 1, 2});
  ExpectValues(zones({Profile({5, 5, 5}), Profile({22, 35, 43})}), {0, 1, 2});
}

TEST(ContourTest, SmoothSurfacesRoundAndSaturate) {
  const auto surface = Contour(Profile({254.6, 300.2, -3.7, 2.5}), {{u"ContourType", toviContourSmoothSurface}});
  EXPECT_EQ(surface->view.pixelType, rstF32);
  // Without smoothing the surface equals the heights. In bytes, 254.6 becomes 255 and the half in
  // 2.5 is rounded up, while 300.2 and -3.7 are clamped to 255 and 0.
  ExpectValues(Read(ComputedInType(surface, rstU8)), {255, 255, 0, 3});
}

TEST(ContourTest, TakesTheFirstBand) {
  const auto contours = Contour(MakeRaster({.columns = 2, .rows = 1, .bands = {{8, 12}, {0, 0}}}));
  EXPECT_EQ(contours->BandCount(), 1);
  ExpectValues(Read(contours), {1, hole});
}

TEST(ContourTest, SettingsHaveDefaultsAndLimits) {
  const auto dem = Profile({1, 30});
  // The raster is given under the name Raster, and still has to be found as the DEM below.
  const auto settings =
      CreateArguments("ContourFunction", {{u"Raster", ValueOf(dem)}}).Query<IContourFunctionArguments>();
  double sigma = 0, factor = 0;
  std::int32_t nth = 0;
  ComPtr<IUnknown> raster;
  settings->get_SigmaGaussian(&sigma);
  settings->get_NthContourLineInBold(&nth);
  settings->get_DEM(&raster);
  EXPECT_EQ(sigma, 2.5);
  EXPECT_EQ(nth, 5);
  EXPECT_TRUE(IsSameObject(raster.Get(), static_cast<IRaster*>(dem.Get())));

  // These two setters accept negative numbers and store 0. The factor for heights behaves
  // differently: -2 is refused, and the 2 set before stays.
  settings->put_SigmaGaussian(-1);
  settings->put_NthContourLineInBold(-3);
  settings->get_SigmaGaussian(&sigma);
  settings->get_NthContourLineInBold(&nth);
  EXPECT_EQ(sigma, 0);
  EXPECT_EQ(nth, 0);
  EXPECT_EQ(settings->put_ZFactor(2), S_OK);
  EXPECT_EQ(settings->put_ZFactor(-2), E_INVALIDARG);
  settings->get_ZFactor(&factor);
  EXPECT_EQ(factor, 2);

  // Both settings are 0 at this point. They are set to 1, so that the zeros below can only come
  // from the negative numbers in the JSON.
  settings->put_SigmaGaussian(1);
  settings->put_NthContourLineInBold(1);
  const auto json = ParseJSONObject(u"{\"SigmaGaussian\": -2, \"NthContourLineInBold\": -3}");
  EXPECT_EQ(settings.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), S_OK);
  settings->get_SigmaGaussian(&sigma);
  settings->get_NthContourLineInBold(&nth);
  EXPECT_EQ(sigma, 0);
  EXPECT_EQ(nth, 0);
}

TEST(ContourTest, NamesTheArgumentThatFails) {
  const Variant dem = ValueOf(Profile({1, 30}));
  struct Failure {
    Named arguments;
    HRESULT code;
    const char16_t* named;
  };
  // A negative sigma is refused here, when it is passed as a plain argument, whereas the setter
  // and the JSON above turn it into 0.
  const Failure failures[] = {{{}, E_INVALIDARG, u"DEM"},
                              {{{u"DEM", dem}, {u"ContourType", 3}}, E_NOTIMPL, u"ContourType"},
                              {{{u"DEM", dem}, {u"SigmaGaussian", -1}}, E_INVALIDARG, u"SigmaGaussian"},
                              {{{u"DEM", dem}, {u"SigmaGaussian", 1e9}}, E_INVALIDARG, u"SigmaGaussian"}};
  for (const Failure& failure : failures) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind("ContourFunction", failure.arguments, dataset), failure.code);
    EXPECT_NE(ErrorText().find(failure.named), String::npos) << ToUtf8(ErrorText());
  }
  for (const double interval : {0.0, -10.0, 1e-6})
    for (const Values& profile : {Values{1, 30}, Values{3, 7}}) {
      // An unusable interval does not prevent the function from being bound, but each read fails.
      // This holds even for heights from 3 to 7, and for 1e-6, which is positive but far too
      // small.
      const auto contours = Contour(Profile(profile), {{u"ContourInterval", interval}});
      EXPECT_EQ(contours->Read(0, 0, *PixelBlock::Create(2, 1, 1, rstU8)), E_FAIL) << interval;
    }
}

}  // namespace
}  // namespace tovi::test
