// A raster out of scattered points: by the nearest point, by distance, by the points in each cell, or on a surface of
// triangles.
#include "functions/interpolation/InterpolateIrregularDataFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/pelmora/catalogs/FeatureBounds.h"
#include "platform/pelmora/function/FunctionInterfaces.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/RasterInfoValues.h"
#include "platform/pelmora/function/RasterizingFunction.h"
#include "platform/pelmora/parallel/Lazy.h"
#include "platform/pelmora/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Args = InterpolateIrregularDataFunctionArguments;

class InterpolateIrregularDataFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  ComPtr<ITable> SourceTable() const { return m_source.features.Query<ITable>(); }

 private:
  HRESULT Describe(Binding& binding);
  HRESULT OpenMask(const Binding& binding);
  HRESULT ReadSource(std::vector<ScatteredPoint>& out) const;
  HRESULT ChooseRadius(double& out) const;

  PointSource m_source;
  PointQuery m_query;
  toviInterpolationMethod m_method = toviInterpolateLinear;
  double m_radius = 0, m_minimum = 0, m_maximum = 0;
  PointPair m_cell;
  std::optional<GeometryClipFilter> m_mask;

  Lazy<Triangulation> m_surface;
  Lazy<PointIndex> m_points;
  Lazy<double> m_chosenRadius;
};

// ---- binding

HRESULT InterpolateIrregularDataFunction::Describe(Binding& binding) {
  const Variant given = Args::RasterInfo.Value(binding.arguments);
  ComPtr<IRasterInfo3> like;
  ComPtr<IEnvelope> extent, bounds;
  ComPtr<IPnt> cell;
  if (!IsEmpty(given))
    if (const HRESULT result = CopyOfRasterInfo(given, like); Failed(result))
      return binding.Refuse(Args::RasterInfo, result);
  if (like) like->get_Extent(&extent);
  if (CoordsOf(extent).IsEmpty()) RETURN_IF_FAILED(m_source.FindBounds(bounds));
  if (!bounds) bounds = MakeEnvelope({}, m_source.reference);
  if (const HRESULT result = binding.Describe(like, bounds, {.pixelType = rstF64, .bands = 1, .newValues = true});
      Failed(result))
    return binding.Refuse(Args::RasterInfo, result);

  binding.info->put_CompressionQuality(0);
  binding.info->get_Extent(&extent);
  binding.info->get_CellSize(&cell);
  binding.info->get_SpatialReference(&m_query.reference);
  m_query.extent = CoordsOf(extent);
  m_cell = CoordsOf(cell);
  return S_OK;
}

HRESULT InterpolateIrregularDataFunction::OpenMask(const Binding& binding) {
  const Variant value = Args::MaskFC.Value(binding.arguments);
  if (IsEmpty(value)) return S_OK;
  ComPtr<ITable> table;
  ComPtr<IGeometry> area;
  HRESULT result = OpenTable(value, table);
  if (const auto areas = table.Query<IFeatureClass>(); Succeeded(result) && areas) result = UniteFeatures(*areas, area);
  if (Failed(result)) return binding.Refuse(Args::MaskFC, result);
  if (area) m_mask.emplace(area, toviClippingOutside);
  return S_OK;
}

HRESULT InterpolateIrregularDataFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  m_method = Args::InterpolationMethod(arguments);
  const auto isMethod = [&](const Choice& choice) { return choice.value == m_method; };
  if (std::ranges::none_of(interpolationMethods, isMethod))
    return binding.Refuse(Args::InterpolationMethod, E_INTERPOLATION_METHOD);
  RETURN_IF_FAILED(m_source.Open(binding, Args::PointFeatureClass, Args::ValueField(arguments)));
  RETURN_IF_FAILED(Describe(binding));
  RETURN_IF_FAILED(OpenMask(binding));

  m_radius = Args::Radius(arguments);
  m_minimum = Args::MinimumZ(arguments);
  m_maximum = Args::MaximumZ(arguments);
  m_query.selection = Args::SelectionFilter(arguments);
  m_query.whereClause = Args::Where(arguments);
  if (m_radius > 0) binding.DefineKeyProperty(c_name_Memoization, Variant(std::int32_t{0}));
  else if (arguments.Has(c_name_Memoization))
    binding.DefineKeyProperty(c_name_Memoization, arguments.Value(c_name_Memoization));
  return S_OK;
}

