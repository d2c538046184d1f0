/*
 * Turns a raster's attribute table into one text for each row, in the cursor's order, so that a
 * test can compare the whole table with a list of texts.
 */
#pragma once

#include "platform/host/tables/Table.h"
#include "tests/Support.h"

namespace tovi::test {

// Returns the rows of a raster's attribute table, without the identifiers: "0|1|Forest".
inline std::vector<std::string> TableOf(const ComPtr<Raster>& raster) {
  std::vector<std::string> rows;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  const auto table = raster->view.Dataset()->AttributeTable().Query<ITable>();
  if (!table || table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor) != S_OK) return {"no table"};
  table->get_Fields(&fields);
  fields->get_Count(&count);
  while (cursor->Next(&row) == S_OK) {
    std::string text;
    // Field 0 holds the identifier, so a table of 4 fields gives texts with 3 values and 2 bars.
    for (std::int32_t field = 1; field < count; ++field) {
      Variant value;
      EXPECT_EQ(row->get_Value(field, &value), S_OK);
      text += (field > 1 ? "|" : "") + ToUtf8(To<String>(value));
    }
    rows.push_back(text);
  }
  return rows;
}

}  // namespace tovi::test
