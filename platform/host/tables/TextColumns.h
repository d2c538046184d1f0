// What the columns of a text file hold. Such a file states no types, and who wrote it may have put numbers in quotes.
#pragma once

#include <ogrsf_frmts.h>

#include "platform/host/tables/Fields.h"

namespace tovi {

class TextColumns {
 public:
  enum class Marks { Points, Commas, CommasAndThousands };  // in numbers: "1250.5", "1250,5" or "1.250,5"

  TextColumns() = default;
  // Reads all rows of the layer. Numbers may have the other decimal mark, "," in place of ".".
  TextColumns(OGRLayer& layer, bool mayHaveCommas);

  // Numbers or dates where all texts are such, apart from marks for missing values. Numbers with leading zeros are
  // codes, whose zeros count, and so is 1E5.
  toviFieldType TypeOf(int column) const { return m_types[static_cast<std::size_t>(column)]; }
  // Empty for a missing number or date. Where words stand among numbers, the texts of these have decimal points.
  Variant ValueOf(int column, const char* text) const;
  bool Has(int column) const { return column < static_cast<int>(m_types.size()); }
  // Whether a column of times, whose numbers else are days, has years or dates in all rows.
  bool HasTimesInDigits(int column) const { return m_haveTimes[static_cast<std::size_t>(column)]; }
  // For each column what users have to know of numbers that could as well mean others; empty where something tells.
  const std::vector<String>& Doubts() const { return m_doubts; }

 private:
  std::vector<toviFieldType> m_types;
  std::vector<Marks> m_marks;  // of columns of numbers, maybe with a few words among them
  std::vector<bool> m_haveTimes;
  std::vector<String> m_doubts;
};

// Whether a field holds times by its name.
bool IsFieldOfTimes(TextView name);

}  // namespace tovi
