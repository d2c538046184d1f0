// Interpolates scattered points into a raster: by nearest neighbour, by distance, from the points in each cell, or on a
// triangulated surface.
#include <deque>
#include <numeric>
#include <thread>

#include "functions/interpolation/InterpolateIrregularDataFunctionArguments.h"
#include "functions/interpolation/PointSource.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/CatalogClauses.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/host/tables/SqlQuery.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileLock.h"
#include "platform/runtime/UsableMemory.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "platform/toolkit/binding/GeoreferenceCheck.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "platform/toolkit/catalogs/FeatureBounds.h"
#include "platform/toolkit/catalogs/TriangulatedSurface.h"
#include "platform/toolkit/chains/DatasetPaths.h"

namespace tovi {
namespace {

using Args = InterpolateIrregularDataFunctionArguments;

constexpr const char16_t* surfaceProperty = u"_TIN";  // from which hosts get the triangulated surface

// The triangulated surface, and the area to which it is clipped.
struct ClippedSurface {
  std::shared_ptr<Surface> surface;
  std::optional<GeometryClipFilter> clipFilter;
  double middleLongitude = 0;
};

constexpr double fullTurn = 360;

// On a world map, the points are repeated beyond its edges. If they leave at least half of the longitudes free, this
// keeps only one complete copy of them, because a surface through several copies would fill the gaps between them.
void KeepOneRegion(std::vector<ScatteredPoint>& points) {
  std::vector<double> longitudes = ListOf(points, &ScatteredPoint::x);
  std::ranges::sort(longitudes);
  const auto gap =
      std::ranges::adjacent_find(longitudes, [](double west, double east) { return east - west >= fullTurn / 2; });
  if (gap == longitudes.end()) return;
  const double start = gap[1];  // the first longitude east of the gap
  std::erase_if(points, [=](const ScatteredPoint& point) { return !(point.x >= start && point.x < start + fullTurn); });
}

double MiddleOf(const std::vector<ScatteredPoint>& points) {
  if (points.empty()) return 0;
  const auto [west, east] = std::ranges::minmax(points, {}, &ScatteredPoint::x);
  return (west.x + east.x) / 2;
}

// Identifies the data from which a surface is made. The arguments that do not affect the surface, such as the path
// where it is stored, are left out. Fails if the data are unknown.
HRESULT IdentifySource(const BasicFunctionArguments& arguments, String& out) {
  const ComPtr<BasicFunctionArguments> source = arguments.Copy();
  for (const char16_t* name : {Args::TempPath.name, Args::RasterInfo.name, Args::InterpolationMethod.name,
                               Args::MultidimensionalInfo.name, Args::Radius.name, c_name_Memoization})
    source->Remove(name);
  return IdentifyPixels(source->Identity(), out);
}

// Returns the path of the stored surface. Empty if a Radius is given, because a stored surface contains all points.
String SurfacePathOf(const BasicFunctionArguments& arguments) {
  return Args::Radius(arguments) > 0 ? String() : Args::TempPath(arguments);
}

struct IndexedPoints {
  PointIndex index;
  double radius = 0;  // the search radius around a pixel
};

// The points of one slice, or all points if these have no times.
struct SlicePoints {
  explicit SlicePoints(String clause) : whereClause(std::move(clause)) {}

  const String whereClause;
  Lazy<ClippedSurface> surface;
  Lazy<IndexedPoints> points;

  std::size_t Bytes() const {
    constexpr std::size_t bytesOfNode = 90, bytesOfPoint = 40;  // a node has two triangles
    const IndexedPoints* const indexed = points.IfBuilt();
    const ClippedSurface* const clipped = surface.IfBuilt();
    return (indexed ? indexed->index.Points().size() * bytesOfPoint : 0) +
           (clipped ? clipped->surface->triangles.Nodes().size() * bytesOfNode : 0);
  }
};

// The points of all slices. They are read together, because each search for the points of one slice goes through the
// whole table.
struct DatedPoints {
  std::vector<ScatteredPoint> points;
  std::vector<double> dates;
  std::vector<std::size_t> indicesByDate;

