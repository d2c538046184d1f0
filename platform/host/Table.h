// Tables, as far as arguments refer to their rows.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

struct IFields : Interface<> {
  static constexpr GUID iid = "6B2072E3-23F7-11D1-89D8-006097AFF44E"_guid;
  virtual HRESULT FindField(const char16_t* name, std::int32_t* index) = 0;  // -1 when absent
};

struct IRow : Interface<> {
  static constexpr GUID iid = "FCB01CB4-9F0B-11D0-BEC7-00805F7C4268"_guid;
  virtual HRESULT get_Value(std::int32_t field, VARIANT* out) = 0;
  virtual HRESULT put_Value(std::int32_t field, const VARIANT& value) = 0;
  virtual HRESULT get_Fields(IFields** out) = 0;
};

}  // namespace tovi
