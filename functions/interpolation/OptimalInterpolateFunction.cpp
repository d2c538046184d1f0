// Corrects a raster, such as a forecast, by observations at points.
#include "functions/interpolation/OptimalAnalysis.h"
#include "functions/interpolation/OptimalInterpolateFunctionArguments.h"
#include "functions/interpolation/PointSource.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/parallel/Lazy.h"
#include "platform/parallel/Threads.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/RasterizingFunction.h"
#include "platform/pelmora/kernels/PointGridding.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Args = OptimalInterpolateFunctionArguments;

struct Observed {
  PointIndex points;
  std::vector<double> variances;  // of each point, unless all have the same
  std::vector<double> times;      // the same, when slices have their own
};

constexpr DimensionValue always{-std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity()};

// The time whose observations belong to a slice. A moment has those that are nearer to it than to other slices; the
// first and the last one reach as far outwards as inwards.
DimensionValue ObservedTimeOf(DimensionValue slice, std::vector<DimensionValue> slices) {
  if (slice.start != slice.end || RECURRING(slice.start)) return slice;
  SortValues(slices);
  const auto own = std::ranges::find(slices, slice);
  if (slices.size() < 2 || own == slices.end()) return always;
  const double after = own + 1 == slices.end() ? 0 : (own + 1)->start - own->start,
               before = own == slices.begin() ? after : own->start - (own - 1)->start;
  return {slice.start - before / 2, slice.start + (after > 0 ? after : before) / 2};
}

bool LiesIn(double time, DimensionValue span) {
  if (span == always) return true;
  if (RECURRING(span.start)) return SeasonOf(time, span.start) == static_cast<std::int32_t>(span.end);
  return time >= span.start && time < span.end;
}

class OptimalInterpolateFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  ComPtr<ITable> SourceTable() const { return m_source.features.Query<ITable>(); }

 private:
  HRESULT OpenBackgroundVariance(const Binding& binding);
  HRESULT FindVarianceField(const Binding& binding);
  DimensionValue ObservedTime(const Request& request) const;
  HRESULT ReadObservations(Observed& out) const;
  HRESULT ReadField(const Request& request, const PixelBlock& out, AnalysisField& field) const;
  void PlaceObservations(const Observed& observed, const Request& request, AnalysisField& field) const;

  Input m_background, m_variances;
  PointSource m_source;
  PointQuery m_query;
  double m_backgroundVariance = variesByPlace, m_observationVariance = variesByPlace;
  double m_correlationLength = 0;  // on the map
  bool m_hasTimes = false;         // of slices and of observations, whose field is the last further one
  Lazy<Observed> m_observed;
};

// ---- binding

HRESULT OptimalInterpolateFunction::OpenBackgroundVariance(const Binding& binding) {
  if (m_backgroundVariance != variesByPlace) return S_OK;
  const Variant value = Args::BackgroundVarianceRaster.Value(binding.arguments);
  if (!IsConstant(value)) return binding.Open(Args::BackgroundVarianceRaster, m_variances);
  return To(Dereference(value), m_backgroundVariance) ? S_OK
                                                      : binding.Refuse(Args::BackgroundVarianceRaster, E_INVALIDARG);
}

HRESULT OptimalInterpolateFunction::FindVarianceField(const Binding& binding) {
  if (m_observationVariance != variesByPlace || !m_source.features) return S_OK;
  std::int32_t field = -1;
  const String name = Args::ObservationVarianceField(binding.arguments);
  if (!name.empty()) RETURN_IF_FAILED(m_source.features->FindField(name.c_str(), &field));
  if (field < 0)
    return binding.Refuse(Args::ObservationVarianceField, E_INVALIDARG, NoSuchField(*m_source.features, name));
  m_query.furtherFields = {field};
  return S_OK;
}

