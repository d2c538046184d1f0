#include "functions/change/ClassTable.h"

#include <random>

#include "platform/host/tables/ColourColumns.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {
namespace {

// A row tells which class the pixels with one value belong to. Several rows can have the same class value.
struct Columns {
  std::int32_t count = -1, classValue = -1, pixelValue = -1, name = -1;  // -1 if the table has no such column
};

struct TableRow {
  std::int32_t classValue = -1, pixelValue = -1;  // -1 unless it is from 0 to 2147483647
  bool hasPixels = true;
  Variant name;
  std::optional<std::array<std::int32_t, 3>> colour;
};

std::int32_t FindFirst(ITable& table, std::initializer_list<const char16_t*> names) {
  for (const char16_t* name : names) {
    std::int32_t field = -1;
    if (*name && Succeeded(table.FindField(name, &field)) && field >= 0) return field;
  }
  return -1;
}

HRESULT FindColumns(ITable& table, const String& nameField, Columns& out) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  RETURN_IF_FAILED(table.get_Fields(&fields));
  if (!fields) return E_FAIL;
  RETURN_IF_FAILED(fields->get_Count(&count));
  out.count = FindFieldUsedAs(table, u"Count");
  out.classValue = FindFirst(table, {u"Classvalue", u"Value"});
  out.pixelValue = FindFirst(table, {u"Value"});
  if (out.pixelValue < 0) return E_FAIL;

  out.name = FindFirst(table, {nameField.c_str(), u"Classname", u"Class_name", u"NLCD Land Cover Class"});
  if (out.name < 0) out.name = FindFieldUsedAs(table, u"Name");
  for (std::int32_t i = 0; i < count && out.name < 0; ++i) {
    Field field;
    RETURN_IF_FAILED(fields->get_Field(i, &field));
    if (field.type == toviFieldText) out.name = i;
  }
  return S_OK;
}

HRESULT ReadValue(IRow& row, std::int32_t field, std::int32_t& out) {
  Variant value;
  RETURN_IF_FAILED(row.get_Value(field, &value));
  const std::optional<double> number = NumberIn(value);
  if (!number) return E_FAIL;
  if (!To(Variant(*number), out) || out < 0) out = -1;
  return S_OK;
}

HRESULT ReadRow(IRow& row, const Columns& columns, const ColourColumns& colours, TableRow& out) {
  RETURN_IF_FAILED(ReadValue(row, columns.classValue, out.classValue));
  RETURN_IF_FAILED(ReadValue(row, columns.pixelValue, out.pixelValue));
  Variant count;
  if (columns.count >= 0 && Succeeded(row.get_Value(columns.count, &count)))
    out.hasPixels = !IsNumeric(count) || To<double>(count) != 0;
  if (columns.name >= 0) RETURN_IF_FAILED(row.get_Value(columns.name, &out.name));
  if (colours.AreComplete() && !colours.Read(row, out.colour.emplace())) out.colour.reset();
  return S_OK;
}

HRESULT ReadRows(ITable& table, const Columns& columns, const ColourColumns& colours, std::vector<TableRow>& out) {
  return ForEachRow(table, nullptr, [&](IRow& row) { return ReadRow(row, columns, colours, out.emplace_back()); });
}

// Classes without colours in their table get the colours in which the raster is displayed. If there are none, they get
// random ones, which are the same in every Bind.
HRESULT MakeRecord(const TableRow& row, const Columns& columns, const ColourTable* displayed, std::mt19937& random,
                   ClassRecord& out) {
  out.value = row.classValue;
  if (columns.name < 0) out.name = To<String>(Variant(row.classValue));
  else if (row.name.vt == VT_BSTR || IsNumeric(row.name)) out.name = To<String>(row.name);  // a number like a year
  else return E_FAIL;
  out.fromName = out.toName = out.name;
  const ColourEntry colour = displayed ? displayed->At(row.pixelValue) : noColour;
  for (std::size_t i = 0; i < 3; ++i) {
    const auto randomPart = static_cast<std::int32_t>(random() % 256);
    const std::int32_t part = colour == noColour ? randomPart : static_cast<std::int32_t>(colour >> 8 * i & 255);
    out.colour[i] = static_cast<std::int16_t>(row.colour ? (*row.colour)[i] : part);
  }
  return S_OK;
}

}  // namespace

