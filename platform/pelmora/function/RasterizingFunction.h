// Marks functions that make pixels without reading any.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

struct ITable;

struct IRasterizingRasterFunction : Interface<> {
  static constexpr GUID iid = "099AB20B-ED70-4971-8400-FE605C77C620"_guid;
  virtual HRESULT get_SourceTable(
      ITable** out) = 0;  // whose features become pixels; S_FALSE from a function without any
};

}  // namespace tovi
