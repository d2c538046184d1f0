/*
 * Tests the radar calibration on images of a few pixels whose results can be worked out by hand.
 * The tests start from plain pixels, add metadata with MakeProduct, and let Calibrate apply the
 * function for one quantity. The metadata is joined from property lists with +: Product supplies
 * sensor, type and factor, and the tests append angles, tables or polynomials. Failures show
 * either while the function is bound, which ExpectRefusal checks, or only when pixels are read.
 */
#include <cmath>

#include "tests/functions/display/OneRow.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace radarCalibration {

constexpr const char* calibration = "RadarCalibrationFunction";

// Values of the argument CalibrationType. The first test also uses them as indices into its array
// of factors, so both must keep the same order.
constexpr std::int32_t beta = 0, sigma = 1, gamma = 2, none = 3;
const double sine = std::sin(M_PI / 6), cosine = std::cos(M_PI / 6), tangent = std::tan(M_PI / 6);  // of 30 degrees

// The factor of 0.1 turns a pixel of 100 into 100² × 0.1 = 1000, or into 100² × 0.1² = 100 where
// it is squared.
Named Product(const char16_t* sensor, const char16_t* type) {
  return {{c_name_SensorName, sensor}, {u"SAR_Product_ProductType", type}, {u"SAR_Product_CalibrationFactor", 0.1}};
}
ComPtr<Raster> Calibrate(const ComPtr<Raster>& image, std::int32_t type) {
  return Apply(calibration, {{u"Raster", ValueOf(image)}, {u"CalibrationType", type}});
}
const Named sceneAngle = {{u"SAR_Product_IncidenceAngle", 30.0}};
// Incidence angles of 30 degrees in column 0, 45 in column 1 and 60 in column 2.
const Named rangeAngles = {
    {u"SAR_Product_IncidenceAnglePolyOrder", 1},
    {u"SAR_Product_RangePixelSpacing", 2.0},
    {u"SAR_Product_IncidenceAngleCoefficients", u"{\"coefficients\": [{\"value\": 30}, {\"value\": 7.5}]}"}};

// Sensor and type decide whether a product starts from beta or from sigma nought. From beta, sigma
// is beta × sine and gamma is beta × tangent; from sigma, beta is sigma / sine and gamma is sigma
// / cosine. For ICEYE, a power of 1000 thus gives a sigma of 500 as SLC, but a beta of 2000 as
// GRD.
TEST(RadarCalibrationTest, QuantitiesDifferByTheIncidenceAngle) {
  const auto pixels = MakeRaster({.columns = 2, .rows = 1, .type = rstU16, .bands = {{100, hole}}});
  const struct {
    const char16_t *sensor, *type;
    Named keys;
    double power;  // 100² × the calibration factor, which is squared for Capella
    double ofBeta, ofSigma, ofGamma;
  } cases[] = {
      {u"CAPELLA-2", u"SLC", sceneAngle, 100, 1, sine, tangent},
      {u"Capella-2", u"GEC", sceneAngle, 100, 1 / sine, 1, 1 / cosine},
      {u"PAZ-1", u"GRD", sceneAngle, 1000, 1, sine, tangent},
      {u"iceye-x2", u"SLC", rangeAngles, 1000, 1, sine, tangent},
      {u"ICEYE", u"GRD", rangeAngles, 1000, 1 / sine, 1, 1 / cosine},
      {u"PAZ-1 SAR", u"GRD", rangeAngles, 1000, 1 / sine, 1, 1 / cosine},
  };
  for (const auto& [sensor, type, keys, power, ofBeta, ofSigma, ofGamma] : cases) {
    const auto image = MakeProduct(pixels, Product(sensor, type) + keys);
    const double factors[] = {ofBeta, ofSigma, ofGamma, 1};
    // For none the factor is 1: the pixels still become powers, but no angle is applied.
    for (const std::int32_t wanted : {beta, sigma, gamma, none}) {
      SCOPED_TRACE(ToUtf8(sensor) + " " + ToUtf8(type) + " " + std::to_string(wanted));
      const auto calibrated = Calibrate(image, wanted);
      ExpectValues(Read(calibrated), {power * factors[wanted], hole}, 1e-3);
    }
    // The keys name no unit, so the pixels are squared, and the user must be warned of that.
    const Named asked{{u"Raster", ValueOf(image)}, {u"CalibrationType", none}};
    EXPECT_NE(one_row::WarningsOf(calibration, asked).find("become powers"), std::string::npos);
  }
}

