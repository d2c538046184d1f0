// Predicts the values that trends have at other times, or removes brightness trends from an image.
#include <numbers>

#include "functions/trend/StoreTrend.h"
#include "functions/trend/TrendParameters.h"
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/BandNumbers.h"
#include "platform/toolkit/inputs/BlockCache.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

enum toviDimensionDefinitionType : std::int32_t { toviDimensionByValue = 0, toviDimensionByInterval = 1 };
constexpr Choice dimensionDefinitionTypes[] = {{u"ByValue", toviDimensionByValue},
                                               {u"ByInterval", toviDimensionByInterval}};

struct ITrendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1B183727-8275-436C-9227-BAEEF6E04BFB"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The output of TrendAnalysis, or an image whose brightness is corrected.")
  ARGUMENT(IDoubleArray*, PlaneParameters, .numbersPerBand = 5,
           .help =
               u"A plane that is added to an image, five numbers per band: change per column, change per row, offset, "
               u"and the column and row (from 0) without change.")
  ARGUMENT(IDoubleArray*, CurveParameters, .numbersPerBand = 3,
           .help =
               u"A curve that is added across an image, three numbers per band: amplitude, exponent and centre column "
               u"(from 0).")
};

struct ITrendFunctionArguments2 : Interface<ITrendFunctionArguments> {
  static constexpr GUID iid = "534CFE4B-C42C-4282-9FFB-61A84A1D2705"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(String, DimensionValues, .need = Need::Depends,
           .onlyWith = {u"DimensionDefinitionType", {toviDimensionByValue}}, .separator = u";",
           .help = u"The values of the dimension for which the trend is predicted, like \"2030-01-01;2030-07-01\".")
  ARGUMENT(toviDimensionDefinitionType, DimensionDefinitionType, .choices = dimensionDefinitionTypes,
           .settersAcceptAnyNumber = true, .codeIfAbsent = S_OK,
           .help =
               u"ByValue predicts for DimensionValues. ByInterval predicts in equal steps from DimensionStart to "
               u"DimensionEnd.")
  ARGUMENT(String, DimensionStart, .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"The first prediction of ByInterval, like \"2030-01-01\".")
  ARGUMENT(String, DimensionEnd, .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"The end of ByInterval, like \"2035-01-01\".")
  ARGUMENT(double, DimensionInterval, .fallback = 1, .low = 0,
           .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"The step between predictions of ByInterval, in the unit DimensionUnit.")
  ARGUMENT(String, DimensionUnit, .onlyWith = {u"DimensionDefinitionType", {toviDimensionByInterval}},
           .help = u"The unit of DimensionInterval, like \"months\". Default: the unit of the dimension.")
};

using Args = FunctionArguments<ITrendFunctionArguments2>;

constexpr std::size_t planeSize = 5, curveSize = 3;  // coefficients of one band

// `c` points to the coefficients of the pixel's band.
double AddPlane(double pixel, const double* c, double column, double row) {
  const double perColumn = c[0], perRow = c[1], offset = c[2], zeroColumn = c[3], zeroRow = c[4];
  return (((column - zeroColumn) * perColumn + pixel) + (row - zeroRow) * perRow) + offset;
}

double AddCurve(double pixel, const double* c, double column, double columns) {
  const double amplitude = c[0], exponent = c[1], distance = c[2] - column;
  // Lower exponents count as 1.
  if (exponent <= 1) return (distance * (amplitude + amplitude)) / columns + pixel;
  const double corrected = std::pow((distance + distance) / columns, exponent) * amplitude + pixel;
  return std::isnan(corrected) ? pixel : corrected;  // a negative distance has no fractional powers
}

// Returns where the cells of a reader lie along an axis of the image, in cells of the image, whose centres are
// integers. The reader's grid begins at `start`, and its cells have the length `cell`.
std::vector<double> CellPositions(std::int64_t first, std::int32_t count, double start, double cell) {
  constexpr double parts = 1 << 20;  // positions are rounded to this fraction of a cell to remove rounding errors
  std::vector<double> places;
  for (std::int64_t i = first; i < first + count; ++i)
    places.push_back(std::round((start + (static_cast<double>(i) + 0.5) * cell - 0.5) * parts) / parts);
  return places;
}

// The angle by which the first harmonic advances in one unit of the dimension.
double AngularFrequency(const TrendParameters& trend) {
  if (trend.cycleLength) return 2 * std::numbers::pi / *trend.cycleLength;
  return 2 * 3.14159265 / 365.25;  // a year in days; results depend on the digits of this pi
}

