/*
 * Simulates the radar image that a known, even wind would give, runs the wind extraction on it and
 * checks that the same wind comes back. `PowerAt` turns a place on the sea into radar power,
 * `PixelsOf` samples it through a function that maps pixels to metres, and `ImageOf` adds the
 * metadata of the product. The tests vary that mapping (the radar's own lines, a map, a rotated
 * transform) or the metadata, and `ExpectWind` compares the result with the `Sea` that made the
 * pixels.
 */
#include "platform/host/geometry/Transforms.h"
#include "platform/radar/OceanWindExtractionOperator.h"
#include "platform/radar/SARUtilCoordSys.h"
#include "platform/radar/WindModel.h"
#include "tests/Cubes.h"
#include "tests/RadarProducts.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace oceanWindExtraction {

constexpr const char* extraction = "OceanWindExtractionFunction";
constexpr double degree = M_PI / 180;

// The radar image of an even wind over the sea at the equator, which the satellite of the test sees to its right, in
// the east.
struct Sea {
  double speed = 8, azimuth = 60;  // direction in which the wind blows
  std::int32_t calibration = 1;    // index in `quantities`
  bool isHorizontal = false;       // polarisation HH, and not VV

  // `east` and `north` are metres from the prime meridian and from the equator.
  double PowerAt(double east, double north) const {
    const double earth = SARUtilCoordSys::equatorialRadius;
    // By the law of cosines, this is the squared distance from satellite to ground, where `east /
    // earth` is the angle between both at the earth's centre. The next line uses the same triangle
    // for the cosine of the incidence angle.
    const double square = orbitRadius * orbitRadius + earth * earth - 2 * orbitRadius * earth * std::cos(east / earth);
    const double cosine = (orbitRadius * orbitRadius - earth * earth - square) / (2 * earth * std::sqrt(square));
    const double sine = std::sqrt(1 - cosine * cosine), tangent = sine / cosine;
    // The distance at right angles to the wind, so the power does not vary with it along the wind.
    // The stripes look the same for winds of 60 and 240 degrees.
    const double across = east * std::cos(azimuth * degree) - north * std::sin(azimuth * degree);
    // Stripes along the wind, which show its direction.
    const double streaks = 1 + 0.2 * std::cos(across / 400);
    // Horizontal polarisation returns less power than vertical: where the tangent is 1, the factor
    // is (1.6 / 3)², about 0.28.
    const double polarisation =
        isHorizontal ? std::pow((1 + 0.6 * tangent * tangent) / (1 + 2 * tangent * tangent), 2) : 1;
    // The order must be that of `quantities`, as `calibration` is an index into both. At an
    // incidence of 30 degrees, beta nought is twice sigma nought, and gamma nought is 1.15 times
    // as large.
    const double quantity[] = {1 / sine, 1, 1 / cosine};
    // The second argument is the cosine between the wind and the direction towards the radar,
    // which lies in the west. It is -0.87 for an azimuth of 60 degrees, and would be 1 for a wind
    // that blows due west.
    return WindModel(std::acos(cosine) / degree).SigmaNoughtOf(speed, -std::sin(azimuth * degree)) * streaks *
           polarisation * quantity[calibration];
  }
};

constexpr std::int32_t columns = 250, rows = 204;

// Returns the pixel's distances from the prime meridian and from the equator in metres, in the product's own image,
// whose lines go north.
WKSPoint PlaceInProduct(std::int32_t column, std::int32_t row) {
  // Columns are 10 metres apart in the distance from the satellite, not on the ground. The cosine
  // therefore solves the triangle of `PowerAt` the other way round, from that distance to the
  // angle at the earth's centre.
  const double earth = SARUtilCoordSys::equatorialRadius, range = 8e5 + 10 * column;
  const double cosine = (orbitRadius * orbitRadius + earth * earth - range * range) / (2 * orbitRadius * earth);
  return {std::acos(cosine) * earth, row * 0.002 * orbitTurn * earth};
}

