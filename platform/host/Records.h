// Small records that hosts hand around: colours and messages of tools.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

struct IColour : Interface<> {
  static constexpr GUID iid = "20CD40B0-8F3D-11D0-8590-0800091A2A72"_guid;
  // For red 255, green 128 and blue 0 this is 255 + 256 * 128 = 33023.
  virtual HRESULT get_RGB(std::int32_t* out) = 0;  // red + 256 green + 65536 blue
  virtual HRESULT put_RGB(std::int32_t value) = 0;
  virtual HRESULT get_NullColor(VARIANT_BOOL* out) = 0;  // draws nothing
  virtual HRESULT put_NullColor(VARIANT_BOOL value) = 0;
};

struct IGPMessage : Interface<> {
  static constexpr GUID iid = "93D8ACCB-3A6E-4FA2-B283-197EE5D0E334"_guid;
  virtual HRESULT get_MessageType(std::int32_t* out) = 0;
  virtual HRESULT put_MessageType(std::int32_t value) = 0;
  virtual HRESULT get_ErrorCode(std::int32_t* out) = 0;
  virtual HRESULT put_ErrorCode(std::int32_t value) = 0;
  // By COM convention, the caller frees the returned string.
  virtual HRESULT get_Description(BSTR* out) = 0;
  virtual HRESULT put_Description(const char16_t* text) = 0;
};

// Including this declaration gives the constants external linkage; without it, const objects at
// namespace scope would be local to Records.cpp.
extern const Class ColourClass, GPMessageClass;

}  // namespace tovi
