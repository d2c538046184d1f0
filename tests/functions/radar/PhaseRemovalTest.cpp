/*
 * Builds complex images whose samples are all 1, so that the phase a function adds or removes can
 * be read directly from its result. `CircularProduct` and `Bursts` supply the metadata, `Ones` the
 * samples, and `DelayAt` and `RampAt` compute the expected phase independently from the geometry
 * or the polynomials. The tests cover the phases of level ground, of terrain and of a steered
 * antenna, the product that forms an interferogram, and the inputs that are refused. Constants
 * here, such as the near range and the 2 ms between lines, must agree with the metadata of the
 * product.
 */
#include <cmath>
#include <complex>

#include "tests/RadarProducts.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace phaseRemoval {

constexpr const char *flatEarth = "SubtractFlatEarthPhaseFunction", *terrainPhase = "RemoveTopographicPhaseFunction";

// In metres. The orbit of the secondary image is `higher` than that of the reference.
constexpr double nearRange = 8e5, equator = 6378137, higher = 150;
// Nine rows hold the three bursts of `Bursts`, with three lines each.
constexpr std::int32_t columns = 600, rows = 9;

// Makes samples of 1 in an image that is computed from the product.
ComPtr<Raster> Ones(const std::map<std::string, std::string>& keys) {
  const auto plus = [](const ComPtr<Raster>& raster, double value) {
    return Apply("ArithmeticFunction", {{u"Raster", ValueOf(raster)}, {u"Raster2", value}, {u"Operation", /*sum*/ 1}});
  };
  const auto zeros = OpenRadarProduct(keys, columns, rows);
  // The real part is 1 and the imaginary part 0, so the phase is zero before the tested function
  // runs.
  return Apply("ComplexFunction", {{u"Raster", ValueOf(plus(zeros, 1))},
                                   {u"ImaginaryRaster", ValueOf(plus(zeros, 0))},
                                   {u"ValueType", u"Complex"}});
}

// Returns how much longer the path from the second satellite is than that from the first, for ground at this height.
double DelayAt(double range, double height) {
  const double ground = equator + height, other = orbitRadius + higher;
  // The triangle of the earth's centre, the first satellite and the ground gives the angle at the
  // centre. The second satellite is seen under the same angle but from a larger radius, so a
  // second law of cosines gives its distance.
  const double cosine = (orbitRadius * orbitRadius + ground * ground - range * range) / (2 * orbitRadius * ground);
  return std::sqrt(other * other + ground * ground - 2 * other * ground * cosine) - range;
}

// Checks that samples of 1 were turned back by the phase of the delay at each distance.
template <class DelayOf>
void ExpectTurnedBack(const ComPtr<Raster>& raster, const DelayOf& delayOf) {
  // The factor 4π, and not 2π, counts the way to the ground and back. One metre of delay is about
  // 227 radians, so the tolerance of 1e-3 below allows an error of only some 4 micrometres in the
  // delay.
  constexpr double wavenumber = 4 * M_PI * 5405000000 / 299792458;
  const auto block = PixelBlock::Create(columns, rows, 1, rstComplexF32);
  ASSERT_EQ(raster->Read(0, 0, *block), S_OK);
  // A complex pixel is stored as two floats, the real part first, which is also the layout of
  // std::complex.
  const auto* const found = reinterpret_cast<const std::complex<float>*>(block->Pixels<float>(0));
  // As 7 does not divide 600, the columns that are checked differ from one row to the next.
  for (std::int32_t i = 0; i < columns * rows; i += 7) {
    const std::complex<double> expected = std::polar(1.0, -wavenumber * delayOf(nearRange + 10 * (i % columns)));
    ASSERT_LT(std::abs(std::complex<double>(found[i]) - expected), 1e-3) << i;
  }
}

TEST(PhaseRemovalTest, RemovesThePhaseOfLevelGround) {
  const auto raster = Apply(flatEarth, {{u"Raster", ValueOf(Ones(CircularProduct(higher)))},
                                        {u"ReferenceRaster", ValueOf(Ones(CircularProduct()))}});
  ExpectConsistentReads(raster);
  ExpectTurnedBack(raster, [](double range) { return DelayAt(range, 0); });
  EXPECT_EQ(To<String>(raster->Property(c_name_SARDataType)), u"Interferogram");
}

