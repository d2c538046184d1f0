/*
 * Opens observations that come either as one geometry or as a feature class, and hides the
 * difference from the functions that interpolate them. Open decides which of the two is set and
 * finds the fields with values and dates. The other methods use what it stored and branch on
 * `features`, so they need an Open that succeeded.
 */
#include "functions/interpolation/PointSource.h"

#include "platform/host/geometry/PointColumns.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/catalogs/FeatureBounds.h"

namespace tovi {
HRESULT PointSource::Open(const Binding& binding, const ArgumentRow& points, TextView valueName, NumberColumn values) {
  const Variant value = binding.arguments.ValueOf(points);
  geometry = ObjectOf<IGeometry>(value);
  // A geometry has no fields to check. `shapes` stays toviGeometryNull and `timeField` stays -1,
  // by which callers can recognize this case.
  if (geometry) {
    reference = ReferenceOf(geometry);
    return S_OK;
  }
  ComPtr<ITable> table;
  ComPtr<IFields> fieldList;
  if (!IsEmpty(value)) OpenTable(value, table);
  features = table.Query<IFeatureClass>();
  // A table that opened but is no feature class gets an additional message; a value that is no
  // table gets only the error code.
  if (!features) return binding.Refuse(points.name, E_FEATURE_SOURCE, table ? NoPointColumns() : String());
  RETURN_IF_FAILED(features->get_Fields(&fieldList));
  const auto fields = fieldList.Query<Fields>();
  const std::int32_t shapeField = fields ? fields->IndexOf(toviFieldGeometry) : -1;
  if (shapeField < 0) return binding.Refuse(points.name, E_FEATURE_SOURCE);
  RETURN_IF_FAILED(features->get_ShapeType(&shapes));
  if (shapes != toviGeometryPoint && shapes != toviGeometryMultipoint && shapes != toviGeometryPolyline)
    return binding.Refuse(points.name, E_SHAPE_TYPE);
  WarnOfMissingPoints(binding, *table);

  reference = (*fields)[shapeField].reference;
  // Here -1 can mean that no name was given, so that the heights are used, or that the name was
  // not found. The branches below test `valueName` again to refuse only the second case.
  valueField = valueName.empty() ? -1 : fields->IndexOf(valueName);
  // The caller has chosen the rows to check; the field can be added only now that its index is
  // known.
  values.argument = points.name;
  values.field = valueField;
  values.failure = E_VALUE_FIELD;
  if (valueField >= 0) RETURN_IF_FAILED(CheckNumbers(binding, *table, values));
  else if (!valueName.empty()) return binding.Refuse(points.name, E_VALUE_FIELD, NoSuchField(*features, valueName));
  else if (!(*fields)[shapeField].hasZ)
    return binding.Refuse(points.name, E_VALUE_FIELD,
                          u"The points have no Z coordinates. Set ValueField to the field with the values.");
  timeField = fields->IndexOf(toviFieldDate);
  if (timeField >= 0) timeFieldName = (*fields)[timeField].name;
  return S_OK;
}

HRESULT PointSource::FindBounds(ComPtr<IEnvelope>& out) const {
  return features ? tovi::FindBounds(*features, reference, out) : geometry->get_Envelope(&out);
}

HRESULT PointSource::CheckFilter(const Binding& binding, const char16_t* argument, IQueryFilter* filter) const {
  if (!features || !filter) return S_OK;
  // The cursor is dropped unread. The trial search reports an unusable filter under the name of
  // its argument, before any points are read.
  ComPtr<IFeatureCursor> trial;
  return binding.Check(argument, features->Search(filter, /*recycling=*/VARIANT_TRUE, &trial));
}

HRESULT PointSource::Read(PointQuery query, TablePoints& out) const {
  // Replaces any value field that the caller set, so that the field checked by Open is the one
  // that is read.
  query.valueField = valueField;
  return features ? ReadPoints(features, query, out) : ReadPoints(geometry, query, out);
}

}  // namespace tovi
