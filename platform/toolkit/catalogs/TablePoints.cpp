/*
 * Collects scattered points, from the features of a class or the vertices of one geometry, and
 * brings them into the spatial reference and extent of a query. Both ReadPoints overloads first
 * gather points in the source's reference. ProjectAndSelect then projects them, shifts them by
 * full turns where needed, and removes the rest in place. For features, a filter made from the
 * extent reduces what is read, but it is only a rough selection. The lists in `further` must stay
 * parallel to `points`: the same index means the same point.
 */
#include "platform/toolkit/catalogs/TablePoints.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/Numbers.h"
#include "platform/parallel/Threads.h"
#include "platform/query/WhereClause.h"

namespace tovi {

constexpr double missingNumber = std::numeric_limits<double>::quiet_NaN(),
                 infinity = std::numeric_limits<double>::infinity();

static double HeightOf(const OGRPoint& point) { return point.Is3D() ? point.getZ() : missingNumber; }

// Rings and members of collections are visited by recursion, so nested collections work too.
// Curved types, such as circular strings, match no branch and yield no vertices.
template <class Visit>
static void ForEachVertex(const OGRGeometry& shape, const Visit& visit) {
  const OGRwkbGeometryType type = wkbFlatten(shape.getGeometryType());
  if (type == wkbPoint) {
    const OGRPoint& point = *shape.toPoint();
    if (!point.IsEmpty()) visit(point.getX(), point.getY(), HeightOf(point));
  } else if (type == wkbLineString || type == wkbLinearRing) {
    for (const OGRPoint& point : *shape.toSimpleCurve()) visit(point.getX(), point.getY(), HeightOf(point));
  } else if (type == wkbPolygon) {
    for (const OGRLinearRing* ring : *shape.toPolygon()) ForEachVertex(*ring, visit);
  } else if (OGR_GT_IsSubClassOf(type, wkbGeometryCollection)) {
    for (const OGRGeometry* part : *shape.toGeometryCollection()) ForEachVertex(*part, visit);
  }
}

template <class Visit>
static void ForEachVertex(IGeometry* shape, const Visit& visit) {
  if (const auto point = Query<IMapPoint>(shape)) {
    visit(CallGetter(point, &IMapPoint::get_X), CallGetter(point, &IMapPoint::get_Y),
          CallGetter(point, &IMapPoint::get_Z));
  } else if (const std::shared_ptr<const OGRGeometry> vertices = OgrGeometry(shape)) {
    ForEachVertex(*vertices, visit);
  }
}

// A date counts as its serial number. What NumberIn can't read becomes NaN, which ReadPoints
// treats as a missing value.
static double NumberOf(const Variant& value) {
  return value.vt == VT_DATE ? value.date : NumberIn(value).value_or(missingNumber);
}

constexpr double fullTurn = 360;

// For an extent from -180 to 180, a point at 170 is repeated at -190, just beyond the left edge,
// and one at -170 at 190. The copies follow all originals, in the same order, and the further
// numbers are duplicated likewise.
static void RepeatBeyondEdges(const WKSEnvelope& extent, TablePoints& found) {
  const double middle = (extent.xmin + extent.xmax) / 2;
  // Taken before the loop, because the list grows inside it.
  const std::size_t count = found.points.size();
  for (std::size_t i = 0; i < count; ++i) {
    ScatteredPoint point = found.points[i];
    point.x += point.x < middle ? fullTurn : -fullTurn;
    found.points.push_back(point);
  }
  for (std::vector<double>& numbers : found.further) {
    numbers.resize(2 * count);
    std::copy_n(numbers.begin(), count, numbers.begin() + static_cast<std::ptrdiff_t>(count));
  }
}

// Returns the extent of a query, extended by its reach, but not beyond one turn around the globe.
static WKSEnvelope Surroundings(const PointQuery& query) {
  WKSEnvelope around = query.extent;
  if (around.IsEmpty()) return around;
  const bool isGeographic = IsGeographic(query.reference);
  // The limit is half a turn on either side of the middle, or the extent itself if that is wider.
  // For 0 to 350 with a reach of 20, the middle is 175 and the result is -5 to 355, not -20 to
  // 370.
  const double middle = (around.xmin + around.xmax) / 2, half = std::max(around.Width(), fullTurn) / 2;
  around.xmin = std::max(around.xmin - query.reach, isGeographic ? middle - half : -infinity);
  around.xmax = std::min(around.xmax + query.reach, isGeographic ? middle + half : infinity);
  around.ymin -= query.reach;
  around.ymax += query.reach;
  return around;
}

// Projects the points to the query's spatial reference, and removes those outside its reach.
static HRESULT ProjectAndSelect(const PointQuery& query, ISpatialReference* from, TablePoints& found) {
  if (NeedProjecting(from, query.reference)) {
    std::vector<WKSPoint> places;
    places.reserve(found.points.size());
    for (const ScatteredPoint& point : found.points) places.push_back({point.x, point.y});
    RETURN_IF_FAILED(Project(places, from, query.reference));
    for (std::size_t i = 0; i < places.size(); ++i) {
      found.points[i].x = places[i].x;
      found.points[i].y = places[i].y;
    }
  }
  const WKSEnvelope &box = query.extent, around = Surroundings(query);
  std::size_t kept = 0;
  for (std::size_t i = 0; i < found.points.size(); ++i) {
    ScatteredPoint point = found.points[i];
    // Tested separately, because without an extent the tests below are skipped and would let NaN
    // through.
    if (std::isnan(point.x) || std::isnan(point.y)) continue;
    if (!box.IsEmpty() && !(point.y >= around.ymin && point.y <= around.ymax)) continue;
    if (!box.IsEmpty() && !(point.x >= box.xmin && point.x <= box.xmax)) {
      // A full turn that brings the point into the extent itself is preferred. With an extent from
      // 170 to 190, a point at -175 moves to 185. Otherwise the point stays where it is if it is
      // within reach, and only then is a turn into the surroundings tried.
      std::vector<double> shifts = FullTurnShiftsOnto(box, query.reference, point.x, point.x);
      if (shifts.empty() && point.x >= around.xmin && point.x <= around.xmax) shifts = {0};
      if (shifts.empty() && around.Width() < infinity)
        shifts = FullTurnShiftsOnto(around, query.reference, point.x, point.x);
      if (shifts.empty()) continue;
      point.x += shifts.front();
    }
    // `kept` never exceeds `i`, so moving entries forward overwrites none that are still to be
    // read.
    found.points[kept] = point;
    for (std::vector<double>& numbers : found.further) numbers[kept] = numbers[i];
    ++kept;
  }
  found.points.resize(kept);
  for (std::vector<double>& numbers : found.further) numbers.resize(kept);
  // This must follow the selection, which would remove or shift back the copies beyond the edges.
  if (CoversGlobe(box, query.reference)) RepeatBeyondEdges(box, found);
  return S_OK;
}

// If the selection has its own geometry, the query's extent is only applied to the results.
static ComPtr<IQueryFilter> FilterOf(const PointQuery& query, ISpatialReference* ofTable) {
  QueryFilter::Terms terms = TermsOf(query.selection);
  terms.whereClause = CombineQueryExpression(terms.whereClause, query.whereClause);
  // Shapes must arrive in the table's own reference, because ProjectAndSelect projects them from
  // it.
  terms.outputReference = nullptr;
  if (!terms.geometry && !query.extent.IsEmpty() && query.reach < infinity) {
    // If the area can't be projected, this is null and the features are read without a spatial
    // condition. ProjectAndSelect still applies the extent.
    terms.geometry = SearchArea(Surroundings(query), query.reference, ofTable);
    terms.relation = toviEnvelopesIntersect;
  }
  return MakeQueryFilter(std::move(terms));
}

bool CoversGlobe(const WKSEnvelope& extent, ISpatialReference* reference) {
  constexpr double tolerance = 1e-6;
  return std::fabs(extent.Width() - fullTurn) < tolerance && IsGeographic(reference);
}

ComPtr<IGeometry> SearchArea(const WKSEnvelope& extent, ISpatialReference* reference, ISpatialReference* ofTable) {
  const ComPtr<IEnvelope> area = MakeEnvelope(extent, reference);
  if (NeedProjecting(reference, ofTable)) {
    constexpr double growth = 1.02;  // projected sides may bulge between the points that are transformed
    if (Failed(area->Project(ofTable))) return nullptr;
    area->Expand(growth, growth, /*asRatio=*/VARIANT_TRUE);
  }
  return area;
}

HRESULT ReadPoints(IFeatureClass* features, const PointQuery& query, TablePoints& out) {
  constexpr std::int64_t featuresBetweenChecks = 1000;
  out = {};
  out.further.resize(query.furtherFields.size());
  ComPtr<IFields> fields;
  BString shapeName;
  std::int32_t shapeField = -1;
  Field shapes;
  RETURN_IF_FAILED(features->get_Fields(&fields));
  RETURN_IF_FAILED(features->get_ShapeFieldName(&shapeName));
  RETURN_IF_FAILED(fields->FindField(shapeName.Get(), &shapeField));
  RETURN_IF_FAILED(fields->get_Field(shapeField, &shapes));

  std::int64_t featureCount = 0, visited = 0;
  // Only a hint for the capacity: it counts all features instead of the selected ones, and a
  // failure merely omits the reservation.
  if (Succeeded(features->FeatureCount(/*filter=*/nullptr, &featureCount)))
    out.points.reserve(static_cast<std::size_t>(featureCount));
  std::vector<double> further(query.furtherFields.size());
  const auto visit = [&](IFeatureRow& feature) -> HRESULT {
    ComPtr<IGeometry> shape;
    if (visited++ % featuresBetweenChecks == 0 && IsCancelled()) return E_CANCELLED;
    RETURN_IF_FAILED(feature.get_Shape(&shape));
    // A feature without a shape is skipped and doesn't end the reading.
    if (!shape) return S_OK;
    Variant value;
    if (query.valueField >= 0) RETURN_IF_FAILED(feature.get_Value(query.valueField, &value));
    for (std::size_t i = 0; i < further.size(); ++i) {
      Variant number;
      RETURN_IF_FAILED(feature.get_Value(query.furtherFields[i], &number));
      further[i] = NumberOf(number);
    }
    const double fieldValue = NumberOf(value);
    // All vertices of a feature share its field values. If heights are the values, each vertex has
    // its own.
    ForEachVertex(shape, [&](double x, double y, double z) {
      const double pointValue = query.valueField < 0 ? z : fieldValue;
      // Returning before both additions keeps `points` and `further` parallel.
      if (std::isnan(pointValue)) return;
      out.points.push_back({x, y, pointValue});
      for (std::size_t i = 0; i < further.size(); ++i) out.further[i].push_back(further[i]);
    });
    return S_OK;
  };
  RETURN_IF_FAILED(ForEachFeature(*features, FilterOf(query, shapes.reference), visit));
  return ProjectAndSelect(query, shapes.reference, out);
}

HRESULT ReadPoints(IGeometry* geometry, const PointQuery& query, TablePoints& out) {
  out = {};
  toviGeometryType type = toviGeometryNull;
  if (!geometry) return E_INVALIDARG;
  RETURN_IF_FAILED(geometry->get_GeometryType(&type));
  // `out` has already been cleared, so the caller gets an empty result along with S_FALSE.
  if (type == toviGeometryPoint || type == toviGeometryEnvelope) return S_FALSE;
  ForEachVertex(geometry, [&](double x, double y, double z) {
    if (!std::isnan(z)) out.points.push_back({x, y, z});
  });
  // A geometry has no fields, so `further` stays empty here even if the query names some.
  return ProjectAndSelect(query, ReferenceOf(geometry), out);
}

}  // namespace tovi