  // Returns the points whose date matches the query, in the table's order.
  std::vector<ScatteredPoint> Select(const SqlQuery& query) const {
    std::vector<std::size_t> indices;
    for (std::size_t first = 0, end = 0; first < indicesByDate.size(); first = end) {
      const double date = dates[indicesByDate[first]];
      while (end < indicesByDate.size() && dates[indicesByDate[end]] == date) ++end;
      const Variant value = Variant::Date(date);
      const VARIANT* const only = &value;
      if (query.Evaluate({&only, 1}))
        indices.insert(indices.end(), indicesByDate.begin() + static_cast<std::ptrdiff_t>(first),
                       indicesByDate.begin() + static_cast<std::ptrdiff_t>(end));
    }
    std::ranges::sort(indices);
    std::vector<ScatteredPoint> selected;
    selected.reserve(indices.size());
    for (const std::size_t i : indices) selected.push_back(points[i]);
    return selected;
  }
};

bool UsesDistances(toviInterpolationMethod method) {
  return method == toviInterpolateNearest || method == toviInterpolateInverseDistance;
}

// Away from the equator, a degree of longitude is shorter than a degree of latitude, so another point may be the
// nearest.
void WarnOfDistances(const Binding& binding, const PointQuery& query) {
  constexpr double tropics = 23.5, widestZone = 12;  // no projection preserves distances over a wider area
  const WKSEnvelope& extent = query.extent;
  if (!IsGeographic(query.reference) || extent.Width() > widestZone) return;
  if (std::abs(extent.ymin + extent.ymax) / 2 < tropics) return;
  binding.Warn(
      FormatString(u"Distances are in degrees, shorter to the east than to the north. For metres, set a RasterInfo in "
                   u"EPSG:%d.",
                   EpsgCodeOfUtmZone(extent)));
}

class InterpolateIrregularDataFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  ComPtr<ITable> SourceTable() const { return m_source.features.Query<ITable>(); }
  HRESULT GetSurface(const SlicePoints& slice, const ClippedSurface*& out) const;
  // If the raster is null, returns all points. Otherwise, returns those of the slice that the raster contains.
  std::shared_ptr<const SlicePoints> SliceOf(const Raster* raster) const;

 private:
  HRESULT OpenMask(const Binding& binding, ComPtr<IGeometry>& out) const;
  HRESULT Describe(Binding& binding, ISpatialReference* referenceOfMask);
  HRESULT ReadSource(const SlicePoints& slice, std::vector<ScatteredPoint>& out) const;
  HRESULT ReadDatedPoints(DatedPoints& out) const;
  bool ReadsAllSlicesTogether(const SqlQuery& query) const;
  HRESULT IndexPoints(const SlicePoints& slice, IndexedPoints& out) const;
  HRESULT BuildSurface(const SlicePoints& slice, Surface& out) const;
  HRESULT LoadOrBuildSurface(const SlicePoints& slice, Surface& out) const;
  double SearchDistance() const;
  double RadiusFor(const std::vector<ScatteredPoint>& points) const;

  PointSource m_source;
  PointQuery m_query;
  toviInterpolationMethod m_method = toviInterpolateLinear;
  double m_radius = 0, m_minimum = 0, m_maximum = 0;
  NumberPair m_cell;
  bool m_hasExtentOfPoints = false;  // the extent is that of the points, because none was given
  ComPtr<IGeometry> m_clipArea;      // of surfaces
  String m_surfacePath;              // path of the stored surface; empty if it is not stored
  String m_idOfPointData;