void ClassLookup::Add(std::int32_t pixel, std::int32_t classIndex) {
  if (pixel >= longestList) {
    m_classesOfLargeValues.emplace(pixel, classIndex);
    return;
  }
  const auto index = static_cast<std::size_t>(pixel);
  if (index >= m_classesOfSmallValues.size()) m_classesOfSmallValues.resize(index + 1, -1);
  if (m_classesOfSmallValues[index] < 0) m_classesOfSmallValues[index] = classIndex;
}

HRESULT ReadClassTable(ITable& table, const ColourTable* displayed, std::span<const std::int32_t> selected,
                       const String& nameField, ClassTable& out) {
  Columns columns;
  std::vector<TableRow> rows;
  RETURN_IF_FAILED(FindColumns(table, nameField, columns));
  RETURN_IF_FAILED(ReadRows(table, columns, ColourColumns(table), rows));

  const std::set<std::int32_t> selectedValues(selected.begin(), selected.end());
  std::set<std::int32_t> present;
  std::map<std::int32_t, const TableRow*> firstRows;  // the first row of each class
  for (const TableRow& row : rows) {
    if (row.classValue < 0) continue;
    present.insert(row.classValue);
    if (!row.hasPixels) continue;
    out.largestValue = std::max(out.largestValue, row.classValue);
    if (selectedValues.empty() || selectedValues.contains(row.classValue)) firstRows.emplace(row.classValue, &row);
    else out.hasUnselectedClasses = true;
  }
  for (const std::int32_t value : selectedValues)
    if (value >= 0 && value <= out.largestValue && !present.contains(value)) return E_CLASS_VALUE;

  std::mt19937 random;
  std::map<std::int32_t, std::int32_t> indices;  // in `out.classes`, by class value
  for (const auto& [value, row] : firstRows) {
    indices.emplace(value, static_cast<std::int32_t>(out.classes.size()));
    RETURN_IF_FAILED(MakeRecord(*row, columns, displayed, random, out.classes.emplace_back()));
  }
  for (const TableRow& row : rows)
    if (const auto found = indices.find(row.classValue); found != indices.end() && row.hasPixels && row.pixelValue >= 0)
      out.indexOfPixel.Add(row.pixelValue, found->second);
  return S_OK;
}

ComPtr<ITable> MakeClassTable(std::span<const ClassRecord> classes) {
  const auto number = [](const char16_t* name) { return Field{.name = name, .type = toviFieldInteger}; };
  const auto text = [](const char16_t* name) { return Field{.name = name, .type = toviFieldText}; };
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID, .isNullable = false},
                                  number(u"Value"),
                                  number(u"Classvalue"),
                                  text(u"Class_name"),
                                  text(u"Class_From"),
                                  text(u"Class_To"),
                                  number(u"Red"),
                                  number(u"Green"),
                                  number(u"Blue"),
                                  number(u"Alpha")});
  RowMap rows;
  for (std::int32_t classIndex = 0; const ClassRecord& record : classes) {
    const auto number32 = [](std::int16_t part) { return Variant(std::int32_t{part}); };
    RowValues values{Variant(),
                     Variant(classIndex),
                     Variant(record.value),
                     Variant(record.name),
                     Variant(record.fromName),
                     Variant(record.toName),
                     number32(record.colour[0]),
                     number32(record.colour[1]),
                     number32(record.colour[2]),
                     number32(record.alpha)};
    rows.emplace(++classIndex, std::make_shared<const RowValues>(std::move(values)));  // the OID counts from 1
  }
  return MakeMemoryTable(fields, u"ClassTable", std::move(rows)).Query<ITable>();
}

}  // namespace tovi
