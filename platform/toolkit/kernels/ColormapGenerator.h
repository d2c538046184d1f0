// Reduces the colours of an image to a palette. An image with few enough colours keeps them all, in the order in which
// they first appear. Otherwise they are reduced by median cut (Heckbert, "Color Image Quantization for Frame Buffer
// Display", 1982).
#pragma once

#include <unordered_map>

#include "platform/host/colour/Colour.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

class CColormapGenerator {
 public:
  explicit CColormapGenerator(std::int32_t maximumColours) : m_maximumColours(maximumColours) {}

  // Reads the first three bands once, as red, green and blue, and uses the pixels that are valid in all three. If there
  // are none, the palette is empty. All slices of a multidimensional raster share the palette. E_INVALIDARG for fewer
  // bands or other pixel types than U8; a failure changes nothing.
  HRESULT Generate(const Raster& raster);
  void Reset() { *this = CColormapGenerator(m_maximumColours); }

  const std::vector<ColourEntry>& Palette() const { return m_palette; }
  // Returns the palette index of a colour in the image. For other colours, the result may be -1, or 0 for an exact
  // palette.
  std::int32_t GetColorIndex(ColourEntry colour) const;
  // Like GetColorIndex, but for colours without an index returns the nearest one in the palette. -1 if the palette is
  // empty.
  std::int32_t GetNearestIndex(ColourEntry colour) const;

 private:
  bool IsExact() const { return !m_indicesOfColours.empty(); }

  std::int32_t m_maximumColours;
  std::vector<ColourEntry> m_palette;
  std::unordered_map<ColourEntry, std::int32_t> m_indicesOfColours;  // if the palette is exact
  std::vector<std::int32_t> m_indicesOfCells;                        // if it is reduced: the box of each cell, or -1
};

}  // namespace tovi