// Returns the weights of a model's coefficients at a position. The prediction is the weighted sum.
std::vector<double> WeightsAt(double t, const TrendParameters& trend) {
  std::vector<double> weights;
  if (trend.regressionType == toviTrendPolynomial) {
    for (std::int32_t power = trend.order; power >= 0; --power) weights.push_back(std::pow(t, power));
    return weights;
  }
  weights = {t, 1};
  for (std::int32_t k = 1; 2 * k < trend.CoefficientCount(); ++k) {
    const double angle = k * AngularFrequency(trend) * t;
    weights.push_back(std::sin(angle));
    weights.push_back(std::cos(angle));
  }
  return weights;
}

class TrendFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT BindSurface(Binding& binding);
  HRESULT AddSurface(const Request& request, PixelBlock& out) const;
  HRESULT BindPrediction(Binding& binding);
  HRESULT ReadDimension(const Binding& binding, const CubeDimension* own, CubeDimension& predicted) const;
  HRESULT ReadInterval(const Binding& binding, const CubeDimension& own, CubeDimension& predicted) const;
  HRESULT Predict(const Request& request, PixelBlock& out) const;
  HRESULT ReadCoefficients(const Slice& slice, const Request& request, PixelBlock& out) const;

  Input m_input;
  // Coefficients of a plane or a curve that is added to an image to correct uneven brightness, band by band. Empty if
  // the input contains trends.
  std::vector<double> m_surfaceCoefficients;
  bool m_isPlane = false;
  TrendParameters m_trend;
  CubeInfo m_output;                                      // the predicted slices
  BlockCache m_cachedCoefficients{std::size_t{1} << 27};  // 128 MB
};

HRESULT TrendFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  const HRESULT hasTrend = ReadTrendParameters(*m_input.raster, m_trend);
  if (Failed(hasTrend)) return binding.Refuse(Args::Raster, hasTrend);
  if (hasTrend == S_FALSE) return BindSurface(binding);
  for (const char16_t* const surface : {Args::PlaneParameters.name, Args::CurveParameters.name})
    if (binding.arguments.Has(surface))
      return binding.Refuse(surface, E_INVALIDARG, u"The raster has trends, which cannot be corrected.");
  return BindPrediction(binding);
}

HRESULT TrendFunction::BindSurface(Binding& binding) {
  m_isPlane = Args::PlaneParameters.IsGiven(binding);
  if (!m_isPlane && !Args::CurveParameters.IsGiven(binding)) return binding.Refuse(Args::Raster, E_NO_TREND);
  RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::NewQuantity, .onlyRequestedBands = true}));
  const Argument<IDoubleArray*>& parameters = m_isPlane ? Args::PlaneParameters : Args::CurveParameters;
  const auto ofBand = static_cast<std::size_t>(parameters.numbersPerBand);
  m_surfaceCoefficients = parameters(binding);  // the last ones of a single surface may be missing
  m_surfaceCoefficients.resize(std::max(m_surfaceCoefficients.size(), ofBand));
  RETURN_IF_FAILED(SpreadOverBands(binding, parameters, m_input.BandCount(), m_surfaceCoefficients));
  m_surfaceCoefficients.resize(static_cast<std::size_t>(m_input.BandCount()) * ofBand);
  return S_OK;
}

// The correction depends on the position of a pixel in the image's own columns and rows.
HRESULT TrendFunction::AddSurface(const Request& request, PixelBlock& out) const {
  const Grid &own = m_input.raster->view.grid, &cells = request.grid;
  const double width = own.CellWidth(), height = own.CellHeight();
  const std::vector<double> columns = CellPositions(
      request.column, out.Width(), (cells.extent.xmin - own.extent.xmin) / width, cells.CellWidth() / width);
  const std::vector<double> rows = CellPositions(
      request.row, out.Height(), (own.extent.ymax - cells.extent.ymax) / height, cells.CellHeight() / height);
  const auto add = [&](double pixel, At at) {
    const auto band = static_cast<std::size_t>(request.OutputBand(at.band));
    const double column = columns[static_cast<std::size_t>(at.column)], row = rows[static_cast<std::size_t>(at.row)];
    return m_isPlane ? AddPlane(pixel, &m_surfaceCoefficients[band * planeSize], column, row)
                     : AddCurve(pixel, &m_surfaceCoefficients[band * curveSize], column, own.columns);
  };
  return MapValues(m_input, request, out, RoundWithin(out.Type()), add);
}

