// Corrects a raster, such as a forecast, by observations at points.
#include "functions/interpolation/OptimalAnalysis.h"
#include "functions/interpolation/OptimalInterpolateFunctionArguments.h"
#include "functions/interpolation/PointSource.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "platform/toolkit/kernels/PointGridding.h"

namespace tovi {
namespace {

using Args = OptimalInterpolateFunctionArguments;

// `variances` and `times` are either empty or have one entry for each point, at the same index.
struct Observations {
  std::vector<ScatteredPoint> points;
  std::vector<double> variances;  // of each point, unless all have the same
  std::vector<double> times;      // of each point, if slices have their own observations
};

// Compared as a whole in IsInRange, where it lets even a time of NaN pass. All other ranges reject
// NaN.
constexpr DimensionValue allTimes{-std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity()};

// Returns the time range whose observations belong to a slice. For an instant, these are the times closer to it than to
// other slices; the first and the last slice extend outwards as far as inwards.
DimensionValue ObservedTimeOf(DimensionValue slice, std::vector<DimensionValue> slices) {
  // Slices that span a time, and recurring ones, already say which observations are theirs.
  if (slice.start != slice.end || RECURRING(slice.start)) return slice;
  SortValues(slices);
  const auto found = std::ranges::find(slices, slice);
  // With a single slice there is no distance to a neighbour to halve, so it gets all observations.
  if (slices.size() < 2 || found == slices.end()) return allTimes;
  // For the instants 0, 6 and 18, slice 6 gets 3 to 12. Slice 0 has no predecessor and takes the
  // distance of 6 on both sides: -3 to 3. Slice 18 likewise uses 12 twice: 12 to 24.
  const double after = found + 1 == slices.end() ? 0 : (found + 1)->start - found->start,
               before = found == slices.begin() ? after : found->start - (found - 1)->start;
  return {slice.start - before / 2, slice.start + (after > 0 ? after : before) / 2};
}

bool IsInRange(double time, DimensionValue span) {
  if (span == allTimes) return true;
  // For a recurring slice, `end` holds the number of a season, not a time.
  if (RECURRING(span.start)) return SeasonOf({time, time}, span.start) == static_cast<std::int32_t>(span.end);
  // The end is excluded, so an observation halfway between two instants counts for the later one
  // only.
  return time >= span.start && time < span.end;
}

// Adds to each pixel of a background raster a correction that follows from point observations.
// Bind opens the inputs and prepares the query, but keeps no observations. The first Read of a
// slice loads them, compares them with the background in ComputeAnalysis, and solves for the
// weights. Later blocks of the slice reuse this analysis and only evaluate it at their own pixels,
// so neighbouring blocks fit together.
class OptimalInterpolateFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  ComPtr<ITable> SourceTable() const { return m_source.features.Query<ITable>(); }

 private:
  HRESULT OpenBackgroundVariance(const Binding& binding);
  HRESULT FindVarianceField(const Binding& binding);
  void WarnOfUnusedPoints(const Binding& binding, const Grid& grid) const;
  DimensionValue ObservedTime(const Request& request) const;
  HRESULT ReadObservations(Observations& out) const;
  HRESULT ReadBackground(const Input& background, const Input& variances, const Request& request, PixelBlock& values,
                         PixelBlock& errors) const;
  HRESULT ComputeAnalysis(const Input& background, const Input& variances, DimensionValue time,
                          OptimalAnalysis& out) const;