TEST(RadarCalibrationTest, AnglesBelongToTheImagesColumnsAndRows) {
  const auto expect = [](const Named& keys, std::int32_t type, const Values& expected) {
    const auto pixels = MakeRaster({.columns = 3, .rows = 2, .bands = {{1, 1, 1, 1, 1, 1}}});
    // The stated size equals that of the raster, because a product with another number of columns
    // is refused.
    const auto calibrated =
        Calibrate(MakeProduct(pixels, keys + Named{{u"SAR_Product_Rows", 2}, {u"SAR_Product_Cols", 3}}), type);
    ExpectConsistentReads(calibrated);
    ExpectValues(Read(calibrated), expected, 1e-7);
  };
  // The pixels are 1, so squaring does not change them, and sigma is 0.1 × the sine of the angle:
  // 0.05 at 30 degrees.
  const auto power = [](double degrees) { return 0.1 * std::sin(degrees * M_PI / 180); };
  // The polynomial takes the distance from the first column: 30 + 7.5 × 2 × column gives 30, 45
  // and 60 degrees.
  expect(Product(u"ICEYE", u"SLC") + rangeAngles, sigma,
         {power(30), power(45), power(60), power(30), power(45), power(60)});

  // A grid with points at columns 0 and 3 and at rows 0 and 2, one beyond the last pixel. Its rows or its columns have
  // the opposite order of the image's.
  const Named grid = sceneAngle + Named{{u"SAR_Product_GridWidth", 2},
                                        {u"SAR_Product_GridHeight", 2},
                                        {u"SAR_Product_GeolocationGridPoints",
                                         u"[{\"incidenceAngle\": 30}, {\"incidenceAngle\": 60},"
                                         u" {\"incidenceAngle\": 40}, {\"incidenceAngle\": 70}]"}};
  // In its own order the grid gives 30 + 10 × column + 5 × row degrees. Here its rows are
  // reversed, so the first line of the image begins with 35. The scene's single angle of 30
  // degrees is present too, but the grid prevails.
  expect(Product(u"paz-1", u"GRD") + grid, sigma, {power(35), power(45), power(55), power(30), power(40), power(50)});
  // For a descending pass the columns are reversed instead, and the first line begins with 50.
  expect(Product(u"paz-1", u"GRD") + grid + Named{{u"SAR_Product_PassDirection", u"descending"}}, sigma,
         {power(50), power(40), power(30), power(55), power(45), power(35)});

  // 1 + 2 y + 3 x, in metres from column 1, row 0.
  const Named scale = {{u"SAR_Product_RowSS", u"0.5"},
                       {u"SAR_Product_ColSS", u"2"},
                       {u"SAR_Product_SCPPixelCol", u"1"},
                       {u"SAR_Product_SCPPixelRow", u"0"},
                       {u"SAR_Product_GammaZeroSFPoly",
                        u"{\"order1\": 1, \"order2\": 1, \"coefficients\": ["
                        u"{\"exponent1\": 0, \"exponent2\": 0, \"value\": 1}, {\"exponent1\": 1, \"exponent2\": 0, "
                        u"\"value\": 2}, {\"exponent1\": 0, \"exponent2\": 1, \"value\": 3}]}"}};
  // The first pixel lies at x = (0 - 1) × 2 = -2 and y = 0, which gives 1 - 6 = -5. One row
  // further y is 0.5, which adds 1. The calibration factor of 0.1 plays no part here.
  expect(Product(u"ICEYE", u"sicd") + scale, gamma, {-5, 1, 7, -4, 2, 8});
}

