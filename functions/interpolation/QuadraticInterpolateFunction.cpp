// Interpolates observations at many times into a raster with a slice for each period.
#include "functions/interpolation/PointSource.h"
#include "functions/interpolation/QuadraticFit.h"
#include "functions/interpolation/QuadraticInterpolateFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/Store.h"
#include "platform/host/rasters/SeriesBlocks.h"
#include "platform/parallel/Lazy.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "platform/toolkit/kernels/PointGridding.h"

namespace tovi {
namespace {

using Args = QuadraticInterpolateFunctionArguments;

// The two lists are parallel: a position found in the index also selects the time. Points and
// times must therefore be added together.
struct TimedPoints {
  PointIndex points;
  std::vector<double> times;
};

// Bind checks the arguments, describes the output and prepares the query, but reads no
// observations. The first Read that needs them loads them for the whole output, and later ones
// share them. Each Read then sorts the points near a row into its cells, fits every cell by itself
// and stores one series of periods per band.
class QuadraticInterpolateFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  ComPtr<ITable> SourceTable() const { return m_source.features.Query<ITable>(); }

 private:
  HRESULT Describe(Binding& binding);
  HRESULT ReadPeriods(const Binding& binding);
  HRESULT ReadObservations(TimedPoints& out) const;

  PointSource m_source;
  PointQuery m_query;
  std::vector<Period> m_periods;
  // Read is const and may run for many blocks, so the points are loaded on demand and kept. They
  // depend only on members that Bind has set.
  Lazy<TimedPoints> m_observations;
};

// ---- binding

HRESULT QuadraticInterpolateFunction::Describe(Binding& binding) {
  const Variant given = Args::RasterInfo.Value(binding);
  ComPtr<IRasterInfo3> pattern;
  ComPtr<IEnvelope> extent, bounds;
  if (!IsEmpty(given)) RETURN_IF_FAILED(binding.Check(Args::RasterInfo, CopyOfRasterInfo(given, pattern)));
  if (pattern) pattern->get_Extent(&extent);
  // An extent in the pattern takes precedence. Without a pattern, or with one that has no extent,
  // the output covers the bounds of the points.
  if (CoordsOf(extent).IsEmpty()) RETURN_IF_FAILED(m_source.FindBounds(bounds));
  RETURN_IF_FAILED(binding.Check(Args::RasterInfo,
                                 binding.Describe(pattern, bounds, {.pixelType = rstF64, .bands = quadraticBands})));

  Variant noData;
  binding.info->get_NoData(&noData);
  // Periods without samples are stored as a number, so the output needs a NoData value even if the
  // pattern has none.
  if (IsEmpty(noData)) binding.info->put_NoData(GetNoDataValue(rstF64));
  binding.info->put_CompressionQuality(0);  // the pattern may come from a lossy file
  // Extent and reference are taken from the finished description, not from the pattern, which may
  // lack them. The query thus selects points in the coordinates of the output.
  binding.info->get_Extent(&extent);
  binding.info->get_SpatialReference(&m_query.reference);
  m_query.extent = CoordsOf(extent);
  return S_OK;
}

// The periods are the values of the first variable's dimension.
HRESULT QuadraticInterpolateFunction::ReadPeriods(const Binding& binding) {
  // Periods given in MultidimensionalInfo take precedence over those in RasterInfo, which Describe
  // has already copied to the binding's info.
  ComPtr<IUnknown> described = ObjectOf<IUnknown>(Args::MultidimensionalInfo(binding));
  if (!described) binding.info->get_MdInfo(&described);
  const CubeInfo* const cube = CubeOf(described);
  // Each slice of the output stands for one period. A second dimension would make several slices
  // share a period, and without values there would be nothing to estimate.
  if (!cube || cube->variables[0].dimensions.size() != 1 || cube->variables[0].dimensions[0].values.empty())
    return binding.Refuse(Args::RasterInfo, E_INVALIDARG, u"It needs a variable with time as its only dimension.");
  for (const DimensionValue& value : cube->variables[0].dimensions[0].values)
    m_periods.push_back({value.start, value.end});
  // PeriodOf uses a binary search, which needs ascending starts. Equal starts pass this check.
  if (!std::ranges::is_sorted(m_periods, {}, &Period::start))
    return binding.Refuse(Args::RasterInfo, E_INVALIDARG, u"The periods are not in chronological order.");

  // The change is made to a copy, because the described object may be an argument that belongs to
  // the caller.
  const auto outputSlices = Make<MultidimensionalInfo>(*cube);
  outputSlices->cube.variables.resize(1, outputSlices->cube.variables[0]);  // keeps only the first one
  // Read writes all periods of a pixel next to each other, so this layout and the index computed
  // there must agree.
  outputSlices->layout = LayoutSeries;
  return binding.info->put_MdInfo(outputSlices->Identity());
}

// The order matters: Describe may ask the opened source for its bounds, and ReadPeriods may take
// the periods from the info that Describe has filled.
HRESULT QuadraticInterpolateFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(m_source.Open(
      binding, Args::PointFeatureClass, Args::ValueField(binding),
      {.whereClause = TermsOf(Args::SelectionFilter(binding)).whereClause, .filter = Args::SelectionFilter.name}));
  // A single geometry has no fields and passes this check, but ReadObservations takes no
  // observations from it.
  if (m_source.features && m_source.timeField < 0)
    return binding.Refuse(Args::PointFeatureClass, E_INVALIDARG, u"It has no date field. Write dates like 2020-01-31.");
  RETURN_IF_FAILED(Describe(binding));
  RETURN_IF_FAILED(ReadPeriods(binding));
  // The date is the first further field, so ReadObservations finds the times in further[0].
  m_query.furtherFields = {m_source.timeField};
  m_query.selection = Args::SelectionFilter(binding);
  RETURN_IF_FAILED(m_source.CheckFilter(binding, Args::SelectionFilter, m_query.selection));
  // QuadraticBand (QuadraticFit.h) explains these bands.
  binding.NameBands({u"Value", u"N_samples", u"Valid_Periods", u"Effective_Temporal_Resolution", u"RMSE"});
  // Hosts expect this property. It is empty, because the output has values, and no fitted models.
  binding.DefineKeyProperty(c_name_ChangeAnalysisParameters, Variant(MakePropertySet()));
  return S_OK;
}

