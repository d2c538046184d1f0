// Whole colours in U32 pixels: alpha in the highest byte, then red, green and blue. Colormaps have red and blue the
// other way round.
#pragma once

#include "platform/host/colour/Colour.h"

namespace tovi {

constexpr std::uint32_t PackColour(ColourEntry entry) {
  return MakeEntry(BlueOf(entry), GreenOf(entry), RedOf(entry), AlphaOf(entry));
}
constexpr ColourEntry UnpackColour(std::uint32_t packed) { return PackColour(packed); }  // the same exchange

// Attached to a raster info, it tells a host that the pixels are packed colours, whose bytes must be resampled one by
// one. The layer does not look at it: packed colours are read by the nearest pixel, or resampled before they are
// packed.
struct IValueResampler : Interface<> {
  static constexpr GUID iid = "7B45924F-D423-446A-BC51-2338DD853E23"_guid;
};
inline constexpr GUID CLSID_PackedColorResampler = "FE5D7778-565C-449E-A194-1A35432CC156"_guid;

}  // namespace tovi
