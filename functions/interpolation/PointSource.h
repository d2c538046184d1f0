// The observations that functions interpolate: the features of a class, or the vertices of one geometry.
#pragma once

#include "platform/toolkit/binding/Binding.h"
#include "platform/toolkit/binding/NumberColumns.h"
#include "platform/toolkit/catalogs/TablePoints.h"

namespace tovi {

struct PointSource {
  ComPtr<IFeatureClass> features;
  ComPtr<IGeometry> geometry;  // used if there are no features
  toviGeometryType shapes = toviGeometryNull;
  ComPtr<ISpatialReference> reference;
  std::int32_t valueField = -1;  // if negative, the points' heights are the values
  std::int32_t timeField = -1;   // the first date field
  String timeFieldName;

  // Rejects sources without points, and points without a value. `values` says which rows and numbers are checked.
  HRESULT Open(const Binding& binding, const ArgumentRow& points, TextView valueName, NumberColumn values);
  HRESULT FindBounds(ComPtr<IEnvelope>& out) const;
  // Rejects a filter that cannot be applied to the features.
  HRESULT CheckFilter(const Binding& binding, const char16_t* argument, IQueryFilter* filter) const;
  // Returns the points that match the query, with their values.
  HRESULT Read(PointQuery query, TablePoints& out) const;
};

}  // namespace tovi