template <class Place>
Values PixelsOf(const Sea& sea, const Place& place) {
  // Row by row, with the column changing fastest. `ACellNeedsHalfOfItsPixels` relies on this when
  // it takes `i % columns` as the column.
  Values pixels;
  for (std::int32_t row = 0; row < rows; ++row)
    for (std::int32_t column = 0; column < columns; ++column) {
      const WKSPoint metres = place(column, row);
      pixels.emplace_back(sea.PowerAt(metres.x, metres.y));
    }
  return pixels;
}

// Returns the pixels with the metadata of the test's product, which `keys` extend or replace.
ComPtr<Raster> ImageOf(const ComPtr<Raster>& pixels, const Named& keys, const char16_t* band = u"VV") {
  const auto image = MakeProduct(pixels, {});
  BasicRasterDataset& dataset = *image->view.Dataset();
  auto product = CircularProduct();
  // The size must follow the given raster, as the tests also pass images of other sizes than the
  // product's.
  product["Cols"] = std::to_string(pixels->view.grid.columns);
  product["Rows"] = std::to_string(pixels->view.grid.rows);
  for (const auto& [key, value] : product) {
    const String name = u"SAR_Product_" + FromUtf8(key);
    EXPECT_EQ(dataset.SetProperty(name.c_str(), AsSARValue(name, Variant(FromUtf8(value)))), S_OK);
  }
  // These come after the product's own keys, so that a test can replace one of them, such as
  // SAR_Product_Rows. Among `keys` themselves, a later entry also wins over an earlier one of the
  // same name.
  for (const auto& [name, value] : keys)
    EXPECT_EQ(dataset.SetProperty(name, IsSARKey(name) ? AsSARValue(name, value) : value), S_OK);
  EXPECT_EQ(dataset.SetBandProperty(c_name_BandName, 0, Variant(band)), S_OK);
  return image;
}

const char16_t* const quantities[] = {u"Beta nought", u"Sigma nought", u"Gamma nought"};

// Checks that all cells have this wind, with a tolerance for the streaks.
void ExpectWind(const ComPtr<Raster>& wind, const Sea& sea) {
  const Values u = Read(wind, 0), v = Read(wind, 1);
  ASSERT_FALSE(u.empty());
  double east = 0, north = 0;
  for (std::size_t i = 0; i < u.size(); ++i) {
    ASSERT_TRUE(u[i] && v[i]) << i;
    // With east as the first argument, atan2 gives degrees clockwise from north. Its results lie
    // between -180 and 180, so the azimuth of a `Sea` must as well, or equal directions would
    // differ by 360.
    EXPECT_NEAR(std::atan2(*u[i], *v[i]) / degree, sea.azimuth, 1) << i;
    east += *u[i] / static_cast<double>(u.size());
    north += *v[i] / static_cast<double>(u.size());
  }
  // Stripes change the power by up to 20 percent, and with it the speed found in a single cell.
  // Only the mean over the cells is therefore held to 0.1 m/s. For 8 m/s towards 60 degrees, it is
  // 6.93 east and 4 north.
  EXPECT_NEAR(east, sea.speed * std::sin(sea.azimuth * degree), 0.1);
  EXPECT_NEAR(north, sea.speed * std::cos(sea.azimuth * degree), 0.1);
}

ComPtr<Raster> ImageOf(const Sea& sea) {
  const auto pixels = MakeRaster({columns, rows, rstF32, {PixelsOf(sea, PlaceInProduct)}});
  return ImageOf(pixels, CalibratedTo(quantities[sea.calibration]), sea.isHorizontal ? u"HH" : u"VV");
}