  mutable std::atomic<bool> m_hasReadSlice{false};
  mutable Lazy<DatedPoints> m_pointsOfAllSlices;
  mutable std::mutex m_mutex;
  mutable std::deque<std::shared_ptr<const SlicePoints>> m_slices;  // the most recently read ones
};

// ---- binding

HRESULT InterpolateIrregularDataFunction::Describe(Binding& binding, ISpatialReference* referenceOfMask) {
  const Variant given = Args::RasterInfo.Value(binding);
  ComPtr<IRasterInfo3> pattern;
  ComPtr<IEnvelope> extent, bounds;
  ComPtr<IPnt> cell;
  if (!IsEmpty(given)) RETURN_IF_FAILED(binding.Check(Args::RasterInfo, CopyOfRasterInfo(given, pattern)));
  if (pattern) pattern->get_Extent(&extent);
  m_hasExtentOfPoints = CoordsOf(extent).IsEmpty();
  if (m_hasExtentOfPoints) RETURN_IF_FAILED(m_source.FindBounds(bounds));
  if (!bounds) bounds = MakeEnvelope({}, m_source.reference);
  const bool isPlaced = pattern && IsValidSpatialReference(CallGetter(pattern, &IRasterInfo::get_SpatialReference));
  if (!isPlaced && !IsValidSpatialReference(m_source.reference))
    bounds = MakeEnvelope(CoordsOf(bounds), referenceOfMask);
  RETURN_IF_FAILED(binding.Check(
      Args::RasterInfo,
      binding.Describe(pattern, bounds, {.values = ResultValues::NewQuantity, .pixelType = rstF64, .bands = 1})));

  const auto slices = ObjectOf<IUnknown>(Args::MultidimensionalInfo(binding));
  if (slices) binding.info->put_MdInfo(slices);
  binding.info->put_CompressionQuality(0);  // the pattern may come from a lossy file
  binding.info->get_Extent(&extent);
  binding.info->get_CellSize(&cell);
  binding.info->get_SpatialReference(&m_query.reference);
  m_query.extent = CoordsOf(extent);
  m_cell = CoordsOf(cell);
  return m_hasExtentOfPoints && UsesSurface(m_method)
             ? CheckCells(binding, Args::RasterInfo, CoordsOf(bounds), {m_query.extent, 1, 1, m_query.reference})
             : S_OK;
}

HRESULT InterpolateIrregularDataFunction::OpenMask(const Binding& binding, ComPtr<IGeometry>& out) const {
  const Variant value = Args::MaskFC.Value(binding);
  if (IsEmpty(value)) return S_OK;
  ComPtr<ITable> table;
  toviGeometryType shapes = toviGeometryPolygon;
  HRESULT result = OpenTable(value, table);
  if (const auto areas = table.Query<IFeatureClass>(); Succeeded(result) && areas) {
    result = UniteFeatures(*areas, out);
    areas->get_ShapeType(&shapes);
  }
  if (Succeeded(result) && !out && shapes != toviGeometryPolygon)
    return binding.Refuse(Args::MaskFC, E_INVALIDARG, WhyNoAreas(value));
  return Failed(result) ? binding.Refuse(Args::MaskFC, result) : S_OK;
}

HRESULT InterpolateIrregularDataFunction::Bind(Binding& binding) {
  m_method = Args::InterpolationMethod(binding);
  const auto isMethod = [&](const Choice& choice) { return choice.value == m_method; };
  if (std::ranges::none_of(interpolationMethods, isMethod))
    return binding.Refuse(Args::InterpolationMethod, E_INTERPOLATION_METHOD);
  m_minimum = Args::MinimumZ(binding);
  m_maximum = Args::MaximumZ(binding);
  m_query.selection = Args::SelectionFilter(binding);
  m_query.whereClause = Args::Where(binding);
  const String condition = CombineQueryExpression(TermsOf(m_query.selection).whereClause, m_query.whereClause);
  RETURN_IF_FAILED(m_source.Open(binding, Args::PointFeatureClass, Args::ValueField(binding),
                                 {.whereClause = condition, .filter = Args::Where.name, .lowest = m_minimum}));
  ComPtr<IGeometry> mask;
  if (UsesSurface(m_method)) RETURN_IF_FAILED(OpenMask(binding, mask));
  RETURN_IF_FAILED(Describe(binding, ReferenceOf(mask)));
  if (mask) RETURN_IF_FAILED(binding.Check(Args::MaskFC, ProjectShape(mask, m_query.reference, m_clipArea)));
  if (UsesDistances(m_method)) WarnOfDistances(binding, m_query);
  // Finding the bounds of millions of points takes as long as reading them.
  constexpr std::int64_t mostPoints = 100000;
  ComPtr<IEnvelope> bounds;
  std::int64_t points = mostPoints + 1;  // if the source cannot count them
  if (m_source.features) m_source.features->FeatureCount(/*filter=*/nullptr, &points);
  const WKSEnvelope others =
      m_hasExtentOfPoints ? CoordsOf(CallGetter(m_clipArea, &IGeometry::get_Envelope)) : m_query.extent;
  if (!others.IsEmpty() && !IsValidSpatialReference(m_source.reference) && points <= mostPoints &&
      Succeeded(m_source.FindBounds(bounds)))
    WarnOfUnplacedShapes(binding, Args::PointFeatureClass.Value(binding), bounds,
                         {others, /*columns=*/1, /*rows=*/1, m_query.reference});

  m_radius = Args::Radius(binding);
  m_query.reach = SearchDistance();
  m_surfacePath = SurfacePathOf(binding);
  if (!m_surfacePath.empty() && Failed(IdentifySource(binding, m_idOfPointData))) m_surfacePath.clear();
  RETURN_IF_FAILED(m_source.CheckFilter(binding, Args::SelectionFilter, m_query.selection));
  RETURN_IF_FAILED(m_source.CheckFilter(binding, Args::Where, MakeQueryFilter({.whereClause = m_query.whereClause})));
  // Hosts do not cache the output if this is 0.
  if (m_radius > 0) binding.DefineKeyProperty(c_name_Memoization, Variant(std::int32_t{0}));
  else if (binding.arguments.Has(c_name_Memoization))
    binding.DefineKeyProperty(c_name_Memoization, binding.arguments.Value(c_name_Memoization));
  return S_OK;
}

// Returns how far outside the raster points still affect its pixels. Surfaces, and radii that are derived from the
// points, depend on all of them; if there are very many, only the near ones are read.
double InterpolateIrregularDataFunction::SearchDistance() const {
  constexpr std::int64_t manyPoints = 200'000;
  constexpr double spacings = 20, all = std::numeric_limits<double>::infinity();
  if (m_method == toviInterpolateCellMean || m_method == toviInterpolateCellMedian) return 0;
  if (!UsesSurface(m_method) && m_radius > 0) return m_radius;
  std::int64_t count = 0;
  ComPtr<IEnvelope> bounds;
  // Stations observe at the same places at many times, so their count does not tell how far apart they are.
  const bool areStations = !m_source.features || m_source.timeField >= 0;
  if (areStations || Failed(m_source.features->FeatureCount(/*filter=*/nullptr, &count)) || count <= manyPoints)
    return all;
  if (Failed(m_source.FindBounds(bounds)) || !bounds || Failed(bounds->Project(m_query.reference))) return all;
  const WKSEnvelope area = CoordsOf(bounds);
  return spacings * std::sqrt(area.Width() * area.Height() / static_cast<double>(count));
}

// ---- reading

HRESULT InterpolateIrregularDataFunction::ReadDatedPoints(DatedPoints& out) const {
  PointQuery query = m_query;
  query.furtherFields = {m_source.timeField};
  TablePoints found;
  if (const HRESULT result = m_source.Read(query, found); Failed(result))
    return ChainError(result, {}, Args::PointFeatureClass);
  out.points = std::move(found.points);
  out.dates = std::move(found.further[0]);
  out.indicesByDate.resize(out.points.size());
  std::iota(out.indicesByDate.begin(), out.indicesByDate.end(), std::size_t{0});
  std::erase_if(out.indicesByDate, [&](std::size_t i) {
    const double value = out.points[i].z;
    return std::isnan(out.dates[i]) || !(value >= m_minimum && value <= m_maximum);
  });
  std::ranges::sort(out.indicesByDate, {}, [&](std::size_t i) { return std::pair(out.dates[i], i); });
  return S_OK;
}

// Whether the points of all slices are read together: from the second slice on, because more are likely to follow,
// unless there are too many points.
bool InterpolateIrregularDataFunction::ReadsAllSlicesTogether(const SqlQuery& query) const {
  constexpr std::int64_t mostPoints = std::int64_t{4} << 20;
  const bool selectsByDate = query.IsValid() && query.Columns().size() == 1;
  if (!selectsByDate || !m_hasReadSlice.exchange(true)) return false;
  std::int64_t count = 0;
  return m_pointsOfAllSlices.IfBuilt() ||
         (Succeeded(m_source.features->FeatureCount(/*filter=*/nullptr, &count)) && count <= mostPoints);
}

HRESULT InterpolateIrregularDataFunction::ReadSource(const SlicePoints& slice, std::vector<ScatteredPoint>& out) const {
  SqlQuery sliceQuery(slice.whereClause);
  if (sliceQuery.Columns() == std::vector{m_source.timeFieldName}) sliceQuery.SetColumnTypes(std::array{toviFieldDate});
  if (ReadsAllSlicesTogether(sliceQuery)) {
    const DatedPoints* all = nullptr;
    RETURN_IF_FAILED(m_pointsOfAllSlices.Get(all, [&](DatedPoints& newPoints) { return ReadDatedPoints(newPoints); }));
    out = all->Select(sliceQuery);
    return S_OK;
  }
  PointQuery query = m_query;
  query.whereClause = CombineQueryExpression(query.whereClause, slice.whereClause);
  TablePoints found;
  if (const HRESULT result = m_source.Read(query, found); Failed(result))
    return ChainError(result, {}, Args::PointFeatureClass);
  std::erase_if(found.points, [&](const ScatteredPoint& p) { return !(p.z >= m_minimum && p.z <= m_maximum); });
  out = std::move(found.points);
  return S_OK;
}

HRESULT InterpolateIrregularDataFunction::IndexPoints(const SlicePoints& slice, IndexedPoints& out) const {
  std::vector<ScatteredPoint> points;
  RETURN_IF_FAILED(ReadSource(slice, points));
  out.radius = m_radius;
  const bool usesRadius = UsesDistances(m_method);
  if (usesRadius && !(m_radius > 0) && !points.empty()) out.radius = RadiusFor(points);
  // Cells do not include their right and lower edges. But if the raster's extent is that of the points, those on the
  // outermost edges are included, too.
  constexpr double inside = 1e-6;
  if (m_hasExtentOfPoints && (m_method == toviInterpolateCellMean || m_method == toviInterpolateCellMedian))
    for (ScatteredPoint& point : points) {
      point.x = std::min(point.x, m_query.extent.xmax - inside * m_cell.x);
      point.y = std::max(point.y, m_query.extent.ymin + inside * m_cell.y);
    }
  out.index = PointIndex(std::move(points));
  if (usesRadius) out.index.AverageByLocation();
  return S_OK;
}

HRESULT InterpolateIrregularDataFunction::BuildSurface(const SlicePoints& slice, Surface& out) const {
  std::vector<ScatteredPoint> points;
  RETURN_IF_FAILED(ReadSource(slice, points));
  if (CoversGlobe(m_query.extent, m_query.reference)) KeepOneRegion(points);
  out.area = m_clipArea;
  out.extent = m_query.extent;
  out.reference = m_query.reference;
  out.source = m_idOfPointData;
  return out.triangles.Build(std::move(points));
}

// The first process builds the surface and stores it, while the others wait.
HRESULT InterpolateIrregularDataFunction::LoadOrBuildSurface(const SlicePoints& slice, Surface& out) const {
  using namespace std::chrono_literals;
  constexpr auto pause = 400ms, longestWait = std::chrono::duration_cast<std::chrono::milliseconds>(1h);
  FileLock lock;
  if (const HRESULT result = MakeFolder(FolderOf(FullPath(m_surfacePath))); Failed(result))
    return ChainError(result, {}, Args::TempPath);
  for (auto waited = 0ms;; waited += pause) {
    const HRESULT result = lock.TryAcquire(m_surfacePath + u".lock");
    if (Failed(result)) return ChainError(result, {}, Args::TempPath);
    if (result == S_OK) break;
    if (IsCancelled()) return E_CANCELLED;
    if (waited >= longestWait)
      return ChainError(E_FAIL, {}, Args::TempPath, u"Another process is building the surface.");
    std::this_thread::sleep_for(pause);
  }
  if (Succeeded(LoadSurface(m_surfacePath, out)) && out.source == m_idOfPointData) {
    // A stored surface for another part of the map is neither used nor replaced: it contains points around that part,
    // which do not belong here, and other processes still use it.
    if (out.extent == m_query.extent && !NeedProjecting(out.reference, m_query.reference)) return S_OK;
    out = {};
    return BuildSurface(slice, out);
  }
  out = {};
  RETURN_IF_FAILED(BuildSurface(slice, out));
  if (out.triangles.Nodes().empty()) return S_OK;
  constexpr bool replaces = true;
  const HRESULT result = SaveSurface(out, m_surfacePath, replaces);
  return Failed(result) ? ChainError(result, {}, Args::TempPath) : S_OK;
}

HRESULT InterpolateIrregularDataFunction::GetSurface(const SlicePoints& slice, const ClippedSurface*& out) const {
  return slice.surface.Get(out, [&](ClippedSurface& newSurface) -> HRESULT {
    newSurface.surface = std::make_shared<Surface>();
    const bool isStored = !m_surfacePath.empty() && slice.whereClause.empty();
    RETURN_IF_FAILED(isStored ? LoadOrBuildSurface(slice, *newSurface.surface)
                              : BuildSurface(slice, *newSurface.surface));
    newSurface.middleLongitude = MiddleOf(newSurface.surface->triangles.Nodes());
    if (newSurface.surface->area) newSurface.clipFilter.emplace(newSurface.surface->area, toviClippingOutside);
    return S_OK;
  });
}

// If no radius is given, it is derived from the distance between the points, assuming that they are spread evenly over
// the raster, or along its longer side. If few points are on the raster, those around it are used, too.
double InterpolateIrregularDataFunction::RadiusFor(const std::vector<ScatteredPoint>& points) const {
  constexpr double spacings = 6, few = 20;
  WKSEnvelope area = m_query.extent;
  const bool goesAround = CoversGlobe(area, m_query.reference);
  const auto isInside = [&](const ScatteredPoint& point) {
    return point.x >= area.xmin && point.x <= area.xmax && point.y >= area.ymin && point.y <= area.ymax;
  };
  auto count = static_cast<double>(std::ranges::count_if(points, isInside));
  if (count <= few) {
    count = static_cast<double>(points.size());
    if (goesAround) count /= 2;  // each point is included twice
    for (const ScatteredPoint& point : points) {
      const double x = goesAround ? area.xmin : point.x;  // a world map does not become wider
      area = Union(area, {x, point.y, x, point.y});
    }
  }
  return spacings *
         std::max(std::sqrt(area.Width() * area.Height() / count), std::max(area.Width(), area.Height()) / count);
}

std::shared_ptr<const SlicePoints> InterpolateIrregularDataFunction::SliceOf(const Raster* raster) const {
  const std::size_t mostBytes = MemoryUpTo(std::size_t{512} << 20);
  constexpr std::size_t mostKept = 4096;  // functions that write multidimensional rasters read all slices for each part
  String clause;
  if (raster && m_source.timeField >= 0)
    clause = ConstructQueryExpression(raster->view.slices, /*cube=*/nullptr, /*fields=*/nullptr,
                                      {.hasVariableField = false, .timeField = m_source.timeFieldName});
  const std::lock_guard lock(m_mutex);
  for (const auto& slice : m_slices)
    if (slice->whereClause == clause) return slice;
  std::size_t bytes = 0;
  for (const auto& slice : m_slices) bytes += slice->Bytes();
  while (!m_slices.empty() && (bytes > mostBytes || m_slices.size() >= mostKept)) {
    bytes -= std::min(bytes, m_slices.front()->Bytes());
    m_slices.pop_front();
  }
  m_slices.push_back(std::make_shared<const SlicePoints>(clause));
  return m_slices.back();
}

HRESULT InterpolateIrregularDataFunction::Read(const Request& request, PixelBlock& out) const {
  const BlockPlace place{request.grid, request.column, request.row};
  const std::shared_ptr<const SlicePoints> slice = SliceOf(request.reader);
  if (UsesSurface(m_method)) {
    const ClippedSurface* clipped = nullptr;
    RETURN_IF_FAILED(GetSurface(*slice, clipped));
    ToPlane toPlane;  // converts positions to the copy of the world that contains the surface
    if (CoversGlobe(m_query.extent, m_query.reference))
      toPlane = [middle = clipped->middleLongitude](const WKSPoint& onMap) {
        return WKSPoint{onMap.x - fullTurn * std::round((onMap.x - middle) / fullTurn), onMap.y};
      };
    RETURN_IF_FAILED(GridSurface(clipped->surface->triangles, m_method, place, out, toPlane));
    return clipped->clipFilter ? clipped->clipFilter->Transform(out, {request.grid, request.column, request.row})
                               : S_OK;
  }
  const IndexedPoints* points = nullptr;
  RETURN_IF_FAILED(slice->points.Get(points, [&](IndexedPoints& newPoints) { return IndexPoints(*slice, newPoints); }));
  return GridPoints(points->index, m_method, points->radius, place, out);
}

class InterpolatingObject final : public RasterizingObject<InterpolateIrregularDataFunction, ILeafRasterFunction> {
 public:
  using RasterizingObject::RasterizingObject;