// ---- reading

HRESULT InterpolateIrregularDataFunction::ReadSource(std::vector<ScatteredPoint>& out) const {
  TablePoints found;
  if (const HRESULT result = m_source.Read(m_query, found); Failed(result))
    return ChainError(result, {}, Args::PointFeatureClass);
  std::erase_if(found.points, [&](const ScatteredPoint& p) { return !(p.z >= m_minimum && p.z <= m_maximum); });
  out = std::move(found.points);
  return S_OK;
}

// Without a given radius it follows from how many points lie around the raster. Few points tell nothing: then only the
// nearest cells are reached.
HRESULT InterpolateIrregularDataFunction::ChooseRadius(double& out) const {
  constexpr int attempts = 4;
  constexpr double growth = 1.2, spacings = 5;
  constexpr std::int64_t tooFew = 20;
  const double cell = std::max(m_cell.x, m_cell.y);
  out = m_method == toviInterpolateNearest ? cell : 2 * cell;
  if (m_source.shapes != toviGeometryPoint) return S_OK;
  const ComPtr<IEnvelope> window = MakeEnvelope(m_query.extent, m_query.reference);
  for (int i = 0; i < attempts; ++i) {
    std::int64_t count = 0;
    if (IsCancelled()) return E_CANCELLED;
    window->Expand(growth, growth, VARIANT_TRUE);
    const auto filter = MakeQueryFilter({.whereClause = m_query.whereClause,
                                         .geometry = window.Query<IGeometry>(),
                                         .relation = toviEnvelopesIntersect});
    RETURN_IF_FAILED(m_source.features->FeatureCount(filter, &count));
    if (count <= tooFew) continue;
    const WKSEnvelope box = CoordsOf(window);
    out = spacings * std::sqrt(box.Width() * box.Height() / static_cast<double>(count));
    return S_OK;
  }
  return S_OK;
}

HRESULT InterpolateIrregularDataFunction::Read(const Request& request, PixelBlock& out) const {
  const BlockPlace place{request.grid, request.column, request.row};
  if (UsesSurface(m_method)) {
    const Triangulation* surface = nullptr;
    RETURN_IF_FAILED(m_surface.Get(surface, [&](Triangulation& fresh) -> HRESULT {
      std::vector<ScatteredPoint> points;
      RETURN_IF_FAILED(ReadSource(points));
      return fresh.Build(std::move(points));
    }));
    RETURN_IF_FAILED(GridSurface(*surface, m_method, place, out));
    return m_mask ? m_mask->Transform(out, {request.grid, request.column, request.row}) : S_OK;
  }
  const PointIndex* points = nullptr;
  const double* radius = &m_radius;
  RETURN_IF_FAILED(m_points.Get(points, [&](PointIndex& fresh) -> HRESULT {
    std::vector<ScatteredPoint> found;
    RETURN_IF_FAILED(ReadSource(found));
    fresh = PointIndex(std::move(found));
    return S_OK;
  }));
  if (!(m_radius > 0)) RETURN_IF_FAILED(m_chosenRadius.Get(radius, [&](double& fresh) { return ChooseRadius(fresh); }));
  return GridPoints(*points, m_method, *radius, place, out);
}

class InterpolatingObject final
    : public FunctionObject<InterpolateIrregularDataFunction, ILeafRasterFunction, IRasterizingRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT get_SourceTable(ITable** out) override {
    return WhenBound([&](const InterpolateIrregularDataFunction& bound) { return HandOut(bound.SourceTable(), out); });
  }
};

constexpr FunctionClass about{
    .clsid = "90732E22-9D80-4BCD-9B3C-D7388F40216A"_guid,
    .name = u"InterpolateIrregularDataFunction",
    .title = u"Interpolate Irregular Data Function",
    .description = u"Interpolates from point clouds or irregular grids.",
    .make = MakeFunction<InterpolateIrregularDataFunction>,
    .arguments = IInterpolateIrregularDataFunctionArguments2::iid,
    .documentVersion = 7,
};

const ObjectMapEntry entry(FunctionRow<about, InterpolatingObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "99E2F45A-41CF-42BF-99E0-205922ED5B7D"_guid,
                                                              .documentVersion = 7}));

}  // namespace
}  // namespace tovi
