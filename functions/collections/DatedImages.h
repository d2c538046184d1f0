// Images that a pattern like "july-*.tif" names, as a series.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// A table of the images with a column StdTime: when they were taken, as they state, or else the date in their names.
// Fails when one has none. S_FALSE without a table where one is a series, which tells its own times.
HRESULT MakeTableOfImages(std::span<const String> files, ComPtr<BasicTable>& out);

}  // namespace tovi
