#include <cmath>

#include "tests/RadarProducts.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace terrainFlatten {

constexpr const char* flattening = "TerrainFlattenFunction";

// Column 0 sees the equator at this distance in metres. Each further column is 10 m further away.
constexpr double nearRange = 8e5, equator = 6378137, degree = M_PI / 180;
constexpr std::int32_t columns = 23, rows = 18;

// Returns the angle at the earth's centre between the satellite and a point that it sees on the equator.
double AngleTo(double range, double height) {
  const double radius = equator + height;
  return std::acos((orbitRadius * orbitRadius + radius * radius - range * range) / (2 * orbitRadius * radius));
}
double IncidenceAt(double range, double height) {
  return std::asin(orbitRadius * std::sin(AngleTo(range, height)) / range);
}

// Makes an image with beta nought 2 in all pixels except the second.
ComPtr<Raster> Image(const Named& more = {}) {
  Values pixels(std::size_t{columns} * rows, 2);
  pixels[1] = hole;
  Named keys =
      CalibratedTo(u"beta nought") +
      Named{{c_name_SensorName, u"my Sentinel-1C"}, {u"SAR_Product_Cols", columns}, {u"SAR_Product_Rows", rows}};
  std::vector<String> names;  // `keys` refers to these texts
  for (const auto& [key, value] : CircularProduct()) names.push_back(FromUtf8("SAR_Product_" + key));
  std::size_t i = 0;
  for (const auto& [key, value] : CircularProduct()) keys.emplace_back(names[i++].c_str(), FromUtf8(value));
  return MakeProduct(MakeRaster({.columns = columns, .rows = rows, .type = rstF32, .bands = {pixels}}), keys + more);
}

// Makes a DEM with a plane through the centre of the area that the image sees at this height. It rises by these slopes,
// in degrees, to the east, away from the satellite, and to the north. `unknown` is the index of a missing height.
// `side` is where the satellite looks. `finer` is the factor for the number of columns and rows.
constexpr std::size_t allKnown = SIZE_MAX;
constexpr double eastern = 1, western = -1;
ComPtr<Raster> Plane(double height, double east = 0, double north = 0, std::size_t unknown = allKnown,
                     double side = eastern, std::int32_t finer = 1) {
  const std::int32_t across = 120 * finer, down = 30 * finer;
  const double cell = 3e-4 / finer;
  const double middle = side * AngleTo(nearRange + 10 * columns / 2, height) / degree;
  Values heights;
  for (std::int32_t r = 0; r < down; ++r)
    for (std::int32_t c = 0; c < across; ++c)
      heights.emplace_back(height + equator * cell * degree *
                                        ((c + 0.5 - across / 2) * std::tan(east * degree) +
                                         (down / 2 - r - 0.5) * std::tan(north * degree)));
  if (unknown < heights.size()) heights[unknown] = hole;
  return MakeRaster({.columns = across,
                     .rows = down,
                     .bands = {heights},
                     .left = middle - across / 2 * cell,
                     .top = down / 2 * cell,
                     .cellSize = cell,
                     .reference = "EPSG:4326"});
}

const Named twoBursts = {
    {u"SAR_Product_Burst_Rows", rows / 2},
    {u"SAR_Product_Bursts",
     u"[{\"azimuthTime\": \"2020-01-01T00:01:00\"}, {\"azimuthTime\": \"2020-01-01T00:01:00.012\"}]"}};

constexpr std::int32_t gammaNought = 0, sigmaNought = 1;  // sigma nought is the default of the function
ComPtr<Raster> Flatten(const ComPtr<Raster>& terrain, std::int32_t type = gammaNought) {
  return Apply(flattening, {{u"Raster", ValueOf(Image())}, {u"DEM", ValueOf(terrain)}, {u"CalibrationType", type}});
}

