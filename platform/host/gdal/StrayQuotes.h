// Texts like 12", whose quote is an inch. GDAL takes every quote of a table for one around a value, and joins what lies
// up to the next, with all rows between them.
#pragma once

#include <string>

namespace tovi {

// A table in a text under the name by which GDAL reads its rows as they are written: its own, or that of a copy in
// memory, which goes with this object.
class TextWithoutStrayQuotes {
 public:
  explicit TextWithoutStrayQuotes(const std::string& file);
  ~TextWithoutStrayQuotes();
  TextWithoutStrayQuotes(const TextWithoutStrayQuotes&) = delete;
  TextWithoutStrayQuotes& operator=(const TextWithoutStrayQuotes&) = delete;

  const std::string& Name() const { return m_name; }

 private:
  std::string m_name, m_folder;  // no folder: there is no copy
};

}  // namespace tovi
