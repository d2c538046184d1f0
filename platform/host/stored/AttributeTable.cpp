/*
 * Converts between GDAL's raster attribute tables and the program's own tables, in both
 * directions. Reading prefers the band's table and falls back to its category names; either way
 * the result is a memory table that starts with OID and has the pixel values in Value.
 * TableOfFlags builds the same kind of table from three texts instead of a band. Writing first
 * copies all rows into memory, because the types of the columns and the numbering of the rows can
 * depend on the whole content, and then fills a GDAL table that is handed to the band at the end.
 */
#include "platform/host/stored/AttributeTable.h"

#include <gdal_priv.h>
#include <gdal_rat.h>

#include <unordered_set>

#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {

// Types other than the two numeric ones become text, in step with ValueAt, which reads such
// columns as strings. The two must agree, or cells would not match the type of their field.
static toviFieldType TypeOfColumn(GDALRATFieldType type) {
  return type == GFT_Integer ? toviFieldInteger : type == GFT_Real ? toviFieldDouble : toviFieldText;
}

// NaN turns into an empty value, the counterpart of PutValueAt, which writes NaN for a missing
// number.
static Variant ValueAt(const GDALRasterAttributeTable& source, int row, int column) {
  switch (source.GetTypeOfCol(column)) {
    case GFT_Integer: return source.GetValueAsInt(row, column);
    case GFT_Real: {
      const double number = source.GetValueAsDouble(row, column);
      return std::isnan(number) ? Variant() : Variant(number);
    }
    default: return FromUtf8(source.GetValueAsString(row, column));
  }
}

// An empty result makes WriteAttributeTable leave the field out.
static std::optional<GDALRATFieldType> ColumnTypeOf(toviFieldType type) {
  switch (type) {
    case toviFieldSmallInteger:
    case toviFieldInteger: return GFT_Integer;
    case toviFieldSingle:
    case toviFieldDouble: return GFT_Real;
    case toviFieldText:
    case toviFieldDate: return GFT_String;
    default: return std::nullopt;
  }
}

// GDAL's tables have no empty cells. Only NaN can mark a missing number, but colours and pixel values cannot be NaN.
static bool CanBeEmpty(const GDALRasterAttributeTable& table, int column) {
  return table.GetTypeOfCol(column) == GFT_Real && table.GetUsageOfCol(column) == GFU_Generic;
}

static void PutValueAt(GDALRasterAttributeTable& target, int row, int column, const Variant& value) {
  constexpr double none = std::numeric_limits<double>::quiet_NaN();
  switch (target.GetTypeOfCol(column)) {
    case GFT_Integer: return target.SetValue(row, column, To<std::int32_t>(value));
    case GFT_Real:
      // A value that is not numeric, such as an empty one, becomes NaN only where CanBeEmpty
      // allows it; in other real columns it is converted like any number.
      return target.SetValue(row, column, CanBeEmpty(target, column) && !IsNumeric(value) ? none : To<double>(value));
    default: return target.SetValue(row, column, ToUtf8(To<String>(value)).c_str());
  }
}

// Whether the table has only the counts of a histogram's bins, without the values that they belong to.
static bool IsHistogram(const GDALRasterAttributeTable& table) {
  for (int column = 0; column < table.GetColumnCount(); ++column)
    if (table.GetUsageOfCol(column) != GFU_PixelCount) return false;
  // A table without columns also gets here and counts as a histogram, so TableOf returns null for
  // it.
  return true;
}

// The band owns the table, so callers must not free it.
static const GDALRasterAttributeTable* TableOf(GDALRasterBand& band) {
  const GDALRasterAttributeTable* const table = band.GetDefaultRAT();
  return table && !IsHistogram(*table) ? table : nullptr;
}

