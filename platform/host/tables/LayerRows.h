// The rows of a large layer, in a file with an index.
#pragma once

#include "platform/host/tables/LayerReader.h"

namespace tovi {

// Returns whether the layer has too many rows to load them all at once. False if the file has no index.
bool HasManyRows(OGRLayer& layer);
// `file` is the open file; `reopen` opens it again, for another thread.
std::unique_ptr<RowSource> MakeLayerRows(const LayerReader& reader, std::string layer, GDALDatasetUniquePtr file,
                                         std::function<GDALDatasetUniquePtr()> reopen);

}  // namespace tovi
