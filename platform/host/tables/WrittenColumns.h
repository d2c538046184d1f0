// What people wrote into the columns of a table, as far as the values no longer tell it.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

struct WrittenColumn {
  String doubt;     // a sentence about numbers that could as well be others; empty where nothing is unclear
  String dateForm;  // see FormOfDate; also of texts that are mostly dates or times of day, else empty
};

// Tables in memory keep it.
struct IWrittenColumns : Interface<> {
  static constexpr GUID iid = "5B0C1B0E-6C0B-4F0A-9D61-0E7C5B7F3A52"_guid;
  virtual void PutWritten(std::vector<WrittenColumn> columns) = 0;
  virtual WrittenColumn AsWritten(std::int32_t column) const = 0;
};

}  // namespace tovi
