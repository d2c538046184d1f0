// Makes points from the coordinates in a table without shapes.
#pragma once

#include "platform/host/geometry/PointColumns.h"
#include "platform/host/tables/Row.h"

namespace tovi {

class PointFields {
 public:
  // If the table has columns of coordinates, adds a field of points at the end. A .prj file beside the table declares
  // their spatial reference. Without it, longitudes and latitudes are in WGS 84.
  void AddFieldTo(Fields& fields, const std::string& file);
  void PutPoint(RowValues& values) const;  // from the row's coordinates

 private:
  std::optional<PointColumns> m_columns;
  ComPtr<ISpatialReference> m_reference;
};

// Returns the spatial reference in the .prj file beside a table; null if there is none.
ComPtr<ISpatialReference> ReferenceBeside(const std::string& file);

}  // namespace tovi
