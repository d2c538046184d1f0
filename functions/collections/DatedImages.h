// Images that a pattern like "july-*.tif" names, as a series.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// A table of the images with a column StdTime. Their dates are what they state, or else stand in their names. Fails
// when one has none. S_FALSE without a table where one is a series, which tells its own times.
// `mixture` becomes a warning where the names tell that images of one date and place show different things.
HRESULT MakeTableOfImages(std::span<const String> files, ComPtr<BasicTable>& out, String& mixture);

// The first date in a name: the most exact one, like 2020-01-31 in "ndvi_20200131_12.tif". None without a year.
std::optional<double> DateInName(TextView name);

}  // namespace tovi