TEST(OceanWindExtractionTest, FindsTheWindInTheRadarsOwnImage) {
  for (const Sea& sea : {Sea{8, 60, 1, false}, Sea{5, 150, 0, false}, Sea{12, 100, 2, false}, Sea{8, 20, 1, true}}) {
    SCOPED_TRACE(testing::Message() << sea.speed << ' ' << sea.azimuth);
    const auto wind = Apply(extraction, {{u"Raster", ValueOf(ImageOf(sea))}});
    EXPECT_EQ(wind->view.grid.columns, 25);
    // A cell takes 10 × 10 pixels. The last 4 of the 204 rows do not fill a cell and are left out.
    EXPECT_EQ(wind->view.grid.rows, 20);
    ExpectWind(wind, sea);
  }
}

TEST(OceanWindExtractionTest, EverySliceHasItsOwnWind) {
  const Sea calm{5, 150}, rough{12, 60};
  const auto imageOf = [](const Sea& sea) {
    return MakeRaster({columns, rows, rstF32, {PixelsOf(sea, PlaceInProduct)}});
  };
  // Each slice has a different speed and direction, so a wind computed from the wrong slice would
  // fail both checks below.
  const auto image = ImageOf(MakeCube({imageOf(calm), imageOf(rough)}), CalibratedTo(quantities[1]));
  const auto wind = Apply(extraction, {{u"Raster", ValueOf(image)}});
  ExpectWind(At(wind, u"StdTime", 1), calm);
  ExpectWind(At(wind, u"StdTime", 2), rough);
}

TEST(OceanWindExtractionTest, FindsTheWindOnTheMap) {
  // The longitude of the product's first column in degrees. The map starts there, so that its
  // incidence angles begin where those of the radar's own image do.
  const double cell = 0.0002, left = PlaceInProduct(0, 0).x / SARUtilCoordSys::equatorialRadius / degree;
  const auto metresOf = [](double longitude, double latitude) {
    const double earth = SARUtilCoordSys::equatorialRadius;
    // Along a meridian, the ellipsoid's radius of curvature at the equator is the equatorial
    // radius times one minus the squared eccentricity. A degree of latitude is thus a little
    // shorter there than one of longitude.
    return WKSPoint{longitude * degree * earth, latitude * degree * earth * (1 - SARUtilCoordSys::squaredEccentricity)};
  };
  const Sea sea;
  const auto upright = [&](double column, double row) {
    // The half steps give the centre of the pixel, since `left` and the top are edges. Rows go
    // south, hence the negative latitude.
    return metresOf(left + (column + 0.5) * cell, -(row + 0.5) * cell);
  };
  const auto map = MakeRaster({columns, rows, rstF32, {PixelsOf(sea, upright)}, left, /*top=*/0, cell, "EPSG:4326"});
  const auto onMap = Apply(extraction, {{u"Raster", ValueOf(ImageOf(map, CalibratedTo(quantities[1])))}});
  EXPECT_NEAR(onMap->view.grid.CellWidth(), 10 * cell, 1e-9);
  ExpectWind(onMap, sea);

  // An image whose transform rotates it by 30 degrees.
  const double c = cell * std::cos(30 * degree), s = cell * std::sin(30 * degree);
  // Has no half steps, unlike `upright`: with the edges at -0.5 and 0.5, pixel centres have the
  // whole coordinates (column, -row). The matrix below must stay in step with these formulas, with
  // -row as its second coordinate.
  const auto turned = [&](double column, double row) {
    return metresOf(left + c * column + s * row, s * column - c * row);
  };
  const auto pixels = MakeRaster({columns, rows, rstF32, {PixelsOf(sea, turned)}, /*left=*/-0.5, /*top=*/0.5});
  const auto image = ImageOf(pixels, CalibratedTo(quantities[1]));
  image->view.transform = MakeAffineTransform(std::array{c, -s, left, s, c, 0.0}, MakeSpatialReference("EPSG:4326"));
  const auto placed = Apply(extraction, {{u"Raster", ValueOf(image)}});
  // Without the transform and on the native grid, the cells are read as they were computed, in the
  // rotated rows and columns. Their directions still count from north, so the expected azimuth
  // stays the same.
  placed->view.transform = nullptr;
  placed->view.grid = placed->view.Dataset()->About().native;
  EXPECT_EQ(placed->view.grid.columns, 25);
  ExpectWind(placed, sea);
}