  // The second input has no raster if the variance is one number for the whole map. ReadBackground
  // and Read test for that.
  Input m_background, m_backgroundVarianceRaster;
  PointSource m_source;
  PointQuery m_query;
  // The value variesByPlace means that there is no single number: the variance then comes from a
  // raster, or from a field of the points.
  double m_backgroundVariance = variesByPlace, m_observationVariance = variesByPlace;
  double m_correlationLength = 0;  // in map units
  // Whether slices and observations have times. The field of times is then the last one of m_query.furtherFields.
  bool m_hasTimes = false;
  // Read at the first use and shared by the analyses of all slices, which select from it by time.
  Lazy<Observations> m_observed;
  // One analysis for each pair of background slice and variance slice.
  LazyBySlice<OptimalAnalysis> m_analyses;
};

// ---- binding

HRESULT OptimalInterpolateFunction::OpenBackgroundVariance(const Binding& binding) {
  // A number in BackgroundVariance takes precedence, and the raster argument is then not even
  // looked at.
  if (m_backgroundVariance != variesByPlace) return S_OK;
  const Variant value = Args::BackgroundVarianceRaster.Value(binding);
  // The raster argument may also hold a plain number, which then serves as if it had been given as
  // BackgroundVariance.
  if (!IsConstant(value)) return binding.Open(Args::BackgroundVarianceRaster, m_backgroundVarianceRaster);
  return To(Dereference(value), m_backgroundVariance) ? S_OK
                                                      : binding.Refuse(Args::BackgroundVarianceRaster, E_INVALIDARG);
}

HRESULT OptimalInterpolateFunction::FindVarianceField(const Binding& binding) {
  if (m_observationVariance != variesByPlace || !m_source.features) return S_OK;
  std::int32_t field = -1;
  const String name = Args::ObservationVarianceField(binding);
  if (!name.empty()) RETURN_IF_FAILED(m_source.features->FindField(name.c_str(), &field));
  // An empty name ends here too, since `field` is still -1: without a constant variance, the field
  // is required.
  if (field < 0)
    return binding.Refuse(Args::ObservationVarianceField, E_INVALIDARG, NoSuchField(*m_source.features, name));
  // Replaces the whole list, so Bind must append the field of times later. ReadObservations
  // expects the variances at index 0.
  m_query.furtherFields = {field};
  return CheckNumbers(binding, *m_source.features.Query<ITable>(), {Args::ObservationVarianceField, field});
}

// Warns if no observation can be used. Outside the raster, the background's error is unknown.
void OptimalInterpolateFunction::WarnOfUnusedPoints(const Binding& binding, const Grid& grid) const {
  // Works on a copy, because m_query must keep its own reach for the reads. Bind has to set the
  // extent, the reference and the selection before this call.
  PointQuery all = m_query;
  all.reach = std::numeric_limits<double>::infinity();
  TablePoints found;
  // For other shapes nothing is read, and the empty list leads to the warning, as ReadObservations
  // does not use them either.
  if (m_source.shapes == toviGeometryPoint && Failed(m_source.Read(all, found))) return;  // each read reports the error
  const BlockPlace place{grid, /*column=*/0, /*row=*/0};
  std::erase_if(found.points, [&](const auto& point) { return !place.CellOf(point).IsIn(grid.columns, grid.rows); });
  if (found.points.empty())
    binding.Warn(u"No observation of PointFeatureClass lies on the raster, which does not change.");
}

HRESULT OptimalInterpolateFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_background));
  if (!IsReal(m_background.PixelType())) return binding.Refuse(Args::Raster, E_NOTIMPL);
  // Both constants must be known before OpenBackgroundVariance and FindVarianceField, which do
  // nothing if they are set.
  m_observationVariance = Args::ObservationVariance(binding);
  m_backgroundVariance = Args::BackgroundVariance(binding);
  RETURN_IF_FAILED(OpenBackgroundVariance(binding));
  RETURN_IF_FAILED(m_source.Open(
      binding, Args::PointFeatureClass, Args::ValueField(binding),
      {.whereClause = TermsOf(Args::SelectionFilter(binding)).whereClause, .filter = Args::SelectionFilter.name}));
  // Only after m_source.Open, since it looks the field up in the opened features.
  RETURN_IF_FAILED(FindVarianceField(binding));
  RETURN_IF_FAILED(binding.Describe(m_background,
                                    {.cells = Cells::Own, .givesFractions = true, .roundsSilently = true, .bands = 1}));

  const Grid& grid = m_background.raster->view.grid;
  m_correlationLength = Args::BackgroundCorrelationLength(binding);
  // Written this way, the condition also refuses NaN. The reach and the distances in
  // OptimalAnalysis are computed from this length.
  if (!(m_correlationLength > 0)) return binding.Refuse(Args::BackgroundCorrelationLength, E_INVALIDARG);
  m_query.extent = grid.extent;
  m_query.reference = grid.reference;
  m_query.selection = Args::SelectionFilter(binding);
  RETURN_IF_FAILED(m_source.CheckFilter(binding, Args::SelectionFilter, m_query.selection));
  WarnOfUnusedPoints(binding, grid);
  // Times matter only if both sides have them. Otherwise every slice is corrected by all
  // observations.
  m_hasTimes = m_source.timeField >= 0 && m_background.raster->Slices();
  if (!m_hasTimes) return S_OK;
  // Must stay the last field, after the variances: ReadObservations takes the times from the back
  // of the list.
  m_query.furtherFields.push_back(m_source.timeField);
  return S_OK;
}

