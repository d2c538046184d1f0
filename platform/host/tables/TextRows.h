// A text whose lines are rows, like those of a list of stations.
#pragma once

#include <cpl_vsi.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/runtime/Text.h"

namespace tovi {

// Keeps the text as it was read, as rows of many texts would take ten times its room.
class TextRows {
 public:
  // Refuses a line with a quote that belongs to no other, as it would take the lines below it into its value.
  HRESULT Read(const std::string& file, TextView shownPath);

  const std::vector<std::string>& Names() const { return m_names; }  // of the columns; "" for one without
  bool HasSemicolons() const { return m_separator == ';'; }
  std::size_t Count() const { return m_rows.size() - 1; }
  // The values of a row, without quotes. Those that it lacks are "".
  void Split(std::size_t row, std::vector<std::string_view>& values) const;

 private:
  const char* Parse(char* text, const char* end);  // gives a value that a quote begins and none ends; null: all is well
  bool HasNames(const char* line, const char* end) const;

  struct Free {
    void operator()(void* bytes) const { VSIFree(bytes); }
  };
  std::unique_ptr<unsigned char, Free> m_text;  // a zero ends each value
  std::vector<std::size_t> m_rows;              // where each begins, and the last one ends
  std::vector<std::string> m_names;
  char m_separator = ',';
};

}  // namespace tovi