TEST(OceanWindExtractionTest, CellsAreSquareInLongitudesAndLatitudes) {
  // All pixels are 1, as only the places and sizes of the cells matter here.
  const auto image =
      ImageOf(MakeRaster({columns, rows, rstF32, {Values(std::size_t{columns} * rows, 1)}, /*left=*/-0.5, /*top=*/0.5}),
              CalibratedTo(quantities[1]));
  // Pixels of 10 × 2 metres.
  image->view.transform =
      MakeAffineTransform(std::array{10.0, 0.0, 550000.0, 0.0, 2.0, 1000.0}, MakeSpatialReference("EPSG:32631"));
  const auto wind = Apply(extraction, {{u"Raster", ValueOf(image)}});
  const BasicRasterDataset::Description& about = wind->view.Dataset()->About();
  EXPECT_EQ(about.native.columns, 25);
  // Ten columns are 100 metres wide, which takes 50 rows of 2 metres. The 204 rows hold four such
  // cells.
  EXPECT_EQ(about.native.rows, 4);
  EXPECT_TRUE(IsGeographic(MapReferenceOf(about.transform)));
  // The central meridian of this zone is 3 degrees east, at 500000 metres. The image starts 50 km
  // east of it, and 50000 / 111320 is 0.449 degrees.
  EXPECT_NEAR(about.extent.xmin, 3.449, 0.001);
  EXPECT_NEAR(about.extent.Width(), 2500 / 111320.0, 1e-4);
}

TEST(OceanWindExtractionTest, CalibratesSamplesOfSentinel1) {
  const Sea sea;
  Values samples = PixelsOf(sea, PlaceInProduct);
  // Undoes the calibration in advance: the squared sample divided by the squared gain of 2 is the
  // power again, (2√p)² / 2² = p.
  for (auto& sample : samples) sample = 2 * std::sqrt(*sample);
  const Named gains = {{u"SAR_Calibration_CalibrationVectors", TableOf(u"sigmaNought", "2 2", "2 2")}};
  const auto image = ImageOf(MakeRaster({columns, rows, rstF32, {samples}}), gains);
  ExpectWind(Apply(extraction, {{u"Raster", ValueOf(image)}}), sea);
}

TEST(OceanWindExtractionTest, ACellNeedsHalfOfItsPixels) {
  Values pixels = PixelsOf(Sea(), PlaceInProduct);
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    const std::size_t column = i % columns;
    // Cell 3 loses 5 of its 10 columns and keeps exactly half of its pixels, which is enough. Cell
    // 5 loses 6 and keeps 40 of 100 pixels, so it is the one without a value in each row.
    if ((column >= 30 && column < 35) || (column >= 50 && column < 56)) pixels[i] = hole;
  }
  const auto image = ImageOf(MakeRaster({columns, rows, rstF32, {pixels}}), CalibratedTo(quantities[1]));
  const auto wind = Apply(extraction, {{u"Raster", ValueOf(image)}});
  ExpectConsistentReads(wind);
  const Values u = Read(wind);
  for (std::size_t i = 0; i < u.size(); ++i) EXPECT_EQ(u[i].has_value(), i % 25 != 5) << i;
}

