// Colours as hosts hand them around.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

struct IColour : Interface<> {
  static constexpr GUID iid = "20CD40B0-8F3D-11D0-8590-0800091A2A72"_guid;
  virtual HRESULT get_RGB(std::int32_t* out) = 0;  // red + 256 green + 65536 blue
  virtual HRESULT put_RGB(std::int32_t value) = 0;
  virtual HRESULT get_NullColor(VARIANT_BOOL* out) = 0;  // draws nothing
  virtual HRESULT put_NullColor(VARIANT_BOOL value) = 0;
};
inline constexpr GUID CLSID_RgbColor = "7EE9C496-D123-11D0-8383-080009B996CC"_guid;

}  // namespace tovi
