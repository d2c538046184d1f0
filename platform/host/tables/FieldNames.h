// Fields that are known by their names, and what people are told whose table lacks one.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// "There is no field kode. Did you mean code? There are OID, code." Shapes are not listed. Empty without a name.
String NoSuchField(IClass& table, TextView name, TextView problem = u"There is no field %s.");

// The columns with the coordinates of a table without shapes: X and Y, Lon and Lat, and so on; see `columnsOfPoints`.
// If the columns have no names, like in files of soundings, the first three are used.
struct PointColumns {
  std::int32_t x = -1, y = -1, z = -1;  // -1 if there is none
  bool areDegrees = false;
};
std::optional<PointColumns> FindPointColumns(const Fields& fields);

// The message for a table without such columns.
inline constexpr const char16_t* columnsOfPoints =
    u"The table has no points. In a text, they stand in two columns: X and Y, Lon and Lat, Longitude and Latitude, "
    u"decimalLongitude and decimalLatitude, stop_lon and stop_lat, POINT_X and POINT_Y, or Easting and Northing.";

// For people whose raster of classes has none.
inline constexpr const char16_t* howToGiveTable =
    u"The raster has no attribute table. The function Table gives it one, also of a file beside it that ends with "
    u".vat.dbf.";

}  // namespace tovi