// ---- reading

// Reads the points with a time (0 means none), from the first period on. Only the features of a point layer are
// observations, not the vertices of multipoints, lines or a given geometry.
HRESULT QuadraticInterpolateFunction::ReadObservations(TimedPoints& out) const {
  TablePoints found;
  // For other shapes, `found` stays empty. That is no failure: the index is empty, and no cell
  // gets enough samples.
  if (m_source.shapes == toviGeometryPoint)
    if (const HRESULT result = m_source.Read(m_query, found); Failed(result))
      return ChainError(result, {}, Args::PointFeatureClass);
  std::vector<ScatteredPoint> points;
  for (std::size_t i = 0; i < found.points.size(); ++i) {
    const double time = found.further[0][i];
    // The negated comparison also drops times that are NaN. Times after the last period pass; they
    // take part in the fit and count for the last period.
    if (time == 0 || !(time >= m_periods[0].start)) continue;
    points.push_back(found.points[i]);
    out.times.push_back(time);
  }
  out.points = PointIndex(std::move(points));
  return S_OK;
}

HRESULT QuadraticInterpolateFunction::Read(const Request& request, PixelBlock& out) const {
  const auto periods = static_cast<std::int32_t>(m_periods.size());
  // Each pixel needs room for exactly one number per period, because the loop below writes the
  // series without further checks.
  if (!IsReal(out.Type()) || out.SeriesLength() != periods) return E_NOTIMPL;
  // Cells with too few samples are skipped below, so their pixels keep the state that is set here.
  out.Clear();
  const TimedPoints* observed = nullptr;
  RETURN_IF_FAILED(m_observations.Get(observed, [&](TimedPoints& newPoints) { return ReadObservations(newPoints); }));
  if (!request.reader) return E_INVALIDARG;
  const double noData = ValueOfMissingSlice(request.reader->view, out.Type(), /*band=*/0);

  return ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    std::vector<std::uint32_t> nearby;
    std::vector<double> numbers;
    for (std::int32_t row = firstRow; row < endRow; ++row) {
      if (IsCancelled()) return E_CANCELLED;
      // The lists start empty for each row; samples left from the row before would be mixed into
      // the wrong cells.
      std::vector<std::vector<CellSample>> cells(static_cast<std::size_t>(out.Width()));
      // The place begins at the current row, so CellOf gives 0 for the points in it, and a height
      // of 1 selects them. For a request at row 100, the block's row 3 begins at grid row 103.
      const BlockPlace place{request.grid, request.column, request.row + row};
      // The row itself lies between row and row + 1, so the search takes in one more row and one
      // more column on each side.
      observed->points.Find({request.X(-1), request.Y(row + 2), request.X(out.Width() + 1), request.Y(row - 1)},
                            nearby);  // with some of the surroundings; CellOf selects the points in the row
      for (const std::uint32_t position : nearby) {
        const ScatteredPoint& point = observed->points.Points()[position];
        const BlockPlace::Cell cell = place.CellOf(point);
        if (cell.IsIn(out.Width(), /*height=*/1))
          cells[static_cast<std::size_t>(cell.column)].push_back({point.z, observed->times[position], cell.x, cell.y});
      }
      for (std::int32_t column = 0; column < out.Width(); ++column) {
        if (!FitPeriods(cells[static_cast<std::size_t>(column)], m_periods, noData, numbers)) continue;
        // The row is widened before the multiplication, so that the product cannot overflow 32
        // bits in a large block.
        const std::int64_t pixel = std::int64_t{row} * out.Width() + column;
        // The block may have fewer bands than the fit has numbers, or more; further bands stay as
        // Clear left them.
        for (std::int32_t band = 0; band < std::min(out.Bands(), std::int32_t{quadraticBands}); ++band) {
          // The mask has one bit for the whole series, not one per period. A period without
          // samples can therefore be recognized only by the NoData number in its place.
          out.Mask(band).SetValid(pixel);
          VisitPixelType(out.Type(), [&]<class T>(T) {
            // FitPeriods orders its numbers by period, the block by band. With 12 periods, the
            // series of pixel 5 begins at 60, and its entry for period 2 in band 4 comes from
            // numbers[2 * 5 + 4], the number at 14.
            T* const series = out.Pixels<T>(band) + pixel * periods;
            for (std::int32_t i = 0; i < periods; ++i)
              series[i] =
                  StoreValue<T>(numbers[static_cast<std::size_t>(i * quadraticBands + band)], Store::TruncateWrap);
          });
        }
      }
    }
    return S_OK;
  });
}

using QuadraticObject = RasterizingObject<QuadraticInterpolateFunction, ILeafRasterFunction>;

constexpr FunctionClass about{
    .clsid = "0C728EAE-7691-426F-81AF-4E8C45C7554D"_guid,
    .name = u"QuadraticInterpolateFunction",
    .title = u"Interpolate From Spatiotemporal Points Function",
    .description = u"Interpolate Muldim raster From Spatiotemporal Points",
    .help = u"Interpolates dated observations at points to a series of rasters.",
    .firstDocumentVersion = 7,
};

const FunctionEntry<about, Args, QuadraticObject> entry({.clsid = "3E354053-4B5B-4ED0-8D9C-6A0C0747ACFC"_guid});

}  // namespace
}  // namespace tovi
