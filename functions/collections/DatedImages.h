// Opens the images that match a pattern like "july-*.tif" as a time series.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Makes a table of the images with a column StdTime: their acquisition date or, if they have none, the date in their
// names. Fails if an image has neither, or has several variables, but not `variable`. S_FALSE without a table if an
// image is a time series itself.
HRESULT MakeTableOfImages(std::span<const String> files, const String& variable, ComPtr<BasicTable>& out);

}  // namespace tovi
