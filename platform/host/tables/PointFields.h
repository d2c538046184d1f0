// Makes points from the coordinates in a table without shapes.
#pragma once

#include "platform/host/geometry/PointColumns.h"
#include "platform/host/tables/Row.h"

namespace tovi {

class PointFields {
 public:
  // Adds a field of points, the last one, if the table has columns of coordinates. A file .prj beside the table states
  // their spatial reference; else longitudes and latitudes are in WGS 84.
  void AddTo(Fields& fields, const std::string& file);
  void Put(RowValues& values) const;

 private:
  std::optional<PointColumns> m_columns;
  ComPtr<ISpatialReference> m_reference;
};

// Returns the spatial reference in the file .prj beside a table; null if there is none.
ComPtr<ISpatialReference> ReferenceBeside(const std::string& file);

}  // namespace tovi
