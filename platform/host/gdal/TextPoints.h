// Rows of a text, like a list of stations, as points.
#pragma once

#include <gdal_priv.h>

#include "platform/runtime/Text.h"

namespace tovi {

// Opens a file of any format with GDAL. In a text, two columns of coordinates make points.
GDALDatasetUniquePtr OpenWithPoints(const std::string& name, unsigned kinds);

}  // namespace tovi
