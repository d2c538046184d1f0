#include "platform/host/stored/AttributeTable.h"

#include <gdal_priv.h>
#include <gdal_rat.h>

#include "platform/host/tables/MemoryTable.h"

namespace tovi {
namespace {

toviFieldType TypeOfColumn(GDALRATFieldType type) {
  return type == GFT_Integer ? toviFieldInteger : type == GFT_Real ? toviFieldDouble : toviFieldText;
}

Variant ValueAt(const GDALRasterAttributeTable& source, int row, int column) {
  switch (source.GetTypeOfCol(column)) {
    case GFT_Integer: return source.GetValueAsInt(row, column);
    case GFT_Real: return source.GetValueAsDouble(row, column);
    default: return FromUtf8(source.GetValueAsString(row, column));
  }
}

}  // namespace

ComPtr<ITable> ReadAttributeTable(GDALRasterBand& band) {
  const GDALRasterAttributeTable* source = band.GetDefaultRAT();
  if (!source || source->GetColumnCount() == 0) return nullptr;
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID}});
  for (int column = 0; column < source->GetColumnCount(); ++column)
    fields->Add({.name = FromUtf8(source->GetNameOfCol(column)), .type = TypeOfColumn(source->GetTypeOfCol(column))});
  // The column that holds the pixels' values may have any name. Without one the rows follow the values, in equal steps
  // from the first bin on.
  const int valueColumn = fields->IndexOf(u"Value") >= 0 ? -1 : source->GetColOfUsage(GFU_MinMax);
  if (valueColumn >= 0) fields->Rename(valueColumn + 1, u"Value");
  const bool numbersRows = fields->IndexOf(u"Value") < 0;
  double firstValue = 0, step = 1;
  const bool isBinned = source->GetLinearBinning(&firstValue, &step);
  if (numbersRows) fields->Add({.name = u"Value", .type = isBinned ? toviFieldDouble : toviFieldInteger});

  RowMap rows;
  for (int row = 0; row < source->GetRowCount(); ++row) {
    RowValues values(1);
    for (int column = 0; column < source->GetColumnCount(); ++column) values.push_back(ValueAt(*source, row, column));
    if (numbersRows) values.push_back(isBinned ? Variant(firstValue + row * step) : Variant(row));
    rows.emplace_hint(rows.end(), row + 1, std::make_shared<const RowValues>(std::move(values)));
  }
  return MakeMemoryTable(fields, u"Attributes", std::move(rows));
}

}  // namespace tovi
