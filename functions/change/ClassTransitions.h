// The output classes when two thematic rasters are compared: one for each kept pair of classes, and one for the rest.
#pragma once

#include "functions/change/ClassTable.h"
#include "functions/change/ComputeChangeFunctionArguments.h"

namespace tovi {

class ClassTransitions {
 public:
  static constexpr std::int32_t noData = 65535;  // codes of classes are below it

  // E_INVALIDARG if a table has no class, or if there are too many output classes. E_NOTIMPL for an unknown `colour`.
  HRESULT Build(ClassTable from, ClassTable to, KeptTransitions kept, TransitionColour colour);

  // A pixel's code is the index of its class in this list. Unchanged classes keep their values.
  const std::vector<ClassRecord>& Classes() const { return m_classes; }

  // Whether the value is in the earlier table.
  bool HasEarlierClass(double from) const { return m_classOfEarlierValue(from) >= 0; }

  // Returns the code for a pixel's values in both rasters; -1 if it has no class.
  std::int32_t CodeOf(double from, double to) const {
    const std::int32_t row = m_classOfEarlierValue(from), column = m_classOfLaterValue(to);
    if (row < 0 || column < 0) return m_codeOfOther;
    const auto index = static_cast<std::size_t>(row);
    if (m_codesOfUnchanged.empty()) return m_codesOfPairs[index * m_columns + static_cast<std::size_t>(column)];
    return m_codesOfUnchanged[index].column == column ? m_codesOfUnchanged[index].code : m_codeOfChanged;
  }

 private:
  struct Unchanged {
    std::int32_t column = -1, code = -1;
  };
  std::int32_t Append(ClassRecord record);  // returns the code of the class
  std::int32_t AppendShared(const char16_t* name, const char16_t* fromAndToName);
  HRESULT AppendPairs(const ClassTable& from, const ClassTable& to, bool keepsUnchanged, TransitionColour colour);

  ClassLookup m_classOfEarlierValue, m_classOfLaterValue;
  std::vector<ClassRecord> m_classes;
  std::int32_t m_nextUnusedValue = 0;                     // larger than the values of all input classes
  std::int32_t m_codeOfOther = -1, m_codeOfChanged = -1;  // several pairs share these classes; -1 if there is none
  // The code of each pair of classes, in row-major order: a row for each earlier class, a column for each later one. If
  // all changes share a class, m_codesOfUnchanged with one entry per row is used instead.
  std::vector<std::int32_t> m_codesOfPairs;
  std::size_t m_columns = 0;  // the number of later classes
  std::vector<Unchanged> m_codesOfUnchanged;
};

}  // namespace tovi