// Makes a table from the names of the values from 0 on. Some formats have no other table.
static ComPtr<ITable> TableOfNames(char** names) {
  const auto fields = MakeFields(
      {{.name = u"OID", .type = toviFieldOID}, {.name = u"Value", .type = toviFieldInteger}, {.name = u"ClassName"}});
  RowMap rows;
  // The list ends with a null pointer, and the position in it is the pixel value. Empty names make
  // no row but still count: "", "Water", "Forest" gives the values 1 and 2 with the OIDs 2 and 3.
  for (int value = 0; names[value]; ++value)
    if (*names[value])
      rows.emplace(value + 1, std::make_shared<const RowValues>(RowValues{value + 1, value, FromUtf8(names[value])}));
  return MakeMemoryTable(fields, u"Attributes", std::move(rows));
}

// Relies on the order of GDAL's constants, where the single colours and the bounds of colour
// ranges lie between these two.
static bool IsColour(std::int32_t use) { return use >= GFU_Red && use <= GFU_AlphaMax; }

// Returns one more than the highest value; 0 if the values cannot be used as row numbers, or are not unique.
static int CountCodes(const std::vector<RowValues>& rows, std::size_t valueField) {
  constexpr double most = 65536;
  std::unordered_set<double> found;
  for (const RowValues& row : rows) {
    double code = -1;
    // Accepts whole numbers from 0 to 65535. The values 2 and 5 give 6, but 2.5, -1 or a second
    // row with 5 makes the result 0.
    const bool isCode = To(row[valueField], code) && code >= 0 && code < most && code == std::floor(code);
    if (!isCode || !found.insert(code).second) return 0;
  }
  return found.empty() ? 0 : static_cast<int>(std::ranges::max(found)) + 1;
}

bool HasPixelCounts(ITable& table) { return FindFieldUsedAs(table, u"Count") >= 0; }

bool HasClassTable(GDALRasterBand& band) {
  return !GDALDataTypeIsFloating(band.GetRasterDataType()) && TableOf(band) != nullptr;
}

// PCIDSK files return a list without any names from the second call on.
char** ClassNamesOf(GDALRasterBand& band) {
  char** const names = band.GetCategoryNames();
  return CSLCount(names) > 0 ? names : nullptr;
}

ComPtr<ITable> TableOfFlags(TextView values, TextView names, TextView colours) {
  const std::vector<String> codes = Split(values, u"{,}"), words = Split(names, u" "), shades = Split(colours, u" ");
  const bool haveNames = words.size() == codes.size(), haveColours = shades.size() == codes.size();
  // Names that do not match the number of values are fatal, while colours that do not match are
  // ignored if the names fit. For three values, three names and two colours give a table without
  // colours, but two names and three colours give null.
  if (codes.empty() || !(haveNames || (haveColours && words.empty()))) return nullptr;
  std::vector<double> numbers(codes.size());
  // ParseNumber serves as the comparison and fills `numbers` as a side effect, one text for the
  // number at the same position. The first text that is not a number ends the method.
  if (!std::ranges::equal(codes, numbers, ParseNumber)) return nullptr;
  // One value beyond 2147483647, such as 4294967295, makes the whole column double, since a column
  // has a single type.
  const bool areLong = std::ranges::max(numbers) > std::numeric_limits<std::int32_t>::max();
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID},
                                  {.name = u"Value", .type = areLong ? toviFieldDouble : toviFieldInteger}});
  if (haveNames) fields->Add({.name = u"ClassName"});
  if (haveColours)
    for (const char16_t* part : {u"Red", u"Green", u"Blue"}) fields->Add({.name = part, .type = toviFieldInteger});
  RowMap rows;
  for (std::size_t i = 0; i < codes.size(); ++i) {
    const auto row = static_cast<std::int32_t>(i + 1);
    RowValues cells{row, areLong ? Variant(numbers[i]) : Variant(static_cast<std::int32_t>(numbers[i]))};
    if (haveNames) {
      String name = words[i];
      // Blanks separate the names, so an underscore stands for a blank within a name: "deep_water"
      // becomes "deep water".
      std::ranges::replace(name, u'_', u' ');
      cells.emplace_back(name);
    }
    const std::string shade = haveColours ? ToUtf8(shades[i]) : "";
    // Skips a leading # and reads the rest as hexadecimal: "#FF8000" is 0xFF8000, which the shifts
    // below split into 255, 128 and 0.
    const auto colour = static_cast<std::int32_t>(std::strtol(shade.c_str() + shade.starts_with('#'), nullptr, 16));
    if (haveColours)
      for (const std::int32_t shift : {16, 8, 0}) cells.emplace_back((colour >> shift) & 0xFF);
    rows.emplace(row, std::make_shared<const RowValues>(std::move(cells)));
  }
  return MakeMemoryTable(fields, u"Attributes", std::move(rows));
}

