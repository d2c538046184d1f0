// Catalogs: tables whose rows refer to rasters. They have a field of rasters, or footprints and a column of paths, like
// those that gdaltindex writes.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Returns the field that refers to an item's raster: the one called `name`; without a name the field of rasters, else
// the first of "URI", "Path", "location" (gdaltindex) and "ImagePath" that can hold a path. -1 if there is none.
std::int32_t FindRasterField(const Fields& fields, TextView name = {});
// Returns the field "Category" of a mosaic, which contains 1 for images, and other numbers for overviews and hidden
// items. -1 if the table does not belong to a mosaic, since any table may have a column with this name.
std::int32_t FindCategoryField(const Fields& fields);
inline constexpr const char16_t* noRasterField =
    u"It has no column that names rasters, like location, URI, Path or ImagePath.";

// Returns what OpenRaster needs to open the raster of a row: a name, an open raster or a path. Empty if the row has
// none. A relative path starts in the table's folder, else in the working directory.
Variant ItemSource(const BasicTable& table, Row& row, std::int32_t rasterField);

// Returns the paths of a catalog's items; empty if the file is not a catalog. With `containing`, paths that contain
// none of these texts may be left out.
std::vector<String> PathsOfItems(TextView table, std::span<const String> containing = {});

// Expands a path in a list of rasters. A catalog becomes its items; a pattern with "*" or "?" becomes the matching
// rasters, chains and product folders, sorted, or an item in each of them, as in "*.SAFE\\10m". Any other path is
// returned as it is, even if there is no such file, and so is a pattern without a match.
std::vector<String> FindRasters(TextView path);

}  // namespace tovi
