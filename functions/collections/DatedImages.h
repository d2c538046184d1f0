// Images that a pattern like "july-*.tif" names, as a series.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// A table of the images with a column StdTime. Their dates are what they state, or else stand in their names. Fails
// when one has none. S_FALSE without a table where one is a series, which tells its own times.
// `mixture` becomes a warning where the names tell that images of one date and place show different things, or do not
// tell the dates of all.
HRESULT MakeTableOfImages(std::span<const String> files, ComPtr<BasicTable>& out, String& mixture);

}  // namespace tovi
