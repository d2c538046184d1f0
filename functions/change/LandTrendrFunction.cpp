// LandTrendr: fits a few line segments to the yearly values of each pixel. Their vertices are the years of change.
#include "functions/change/ImageSeries.h"
#include "functions/change/LandTrendrFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/kernels/LandTrendrRegression.h"

namespace tovi {
namespace {

using Args = FunctionArguments<ILandTrendrFunctionArguments>;

// Bind fills the members and Read, which is const, only uses them. Read passes the series of each
// pixel to FitSegments, which turns images into observations and the fitted segments into one set
// of coefficients per year.
class LandTrendrFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadSettings(const Binding& binding);
  HRESULT ChooseYears(const Binding& binding, std::vector<DimensionValue>& dates);
  void FitSegments(const Request& request, const SeriesTable& values, SeriesTable& coefficients) const;

  ImageSeries m_series;
  // The first has a time for each input image, the second one for each output slice. Their lengths
  // differ if a year has several images, so their positions must not be mixed.
  std::vector<double> m_timesOfImages, m_timesOfOutput;
  String m_snappingDate;  // m_settings refers to this text
  LandTrendrSettings m_settings{};
};

// The order matters: ReadSettings searches the band in the opened raster, and ChooseYears needs
// the snapping date and the minimum of observations from ReadSettings.
HRESULT LandTrendrFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(m_series.Open(binding, Args::Raster));
  if (!m_series.Time().IsTime())
    return binding.Refuse(Args::Raster, E_INVALIDARG, u"Its first dimension is not StdTime.");
  RETURN_IF_FAILED(ReadSettings(binding));
  std::vector<DimensionValue> dates;
  RETURN_IF_FAILED(ChooseYears(binding, dates));
  // The processing band comes first, then the others in the raster's order: for band 2 of 4 this
  // is 2, 0, 1, 3. FitSegments finds the models of a segment by the position in this list.
  std::vector<std::int32_t> bands = {m_settings.band};
  for (std::int32_t band = 0; m_settings.modelsOtherBands && band < m_series.input.BandCount(); ++band)
    if (band != m_settings.band) bands.push_back(band);
  return m_series.Describe(binding, ChangeAnalysis::LandTrendr, bands, std::move(dates));
}

HRESULT LandTrendrFunction::ReadSettings(const Binding& binding) {
  if (const String name = Args::ProcessingBand(binding); !name.empty()) {
    std::vector<std::int32_t> found;
    // An unknown name has to be a failure here, because found[0] is read without a check of the
    // size.
    const BandQuery query{.names = {name}, .action = toviMissingBandFail};
    if (Failed(ComputeBandIndexes(*m_series.input.raster, query, found)))
      return binding.Refuse(Args::ProcessingBand, E_INVALIDARG, u"The input of 'Processing Band Name' is invalid");
    m_settings.band = found[0];
  }
  // The member is assigned before the setting that refers to it. Assigning it again later could
  // leave the setting with text that is gone.
  m_snappingDate = Args::SnappingDate(binding);
  m_settings.snappingDate = m_snappingDate;
  m_settings.maximumSegments = Args::MaxSegments(binding);
  m_settings.spikeThreshold = Args::SpikeThreshold(binding);
  m_settings.minimumObservations = Args::MinObs(binding);
  m_settings.vertexCountOvershoot = Args::VertexCountOvershoot(binding);
  m_settings.preventsOneYearRecovery = Args::PreventOneYearRecovery(binding);
  m_settings.recoveryThreshold = Args::RecoveryThreshold(binding);
  m_settings.pValueThreshold = Args::PValueThreshold(binding);
  m_settings.bestModelProportion = Args::BestModelProportion(binding);
  m_settings.recoveryIncreases = Args::RecoveryIncreaseTrend(binding);
  m_settings.modelsOtherBands = Args::OutputOtherBands(binding);
  return S_OK;
}

