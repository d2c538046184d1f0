// What GDAL knows about a file and its bands, under the names by which functions ask for it.
#pragma once

#include "platform/runtime/Variant.h"

class GDALDataset;

namespace tovi {

// Each value has the kind that belongs to its name; empty when the file does not tell. What somebody put counts first,
// then the items that sensors' files are known to have, then any other item of that name.
Variant ReadKeyProperty(GDALDataset& dataset, TextView name);
Variant ReadKeyProperty(GDALDataset& dataset, std::int32_t band, TextView name);  // the band from 0

// A single band of classes, with names or colours for them.
bool IsThematic(GDALDataset& dataset);

}  // namespace tovi
