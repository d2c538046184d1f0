// Continuous Change Detection and Classification (CCDC): fits harmonic models to the time series of each pixel. A
// change is a date from which a new model is needed.
#include <numeric>

#include "functions/change/CCDCFunctionArguments.h"
#include "functions/change/ImageSeries.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {
namespace {

using Args = CCDCFunctionArguments;

constexpr std::size_t fewestSlices = 12;
constexpr double daysOfYear = 365.25;

class CCDCFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadSettings(const Binding& binding);
  void FitModels(const Request& request, const SeriesTable& values, SeriesTable& coefficients) const;

  ImageSeries m_series;
  std::vector<double> m_dates;  // in days
  std::vector<std::int32_t> m_modelledBands;
  std::vector<std::int32_t> m_tmaskBands;  // for Tmask, which finds clouds and shadows in a time series
  CCDCSettings m_settings;
};

HRESULT CCDCFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(m_series.Open(binding, Args::Raster));
  const std::vector<DimensionValue>& times = m_series.Time().values;
  for (const DimensionValue& time : times) m_dates.push_back(PositionOf(time));
  if (m_dates.size() < fewestSlices) return binding.Refuse(Args::Raster, E_TOO_FEW_SLICES);
  if (!(m_dates.back() - m_dates.front() > daysOfYear)) return binding.Refuse(Args::Raster, E_CCDC_TIME_SPAN);
  RETURN_IF_FAILED(ReadSettings(binding));
  return m_series.Describe(binding, ChangeAnalysis::CCDC, m_modelledBands, times);
}

HRESULT CCDCFunction::ReadSettings(const Binding& binding) {
  const std::int32_t count = m_series.input.BandCount();
  const auto check = [&](const char16_t* argument, HRESULT code, const std::vector<std::int32_t>& bands) {
    for (const std::int32_t band : bands)
      if (band < 0 || band >= count) return binding.Refuse(argument, code, NoSuchBand(band, count, /*first=*/0));
    return S_OK;
  };
  m_modelledBands = ElementsOf(BandIndicesOf(Args::BandIDs.Value(binding)).Get());
  RETURN_IF_FAILED(check(Args::BandIDs, E_CCDC_BAND, m_modelledBands));
  if (m_modelledBands.empty()) {
    m_modelledBands.resize(static_cast<std::size_t>(m_series.input.BandCount()));
    std::iota(m_modelledBands.begin(), m_modelledBands.end(), 0);
  }
  m_tmaskBands = ElementsOf(BandIndicesOf(Args::TmaskBandIDs.Value(binding)).Get());
  RETURN_IF_FAILED(check(Args::TmaskBandIDs, E_CCDC_TMASK_BAND, m_tmaskBands));

  const double years = Args::UpdatingFrequency(binding);
  if (!(years >= 0)) return binding.Refuse(Args::UpdatingFrequency, E_INVALIDARG);
  const double probability = Args::ChiSquareProb(binding);
  if (!(probability > 0 && probability <= 1)) return binding.Refuse(Args::ChiSquareProb, E_INVALIDARG);
  const std::int32_t anomalies = Args::MinNumberAnomaly(binding);
  if (anomalies < 1) return binding.Refuse(Args::MinNumberAnomaly, E_INVALIDARG);
  m_settings = {m_modelledBands, m_tmaskBands, probability, /*updatingFrequency=*/years * daysOfYear, anomalies};
  return S_OK;
}

HRESULT CCDCFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.SeriesLength() != std::ssize(m_dates))
    return ChainError(E_INVALIDARG, u"CCDCFunction", {}, u"Invalid pixel block");
  return MapSeriesOfAllBands(
      m_series.input, AxisOf(m_series.input, m_series.Time().name, request), request, out, Store::RoundClampToType,
      [&](const SeriesTable& values, SeriesTable& coefficients) { FitModels(request, values, coefficients); });
}

// Writes the coefficients of each model to all slices to which it applies: from its first observation until the next
// model begins. The first and the last model extend to the ends of the series.
void CCDCFunction::FitModels(const Request& request, const SeriesTable& values, SeriesTable& coefficients) const {
  std::vector<std::size_t> slices;
  for (std::size_t i = 0; i < values.length; ++i)
    if (m_series.HasAllBands(values, i)) slices.push_back(i);
  if (slices.size() <= fewestSlices) return;  // a model needs more observations than the slices that Bind requires
  const std::vector<double> dates = ListOf(slices, [&](std::size_t slice) { return m_dates[slice]; });
  std::vector<std::vector<double>> observed(static_cast<std::size_t>(values.Bands()));
  for (std::int32_t band = 0; band < values.Bands(); ++band)
    for (const std::size_t slice : slices) observed[static_cast<std::size_t>(band)].push_back(values[band][slice]);

  std::vector<CCDCModelSegment> segments;
  if (Failed(CCDCRegression(dates, observed, m_settings, segments))) return;
  for (std::size_t i = 0; i < segments.size(); ++i) {
    const CCDCModelSegment& segment = segments[i];
    // Segments follow each other without gaps, so the next one begins with the next observation.
    const bool isLast = i + 1 == segments.size();
    const std::size_t first = i == 0 ? 0 : slices.at(static_cast<std::size_t>(segment.first));
    const std::size_t end = isLast ? values.length : slices.at(static_cast<std::size_t>(segment.last) + 1);
    for (std::int32_t band = 0; band < coefficients.Bands(); ++band) {
      // The requested bands of the output are the coefficients of the first modelled band, then of the second one, …
      const auto model = static_cast<std::size_t>(request.OutputBand(band) / ccdcCoefficients);
      const auto coefficient = static_cast<std::size_t>(request.OutputBand(band) % ccdcCoefficients);
      std::ranges::fill(coefficients[band].subspan(first, end - first), segment.models.at(model)[coefficient]);
    }
  }
}

constexpr FunctionClass about{
    .clsid = "4F84A450-2CD3-4433-9054-5794C8F7D025"_guid,
    .name = u"CCDCFunction",
    .description =
        u"Evaluates changes in pixel values over time using the Continuous Change Detection and Classification method.",
    .help =
        u"Models of land changes in a time series; DetectChange finds the dates.\n"
        u"A .nc file has, per date and input band: slope per day, intercept, 3 pairs of sine and cosine, RMSE.",
    .firstDocumentVersion = 11,
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, CCDCFunction> entry({.clsid = "53AD9D0B-859D-4A0D-97AA-BD453DA0617E"_guid,
                                                      .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
