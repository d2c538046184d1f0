// Calibrates Sentinel-1 images to beta, sigma or gamma nought.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/radar/RadarCalibrator.h"

namespace tovi {
namespace {

struct IS1RadiometricCalibrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "617DA161-8002-4F93-B59A-17257C94324C"_guid;
  ARGUMENT(IUnknown*, Raster, .acceptsCatalogFields = false,
           .help = u"A Sentinel-1 image: the folder of its product, or a TIFF file from an earlier step.")
  ARGUMENT(toviRadarCalibration, CalibrationType, .fallback = toviNoCalibration, .choices = radarCalibrations,
           .codeIfAbsent = S_OK, .help = helpOfCalibrationType)
};

using Args = FunctionArguments<IS1RadiometricCalibrationFunctionArguments>;

// Bind decides once, in m_calibrates, whether Read calibrates or passes the image through. The
// calibrator is only initialised in the first case, so Read must not use it in the second.
class S1RadiometricCalibrationFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    // Looks for a part of the name and ignores case, so "Sentinel-1A" passes. An empty sensor name
    // is refused.
    if (FindNoCase(SensorOf(m_image), u"SENTINEL-1") < 0) return binding.Refuse(Args::Raster, E_NOT_SENTINEL1);
    // Comes before the type is read: an image that is already calibrated is refused even if no
    // calibration is requested.
    RETURN_IF_FAILED(RefuseCalibrated(binding, m_image));
    const std::int32_t type = Args::CalibrationType(binding);
    m_calibrates = type != toviNoCalibration;
    RETURN_IF_FAILED(DescribePower(binding, m_image, /*changesSamples=*/m_calibrates));
    if (!m_calibrates) {
      // Leaves before the check for clipping, so a clipped image can still pass through
      // uncalibrated.
      WarnOfNoCalibration(binding);
      return S_OK;
    }

    RETURN_IF_FAILED(RefuseClippedImage(binding, m_image));
    if (const HRESULT result = m_calibrator.Init(*m_image.raster); Failed(result))
      return binding.Refuse(Args::Raster, result, missingTableMessage);
    // The code tells which argument to blame: E_FAIL means that the raster lacks the table, and
    // other failures are put down to the requested type.
    if (const HRESULT result = m_calibrator.PutRadiometricCalibType(type); Failed(result))
      return result == E_FAIL ? binding.Refuse(Args::Raster, result, missingTableMessage)
                              : binding.Refuse(Args::CalibrationType, result);
    // Recorded only once the calibrator has accepted the image and the type, so the history never
    // names a calibration that Bind refused.
    RecordCalibration(binding, m_image, type);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return m_calibrates ? m_calibrator.Read(m_image, request, out) : m_image.Read(request, out);
  }

 private:
  static constexpr const char16_t* missingTableMessage = u"The product has no calibration table for these pixels.";

  Sentinel1Calibrator m_calibrator;
  bool m_calibrates = false;
};

constexpr FunctionClass about{
    .clsid = "10E53781-6E44-4C99-B562-2F79C81DC956"_guid,
    .name = u"S1RadiometricCalibrationFunction",
    .title = u"Sentinel-1 Radiometric Calibration Function",
    .description = u"Performes different types of radiometric calibration on Sentinel-1 datasets.",
    .help = u"Calibrates Sentinel-1 images to backscatter.",
    .firstDocumentVersion = 9,
};

const FunctionEntry<about, Args, RadarObject<S1RadiometricCalibrationFunction>> entry(
    {.clsid = "1605363A-0207-40E7-B7FD-C3F91299C8BD"_guid, .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
