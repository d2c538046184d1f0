// Reads the points of a table inside an extent, with their values.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/Table.h"
#include "platform/toolkit/kernels/Triangulation.h"

namespace tovi {

struct PointQuery {
  WKSEnvelope extent = {};  // includes its edges; if it is empty, all points are found
  double reach = 0;         // distance outside the extent up to which points are found; infinity for all
  ComPtr<ISpatialReference> reference = {};  // of the extent and the results; null for the table's
  ComPtr<IQueryFilter> selection = {};       // selects among the features of the table
  String whereClause = {};                   // a further condition; both must be true
  std::int32_t valueField = -1;              // if negative, the points' heights are the values
  std::vector<std::int32_t> furtherFields = {};
};

// Whether the extent covers the whole world, so that its left and right edges coincide.
bool CoversGlobe(const WKSEnvelope& extent, ISpatialReference* reference);

// Points are in the order of their features, and the vertices of a multipoint or a line in their order. Points without
// a value or valid coordinates are skipped. If the extent covers the whole world, all points are repeated with a shift
// of a full turn, so that those near one edge are also found beyond the other.
struct TablePoints {
  std::vector<ScatteredPoint> points;        // z is the value, see PointQuery::valueField
  std::vector<std::vector<double>> further;  // one list for each of furtherFields, with a number for each point, or NaN
};
// Text fields may contain numbers, along with words like "NA" for missing values.
HRESULT ReadPoints(IFeatureClass* features, const PointQuery& query, TablePoints& out);
// Reads the vertices of a geometry that have heights. S_FALSE for a single point or an envelope, which is not read.
HRESULT ReadPoints(IGeometry* geometry, const PointQuery& query, TablePoints& out);

// Projects the extent to the spatial reference of a table, and enlarges it, so that it contains all features that may
// intersect the extent. Null if that fails.
ComPtr<IGeometry> SearchArea(const WKSEnvelope& extent, ISpatialReference* reference, ISpatialReference* ofTable);

}  // namespace tovi
