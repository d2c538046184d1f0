// What a host can ask of a function that turns features into pixels.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

struct IRasterizingRasterFunction : Interface<> {
  static constexpr GUID iid = "099AB20B-ED70-4971-8400-FE605C77C620"_guid;
  virtual HRESULT get_SourceTable(ITable** out) = 0;  // E_PENDING before Bind
};

}  // namespace tovi
