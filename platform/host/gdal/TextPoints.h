// Rows of a text, like a list of stations, as points.
#pragma once

#include <gdal_priv.h>

#include <string>

namespace tovi {

// Opens a file of any format with GDAL. In a text, two columns of coordinates make points; where these lie, the texts
// in the columns tell, as GDAL takes them for numbers that they are not.
GDALDatasetUniquePtr OpenWithPoints(const std::string& name, unsigned kinds);

}  // namespace tovi
