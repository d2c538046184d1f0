/*
 * Keeps one raster in the table row that has a given name. Opening, storing and removing all begin
 * with the same search, whose S_FALSE means that there is no such row: opening and removing pass
 * it on, while storing then inserts a row. The search hands out its cursor together with the row,
 * because updates and deletions go through that cursor.
 */
#include "dataset/TableCache.h"

#include "platform/host/rasters/MemoryDataset.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/query/WhereClause.h"
#include "platform/toolkit/arguments/FunctionCall.h"
#include "platform/toolkit/arguments/RasterFieldValue.h"

namespace tovi {

// Gives the first row if several have the name. The clause is built as a tree and then written as
// text, so the name enters it as a literal.
HRESULT TableCache::FindRow(ComPtr<ICursor>& cursor, ComPtr<IRow>& row) const {
  const SqlNode clause{Sql::Equal, {SqlColumn(c_name_NameField), SqlLiteral(Variant(m_name))}};
  RETURN_IF_FAILED(
      m_table->Update(MakeQueryFilter({.whereClause = ToText(clause)}), /*recycling=*/VARIANT_FALSE, &cursor));
  return cursor->Next(&row);
}

HRESULT TableCache::Open(ComPtr<BasicRasterDataset>& out) const {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ComPtr<IRasterDataset> dataset;
  const HRESULT found = FindRow(cursor, row);
  // S_FALSE counts as a success, so a check for failures alone would go on with a null row.
  if (found != S_OK) return found;
  const auto item = row.Query<ICatalogItem>();
  if (!item) return E_FAIL;
  RETURN_IF_FAILED(item->get_RasterDataset(&dataset));
  out = dataset.Query<BasicRasterDataset>();
  return out ? S_OK : E_FAIL;
}

// The pixels are wrapped in a function dataset, which can store the property `sourceProperty`. Datasets in memory
// cannot.
HRESULT TableCache::Store(const Raster& source, const char16_t* sourceProperty, const String& sourceId) const {
  const Grid& grid = source.view.grid;
  std::int32_t nameField = -1, rasterField = -1;
  RETURN_IF_FAILED(m_table->FindField(c_name_NameField, &nameField));
  RETURN_IF_FAILED(m_table->FindField(c_name_RasterField, &rasterField));
  // Checked before any pixels are read, which can be the expensive part.
  if (nameField < 0 || rasterField < 0) return E_FAIL;

  const auto pixels = PixelBlock::Create(grid.columns, grid.rows, source.BandCount(), source.view.pixelType);
  // Reads the whole grid into one block. The table is not touched until this and the wrapping have
  // succeeded, so a source that fails to read leaves an earlier cache as it was.
  RETURN_IF_FAILED(source.Read(/*column=*/0, /*row=*/0, *pixels));
  ComPtr<Raster> copy;
  const ComPtr<Raster> memory = MakeMemoryDataset(grid, pixels, source.view.noData)->FullRaster();
  RETURN_IF_FAILED(ApplyFunction({u"IdentityFunction", {{u"Raster", memory}}}, copy));
  RETURN_IF_FAILED(copy->view.Dataset()->SetProperty(sourceProperty, Variant(sourceId)));
  if (!source.view.HasMeans())  // some bands hold codes, which later readers must not average either
    RETURN_IF_FAILED(copy->view.Dataset()->SetProperty(c_name_NumberKinds, Variant(TextOfKinds(source.view.Kinds()))));
  const Variant value(MakeRasterFieldValue(static_cast<IRasterDataset*>(copy->view.Dataset())));

  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  const HRESULT found = FindRow(cursor, row);
  RETURN_IF_FAILED(found);
  if (found == S_OK) {
    // The row already has the right name, so only its raster is replaced.
    RETURN_IF_FAILED(row->put_Value(rasterField, value));
    return cursor->UpdateRow(row);
  }
  ComPtr<IRowValues> newRow;
  RETURN_IF_FAILED(m_table->CreateRowBuffer(&newRow));
  RETURN_IF_FAILED(newRow->put_Value(nameField, Variant(m_name)));
  RETURN_IF_FAILED(newRow->put_Value(rasterField, value));
  RETURN_IF_FAILED(m_table->Insert(/*buffering=*/VARIANT_FALSE, &cursor));
  return cursor->InsertRow(newRow, /*identifier=*/nullptr);
}

HRESULT TableCache::Remove() const {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  const HRESULT found = FindRow(cursor, row);
  return found == S_OK ? cursor->DeleteRow() : found;
}

}  // namespace tovi
