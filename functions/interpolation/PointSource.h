// The observations that functions interpolate: the features of a class, or the vertices of one geometry.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/binding/NumberColumns.h"
#include "platform/pelmora/catalogs/TablePoints.h"

namespace tovi {

struct PointSource {
  ComPtr<IFeatureClass> features;
  ComPtr<IGeometry> geometry;  // when there are no features
  toviGeometryType shapes = toviGeometryNull;
  ComPtr<ISpatialReference> reference;
  std::int32_t valueField = -1;  // none: the points' heights count
  std::int32_t timeField = -1;   // the first one of dates
  String timeName;

  // Refuses what holds no points, and points without a value. `values` says which of these count.
  HRESULT Open(const Binding& binding, const ArgumentRow& points, TextView valueName, NumberColumn values);
  HRESULT FindBounds(ComPtr<IEnvelope>& out) const;
  // Refuses a filter with which the features cannot be searched.
  HRESULT CheckFilter(const Binding& binding, const char16_t* argument, IQueryFilter* filter) const;
  // The points that the query selects, with their values.
  HRESULT Read(PointQuery query, TablePoints& out) const;
};

}  // namespace tovi
