// Caches in the rows of a table of rasters instead of files. Their pixels stay in memory, as long as the table does.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/tables/Table.h"

namespace tovi {

class TableCache {
 public:
  TableCache(ComPtr<ITable> table, String name) : m_table(std::move(table)), m_name(std::move(name)) {}

  // The dataset in the row of that name; S_FALSE when there is none.
  HRESULT Open(ComPtr<BasicRasterDataset>& out) const;
  // Reads the source, and puts its pixels with a note into that row or a new one. E_FAIL for a table without the fields
  // that caches need.
  HRESULT Store(const Raster& source, const char16_t* noteName, const String& note) const;
  HRESULT Remove() const;

 private:
  HRESULT FindRow(ComPtr<ICursor>& cursor, ComPtr<IRow>& row) const;  // S_FALSE without one

  ComPtr<ITable> m_table;
  String m_name;
};

}  // namespace tovi
