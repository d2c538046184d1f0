// A message of a host's geoprocessing (GP) tool: type, code and text. The library only stores the numbers, whose
// meaning hosts define.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

struct IGPMessage : Interface<> {
  static constexpr GUID iid = "93D8ACCB-3A6E-4FA2-B283-197EE5D0E334"_guid;
  virtual HRESULT get_MessageType(std::int32_t* out) = 0;
  virtual HRESULT put_MessageType(std::int32_t value) = 0;
  virtual HRESULT get_ErrorCode(std::int32_t* out) = 0;
  virtual HRESULT put_ErrorCode(std::int32_t value) = 0;
  virtual HRESULT get_Description(BSTR* out) = 0;
  virtual HRESULT put_Description(const char16_t* text) = 0;
};
inline constexpr GUID CLSID_GPMessage = "FD0BB2D3-6C4E-43AF-B084-A806A6C8E66E"_guid;

}  // namespace tovi