// ---- reading

DimensionValue OptimalInterpolateFunction::ObservedTime(const Request& request) const {
  if (!m_hasTimes || !request.reader) return allTimes;
  const CubeInfo cube = m_background.raster->Slices()->cube;
  // One slice is enough, as the analysis is made for a single slice of the background.
  const std::vector<Slice> requested = MatchSlices(cube, request.reader->view.slices).Slices(/*limit=*/1);
  if (requested.empty()) return allTimes;
  const std::vector<CubeDimension>& dimensions = cube.variables[requested[0].variable].dimensions;
  // The values of a slice are indices into the values of its dimensions. The first dimension of
  // time decides; a slice without one uses all observations.
  for (std::size_t i = 0; i < requested[0].values.size(); ++i)
    if (dimensions[i].IsTime())
      return ObservedTimeOf(dimensions[i].values[requested[0].values[i]], dimensions[i].values);
  return allTimes;
}

// Multipoints and lines are not observations.
HRESULT OptimalInterpolateFunction::ReadObservations(Observations& out) const {
  TablePoints found;
  // Other shapes leave `found` empty. The analysis then has no cells, all corrections are 0, and
  // the output equals the background.
  if (m_source.shapes == toviGeometryPoint)
    if (const HRESULT result = m_source.Read(m_query, found); Failed(result))
      return ChainError(result, {}, Args::PointFeatureClass);
  // Two further fields are variances and times. A single one holds the times if m_hasTimes is set,
  // and the variances if not.
  const bool hasVariances = found.further.size() > (m_hasTimes ? 1 : 0);  // the times are a further field, too
  for (std::size_t i = 0; i < found.points.size(); ++i) {
    // A point without a variance cannot be weighted. It is skipped before any list grows, which
    // keeps the three lists in step.
    if (hasVariances && std::isnan(found.further[0][i])) continue;
    out.points.push_back(found.points[i]);
    if (hasVariances) out.variances.push_back(found.further[0][i]);
    if (m_hasTimes && !found.further.empty()) out.times.push_back(DateToTime(found.further.back()[i]));
  }
  return S_OK;
}

// Reads the background into `values`, and the standard deviations of its errors into `errors`.
HRESULT OptimalInterpolateFunction::ReadBackground(const Input& background, const Input& variances,
                                                   const Request& request, PixelBlock& values,
                                                   PixelBlock& errors) const {
  RETURN_IF_FAILED(background.Read(request, values));
  // A view of the band in `errors` itself, so the results below are written in place. The caller
  // must have created the block with 64-bit floating-point pixels.
  const std::span pixels(errors.Pixels<double>(0), static_cast<std::size_t>(errors.Count()));
  if (variances.raster) {
    RETURN_IF_FAILED(variances.Read(request, errors));
    // Pixels without a variance become NaN, and the square root below turns negative variances
    // into NaN as well. ComputeAnalysis drops observations there, and Read leaves such pixels
    // invalid.
    LoadPixelsOrNaN(errors, /*band=*/0, /*first=*/0, errors.Count(), pixels.data());
  } else {
    std::ranges::fill(pixels, m_backgroundVariance);
  }
  for (double& pixel : pixels) pixel = std::sqrt(pixel);
  return S_OK;
}