ComPtr<ITable> ReadAttributeTable(GDALRasterBand& band) {
  const GDALRasterAttributeTable* source = TableOf(band);
  char** const names = source ? nullptr : ClassNamesOf(band);
  if (names) return TableOfNames(names);
  if (!source) return nullptr;
  // OID comes first, so column n of the source is field n + 1. The cells of the rows are put
  // together in the same order below.
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID}});
  for (int column = 0; column < source->GetColumnCount(); ++column)
    fields->Add({.name = FromUtf8(source->GetNameOfCol(column)),
                 .type = TypeOfColumn(source->GetTypeOfCol(column)),
                 .use = source->GetUsageOfCol(column)});
  // The column with the pixel values may have any name. Without one, the rows stand for successive values, in equal
  // steps from the first bin on.
  const int valueColumn = fields->IndexOf(u"Value") >= 0 ? -1 : source->GetColOfUsage(GFU_MinMax);
  if (valueColumn >= 0) fields->Rename(valueColumn + 1, u"Value");  // the first field is OID
  // Must follow the renaming, or a table whose value column was just renamed would get a second
  // Value.
  const bool lacksValues = fields->IndexOf(u"Value") < 0;
  double firstValue = 0, step = 1;
  // With a first value of 10 and a step of 5, row 2 gets the value 20. Without binning it gets 2.
  const bool isBinned = source->GetLinearBinning(&firstValue, &step);
  if (lacksValues) fields->Add({.name = u"Value", .type = isBinned ? toviFieldDouble : toviFieldInteger});

  RowMap rows;
  for (int row = 0; row < source->GetRowCount(); ++row) {
    RowValues values(1);  // the OID stays empty
    for (int column = 0; column < source->GetColumnCount(); ++column) values.push_back(ValueAt(*source, row, column));
    if (lacksValues) values.push_back(isBinned ? Variant(firstValue + row * step) : Variant(row));
    rows.emplace_hint(rows.end(), row + 1, std::make_shared<const RowValues>(std::move(values)));
  }
  return MakeMemoryTable(fields, u"Attributes", std::move(rows));
}

