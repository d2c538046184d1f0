// Tables whose rows stand for rasters: those with a field of rasters, and any table with footprints and a column of
// paths, as gdaltindex writes one.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// The field that says where an item's raster is: the one of that name; without a name the field of rasters, else the
// first of "URI", "Path", "location" (gdaltindex) and "ImagePath" that the table has and that can hold a path. -1 when
// there is none.
std::int32_t FindRasterField(const Fields& fields, TextView name = {});
// The field that says what an item is to a mosaic: 1 for an image, others for overviews and what is not shown. -1 for
// a table that is no mosaic's: people may call a column of their own "Category".
std::int32_t FindCategoryField(const Fields& fields);
inline constexpr const char16_t* noRasterField =
    u"It has no column that names rasters, like location, URI, Path or ImagePath.";

// What OpenRaster takes to open the raster of a row: a name, an open raster or a path. Empty when the row has none. A
// relative path starts in the table's folder, or else where the program runs.
Variant ItemSource(const BasicTable& table, Row& row, std::int32_t rasterField);

// The paths of items of the catalog in a file, none for any other file: of all, or at least of those whose paths
// contain one of the texts.
std::vector<String> PathsOfItems(TextView table, std::span<const String> containing = {});

// The rasters that one path stands for in a list: the items of a catalog or, with "*" and "?", the files that are
// rasters or chains, and the folders of products, in order; also an item of each, as in "*.SAFE\\10m". Any other path
// stands for itself, whether there is a file or not, and so does a pattern that fits none.
std::vector<String> FindRasters(TextView path);

}  // namespace tovi
