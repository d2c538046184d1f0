// Fields that are known by their names, and what people are told whose table lacks one.
#pragma once

#include "platform/host/gdal/PointColumns.h"
#include "platform/host/tables/Table.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {

// "There is no field kode. Did you mean code? There are OID, code." Shapes are not listed. Empty without a name.
String NoSuchField(IClass& table, TextView name, TextView problem = u"There is no field %s.");

std::optional<PointColumns> PointColumnsOf(std::span<const Field> fields);
// The point of a row by the values in its columns; null where it lacks a coordinate.
ComPtr<IMapPoint> PointOf(const PointColumns& columns, FunctionRef<Variant(int)> valueAt, ISpatialReference* reference);
bool IsFieldOfTimes(TextView name);

// For people whose text has no such columns.
inline constexpr const char16_t* columnsOfPoints =
    u"The table has no points. In a text, they stand in two columns, like X and Y, Longitude and Latitude, POINT_X and "
    u"POINT_Y, X_COORD and Y_COORD, or Easting and Northing.";

// For people whose raster of classes has none.
inline constexpr const char16_t* howToGiveTable =
    u"The raster has no attribute table. The function Table gives it one, also of a file beside it that ends with "
    u".vat.dbf.";

}  // namespace tovi
