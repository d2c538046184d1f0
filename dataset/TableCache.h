// A cache in a row of a table of rasters, instead of a file. Its pixels are in memory as long as the table exists.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/tables/Table.h"

namespace tovi {

class TableCache {
 public:
  TableCache(ComPtr<ITable> table, String name) : m_table(std::move(table)), m_name(std::move(name)) {}

  // Returns the dataset in the row of that name; S_FALSE if there is none.
  HRESULT Open(ComPtr<BasicRasterDataset>& out) const;
  // Reads the source, and stores its pixels in that row or in a new one. The property `sourceProperty` gets the value
  // `sourceId`, which identifies the source. E_FAIL if the table lacks the fields that caches need.
  HRESULT Store(const Raster& source, const char16_t* sourceProperty, const String& sourceId) const;
  HRESULT Remove() const;  // S_FALSE if there is none

 private:
  HRESULT FindRow(ComPtr<ICursor>& cursor, ComPtr<IRow>& row) const;  // S_FALSE if there is none

  ComPtr<ITable> m_table;
  String m_name;
};

}  // namespace tovi