TEST(PhaseRemovalTest, RemovesThePhaseThatHeightsAdd) {
  // Two by two cells of 5 degrees reach from 0 to 10 degrees east and 5 degrees to both sides of
  // the equator, so the whole image lies on ground of 700 metres.
  const auto terrain = MakeRaster({.columns = 2,
                                   .rows = 2,
                                   .bands = {{700, 700, 700, 700}},
                                   .left = 0,
                                   .top = 5,
                                   .cellSize = 5,
                                   .reference = "EPSG:4326"});
  const auto raster = Apply(terrainPhase, {{u"Raster", ValueOf(Ones(CircularProduct(higher)))},
                                           {u"ReferenceRaster", ValueOf(Ones(CircularProduct()))},
                                           {u"DEM", ValueOf(terrain)}});
  ExpectConsistentReads(raster);
  // Only the part that the height adds is expected here. The delay of level ground stays in the
  // result, as that is for the other function to remove.
  ExpectTurnedBack(raster, [](double range) { return DelayAt(range, 700) - DelayAt(range, 0); });
}

TEST(PhaseRemovalTest, InterferogramsMultiplyTheReferenceByTheConjugateImage) {
  const auto image = [](const Values& real, const Values& imaginary) {
    const auto part = [](const Values& values) {
      return ValueOf(MakeRaster({.columns = 3, .rows = 1, .type = rstF32, .bands = {values}}));
    };
    return Apply("ComplexFunction",
                 {{u"Raster", part(real)}, {u"ImaginaryRaster", part(imaginary)}, {u"ValueType", u"Complex"}});
  };
  const auto raster =
      Apply("GenerateInterferogramFunction", {{u"Raster", ValueOf(image({3, hole, 1}, {4, hole, 1}))},
                                              {u"ReferenceRaster", ValueOf(image({1, 1, hole}, {2, 1, hole}))}});
  ExpectConsistentReads(raster);
  const auto block = PixelBlock::Create(3, 1, 1, rstComplexF32);
  ASSERT_EQ(raster->Read(0, 0, *block), S_OK);
  EXPECT_EQ(block->Pixels<float>(0)[0], 11);  // (1 + 2i) (3 - 4i)
  EXPECT_EQ(block->Pixels<float>(0)[1], 2);
  EXPECT_EQ(block->Mask(0).CountValidBits(), 1);
  // Read as integers, a complex pixel gives its real part.
  const auto real = PixelBlock::Create(3, 1, 1, rstS16);
  ASSERT_EQ(raster->Read(0, 0, *real), S_OK);
  EXPECT_EQ(real->Pixels<std::int16_t>(0)[0], 11);
  EXPECT_EQ(To<String>(raster->Property(c_name_SARDataType)), u"Interferogram");
  // Both inputs have two bands, and the refusal names the reference.
  const auto two = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}, {1}}});
  ExpectRefusal("GenerateInterferogramFunction", {{u"Raster", ValueOf(two)}, {u"ReferenceRaster", ValueOf(two)}},
                E_BAND_COUNT, u"ReferenceRaster");
}

// Three bursts of three lines, 4 ms apart.
std::map<std::string, std::string> Bursts() {
  auto keys = CircularProduct();
  const std::string minute = "{\"azimuthTime\": \"2020-01-01T00:01:";
  keys["Burst_Rows"] = "3";
  // Bursts of three lines at 2 ms start every 4 ms, so the last line of one has the time of the
  // first line of the next.
  keys["Bursts"] = "[" + minute + "00.000\"}, " + minute + "00.004\"}, " + minute + "00.008\"}]";
  keys["AzimuthSteeringRate"] = "1.5";
  // The second rate is for later bursts.
  keys["AzimuthFmRates"] = "[" + minute + "00\", \"t0\": 0.005, \"azimuthFmRatePolynomial\": \"-2300 450000\"}, " +
                           minute + "09\", \"t0\": 0, \"azimuthFmRatePolynomial\": \"1\"}]";
  keys["DopplerCentroids"] = "[" + minute + "00\", \"t0\": 0.005, \"dataDcPolynomial\": \"90 -200000 1e9\"}]";
  return keys;
}

