// The output classes of a comparison of two thematic rasters: one for each pair of classes that is kept apart.
#pragma once

#include "functions/change/ClassTable.h"
#include "functions/change/ComputeChangeFunctionArguments.h"

namespace tovi {

class ClassTransitions {
 public:
  static constexpr std::int32_t noData = 65535;  // so there can be as many classes, with the codes below it

  // E_INVALIDARG when a table has no class, or for too many output classes. E_NOTIMPL for an unknown choice of colours,
  // if one is needed.
  HRESULT Build(ClassTable from, ClassTable to, KeptTransitions kept, TransitionColour colour);

  // A pixel's code is the place of its class here. Unchanged classes keep their values.
  const std::vector<ClassRecord>& Classes() const { return m_classes; }

  bool Starts(double from) const { return m_from(from) >= 0; }  // whether the earlier table has the value

  // The code for a pixel's values in both rasters; -1 when it has no class.
  std::int32_t CodeOf(double from, double to) const {
    const std::int32_t row = m_from(from), column = m_to(to);
    if (row < 0 || column < 0) return m_other;
    const auto index = static_cast<std::size_t>(row);
    if (m_unchanged.empty()) return m_pairs[index * m_columns + static_cast<std::size_t>(column)];
    return m_unchanged[index].column == column ? m_unchanged[index].code : m_changed;
  }

 private:
  struct Unchanged {
    std::int32_t column = -1, code = -1;
  };
  std::int32_t Append(ClassRecord record);
  std::int32_t AppendShared(const char16_t* name, const char16_t* ofBoth);
  HRESULT AppendPairs(const ClassTable& from, const ClassTable& to, bool keepsUnchanged, TransitionColour colour);

  ClassLookup m_from, m_to;
  std::vector<ClassRecord> m_classes;
  std::int32_t m_newValue = 0;  // above the values of all classes
  std::int32_t m_other = -1, m_changed = -1;
  // A code for each pair of classes, row by row. Where all changes share a class, one for each row is enough.
  std::vector<std::int32_t> m_pairs;
  std::size_t m_columns = 0;
  std::vector<Unchanged> m_unchanged;
};

}  // namespace tovi
