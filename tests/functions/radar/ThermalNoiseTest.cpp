#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char* removal = "ThermalNoiseRemovalFunction";

ComPtr<Raster> Image(const char16_t* sensor, const Named& keys) {
  return MakeProduct(MakeRaster({.columns = 3, .rows = 1, .bands = {{5, 1, hole}}}),
                     lineTimes + Named{{c_name_SensorName, sensor}} + keys);
}

TEST(ThermalNoiseTest, EachSatelliteHasItsOwnTable) {
  const auto noise = [](TextView name) { return Named{{u"SAR_Noise_NoiseVectors", TableOf(name, "2 2", "2 2")}}; };
  const auto remove = [](const ComPtr<Raster>& image) { return Apply(removal, {{u"Raster", ValueOf(image)}}); };
  const auto calibrated = Image(u"my RADARSAT-2", noise(u"gamma") + CalibratedTo(u"GAMMA NOUGHT"));
  const auto denoised = remove(calibrated);
  // Calibrated pixels are powers, like the noise of 2. Others are amplitudes, so the noise is subtracted from 5² = 25.
  ExpectConsistentReads(denoised);
  ExpectValues(Read(denoised), {3, 0, hole});
  ExpectValues(Read(remove(Image(u"paz-1", noise(u"noiseLut")))), {23, 0, hole});

  const auto refused = [](const ComPtr<Raster>& image, HRESULT code, TextView words) {
    ExpectRefusal(removal, {{u"Raster", ValueOf(image)}}, code, words);
  };
  refused(denoised, E_INVALIDARG, u"has already been performed");
  refused(Image(u"RCM-1", noise(u"gamma")), E_INVALIDARG, u"radiometrically calibrated product");
  // The table is for gamma nought.
  refused(Image(u"RCM-1", noise(u"gamma") + CalibratedTo(u"Beta nought")), E_FAIL, u"no table of noise");
  // An image of PAZ, even if the name also contains another satellite.
  refused(Image(u"PAZ-1 by rcm", noise(u"noiseLut") + CalibratedTo(u"Beta nought")), E_ALREADY_CALIBRATED,
          /*words=*/u"");
  refused(Image(u"SENTINEL-1A", noise(u"noiseLut")), E_NOISE_SENSOR, u"Raster");
}

}  // namespace
}  // namespace tovi::test