// Returns the phase that deramping adds to a pixel. `x` is the travel time of its echo minus t0, on which the
// polynomials in Bursts depend, and `x0` is that of the first column.
double RampAt(double column, double row) {
  constexpr double light = 299792458;
  const auto rate = [](double x) { return -2300 + 450000 * x; };
  const auto centroid = [](double x) { return 90 - 200000 * x + 1e9 * x * x; };
  const double x = 2 * (nearRange + 10 * column) / light - 0.005, x0 = 2 * nearRange / light - 0.005;
  // The rate at which the turning antenna shifts the Doppler frequency, in Hz per second: 2 v f /
  // c times the steering rate in radians per second, with v the orbital speed.
  const double steering = 2 * orbitRadius * orbitTurn * 5405000000 * 1.5 * M_PI / 180 / light;
  // At the first column, x is 0.000337 seconds, which gives a `rate` of about -2148 Hz per second
  // and a `centroid` of about 136 Hz.
  const double turned = rate(x) * steering / (rate(x) - steering);
  // The time in the burst from which the phase is counted. It moves with the distance and is zero
  // at the first column, where both terms cancel.
  const double zero = -centroid(x) / rate(x) + centroid(x0) / rate(x0);
  // Counts from the middle of the burst, 1.5 lines after its start. The rows 0, 1 and 2 are at -3,
  // -1 and 1 ms before `zero` is subtracted, and row 3 starts again at -3.
  const double time = (row - 3 * std::floor(row / 3) - 1.5) * 0.002 - zero;
  return -M_PI * turned * time * time - 2 * M_PI * centroid(x) * time;
}

TEST(PhaseRemovalTest, RemovesAndRestoresThePhaseOfTheTurningAntenna) {
  // Must be a multiple of 7, or `expectPhases` would step over this pixel and not see whether it
  // is masked.
  constexpr int unknown = 14;
  const auto image = Ones(Bursts());
  const auto turn = [&](const ComPtr<Raster>& raster, const Variant& operation, double right) {
    const Values rights(columns * rows, right);
    // Shifts count upwards, so -3 points to a place three rows further down.
    Values ups(columns * rows, -3);
    ups[unknown] = hole;
    const auto mapping = MakeRaster(
        {.columns = columns, .rows = rows, .type = rstF32, .bands = {rights, ups}, .left = -0.5, .top = 0.5});
    return Apply("RampAndModulateFunction", {{u"Raster", ValueOf(raster)},
                                             {u"SecondaryRaster", ValueOf(image)},
                                             {u"MappingRaster", ValueOf(mapping)},
                                             {u"Operation", operation}});
  };
  const auto expectPhases = [](const ComPtr<Raster>& raster, const auto& phaseOf) {
    const auto block = PixelBlock::Create(columns, rows, 1, rstComplexF32);
    ASSERT_EQ(raster->Read(0, 0, *block), S_OK);
    const auto* const found = reinterpret_cast<const std::complex<float>*>(block->Pixels<float>(0));
    for (std::int32_t i = 0; i < columns * rows; i += 7) {
      // NAN stands for a pixel that must be masked. Other phases are compared as points on the
      // unit circle, so that whole turns do not matter.
      const double phase = phaseOf(i % columns, i / columns);
      ASSERT_EQ(block->Mask(0).IsValid(i), !std::isnan(phase)) << i;
      if (!std::isnan(phase)) ASSERT_LT(std::abs(std::complex<double>(found[i]) - std::polar(1.0, phase)), 1e-4) << i;
    }
  };
  const auto flat = turn(image, u"Deramping", /*right=*/0);
  ExpectConsistentReads(flat);
  // The pixel without a mapping must be valid here as well, which shows that deramping leaves the
  // mapping aside.
  expectPhases(flat, RampAt);
  const auto moved = turn(image, u"RERAMPING/REMODULATION", /*right=*/5);
  ExpectConsistentReads(moved);
  expectPhases(moved, [](int column, int row) {
    // Restoring takes the opposite phase at the place to which the mapping points, not at the
    // pixel itself. From row 6 on, that place lies below the image, so the pixel is masked.
    return row + 3 < rows && row * columns + column != unknown ? -RampAt(column + 5, row + 3) : NAN;
  });
  ExpectRefusal("RampAndModulateFunction", {{u"Raster", ValueOf(image)}}, E_FAIL, u"Operation");
  ExpectRefusal("RampAndModulateFunction",
                {{u"Raster", ValueOf(Ones(CircularProduct()))}, {u"Operation", u"DERAMPING"}}, E_FAIL,
                u"phase of its bursts");
}

