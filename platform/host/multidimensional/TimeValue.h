// A point in time as an object.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

struct ITimeValue : Interface<> {
  static constexpr GUID iid = "8D3F6E0B-50C4-4C0F-9B7E-6A1D2C9F4E35"_guid;
  // Parses a text in a form that GetTimeValueFormat returns; E_INVALIDARG if it has another form.
  virtual HRESULT ParseText(const char16_t* text, const char16_t* format) = 0;
  virtual HRESULT get_Date(double* out) = 0;  // on the host's scale, see TimeToDate
  virtual HRESULT put_Date(double date) = 0;
  virtual HRESULT get_Year(std::int32_t* out) = 0;
  virtual HRESULT get_Month(std::int32_t* out) = 0;  // from 1
  virtual HRESULT get_Day(std::int32_t* out) = 0;
};
inline constexpr GUID CLSID_TimeValue = "E1721810-8210-45B1-8590-FC4C911FBA20"_guid;

}  // namespace tovi
