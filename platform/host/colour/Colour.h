// Colours, as passed between hosts and functions.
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
  virtual HRESULT get_Transparency(std::uint8_t* out) = 0;  // 255 is opaque
  virtual HRESULT put_Transparency(std::uint8_t value) = 0;
};
inline constexpr GUID CLSID_RgbColor = "7EE9C496-D123-11D0-8383-080009B996CC"_guid;

// A colour as stored in colormaps: red in the lowest byte, then green, blue and alpha.
using ColourEntry = std::uint32_t;
inline constexpr ColourEntry noColour = 0;  // a transparent pixel, while black has an alpha above 0
inline constexpr std::uint8_t opaque = 255;

constexpr ColourEntry MakeEntry(std::uint32_t red, std::uint32_t green, std::uint32_t blue,
                                std::uint32_t alpha = opaque) {
  return (red & 255) | (green & 255) << 8 | (blue & 255) << 16 | alpha << 24;
}
constexpr std::uint8_t RedOf(ColourEntry entry) { return static_cast<std::uint8_t>(entry); }
constexpr std::uint8_t GreenOf(ColourEntry entry) { return static_cast<std::uint8_t>(entry >> 8); }
constexpr std::uint8_t BlueOf(ColourEntry entry) { return static_cast<std::uint8_t>(entry >> 16); }
constexpr std::uint8_t AlphaOf(ColourEntry entry) { return static_cast<std::uint8_t>(entry >> 24); }

ColourEntry EntryOf(IColour& colour);  // alpha is 0 for a null colour
ComPtr<IColour> MakeColour(ColourEntry entry);

}  // namespace tovi
