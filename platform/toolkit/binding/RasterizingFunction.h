// Marks functions that make pixels without reading any.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

struct IRasterizingRasterFunction : Interface<> {
  static constexpr GUID iid = "099AB20B-ED70-4971-8400-FE605C77C620"_guid;
  virtual HRESULT get_SourceTable(ITable** out) = 0;  // the features that become pixels; S_FALSE if there are none
};

// The object of a function whose SourceTable() has these features.
template <class Function, class... Interfaces>
class RasterizingObject : public FunctionObject<Function, IRasterizingRasterFunction, Interfaces...> {
 public:
  using FunctionObject<Function, IRasterizingRasterFunction, Interfaces...>::FunctionObject;

  HRESULT get_SourceTable(ITable** out) override {
    return this->WhenBound([&](const Function& bound) { return CopyToOut(bound.SourceTable(), out); });
  }
};

}  // namespace tovi