  // Deletes the stored surface, but no other files in the folder.
  HRESULT ClearCache(IUnknown* arguments) override {
    return Guard([&]() -> HRESULT {
      const auto values = (arguments ? ComPtr(arguments) : Arguments()).Query<BasicFunctionArguments>();
      if (const String path = values ? SurfacePathOf(*values) : String(); !path.empty()) DeleteSurface(path);
      return S_OK;
    });
  }

  HRESULT GetProperty(const char16_t* name, VARIANT* out) override {
    if (!out) return E_POINTER;
    if (!EqualNoCase(View(name), surfaceProperty)) return FunctionObject::GetProperty(name, out);
    VariantClear(out);
    return WhenBound([&](const InterpolateIrregularDataFunction& bound) -> HRESULT {
      const ClippedSurface* clipped = nullptr;
      const std::shared_ptr<const SlicePoints> all = bound.SliceOf(/*raster=*/nullptr);
      RETURN_IF_FAILED(bound.GetSurface(*all, clipped));
      if (clipped->surface->triangles.Nodes().empty()) return E_FAIL;
      *out = Variant(MakeSurfaceObject(clipped->surface)).Detach();
      return S_OK;
    });
  }
};

constexpr FunctionClass about{
    .clsid = "90732E22-9D80-4BCD-9B3C-D7388F40216A"_guid,
    .name = u"InterpolateIrregularDataFunction",
    .description = u"Interpolates from point clouds or irregular grids.",
    .help = u"Interpolates a raster from scattered points, like weather stations.",
    .firstDocumentVersion = 7,
};

const FunctionEntry<about, Args, InterpolatingObject> entry({.clsid = "99E2F45A-41CF-42BF-99E0-205922ED5B7D"_guid});

}  // namespace
}  // namespace tovi