TEST(OceanWindExtractionTest, DescribesAVectorField) {
  const auto wind = Apply(extraction, {{u"Raster", ValueOf(ImageOf(Sea()))}});
  EXPECT_EQ(wind->BandCount(), 2);
  EXPECT_EQ(wind->view.pixelType, rstF32);
  EXPECT_EQ(To<double>(wind->view.noData), -9999);
  EXPECT_EQ(To<String>(wind->Property(c_name_DataType)), c_value_Vector_UV);
  EXPECT_EQ(To<String>(wind->Property(c_name_Unit)), u"U-V (m/s)");
  EXPECT_EQ(To<String>(wind->BandProperty(u"bandname", 0)), u"U");
  EXPECT_EQ(To<String>(wind->BandProperty(u"bandname", 1)), u"V");
  EXPECT_EQ(To<std::int32_t>(wind->Property(u"SAR_Product_Cols")), 25);
  EXPECT_EQ(To<std::int32_t>(wind->Property(u"SAR_Product_Rows")), 20);
  bool isRecorded = false;
  ComPtr<IPropertySet> step;
  RadarUtil::IsFunctionInHistory(*wind->view.Dataset(), u"OceanWindExtraction", isRecorded, step);
  EXPECT_TRUE(isRecorded);
}

TEST(OceanWindExtractionTest, TheOperatorAlsoGivesMagnitudeAndDirection) {
  using Operator = OceanWindExtractionOperator;
  const auto image = ImageOf(Sea());
  Operator wind;
  Grid cells = image->view.grid;
  cells.columns = 25;
  cells.rows = 20;
  // The bands of the block follow the order of this list, so direction comes first, although the
  // enumerators are not used in the order of a vector field.
  ASSERT_EQ(wind.Create({.image = image, .cells = cells, .bands = {Operator::Direction, Operator::Magnitude}}), S_OK);
  const auto block = PixelBlock::Create(1, 1, 2, rstF64);
  ASSERT_EQ(wind.Read({12, 10}, /*reader=*/nullptr, *block), S_OK);
  EXPECT_NEAR(*block->Pixels<double>(0), 60, 1);
  // The tolerance is wide because this is the speed of one cell, on which a stripe has its full
  // effect.
  EXPECT_NEAR(*block->Pixels<double>(1), 8, 2);
  EXPECT_STREQ(ToUtf8(Operator::ChannelName(Operator::Direction)).c_str(), "Direction");
}

TEST(OceanWindExtractionTest, SaysWhatAnImageLacks) {
  const auto pixels = MakeRaster({columns, rows, rstF32, {Values(std::size_t{columns} * rows, 1)}});
  const Named calibrated = CalibratedTo(quantities[1]);
  const auto expect = [&](const ComPtr<Raster>& image, HRESULT code, TextView words) {
    ExpectRefusal(extraction, {{u"Raster", ValueOf(image)}}, code, words);
  };
  expect(ImageOf(pixels, calibrated, u"VH"), E_POLARIZATION, u"polarisation");
  expect(ImageOf(pixels, {}), E_FAIL, u"calibrated");
  expect(ImageOf(pixels, {{c_name_Unit, u"dB"}}), E_DECIBEL_REFUSED, u"decibel");
  expect(ImageOf(pixels, calibrated + Named{{u"SAR_Product_RadarFrequency", 9.65e9}}), E_FAIL, u"C band");
  expect(ImageOf(pixels, calibrated + Named{{u"SAR_Product_Rows", 100}}), E_FAIL, u"on the ground");
  // Two bursts of 102 lines fill the 204 rows. At 2 ms per line each lasts 0.204 seconds, but the
  // second starts after 0.1, so lines are repeated.
  expect(ImageOf(pixels, calibrated + Named{{u"SAR_Product_Burst_Rows", 102},
                                            {u"SAR_Product_Bursts",
                                             u"[{\"azimuthTime\": \"2020-01-01T00:01:00\"},"
                                             u" {\"azimuthTime\": \"2020-01-01T00:01:00.1\"}]"}}),
         E_FAIL, u"bursts");
  // Nine columns are one too few for a cell, however many rows there are.
  expect(ImageOf(MakeRaster({9, 50, rstF32, {Values(450, 1)}}), calibrated), E_INVALIDARG, u"smaller than one cell");
}

}  // namespace oceanWindExtraction
}  // namespace tovi::test