TEST(TerrainFlattenTest, LevelGroundDiffersByTheIncidenceAngle) {
  for (const double height : {0.0, 1500.0}) {
    Values gamma, sigma;
    for (std::int32_t i = 0; i < columns * rows; ++i) {
      const double angle = IncidenceAt(nearRange + 10 * (i % columns), height);
      gamma.emplace_back(2 * std::tan(angle));
      sigma.emplace_back(2 * std::sin(angle));
    }
    gamma[1] = sigma[1] = hole;
    const auto flattened = Flatten(Plane(height));
    ExpectConsistentReads(flattened);
    ExpectValues(Read(flattened), gamma, 5e-5);
    ExpectValues(Read(Flatten(Plane(height), sigmaNought)), sigma, 5e-5);
    const auto stacked = Apply(flattening, {{u"Raster", ValueOf(Image(twoBursts))},
                                            {u"DEM", ValueOf(Plane(height, 0, 0, allKnown, eastern, /*finer=*/8))}});
    ExpectValues(Read(stacked), sigma, 5e-5);
    const auto looksWest = Image({{u"SAR_Product_AntennaPointing", u"Left"}});
    const auto terrain = Plane(height, 0, 0, allKnown, western);
    ExpectValues(Read(Apply(flattening, {{u"Raster", ValueOf(looksWest)}, {u"DEM", ValueOf(terrain)}})), sigma, 5e-5);
  }
}

TEST(TerrainFlattenTest, PlanesDifferByTheAngleThatTheRadarSeesThemAt) {
  constexpr std::size_t middle = rows / 2 * columns + columns / 2;
  const double angle = IncidenceAt(nearRange + 10 * columns / 2, 300);
  for (const auto& [east, north] : {std::array{15.0, 0.0}, {-20.0, 0.0}, {0.0, 25.0}, {10.0, -10.0}, {60.0, 0.0}}) {
    const Values found = Read(Flatten(Plane(300, east, north)));
    ASSERT_TRUE(found[middle]) << east;
    EXPECT_NEAR(*found[middle], 2 * std::fabs(std::tan(angle - east * degree)), 1e-3) << east << " " << north;
  }
}

TEST(TerrainFlattenTest, ShadowAndUnknownGroundAreInvalid) {
  const auto hidden = Flatten(Plane(300, -75));
  const auto block = PixelBlock::Create(columns, rows, 1, rstF32);
  ASSERT_EQ(hidden->Read(0, 0, *block), S_OK);
  EXPECT_FALSE(block->Mask(0).AnyValid());

  // A missing height makes only the pixels around it invalid.
  const Values whole = Read(Flatten(Plane(0))), torn = Read(Flatten(Plane(0, 0, 0, /*unknown=*/14 * 120 + 60)));
  std::ptrdiff_t lost = 0;
  for (std::size_t i = 0; i < whole.size(); ++i) {
    if (whole[i] && !torn[i]) ++lost;
    else EXPECT_EQ(whole[i], torn[i]);
  }
  EXPECT_GT(lost, 2);
  EXPECT_LT(lost, 60);
}

TEST(TerrainFlattenTest, RefusesWhatItCannotFlatten) {
  const auto terrain = Plane(0);
  const auto refused = [&](const ComPtr<Raster>& image, HRESULT code, TextView words) {
    ExpectRefusal(flattening, {{u"Raster", ValueOf(image)}, {u"DEM", ValueOf(terrain)}}, code, words);
  };
  refused(Image({{c_name_SensorName, u"SENTINEL1"}}), E_NOT_SENTINEL1, u"Raster");
  refused(Image(CalibratedTo(u"Gamma nought")), E_INVALIDARG,
          u"cannot be calibrated to 'Gamma nought'. Only 'Beta nought' calibration is supported.");
  refused(Image({{c_name_ProcessingHistory, MakePropertySet()}}), E_INVALIDARG,
          u"must be calibrated to 'Beta nought'.");
  refused(Flatten(terrain), E_INVALIDARG, u"Terrain Flatten has already been performed");
  refused(Image({{u"SAR_Product_SlantRangeTime", u""}}), E_FAIL, u"Raster");
  refused(Image({{u"SAR_Product_Cols", 7}}), E_FAIL, u"Raster");
  ExpectRefusal(flattening, {{u"Raster", ValueOf(Image())}}, E_DEM, u"DEM");
}

}  // namespace terrainFlatten
}  // namespace tovi::test
