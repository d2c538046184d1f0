// A text whose lines are rows, like those of a list of stations, or the cells of a spreadsheet.
#pragma once

#include "platform/host/tables/TextColumn.h"

class OGRLayer;

namespace tovi {

// Keeps the text as it was read, as rows of many texts would take ten times its room. What people write around a table,
// like titles, comments and sources, belongs to no row.
class TextRows {
 public:
  // Refuses a line with a quote that belongs to no other, as it would take the lines below it into its value.
  HRESULT Read(const std::string& file, TextView shownPath);
  void Read(OGRLayer& sheet);

  const std::vector<std::string>& Names() const { return m_names; }  // of the columns; "" for one without
  char Separator() const { return m_separator; }                     // 0 in a spreadsheet
  Cells CellsOf(std::size_t column) const { return column < m_cells.size() ? m_cells[column] : Cells::Texts; }
  std::size_t Count() const { return m_rows.size() - 1; }
  using Values = std::vector<std::string_view>;
  // The values of a row, without quotes. Those that it lacks are "".
  void Split(std::size_t row, Values& values) const {
    values = ValuesOf(row, std::move(values));
    values.resize(m_names.size());
  }

 private:
  const char* Parse();  // gives a value that a quote begins and none ends; null: all is well
  bool HasWords(const char* line, const char* end) const;
  void AddRow(std::size_t start, bool hasWords);
  void FindNames();
  void DropRemarks();
  Values ValuesOf(std::size_t row, Values values = {}) const;  // in the memory of others

  std::string m_text;               // a zero ends each value
  std::vector<std::size_t> m_rows;  // where each begins, and the last one ends
  std::vector<bool> m_haveWords;    // of the first rows: whether all of their numbers stand in quotes
  std::vector<std::string> m_names;
  std::vector<Cells> m_cells;  // of a spreadsheet's columns
  char m_separator = ',';
};

}  // namespace tovi