// Reads the background only around the observations, whichever block is requested.
HRESULT OptimalInterpolateFunction::ComputeAnalysis(const Input& background, const Input& variances,
                                                    DimensionValue time, OptimalAnalysis& out) const {
  constexpr std::int32_t tileSide = 256;
  const Observations* observed = nullptr;
  // The first analysis reads the points. If that fails, the error goes to the caller of Read.
  RETURN_IF_FAILED(m_observed.Get(observed, [&](Observations& newData) { return ReadObservations(newData); }));
  const Grid& grid = background.raster->view.grid;
  std::vector<ObservedCell> cells;  // at first, `difference` is the observed value, and `noise` its variance
  for (std::size_t i = 0; i < observed->points.size(); ++i) {
    if (!observed->times.empty() && !IsInRange(observed->times[i], time)) continue;
    // Starting at column 0 and row 0 makes the result a cell of the whole grid, not of a block.
    const BlockPlace::Cell place = BlockPlace{grid, /*column=*/0, /*row=*/0}.CellOf(observed->points[i]);
    if (place.IsIn(grid.columns, grid.rows))
      cells.push_back({static_cast<std::int32_t>(place.column), static_cast<std::int32_t>(place.row),
                       observed->points[i].z,
                       observed->variances.empty() ? m_observationVariance : observed->variances[i]});
  }
  const auto tileOf = [](const ObservedCell& cell) { return std::pair(cell.row / tileSide, cell.column / tileSide); };
  // Groups the observations by tile, so the background is read once per tile and not once per
  // point.
  std::ranges::stable_sort(cells, {}, tileOf);
  for (auto first = cells.begin(); first != cells.end();) {
    if (IsCancelled()) return E_CANCELLED;
    const auto end = std::find_if(first, cells.end(), [&](const auto& cell) { return tileOf(cell) != tileOf(*first); });
    const std::span part(first, end);
    // The read covers just the columns and rows between the outermost observations of the tile:
    // for columns 300 and 310, a width of 11. It never exceeds 256 by 256 pixels.
    const auto [left, right] = std::ranges::minmax(part, {}, &ObservedCell::column);
    const auto [top, bottom] = std::ranges::minmax(part, {}, &ObservedCell::row);
    const std::int32_t width = right.column - left.column + 1, height = bottom.row - top.row + 1;
    const auto values = PixelBlock::Create(width, height, 1, rstF64),
               errors = PixelBlock::Create(width, height, 1, rstF64);
    RETURN_IF_FAILED(
        ReadBackground(background, variances, {left.column, top.row, background.raster, grid}, *values, *errors));
    for (; first != end; ++first) {
      // The index in the block that was read, which starts at the leftmost column and the top row
      // of this tile's observations.
      const std::int64_t pixel = std::int64_t{first->row - top.row} * width + first->column - left.column;
      const double error = errors->Pixels<double>(0)[pixel];
      // Changes the units to standard deviations of the background. An observed 15 on a background
      // of 12 with a variance of 4 gives (15 - 12) / 2 = 1.5, and an observation variance of 1
      // becomes a noise of 1 / 4 = 0.25.
      first->difference =
          values->Mask(0).IsValid(pixel) ? (first->difference - values->Pixels<double>(0)[pixel]) / error : NAN;
      first->noise /= error * error;
    }
  }
  // Removes observations on NoData or without a usable error, including an error of 0, whose
  // quotient is infinite or NaN. The comparison also catches a noise of NaN. One such number would
  // spread to all weights through the sums of the solver.
  std::erase_if(cells, [](const ObservedCell& cell) { return !std::isfinite(cell.difference) || !(cell.noise >= 0); });
  return out.Build(std::move(cells), grid, m_correlationLength, CoversGlobe(grid.extent, grid.reference));
}