HRESULT OptimalInterpolateFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_background));
  if (!IsReal(m_background.PixelType())) return binding.Refuse(Args::Raster, E_NOTIMPL);
  m_observationVariance = Args::ObservationVariance(arguments);
  m_backgroundVariance = Args::BackgroundVariance(arguments);
  RETURN_IF_FAILED(OpenBackgroundVariance(binding));
  RETURN_IF_FAILED(m_source.Open(binding, Args::PointFeatureClass, Args::ValueField(arguments)));
  RETURN_IF_FAILED(FindVarianceField(binding));
  RETURN_IF_FAILED(binding.Describe(m_background, {.cells = Cells::Own, .bands = 1}));

  const Grid& grid = m_background.raster->view.grid;
  m_correlationLength = Args::BackgroundCorrelationLength(arguments);
  if (!(m_correlationLength > 0)) return binding.Refuse(Args::BackgroundCorrelationLength, E_INVALIDARG);
  m_query.extent = grid.extent;
  m_query.reference = grid.reference;
  m_query.selection = Args::SelectionFilter(arguments);
  RETURN_IF_FAILED(m_source.CheckFilter(binding, Args::SelectionFilter, m_query.selection));
  m_hasTimes = m_source.timeField >= 0 && m_background.raster->Slices();
  if (m_hasTimes) m_query.furtherFields.push_back(m_source.timeField);
  return S_OK;
}

// ---- reading

DimensionValue OptimalInterpolateFunction::ObservedTime(const Request& request) const {
  if (!m_hasTimes || !request.output) return always;
  const CubeInfo cube = m_background.raster->Slices()->cube;
  const std::vector<Slice> asked = MatchSlices(cube, request.output->view.slices).Slices(1);
  if (asked.empty()) return always;
  const std::vector<CubeDimension>& dimensions = cube.variables[asked[0].variable].dimensions;
  for (std::size_t i = 0; i < asked[0].values.size(); ++i)
    if (dimensions[i].IsTime()) return ObservedTimeOf(dimensions[i].values[asked[0].values[i]], dimensions[i].values);
  return always;
}

// Multipoints and lines are no observations.
HRESULT OptimalInterpolateFunction::ReadObservations(Observed& out) const {
  TablePoints found;
  if (m_source.shapes == toviGeometryPoint)
    if (const HRESULT result = m_source.Read(m_query, found); Failed(result))
      return ChainError(result, {}, Args::PointFeatureClass);
  const bool hasVariances = found.further.size() > (m_hasTimes ? 1 : 0);
  std::vector<ScatteredPoint> points;
  for (std::size_t i = 0; i < found.points.size(); ++i) {
    if (hasVariances && std::isnan(found.further[0][i])) continue;
    points.push_back(found.points[i]);
    if (hasVariances) out.variances.push_back(found.further[0][i]);
    if (m_hasTimes && !found.further.empty()) out.times.push_back(DateToTime(found.further.back()[i]));
  }
  out.points = PointIndex(std::move(points));
  return S_OK;
}

// The block and the cells around it.
HRESULT OptimalInterpolateFunction::ReadField(const Request& request, const PixelBlock& out,
                                              AnalysisField& field) const {
  ComPtr<PixelBlock> pixels;
  const auto load = [&](std::vector<double>& values) {
    values.resize(static_cast<std::size_t>(pixels->Count()));
    LoadPixelsOrNaN(*pixels, 0, 0, pixels->Count(), values.data());
  };
  RETURN_IF_FAILED(m_background.Read(request, out, 1, rstF64, pixels, analysisReach));
  load(field.background);
  if (m_variances.raster) {
    RETURN_IF_FAILED(m_variances.Read(request, out, 1, rstF64, pixels, analysisReach));
    load(field.backgroundVariance);
  } else {
    field.backgroundVariance.assign(field.background.size(), m_backgroundVariance);
  }
  // Neighbours are taken up to the background's edge, wherever the reader's grid ends.
  const Grid& own = m_background.raster->view.grid;
  const WKSEnvelope& edge = DifferInPlace(own.reference, request.grid.reference) ? request.grid.extent : own.extent;
  const auto within = [](double position, std::int32_t count) {
    return static_cast<std::int32_t>(std::clamp(std::round(position) + analysisReach, 0.0, count + 0.0));
  };
  const double cellWidth = request.grid.CellWidth(), cellHeight = request.grid.CellHeight();
  field.width = pixels->Width();
  field.height = pixels->Height();
  field.firstColumn = within((edge.xmin - request.X(0)) / cellWidth, field.width);
  field.firstRow = within((request.Y(0) - edge.ymax) / cellHeight, field.height);
  field.endColumn = within((edge.xmax - request.X(0)) / cellWidth, field.width);
  field.endRow = within((request.Y(0) - edge.ymin) / cellHeight, field.height);
  return S_OK;
}

