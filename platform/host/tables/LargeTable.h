// Tables in files that are large and have an index: who asks only for a few rows does not wait for all of them.
#pragma once

#include "platform/host/tables/LayerReader.h"

namespace tovi {

bool IsLargeTable(OGRLayer& layer);

// The first searches read what they need from the file. After some, or before anything is changed, all rows are read,
// and the table is one in memory. `file` is open, `reopen` opens it again.
ComPtr<BasicTable> MakeLargeTable(const LayerReader& reader, GDALDatasetUniquePtr file,
                                  std::function<GDALDatasetUniquePtr()> reopen, TextView name,
                                  std::function<HRESULT(const Fields&, const RowMap&)> save);

}  // namespace tovi