TEST(PhaseRemovalTest, AnOldAnnotationHasElementsForItsCoefficients) {
  auto keys = Bursts();
  // Captures `keys` by reference, so the second call opens the product with the replaced rates.
  const auto ramp = [&] {
    const auto block = PixelBlock::Create(columns, rows, 1, rstComplexF32);
    const auto raster =
        Apply("RampAndModulateFunction", {{u"Raster", ValueOf(Ones(keys))}, {u"Operation", u"DERAMPING"}});
    EXPECT_EQ(raster->Read(0, 0, *block), S_OK);
    return std::vector<float>(block->Pixels<float>(0), block->Pixels<float>(0) + 2 * block->Count());
  };
  const std::vector<float> expected = ramp();
  // The same polynomial as in `Bursts`, written as separate numbers. The coefficient of 0 for the
  // square changes nothing, so the floats must be exactly equal.
  keys["AzimuthFmRates"] =
      R"([{"azimuthTime": "2020-01-01T00:01:00", "t0": 0.005, "c0": -2300, "c1": 4.5e5, "c2": 0}])";
  EXPECT_EQ(ramp(), expected);
}

// Integers of 32 bits are accepted, too, and become complex.
TEST(PhaseRemovalTest, OnlyComplexPixelsAreDeramped) {
  const auto zeros = OpenRadarProduct(Bursts(), columns, rows);
  // The refused type must come last, because the error text read after the loop is that of the
  // last failure. `Apply` itself still returns a raster for it, and only reading fails.
  for (const auto& [type, turned, code] : {std::tuple{rstS32, rstComplexF32, S_OK}, {rstF64, rstF64, E_FAIL}}) {
    const auto copy = zeros->Copy();
    copy->view.pixelType = type;
    const auto raster = Apply("RampAndModulateFunction", {{u"Raster", ValueOf(copy)}, {u"Operation", u"DERAMPING"}});
    EXPECT_EQ(raster->view.pixelType, turned);
    EXPECT_EQ(raster->Read(0, 0, *PixelBlock::Create(1, 1, 1, turned)), code);
  }
  EXPECT_NE(ErrorText().find(u"Raster: The image must be complex"), String::npos);
}

TEST(PhaseRemovalTest, RefusesImagesWithoutPhaseOrOrbit) {
  const auto image = Ones(CircularProduct(higher)), reference = Ones(CircularProduct());
  const auto refused = [](const ComPtr<Raster>& raster, const ComPtr<Raster>& other, HRESULT code, TextView words) {
    ExpectRefusal(flatEarth, {{u"Raster", ValueOf(raster)}, {u"ReferenceRaster", ValueOf(other)}}, code, words);
  };
  const auto two = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}, {1}}});
  // Both images have a band too many, but the reference is the one named. The next case has a good
  // reference and so reaches the check of the other image.
  refused(two, two, E_BAND_COUNT, u"ReferenceRaster");
  refused(two, reference, E_BAND_COUNT, u"Raster");
  refused(OpenRadarProduct(CircularProduct(higher), columns, rows), reference, E_PIXEL_TYPE, u"Raster");
  // This reference is no more complex than the image of the case before, yet its different size
  // decides the code.
  refused(image, OpenRadarProduct(CircularProduct(), 5, 5), E_INVALIDARG, u"ReferenceRaster");
  auto keys = CircularProduct(higher);
  keys.erase("OrbitStateVectors");
  refused(Ones(keys), reference, E_FAIL, u"from where both images were taken");
  // Instead of its own orbit, the secondary image only has a copy of the reference's orbit with shifted times.
  keys = CircularProduct();
  for (auto& [name, text] : keys)
    for (std::size_t at = 0; (at = text.find("2020-01-01", at)) != std::string::npos;)
      text.replace(at, 10, "2020-01-13");
  refused(Ones(keys), reference, E_FAIL, u"from where both images were taken");
  // The first result serves as input here. It must carry a record of the removal, or the phase
  // would be subtracted twice.
  refused(Apply(flatEarth, {{u"Raster", ValueOf(image)}, {u"ReferenceRaster", ValueOf(reference)}}), reference,
          E_INVALIDARG, u"already been removed");
}

}  // namespace phaseRemoval
}  // namespace tovi::test
