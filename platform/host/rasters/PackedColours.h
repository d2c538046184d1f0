// Colours packed into U32 pixels: alpha in the highest byte, then red, green and blue. Colormaps have red and blue
// swapped.
#pragma once

#include "platform/host/colour/Colour.h"

namespace tovi {

constexpr std::uint32_t PackColour(ColourEntry entry) {
  return MakeEntry(BlueOf(entry), GreenOf(entry), RedOf(entry), AlphaOf(entry));
}
constexpr ColourEntry UnpackColour(std::uint32_t packed) { return PackColour(packed); }  // swaps the same bytes back

// Attached to a raster info, this tells hosts that pixels are packed colours, whose bytes must be resampled one by one.
// The layer itself ignores it: it reads packed colours by nearest neighbour, or resamples before packing.
struct IValueResampler : Interface<> {
  static constexpr GUID iid = "7B45924F-D423-446A-BC51-2338DD853E23"_guid;
};
inline constexpr GUID CLSID_PackedColorResampler = "FE5D7778-565C-449E-A194-1A35432CC156"_guid;

}  // namespace tovi
