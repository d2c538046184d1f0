// Reduces the colours of a picture to a palette. A picture with few enough colours keeps them all, in the order in
// which they first appear; any other is reduced by median cut (Heckbert, "Color Image Quantization for Frame Buffer
// Display", 1982).
#pragma once

#include <unordered_map>

#include "platform/host/colour/Colour.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

class CColormapGenerator {
 public:
  explicit CColormapGenerator(std::int32_t maximumColours) : m_maximumColours(maximumColours) {}

  // Reads the first three bands once, as red, green and blue; a pixel counts where all three are valid. Without such a
  // pixel the palette is empty. All slices of a cube count, as they share the palette. E_INVALIDARG for fewer bands or
  // other pixels than U8; a failure changes nothing.
  HRESULT Generate(const Raster& raster);
  void Reset() { *this = CColormapGenerator(m_maximumColours); }

  const std::vector<ColourEntry>& Palette() const { return m_palette; }
  // The place in the palette of a colour that the picture has. Another one may get -1, or 0 from an exact palette.
  std::int32_t GetColorIndex(ColourEntry colour) const;
  // Like GetColorIndex, but colours that it has no place for get the nearest of the palette. -1 when that is empty.
  std::int32_t GetNearestIndex(ColourEntry colour) const;

 private:
  bool IsExact() const { return !m_exactIndices.empty(); }

  std::int32_t m_maximumColours;
  std::vector<ColourEntry> m_palette;
  std::unordered_map<ColourEntry, std::int32_t> m_exactIndices;  // of an exact palette
  std::vector<std::int32_t> m_cellIndices;                       // of a reduced one: the box of each cell, or -1
};

}  // namespace tovi
