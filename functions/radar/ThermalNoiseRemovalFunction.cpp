// Removes the thermal noise of radar images: of Sentinel-1, and of RCM, RADARSAT-2 and PAZ.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/radar/RadarCalibrator.h"

namespace tovi {
namespace {

// Shared by both functions of this file, since the image is all that they need.
struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster, .help = u"A radar image as its provider delivers it.")
};

// Does what both functions have in common. A derived Bind opens `m_image`, refuses unsuitable
// images and then passes a calibrator for the sensor to Describe. Read uses `m_calibrator` without
// a check, so it may only run after a Bind that succeeded.
class NoiseRemoval : public RadarFunction {
 public:
  HRESULT Read(const Request& request, PixelBlock& out) const final {
    return m_calibrator->Read(m_image, request, out);
  }

 protected:
  // Takes ownership of the calibrator, which must already have its other settings, because Init is
  // called here.
  HRESULT Describe(Binding& binding, std::unique_ptr<RadarCalibrator> calibrator) {
    m_calibrator = std::move(calibrator);
    RETURN_IF_FAILED(DescribePower(binding, m_image));
    // Set before Init, so that the calibrator is initialised with this setting in place.
    RETURN_IF_FAILED(m_calibrator->PutNoiseRemoval(/*removesNoise=*/1));
    RETURN_IF_FAILED(RefuseClippedImage(binding, m_image));
    // The error code of Init is kept; only the message is replaced by one that the user can
    // understand.
    if (const HRESULT result = m_calibrator->Init(*m_image.raster); Failed(result))
      return binding.Refuse(Args::Raster, result, u"The product has no table of noise for these pixels.");
    // Reached only if Init succeeded, so an image whose noise is unknown gets no record of a
    // removal.
    RecordNoiseRemoval(binding, m_image);
    return S_OK;
  }
  // May only be called after Describe has succeeded, because `m_calibrator` is null before.
  double MaximumNoise() const { return m_calibrator->MaximumNoise(); }

 private:
  std::unique_ptr<RadarCalibrator> m_calibrator;
};

class S1ThermalNoiseRemovalFunction final : public NoiseRemoval {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    if (FindNoCase(SensorOf(m_image), u"SENTINEL-1") < 0) return binding.Refuse(Args::Raster, E_NOT_SENTINEL1);
    RETURN_IF_FAILED(RefuseDenoised(binding, m_image));
    // Comes before the check of the noise, because the maximum is known only once the calibrator
    // is initialised.
    RETURN_IF_FAILED(Describe(binding, std::make_unique<Sentinel1Calibrator>()));
    // The noise of integer samples is not that low. Early processors stated about 1e-9, in an unknown scale.
    constexpr double minimumNoise = 1e-3;
    // A maximum of 1e-9 is refused, one of 0.5 passes. Written this way round, the condition also
    // refuses NaN, for which each comparison is false.
    if (MaximumNoise() >= minimumNoise) return S_OK;
    return binding.Refuse(
        Args::Raster, E_FAIL,
        u"The product states almost no noise, like products created before July 2015. Download a newer "
        u"version of the image.");
  }
};

// The sensors need opposite states of the input: PAZ images must not be calibrated yet, while
// those of RCM and RADARSAT-2 must be.
class ThermalNoiseRemovalFunction final : public NoiseRemoval {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    const String sensor = SensorOf(m_image);
    const auto isSensor = [&](const char16_t* satellite) { return FindNoCase(sensor, satellite) >= 0; };
    const bool isPaz = isSensor(u"PAZ");
    // An image of any other sensor stops here, so whatever is not PAZ below is RCM or RADARSAT-2.
    if (!isPaz && !isSensor(u"rcm") && !isSensor(u"RADARSAT-2")) return binding.Refuse(Args::Raster, E_NOISE_SENSOR);
    RETURN_IF_FAILED(RefuseDenoised(binding, m_image));

    const std::int32_t calibration = CalibrationOf(m_image);
    if (isPaz) {
      if (calibration != toviNoCalibration) return binding.Refuse(/*argument=*/nullptr, E_ALREADY_CALIBRATED);
      return Describe(binding, std::make_unique<PAZCalibrator>());
    }
    if (calibration == toviNoCalibration)
      return binding.Refuse(/*argument=*/nullptr, E_INVALIDARG,
                            u"Thermal noise removal can only be performed on a radiometrically calibrated product. "
                            u"Please select a layer or a dataset that has been calibrated.");
    // Also used for RADARSAT-2. It must learn which calibration the samples have before Describe
    // takes it over and initialises it.
    auto calibrator = std::make_unique<RCMCalibrator>();
    RETURN_IF_FAILED(calibrator->PutRadiometricCalibType(calibration));
    return Describe(binding, std::move(calibrator));
  }
};

constexpr FunctionClass aboutSentinel1{
    .clsid = "88D63316-0EB3-4A4E-A2A9-C2641DDCFBD2"_guid,
    .name = u"S1ThermalNoiseRemovalFunction",
    .title = u"Sentinel-1 Thermal Noise Removal Function",
    .description = u"Removes thermal noise from Sentinel - 1 datasets.",
    .help = u"Removes the thermal noise of Sentinel-1 images.",
    .firstDocumentVersion = 9,
};
constexpr FunctionClass aboutOtherSatellites{
    .clsid = "6A010865-33D7-4E89-B964-0F9ABC1449DF"_guid,
    .name = u"ThermalNoiseRemovalFunction",
    .title = u"SAR Thermal Noise Removal Function",
    .description = u"Removes thermal noise from SAR datasets.",
    .help = u"Removes the thermal noise of radar images of several satellites.",
    .firstDocumentVersion = 11,
};

// The two entries differ in their description and class but share the arguments.
const FunctionEntry<aboutSentinel1, Args, RadarObject<S1ThermalNoiseRemovalFunction>> entryOfSentinel1;
const FunctionEntry<aboutOtherSatellites, Args, RadarObject<ThermalNoiseRemovalFunction>> entryOfOtherSatellites;

}  // namespace
}  // namespace tovi