void OptimalInterpolateFunction::PlaceObservations(const Observed& observed, const Request& request,
                                                   AnalysisField& field) const {
  const bool isConstant = m_observationVariance != variesByPlace;
  field.observation.assign(field.background.size(), 0);
  field.observationVariance.assign(field.background.size(), isConstant ? m_observationVariance : 0);
  field.observations.assign(field.background.size(), 0);
  const Request grown = request.Grown(analysisReach, analysisReach);
  const DimensionValue time = ObservedTime(request);
  std::vector<std::uint32_t> near;
  observed.points.Find({grown.X(0), grown.Y(field.height), grown.X(field.width), grown.Y(0)}, near);
  for (const std::uint32_t position : near) {
    const ScatteredPoint& point = observed.points.Points()[position];
    if (!observed.times.empty() && !LiesIn(observed.times[position], time)) continue;
    const BlockPlace::Cell place = BlockPlace{request.grid, grown.column, grown.row}.CellOf(point);
    if (!place.IsIn(field.width, field.height)) continue;
    const std::size_t cell =
        field.IndexOf(static_cast<std::int32_t>(place.column), static_cast<std::int32_t>(place.row));
    field.observation[cell] += point.z;
    if (!isConstant) field.observationVariance[cell] += observed.variances[position];
    ++field.observations[cell];
  }
  for (std::size_t cell = 0; cell < field.observations.size(); ++cell) {
    if (field.observations[cell] == 0) continue;
    field.observation[cell] /= field.observations[cell];
    field.observationVariance[cell] /= field.observations[cell];
  }
}

HRESULT OptimalInterpolateFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  out.Clear();
  const Observed* observed = nullptr;
  AnalysisField field;
  RETURN_IF_FAILED(m_observed.Get(observed, [&](Observed& fresh) { return ReadObservations(fresh); }));
  RETURN_IF_FAILED(ReadField(request, out, field));
  PlaceObservations(*observed, request, field);

  const bool isWhole = out.Type() < rstF32;
  const Correlations correlations = CorrelationsOf(m_correlationLength / request.grid.CellWidth());
  return ParallelRows(out.Height(), [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    Analysis analysis(field, correlations);
    std::vector<double> values(static_cast<std::size_t>(out.Width()));
    BitMask mask = out.Mask(0);
    for (std::int32_t row = firstRow; row < endRow; ++row) {
      if (IsCancelled()) return E_CANCELLED;
      const std::int64_t first = std::int64_t{row} * out.Width();
      for (std::int32_t column = 0; column < out.Width(); ++column) {
        const std::int32_t x = column + analysisReach, y = row + analysisReach;
        double value = field.background[field.IndexOf(x, y)];
        if (std::isnan(value)) continue;
        const double increment = analysis.IncrementAt(x, y);
        value = isWhole ? std::trunc(value) + std::trunc(increment) : value + increment;
        values[static_cast<std::size_t>(column)] = value;
        mask.SetValid(first + column);
      }
      StorePixels(values.data(), out, 0, first, out.Width(), Store::TruncateClamp);
    }
    return S_OK;
  });
}

constexpr FunctionClass about{
    .clsid = "51F36BF0-00C5-4A2F-980F-24EB40C61188"_guid,
    .name = u"OptimalInterpolateFunction",
    .title = u"Optimal interpolate function",
    .description = u"Calculate Optimal interpolate from a raster and feature class",
    .help = u"Corrects a raster, like a forecast, by observations at points.",
    .make = MakeFunction<OptimalInterpolateFunction>,
    .arguments = IOptimalInterpolateFunctionArguments::iid,
    .documentVersion = 7,
};

// It is no ILeafRasterFunction: its input's raw blocks lack the corrections.
const FunctionEntry<about, Args, RasterizingObject<OptimalInterpolateFunction>> entry(
    {.clsid = "D8F639CC-EBAD-482F-B978-3D780B99B031"_guid});

}  // namespace
}  // namespace tovi
