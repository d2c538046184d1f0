/*
 * Turns the coordinate columns of a table into a field of points. AddFieldTo has to come first: it
 * finds the columns by the names of the fields and settles the spatial reference, and PutPoint
 * uses both for each row. If there are no such columns, PutPoint leaves the rows as they are.
 */
#include "platform/host/tables/PointFields.h"

#include <cpl_string.h>
#include <ogr_spatialref.h>

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {

ComPtr<ISpatialReference> ReferenceBeside(const std::string& file) {
  const std::string projectionFile = CPLResetExtension(file.c_str(), "prj");
  VSIStatBufL state;
  if (VSIStatL(projectionFile.c_str(), &state) != 0) return nullptr;
  CPLStringList lines(CSLLoad(projectionFile.c_str()), /*bTakeOwnership=*/TRUE);
  // gdalsrsinfo begins its output with an empty line.
  if (lines.size() > 0 && !*lines[0]) lines = CSLRemoveStrings(lines.StealList(), 0, 1, nullptr);
  OGRSpatialReference reference;
  // Keeps x or longitude before y or latitude, the order in which PutPoint passes the coordinates.
  reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
  const bool isKnown = lines.size() > 0 && reference.importFromESRI(lines.List()) == OGRERR_NONE;
  return isKnown ? MakeSpatialReference(&reference) : nullptr;
}

void PointFields::AddFieldTo(Fields& fields, const std::string& file) {
  m_columns = FindPointColumns(ListOf(fields.List(), &Field::name));
  if (!m_columns) return;
  m_reference = ReferenceBeside(file);
  if (!m_reference && m_columns->areDegrees) m_reference = SpatialReferenceOfCode(4326);
  fields.DefineShape(toviGeometryPoint, m_reference, m_columns->z >= 0);
}

// The row must already have a place for the point at its end, because the last value is
// overwritten.
void PointFields::PutPoint(RowValues& values) const {
  if (!m_columns) return;
  const auto numberAt = [&](int field) {
    return field < 0 ? std::nullopt : NumberIn(values[static_cast<std::size_t>(field)]);
  };
  const std::optional<double> x = numberAt(m_columns->x), y = numberAt(m_columns->y);
  // Without x or y the last value stays as it was, whereas a missing z still gives a point, with
  // noCoordinate as its height.
  if (!x || !y) return;
  const ComPtr<IMapPoint> point = MakePoint(*x, *y, m_reference);
  if (m_columns->z >= 0) point->put_Z(numberAt(m_columns->z).value_or(noCoordinate));
  values.back() = point;
}

}  // namespace tovi