// The output has a slice for each year with images, at the snapping date.
HRESULT LandTrendrFunction::ChooseYears(const Binding& binding, std::vector<DimensionValue>& dates) {
  const CubeDimension& time = m_series.Time();
  // Sets the first and last year in the settings, and the time of each image.
  if (Failed(GetLandTrendrYearRange(time, m_settings.startYear, m_settings.endYear, m_timesOfImages)))
    return binding.Refuse(Args::Raster, E_INVALIDARG);
  CubeInfo yearly;
  // Grouping by one year merges the images of a year: two of 2001 and one of 2003 give two slices.
  RETURN_IF_FAILED(Aggregate({.variables = {m_series.variable}},
                             {.dimension = time.name, .units = toviTimeYears, .interval = 1}, yearly));
  if (Failed(
          GetLandTrendrYearValues(yearly.variables.front().dimensions.front(), m_snappingDate, m_timesOfOutput, dates)))
    return binding.Refuse(Args::SnappingDate, E_INVALIDARG);
  // This counts the years of the whole raster: with a minimum of 6, a raster of 5 years is refused
  // before any pixel is read. Gaps in single pixels are left to the regression.
  if (std::ssize(m_timesOfOutput) < m_settings.minimumObservations)
    return binding.Refuse(Args::Raster, E_TOO_FEW_SLICES);
  m_settings.outputYears = m_timesOfOutput;
  return S_OK;
}

HRESULT LandTrendrFunction::Read(const Request& request, PixelBlock& out) const {
  // FitSegments writes to positions of m_timesOfOutput, so the block needs exactly one slice for
  // each of them.
  if (out.SeriesLength() != std::ssize(m_timesOfOutput))
    return ChainError(E_INVALIDARG, u"LandTrendrFunction", {}, u"Invalid pixel block");
  // The series hold all input bands even if few output bands are requested, because HasAllBands
  // tests each of them and the vertices come from the processing band.
  return MapSeriesOfAllBands(
      m_series.input, AxisOf(m_series.input, m_series.Time().name, request), request, out, Store::RoundClampToType,
      [&](const SeriesTable& values, SeriesTable& coefficients) { FitSegments(request, values, coefficients); });
}

// If a year ends one segment and begins the next, the slice gets the later one.
void LandTrendrFunction::FitSegments(const Request& request, const SeriesTable& values,
                                     SeriesTable& coefficients) const {
  std::vector<LandTrendrObservation> observations;
  for (std::size_t i = 0; i < values.length; ++i) {
    if (!m_series.HasAllBands(values, i)) continue;
    // The time is taken by the position of the image, so skipped images do not shift the later
    // ones.
    observations.push_back({m_timesOfImages[i], {}});
    for (std::int32_t band = 0; band < values.Bands(); ++band) observations.back().values.push_back(values[band][i]);
  }
  std::vector<LandTrendrSegment> segments;
  // After a failure nothing is written, and the pixel keeps what the coefficients held before the
  // call.
  if (Failed(LandTrendrRegression(observations, m_settings, segments))) return;
  for (const LandTrendrSegment& segment : segments) {
    for (std::int32_t band = 0; band < coefficients.Bands(); ++band) {
      // The quotient selects the input band's model and the remainder the coefficient. With five
      // coefficients, as in the array below, output band 7 is the fitted value (2) of model 1.
      const auto& [slope, intercept, rmse, magnitude] =
          segment.models.at(static_cast<std::size_t>(request.OutputBand(band) / landTrendrBands));
      const std::int32_t coefficient = request.OutputBand(band) % landTrendrBands;
      // Both ends are included: segments 0 to 4 and 4 to 9 both write slice 4, and the second one
      // stays.
      for (auto i = static_cast<std::size_t>(segment.first); i <= static_cast<std::size_t>(segment.last); ++i) {
        // Only the fitted value differs between the years of a segment: slope 0.5, intercept -990
        // and time 2000 give 10.
        const double model[] = {slope, intercept, slope * m_timesOfOutput.at(i) + intercept, rmse, magnitude};
        coefficients[band][i] = model[coefficient];
      }
    }
  }
}

// Band descriptions of the input are not passed on, since the output's bands are coefficients and
// differ in number and order.
constexpr FunctionClass about{
    .clsid = "DF01A783-7B1A-43BF-9082-13FFF1AFFF2A"_guid,
    .name = u"LandTrendrFunction",
    .title = u"Landtrendr Function",
    .description =
        u"Evaluates changes in pixel values over time using the Landsat-based detection of trends in "
        u"disturbance and recovery method.",
    .help =
        u"Models of lasting changes in a yearly series; DetectChange dates them.\n"
        u"For each year and input band, the output has slope per year, intercept, fitted value, RMSE and change "
        u"in the segment. Write a .nc file, because a .tif has only one year.",
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, LandTrendrFunction> entry({.clsid = "AC25F22E-6673-4389-BCBD-98DA30432B93"_guid,
                                                            .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
