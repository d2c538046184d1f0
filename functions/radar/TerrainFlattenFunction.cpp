// Radiometric terrain flattening of Sentinel-1 images that are calibrated to beta nought.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/radar/RadarPower.h"
#include "platform/radar/RadiometricTerrainFlatteningOperator.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

// These are not values of toviRadarCalibration.
constexpr std::int32_t flattenToGamma = 0, flattenToSigma = 2;  // any other number is sigma too
constexpr Choice flattenedQuantities[] = {{u"GammaNought", flattenToGamma}, {u"SigmaNought", flattenToSigma}};

struct ITerrainFlattenFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "97416523-7D95-407B-BCC3-452313421E16"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A Sentinel-1 image that is calibrated to beta nought.")
  ARGUMENT(IUnknown*, DEM, .help = u"A DEM of the ground, in metres.")
  ARGUMENT(bool, CorrectGeoid, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
  ARGUMENT_SETTER_FIRST(
      std::int32_t, CalibrationType, .fallback = flattenToSigma, .choices = flattenedQuantities,
      .skipsUserChecks = true, .acceptsCatalogFields = false, .codeIfAbsent = S_OK,
      .help =
          u"The reference area of the backscatter: on the ground (SigmaNought) or perpendicular to the "
          u"beam (GammaNought).")
};

using Args = FunctionArguments<ITerrainFlattenFunctionArguments>;

// Bind writes this text into the processing history and CheckHistory searches for it. If it
// changes, images whose history has the old text no longer count as flattened.
constexpr const char16_t* flatteningStep = u"TerrainFlatten";

// Bind does all checks and prepares the operator and the two values that go with it. Read then has
// no decisions to make: it fetches the samples of a block and lets the operator compute the
// result.
class TerrainFlattenFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    Input elevation;
    // Whatever the reason for the failure, it is reported as E_DEM at the DEM argument. The
    // heights come from the first band.
    if (Failed(binding.Open(Args::DEM, elevation, {.onlyFirstBand = true}))) return binding.Refuse(Args::DEM, E_DEM);
    // A negative result means that the text was not found. It is enough that the sensor's name
    // contains it, in upper or lower case.
    if (FindNoCase(SensorOf(m_image), u"SENTINEL-1") < 0) return binding.Refuse(Args::Raster, E_NOT_SENTINEL1);
    RETURN_IF_FAILED(CheckHistory(binding));
    RETURN_IF_FAILED(RefuseClippedImage(binding, m_image));
    // Becomes `correctsGeoid` of the operator. Orbits are given relative to the ellipsoid, so
    // heights above the sea need the geoid's height as well before they fit the geometry of the
    // image.
    const bool isAboveSea =
        AreHeightsAboveSea(binding, Args::CorrectGeoid, elevation.raster.Get(), m_image.raster->view.grid);
    // Must come before the operator is created, because that gets `elevation.raster` as this call
    // leaves it.
    RETURN_IF_FAILED(ConvertToMetres(binding, Args::DEM, elevation.raster));
    RETURN_IF_FAILED(
        DescribeRadar(binding, m_image,
                      {.values = ResultValues::NewQuantity, .pixelType = Always(rstF32), .onlyRequestedBands = true}));

    BasicRasterDataset* const dataset = m_image.raster->view.Dataset();
    // Just 0 selects gamma. The choice SigmaNought (2) gives sigma, and so does a number without a
    // choice, such as 1. The operator gets a value of toviRadarCalibration, not the number of the
    // argument.
    const bool isGamma = Args::CalibrationType(binding) == flattenToGamma;
    if (!dataset || Failed(m_operator.Create(*dataset, {.elevation = elevation.raster,
                                                        .correctsGeoid = isAboveSea,
                                                        .product = isGamma ? toviGammaNought : toviSigmaNought})))
      return binding.Refuse(Args::Raster, E_FAIL,
                            u"The product does not state the position of these pixels on the ground.");
    // Read adjusts the place of each request by this corner before the operator sees it, so it
    // must be known before the first block.
    m_corner = RadarUtil::CornerInWholeImage(*dataset);
    // Depends on the input as a whole, so it is found once here and handed to the operator with
    // each block.
    m_holdsPowers = HoldsPowers(*m_image.raster);
    binding.DefineKeyProperty(c_name_Unit, u"Intensity");
    // The settings are empty because the name of the step is all that CheckHistory looks for.
    binding.DefineProcessingHistory(m_image, flatteningStep, /*settings=*/MakePropertySet());
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    ComPtr<PixelBlock> samples;
    // The samples need a block of their own: they have the pixel type of the input, while `out`
    // has 32-bit floats. Only as many bands are read as `out` has.
    RETURN_IF_FAILED(m_image.ReadNewBlock(request, out, out.Bands(), m_image.PixelType(), samples));
    return m_operator.ProcessBlock(RadarUtil::AdjustTLC(request, m_corner), *samples, m_holdsPowers, out);
  }

 private:
  // Accepts images that are calibrated to beta nought and not flattened yet. The step is searched
  // first, so that a flattened image gets the message about flattening and not one about its
  // calibration.
  HRESULT CheckHistory(const Binding& binding) const {
    const String beta = RadarUtil::CalibrationToString(toviBetaNought);
    if (FindHistoryStep(m_image, flatteningStep))
      return binding.Refuse(/*argument=*/nullptr, E_INVALIDARG,
                            u"Terrain Flatten has already been performed on the input raster.");
    const std::int32_t calibration = CalibrationOf(m_image);
    if (calibration == toviBetaNought) return S_OK;
    // An image without calibration can still be calibrated by the user, so the message asks for
    // that. One with another calibration gets the message below, which names both quantities.
    if (calibration == toviNoCalibration)
      return binding.Refuse(/*argument=*/nullptr, E_INVALIDARG,
                            FormatString(u"Input raster must be calibrated to '%s'.", beta));
    return binding.Refuse(
        /*argument=*/nullptr, E_INVALIDARG,
        FormatString(u"Input raster cannot be calibrated to '%s'. Only '%s' calibration is supported.",
                     String(RadarUtil::CalibrationToString(calibration)), beta));
  }

  RadiometricTerrainFlatteningOperator m_operator;
  WKSPoint m_corner{};  // the upper left one of the whole image
  bool m_holdsPowers = false;
};

constexpr FunctionClass about{
    .clsid = "8A063453-1ECC-4256-AC5D-6E3615C6AB13"_guid,
    .name = u"TerrainFlattenFunction",
    .description = u"Radiometrically terrain flattens a RADAR raster dataset.",
    .help = u"Removes the effect of slopes on the backscatter of Sentinel-1 images.",
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 6}},
};

const FunctionEntry<about, Args, RadarObject<TerrainFlattenFunction>> entry(
    {.clsid = "DC831FA2-1B65-4D5B-BA2A-C7BDB52849E1"_guid, .firstDocumentVersion = 4});

}  // namespace
}  // namespace tovi