TEST(RadarCalibrationTest, RoundsFloatInputsAndTruncatesIntegerInputs) {
  // The unit is Intensity, so nothing is squared and the exact result is a tenth of the value.
  const auto read = [](rstPixelType from, double value, rstPixelType to) {
    const auto pixels = MakeRaster({.columns = 1, .rows = 1, .type = from, .bands = {{value}}});
    const auto calibrated = ComputedInType(
        Calibrate(MakeProduct(pixels, Product(u"ICEYE", u"SLC") + Named{{c_name_Unit, u"Intensity"}}), beta), to);
    // Without a no-data value, no computed number can be taken for a hole.
    calibrated->view.noData = Variant();
    return Read(calibrated).front();
  };
  EXPECT_EQ(read(rstF32, 25, rstU8), 3);
  EXPECT_EQ(read(rstU16, 29, rstU8), 2);
  EXPECT_EQ(read(rstU16, 3000, rstU8), 44);  // 300 wraps around at 256
  // -2.5 becomes -2 while 2.5 becomes 3, so halves are rounded upwards.
  EXPECT_EQ(read(rstF32, -25, rstS16), -2);
  EXPECT_FLOAT_EQ(static_cast<float>(*read(rstU16, 29, rstF32)), 2.9F);
}

TEST(RadarCalibrationTest, TablesOfOtherSatellitesHaveOffsets) {
  const Named table = {{u"SAR_Calibration_CalibrationVectors",
                        u"[{\"azimuthTime\": \"2020-01-01T00:00:00\", \"line\": 0, \"pixel\": \"0 1\", "
                        u"\"betaNought\": \"2 2\", \"betaNoughtOffset\": \"1 1\", \"gamma\": \"4 4\"}]"}};
  const auto pixels = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{3, hole}}});
  const auto image = MakeProduct(pixels, lineTimes + Product(u"RCM-1", u"GRD") + table);
  const auto calibrated = Calibrate(image, beta);
  ExpectConsistentReads(calibrated);
  ExpectValues(Read(calibrated), {5, hole});  // (3² + 1) / 2
  // The table has no offsets for gamma, so this is 3² / 4.
  ExpectValues(Read(Calibrate(image, gamma)), {2.25, hole});
  // Squaring must happen just once over both steps; twice would give (9² + 1) / 2 = 41.
  ExpectValues(Read(Calibrate(Calibrate(image, none), beta)), {5, hole});
  // Sigma is not derived from the other columns of the table.
  ExpectRefusal(calibration, {{u"Raster", ValueOf(image)}, {u"CalibrationType", sigma}}, E_FAIL,
                u"no calibration table");
  ExpectRefusal(calibration, {{u"Raster", ValueOf(calibrated)}, {u"CalibrationType", beta}}, E_INVALIDARG,
                u"already calibrated to 'Beta nought'");
}

TEST(RadarCalibrationTest, RefusesProductsThatLackSomething) {
  const auto pixels = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}});
  // Gamma is asked for because it needs an angle from either starting quantity.
  const auto refused = [&](const Named& keys, HRESULT code, TextView words) {
    ExpectRefusal(calibration, {{u"Raster", ValueOf(MakeProduct(pixels, keys))}, {u"CalibrationType", gamma}}, code,
                  words);
  };
  refused({{c_name_SensorName, u"ICEYE"}}, E_FAIL, u"no radar product");
  refused({{c_name_SensorName, u"ICEYE"}, {u"SAR_Product_ProductType", u"SLC"}}, E_FAIL, u"no calibration factor");
  refused(Product(u"ICEYE", u"SLC"), E_FAIL, u"no incidence angles");
  refused(Product(u"Capella", u"SLC"), E_FAIL, u"no incidence angles");
  refused(Product(u"Capella", u"SICD"), E_SCALE_POLYNOMIAL, u"Raster");
  refused(Product(u"ICEYE", u"SLC") + rangeAngles + Named{{u"SAR_Product_Cols", 7}}, E_FAIL, u"clip the image");

  // These products can be bound, and the error appears only when pixels are read.
  const auto read = [&](const Named& keys) {
    return Calibrate(MakeProduct(pixels, keys), beta)->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstF32));
  };
  EXPECT_EQ(read(Product(u"my capella", u"SLC")), E_FAIL);                                             // another sensor
  EXPECT_EQ(read(Product(u"Capella", u"GEO") + Named{{u"SAR_Product_IncidenceAngle", 0.0}}), E_FAIL);  // 1 / 0
}

}  // namespace radarCalibration
}  // namespace tovi::test
