// What people have to know of the numbers in a column that could as well be others.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

// Tables in memory keep it, as their rows no longer tell how the numbers were written.
struct IColumnDoubts : Interface<> {
  static constexpr GUID iid = "5B0C1B0E-6C0B-4F0A-9D61-0E7C5B7F3A52"_guid;
  virtual void PutDoubts(std::vector<String> sentences) = 0;  // one for each column; empty where nothing is unclear
  virtual String DoubtAbout(std::int32_t column) const = 0;
};

}  // namespace tovi
