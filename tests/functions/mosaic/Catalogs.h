// Small catalogs in memory.
#pragma once

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/toolkit/arguments/RasterFieldValue.h"
#include "tests/Support.h"

namespace tovi::test {

struct CatalogItem {
  ComPtr<Raster> raster;  // may be null
  std::vector<std::pair<const char16_t*, Variant>> values = {};
  ComPtr<IGeometry> footprint = {};  // the raster's extent if null
};

// Makes a table with OBJECTID, Shape, Raster and the fields of the items. Numbers are doubles unless they are integers.
inline ComPtr<BasicTable> MakeCatalog(const std::vector<CatalogItem>& items) {
  const auto fields = MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                                  {.name = u"Shape",
                                   .type = toviFieldGeometry,
                                   .geometryType = toviGeometryPolygon,
                                   .reference = items.front().raster->view.grid.reference},
                                  {.name = u"Raster", .type = toviFieldRaster}});
  const auto typeOf = [](const Variant& value) {
    return value.vt == VT_I4     ? toviFieldInteger
           : value.vt == VT_BSTR ? toviFieldText
           : value.vt == VT_DATE ? toviFieldDate
                                 : toviFieldDouble;
  };
  for (const CatalogItem& item : items)
    for (const auto& [name, value] : item.values)
      if (fields->IndexOf(name) < 0) fields->Add({.name = name, .type = typeOf(value)});
  RowMap rows;
  for (const CatalogItem& item : items) {
    RowValues row(static_cast<std::size_t>(fields->Count()));
    if (item.raster) {
      const Grid& grid = item.raster->view.grid;
      row[1] = item.footprint ? Variant(item.footprint) : Variant(MakePolygon(grid.extent, grid.reference));
      row[2] = Variant(MakeRasterFieldValue(static_cast<IRaster*>(item.raster)));
    } else {
      row[1] = Variant(item.footprint);
    }
    for (const auto& [name, value] : item.values) row[static_cast<std::size_t>(fields->IndexOf(name))] = value;
    rows.emplace(std::ssize(rows) + 1, std::make_shared<const RowValues>(std::move(row)));
  }
  return MakeMemoryTable(fields, u"Items", std::move(rows));
}
inline Variant ValueOf(const ComPtr<BasicTable>& table) { return Variant(static_cast<ITable*>(table)); }

}  // namespace tovi::test