HRESULT TrendFunction::BindPrediction(Binding& binding) {
  if (m_trend.regressionType == toviTrendMannKendall || m_trend.regressionType == toviTrendSeasonalMannKendall)
    return binding.Refuse(Args::Raster, E_NO_PREDICTION);
  const ComPtr<MultidimensionalInfo> slices = m_input.raster->Slices();
  if (!slices) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
  if (m_trend.dimension.empty()) return binding.Refuse(Args::Raster, E_INVALIDARG, u"The trend states no dimension.");

  const CubeDimension* own = nullptr;
  for (const CubeVariable& variable : slices->cube.variables)
    if (!own) own = variable.Find(m_trend.dimension);
  // Refuses another spelling, because readers request slices by the name in the trend's parameters.
  if (own && EqualNoCase(own->name, m_trend.dimension) && own->name != m_trend.dimension)
    return binding.Refuse(Args::Raster, E_TREND_DIMENSION);
  CubeDimension predicted{m_trend.dimension};
  RETURN_IF_FAILED(ReadDimension(binding, own, predicted));
  const auto described = Make<MultidimensionalInfo>(CubeInfo{.variables = {{c_name_AllVariables, {predicted}}}});
  const auto output = Make<MultidimensionalInfo>(slices->cube);
  RETURN_IF_FAILED(output->Update(described));
  m_output = output->cube;

  if (m_trend.regressionType < 0) return binding.Refuse(Args::Raster, E_NO_TREND);
  RETURN_IF_FAILED(binding.Describe(
      m_input, {.values = ResultValues::NewQuantity, .bands = 1, .slices = output, .choosesSlices = true}));
  for (CubeVariable& variable : output->cube.variables) {
    // The unit of the predicted values is that of the series, and not that of the trend's coefficients.
    const String unit = variable.properties.Text(c_name_SeriesUnits);
    if (!unit.empty()) variable.properties.Put(c_name_MdInfo_Variable_Unit, Variant(unit));
    variable.properties.Set()->RemoveProperty(c_name_SeriesUnits);
  }
  return S_OK;
}

// Reads the values of the dimension for which the trend is predicted. `own` is the input's dimension, or null.
HRESULT TrendFunction::ReadDimension(const Binding& binding, const CubeDimension* own, CubeDimension& predicted) const {
  CubeDimension known{m_trend.dimension};  // its name, and whether it recurs, determine how texts are parsed
  bool recurs = false;
  if (own) GetBoolProperty(own->properties.Set(), c_name_MdInfo_Dimension_Recurring, recurs);
  known.properties.Put(c_name_MdInfo_Dimension_Recurring, recurs);
  predicted.properties.Put(c_name_MdInfo_Dimension_Unit,
                           Variant(own ? own->properties.Text(c_name_MdInfo_Dimension_Unit) : String()));

  switch (Args::DimensionDefinitionType(binding)) {
    case toviDimensionByValue: {
      std::vector<DimensionValue> values;
      for (const String& text : Split(Args::DimensionValues(binding), u";")) {
        DimensionValue value{};
        RETURN_IF_FAILED(binding.Check(Args::DimensionValues, ParseDimensionValue(known, text, value)));
        values.push_back({value.start, value.start});
      }
      SortValues(values);
      predicted.PutValues(std::move(values));
      break;
    }
    case toviDimensionByInterval: RETURN_IF_FAILED(ReadInterval(binding, known, predicted)); break;
    default: return binding.Refuse(Args::DimensionDefinitionType, E_NOTIMPL);
  }
  return predicted.values.empty() ? binding.Refuse(Args::DimensionValues, E_TREND_DIMENSION_EMPTY) : S_OK;
}

HRESULT TrendFunction::ReadInterval(const Binding& binding, const CubeDimension& known,
                                    CubeDimension& predicted) const {
  DimensionValue first{}, last{};
  RETURN_IF_FAILED(
      binding.Check(Args::DimensionStart, ParseDimensionValue(known, Args::DimensionStart(binding), first)));
  RETURN_IF_FAILED(binding.Check(Args::DimensionEnd, ParseDimensionValue(known, Args::DimensionEnd(binding), last)));
  constexpr double untilNext = -1;  // a duration: each value ends where the next one starts
  GeneratedValues generated{
      .minimum = first.start, .maximum = last.end, .duration = untilNext, .interval = Args::DimensionInterval(binding)};
  if (const String unit = Args::DimensionUnit(binding); !unit.empty()) {
    predicted.properties.Put(u"IntervalUnit", Variant(unit));
    if (known.IsTime()) {
      generated.unit = StringToTimeUnits(unit);
      if (generated.unit == toviTimeUnknown)
        return binding.Refuse(Args::DimensionUnit, E_INVALIDARG, NoSuchTimeUnits(unit));
    }
  }
  std::vector<DimensionValue> values;
  RETURN_IF_FAILED(binding.Check(Args::DimensionInterval, GenerateDimensionValues(generated, values)));
  predicted.PutValues(std::move(values));
  return S_OK;
}

