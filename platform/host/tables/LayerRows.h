// The rows of a large layer, in a file with an index.
#pragma once

#include "platform/host/tables/LayerReader.h"

namespace tovi {

bool HasManyRows(OGRLayer& layer);  // and the file has an index

// `file` is open, `reopen` opens it again.
std::unique_ptr<RowSource> MakeLayerRows(const LayerReader& reader, std::string layer, GDALDatasetUniquePtr file,
                                         std::function<GDALDatasetUniquePtr()> reopen);

}  // namespace tovi
