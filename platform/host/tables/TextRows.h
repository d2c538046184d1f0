// A text whose lines are rows, like those of a list of stations, or the cells of a spreadsheet.
#pragma once

#include "platform/runtime/Text.h"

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
  bool HasNumbers(std::size_t column) const { return column < m_haveNumbers.size() && m_haveNumbers[column]; }
  std::size_t Count() const { return m_rows.size() - 1; }
  // The values of a row, without quotes. Those that it lacks are "".
  void Split(std::size_t row, std::vector<std::string_view>& values) const;

 private:
  using Values = std::vector<std::string_view>;

  const char* Parse();  // gives a value that a quote begins and none ends; null: all is well
  bool HasWords(const char* line, const char* end) const;
  void AddRow(std::size_t start, bool hasWords);
  void FindNames();
  void DropRemarks();
  Values ValuesOf(std::size_t row) const;

  std::string m_text;               // a zero ends each value
  std::vector<std::size_t> m_rows;  // where each begins, and the last one ends
  std::vector<bool> m_haveWords;    // of the first rows: whether all of their numbers stand in quotes
  std::vector<std::string> m_names;
  std::vector<bool> m_haveNumbers;  // of the columns: whether a spreadsheet has them in all cells
  char m_separator = ',';
};

}  // namespace tovi
