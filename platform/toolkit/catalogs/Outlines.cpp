/*
 * Opens each raster that a table lists, computes its footprint and builds a memory table with the
 * same rows plus a Shape column. The caller's pointer is replaced only at the end, so after an
 * error it still refers to the original table.
 */
#include "platform/toolkit/catalogs/Outlines.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/kernels/Footprint.h"

namespace tovi {

HRESULT AddOutlines(ComPtr<BasicTable>& table) {
  constexpr std::int32_t onlyCorners = 0;  // no further points on the sides
  const std::int32_t field = FindRasterField(*table->TableFields());
  if (field < 0 || table->TableFields()->IndexOf(toviFieldGeometry) >= 0) return S_OK;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> next;
  ComPtr<ISpatialReference> reference;
  RowMap rows;
  RETURN_IF_FAILED(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor));
  while (cursor->Next(&next) == S_OK) {
    const auto row = next.Query<Row>();
    ComPtr<Raster> raster;
    ComPtr<IGeometry> footprint, outline;
    RETURN_IF_FAILED(OpenRaster(ItemSource(*table, *row, field), raster));
    // No row has been added yet, so this is the first raster. Its spatial reference becomes that
    // of the whole column, and later footprints are projected to it.
    if (rows.empty()) reference = raster->view.grid.reference;
    RETURN_IF_FAILED(ComputeFootprint(*raster, onlyCorners, &footprint, /*center=*/nullptr));
    RETURN_IF_FAILED(ProjectShape(footprint, reference, outline));
    RowValues values = row->Values();
    // Padded to the number of fields, so that the outline gets the index of the field that is
    // appended below.
    values.resize(static_cast<std::size_t>(table->TableFields()->Count()));
    values.emplace_back(outline);
    rows.emplace(row->identifier, std::make_shared<const RowValues>(std::move(values)));
  }
  const ComPtr<Fields> fields = MakeFields(table->TableFields()->List());
  fields->Add({.name = u"Shape",
               .type = toviFieldGeometry,
               .geometryType = toviGeometryPolygon,
               .reference = std::move(reference)});
  const ComPtr<BasicTable> placed = MakeMemoryTable(fields, table->Name(), std::move(rows));
  placed->PutPath(table->Path());
  table = placed;
  return S_OK;
}

}  // namespace tovi
