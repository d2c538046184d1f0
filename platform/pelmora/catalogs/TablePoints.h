// The points of a table inside an extent, with the numbers that belong to them.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/Table.h"
#include "platform/pelmora/kernels/Triangulation.h"

namespace tovi {

struct PointQuery {
  WKSEnvelope extent = {};                   // its edges belong to it; an empty one has room for all points
  double reach = 0;                          // points count that lie so far beyond the extent; infinity: all of them
  ComPtr<ISpatialReference> reference = {};  // of the extent, and of the points that are found; null: the table's
  ComPtr<IQueryFilter> selection = {};       // holds besides the rest
  String whereClause = {};                   // the same
  std::int32_t valueField = -1;              // its numbers count; none: the points' heights
  std::vector<std::int32_t> furtherFields = {};
};

// Whether the extent goes once around the world, so that its left edge is its right one.
bool GoesAround(const WKSEnvelope& extent, ISpatialReference* reference);

// Points come in the order of their features, and the vertices of a multipoint or a line in theirs. A point without a
// value or a place is left out. Where the extent goes around the world, all points follow once more, a full turn away,
// so that those near one edge are also found beyond the other.
struct TablePoints {
  std::vector<ScatteredPoint> points;        // z is the value
  std::vector<std::vector<double>> further;  // for each further field, a number for each point; NaN where there is none
};
// A field of texts holds numbers where they can be read as such, beside words like "NA" for what is missing.
HRESULT ReadPoints(IFeatureClass* features, const PointQuery& query, TablePoints& out);
// The vertices of one geometry. A lone point is none.
HRESULT ReadPoints(IGeometry* geometry, const PointQuery& query, TablePoints& out);

// Where a table has the features that may lie in an extent; null when that cannot be told.
ComPtr<IGeometry> SearchArea(const WKSEnvelope& extent, ISpatialReference* reference, ISpatialReference* ofTable);

}  // namespace tovi