HRESULT TrendFunction::Read(const Request& request, PixelBlock& out) const {
  return m_surfaceCoefficients.empty() ? Predict(request, out) : AddSurface(request, out);
}

// Reads the coefficients of the slice's variable, at its position on all dimensions except that of the trend.
HRESULT TrendFunction::ReadCoefficients(const Slice& slice, const Request& request, PixelBlock& out) const {
  SliceDefinition place = m_output.DefinitionOf(slice);
  place.index = SliceDefinition::noIndex;
  std::erase_if(place.entries,
                [&](const SliceDefinition::Entry& entry) { return EqualNoCase(entry.dimension, m_trend.dimension); });
  if (place.entries.empty()) place.entries.push_back({m_output.variables[slice.variable].name});
  const Input trend = m_input.Copy();
  trend.raster->view.slices = place;
  std::int32_t rasters = 0;
  RETURN_IF_FAILED(trend.raster->get_RasterCount(&rasters));
  if (rasters != 1) return ChainError(E_INVALIDARG, {}, m_input.argument, u"The trend has several slices.");
  if (!request.reader) return trend.Read(request, out);
  // Caches the coefficients for all predicted slices, because a function chain would compute them again for each read.
  const ComPtr<Raster> reader = request.reader->Copy();
  reader->view.slices = std::move(place);
  const Request ofTrend{request.column, request.row, reader, request.grid};
  return m_cachedCoefficients.Read(ofTrend, out, [&](PixelBlock& block) { return trend.Read(ofTrend, block); });
}

HRESULT TrendFunction::Predict(const Request& request, PixelBlock& out) const {
  const std::int64_t count = m_trend.CoefficientCount();
  if (count < 1 || count > m_input.BandCount())
    return ChainError(E_INVALIDARG, {}, m_input.argument, u"The raster lacks bands of its trend.");
  // A reader that requests no slice gets the first one. Two are enough to see that several were requested.
  const SliceDefinition requested = request.reader ? request.reader->view.slices : SliceDefinition();
  const std::vector<Slice> slices = MatchSlices(m_output, requested).Slices(requested.entries.empty() ? 1 : 2);
  if (slices.size() != 1) return E_INVALIDARG;
  const double t = m_output.PositionOf(slices[0], m_trend.dimension);
  if (std::isnan(t)) return E_FAIL;

  const auto coefficients =
      PixelBlock::Create(out.Width(), out.Height(), static_cast<std::int32_t>(count), m_input.PixelType());
  RETURN_IF_FAILED(ReadCoefficients(slices[0], request, *coefficients));
  const std::vector<double> weights = WeightsAt(t, m_trend);
  // Pairs are summed first: slope and intercept, and each sine and its cosine.
  const std::int32_t groupSize = m_trend.regressionType == toviTrendPolynomial ? 1 : 2;
  const auto predict = [&](const Run<double>& run) {
    double* const results = run.Out();
    std::fill_n(results, run.count, 0);
    for (std::int32_t k = 0; k < run.inputs; k += groupSize) {
      const double *const a = run.In(k), *const b = run.In(k + groupSize - 1);
      const double weightOfA = weights[static_cast<std::size_t>(k)];
      if (groupSize == 1)
        for (std::int64_t i = 0; i < run.count; ++i) results[i] += weightOfA * a[i];
      else
        for (std::int64_t i = 0; i < run.count; ++i)
          results[i] += weightOfA * a[i] + weights[static_cast<std::size_t>(k) + 1] * b[i];
    }
  };
  const Store rule = RoundWithin(out.Type()).With(Store::NaN::InvalidInInteger);
  return MapRunsAcrossBands(*coefficients, request, out, /*outputs=*/1, rule, predict);
}

constexpr auto inputPropertiesNotPassedOn = BandDescriptionsAnd(c_name_TrendParameters);

constexpr FunctionClass about{
    .clsid = "12038DE4-0D34-4772-9F71-A1EA4D1EA83A"_guid,
    .name = u"TrendFunction",
    .description =
        u"Changes the radiometry of an image based on a correction surface; which is used to remove "
        u"brightness trends in images.",
    .help = u"Predicts values from a trend, or corrects uneven light in an image.",
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, TrendFunction> entry({.clsid = "954E5BB5-2892-49CB-9BF6-033F5A78705B"_guid});

}  // namespace
}  // namespace tovi