HRESULT WriteAttributeTable(ITable& table, GDALRasterBand& band, const ValueCounts* counts, bool keepsRows) {
  ComPtr<IFields> fields;
  std::int32_t fieldCount = 0, valueField = -1;
  RETURN_IF_FAILED(table.get_Fields(&fields));
  RETURN_IF_FAILED(fields->get_Count(&fieldCount));
  RETURN_IF_FAILED(fields->FindField(u"Value", &valueField));
  std::vector<RowValues> rows;
  RETURN_IF_FAILED(ForEachRow(table, /*filter=*/nullptr, [&](IRow& row) -> HRESULT {
    RowValues& values = rows.emplace_back(static_cast<std::size_t>(fieldCount));
    for (std::int32_t i = 0; i < fieldCount; ++i)
      RETURN_IF_FAILED(row.get_Value(i, &values[static_cast<std::size_t>(i)]));
    return S_OK;
  }));
  // In these files, a row's number is its pixel value, and the colours of the rows are the palette.
  const bool isNumbered = !keepsRows && EQUAL(band.GetDataset()->GetDriverName(), "HFA");
  // Above 0, this is the number of rows to prepare, and a row is stored under its value: the
  // values 1 and 3 give four rows, of which 0 and 2 are fillers. 0 means that the rows are written
  // one after the other.
  const int codes = isNumbered && valueField >= 0 ? CountCodes(rows, static_cast<std::size_t>(valueField)) : 0;
  // If the rows cannot be numbered by their values, their colours would belong to the wrong
  // pixels. They are also left out if the band already has a palette.
  const bool omitsColours = isNumbered && (codes == 0 || band.GetColorTable());

  GDALDefaultRasterAttributeTable target;
  std::vector<std::size_t> fieldOfColumn;
  int valueColumn = -1, countColumn = -1;
  for (std::int32_t index = 0; index < fieldCount; ++index) {
    Field field;
    RETURN_IF_FAILED(fields->get_Field(index, &field));
    const std::optional<GDALRATFieldType> type = ColumnTypeOf(field.type);
    const bool isCount = counts && UsageOf(field) == GFU_PixelCount && IsNumeric(field.type);
    // Skipped fields get no column, so the numbers of fields and columns drift apart;
    // fieldOfColumn keeps the link. A second count column is dropped because putCount fills just
    // one.
    if (!type || (omitsColours && IsColour(UsageOf(field))) || (isCount && (counts->empty() || countColumn >= 0)))
      continue;
    if (isCount) countColumn = static_cast<int>(fieldOfColumn.size());
    if (index == valueField) valueColumn = static_cast<int>(fieldOfColumn.size());
    const bool isTooLarge = isCount && std::ranges::any_of(*counts, [](const auto& row) {
                              return row.second > std::numeric_limits<std::int32_t>::max();
                            });
    const auto isMissing = [column = static_cast<std::size_t>(index)](const RowValues& row) {
      return IsEmpty(row[column]) || row[column].vt == VT_NULL;
    };
    // GDAL's integers have 32 bits, and none of them can mark a missing number.
    const bool needsDouble = isTooLarge || (!isCount && *type == GFT_Integer && UsageOf(field) == GFU_Generic &&
                                            std::ranges::any_of(rows, isMissing));
    // CanBeEmpty looks at both type and usage: a generic integer field with gaps becomes a generic
    // real column here, and PutValueAt can then write NaN into the gaps.
    target.CreateColumn(ToUtf8(field.name).c_str(), needsDouble ? GFT_Real : *type,
                        static_cast<GDALRATFieldUsage>(UsageOf(field)));
    fieldOfColumn.push_back(static_cast<std::size_t>(index));
  }
  // countColumn is set only if `counts` is not null, so testing the column also protects the
  // pointer. A value without an entry gets the count 0.
  const auto putCount = [&](int row, double value) {
    if (countColumn < 0) return;
    const auto found = counts->find(value);
    target.SetValue(row, countColumn, found == counts->end() ? 0.0 : static_cast<double>(found->second));
  };
  // If `codes` is 0, the table starts empty and grows when the last loop sets a value in the row
  // just past its end. GDAL extends it by one row at a time, so rows must then be appended without
  // gaps.
  target.SetRowCount(codes);
  // Prepares every numbered row as a filler with its value, its count and NaN where a cell can be
  // empty. This has to come before the real rows, which overwrite their fillers.
  for (int code = 0; code < codes; ++code) {
    if (valueColumn >= 0) target.SetValue(code, valueColumn, code);
    for (int column = 0; column < target.GetColumnCount(); ++column)
      if (column != valueColumn && CanBeEmpty(target, column)) PutValueAt(target, code, column, {});
    putCount(code, code);
  }
  for (int next = 0; const RowValues& row : rows) {
    const Variant code = valueField >= 0 ? row[static_cast<std::size_t>(valueField)] : Variant();
    // CountCodes has made sure that these values are whole, unique and below `codes`, so no two
    // rows share a number and none lies outside the table.
    const int number = codes > 0 ? To<std::int32_t>(code) : next++;
    for (int column = 0; const std::size_t field : fieldOfColumn) PutValueAt(target, number, column++, row[field]);
    // Comes after the cells, because PutValueAt has just written the table's old count into the
    // same column.
    putCount(number, To<double>(code));
  }
  return band.SetDefaultRAT(&target) == CE_None ? S_OK : E_FAIL;
}

}  // namespace tovi