HRESULT OptimalInterpolateFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  out.Clear();
  const Input slice = m_background.SliceOf(request), variances = m_backgroundVarianceRaster.SliceOf(request);
  std::shared_ptr<const OptimalAnalysis> analysis;
  // Without a variance raster, the background slice stands in for it in the key. The times need no
  // place in the key because they follow from the slice.
  RETURN_IF_FAILED(m_analyses.Get({slice.raster, (variances.raster ? variances : slice).raster}, analysis,
                                  [&](OptimalAnalysis& newAnalysis) {
                                    return ComputeAnalysis(slice, variances, ObservedTime(request), newAnalysis);
                                  }));
  const auto background = PixelBlock::ForReading(out.Width(), out.Height(), 1, rstF64),
             errors = PixelBlock::ForReading(out.Width(), out.Height(), 1, rstF64);
  // Unlike the analysis, this reads at the resolution of the request, so background and errors
  // match the pixels of `out`.
  RETURN_IF_FAILED(ReadBackground(m_background, m_backgroundVarianceRaster, request, *background, *errors));

  // The cell centres of an overview are between those of the raster itself.
  const Grid& grid = slice.raster->view.grid;
  // Positions in cells of the full raster, counted from the centre of its first cell, hence the
  // -0.5. With cells 10 wide from x = 0, a pixel centre at 15 is at 1, and one at 10, in an
  // overview, at 0.5. Rows are counted downwards from ymax, which makes both lists ascending, as
  // FindCorrections requires.
  std::vector<double> columns, rows;
  for (std::int32_t i = 0; i < out.Width(); ++i)
    columns.push_back((request.X(i + 0.5) - grid.extent.xmin) / grid.CellWidth() - 0.5);
  for (std::int32_t i = 0; i < out.Height(); ++i)
    rows.push_back((grid.extent.ymax - request.Y(i + 0.5)) / grid.CellHeight() - 0.5);

  // Relies on the order of the pixel types: those before rstF32 are treated as whole numbers.
  const bool isWhole = out.Type() < rstF32;
  return ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    if (IsCancelled()) return E_CANCELLED;
    const std::int64_t first = std::int64_t{firstRow} * out.Width(), count = std::int64_t{endRow} * out.Width() - first;
    // Each part has its own buffer. The analysis is only read, so the parts can share it.
    std::vector<double> values;
    analysis->FindCorrections(
        columns,
        std::span(rows).subspan(static_cast<std::size_t>(firstRow), static_cast<std::size_t>(endRow - firstRow)),
        values);
    const BitMask validPixels = background->Mask(0);
    BitMask mask = out.Mask(0);
    for (std::int64_t i = 0; i < count; ++i) {
      double& value = values[static_cast<std::size_t>(i)];
      const double uncorrected = background->Pixels<double>(0)[first + i];
      // Back from standard deviations to map values. The lone observation with difference 1.5 and
      // noise 0.25 has the weight 1.5 / 1.25 = 1.2. With an error of 2, this adds 2.4 to the
      // background of 12. In a type of whole numbers, 7.6 and 2.7 become 7 + 2 = 9, not 10.
      const double increment = value * errors->Pixels<double>(0)[first + i];
      // Whole numbers are the sum of two truncated numbers, not a truncated sum.
      value = isWhole ? std::trunc(uncorrected) + std::trunc(increment) : uncorrected + increment;
      // A NaN increment means that the error of the background is unknown here, so the pixel stays
      // invalid even if the background has a value.
      if (validPixels.IsValid(first + i) && !std::isnan(increment)) mask.SetValid(first + i);
    }
    StorePixels(values.data(), out, /*band=*/0, first, count, Store::TruncateClamp);
    return S_OK;
  });
}

// ComputeAnalysis subtracts pixels from observed values, so both must have the same unit. Packed
// pixels would give meaningless differences.
constexpr FunctionClass about{
    .clsid = "51F36BF0-00C5-4A2F-980F-24EB40C61188"_guid,
    .name = u"OptimalInterpolateFunction",
    .title = u"Optimal interpolate function",
    .description = u"Calculate Optimal interpolate from a raster and feature class",
    .help = u"Optimal interpolation: corrects a forecast by observations at points.",
    .firstDocumentVersion = 7,
    .reads = Reads::UnpackedValues,  // because observations are unpacked values
};

// It is not an ILeafRasterFunction, because hosts would then read the raw blocks of its input, which lack the
// corrections.
const FunctionEntry<about, Args, RasterizingObject<OptimalInterpolateFunction>> entry(
    {.clsid = "D8F639CC-EBAD-482F-B978-3D780B99B031"_guid});

}  // namespace
}  // namespace tovi
