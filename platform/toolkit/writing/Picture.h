// Converts a raster to a picture. Integers that the format can store are not changed, and classes get their colours, or
// greys. Everything else is stretched from black to white: bands of integers by their common range, others each by its
// own. Pixels that are invalid in all bands are transparent.
#pragma once

#include "platform/toolkit/writing/FileFormat.h"
#include "platform/toolkit/writing/WrittenPixels.h"

namespace tovi {

class Picture {
 public:
  // Returns the bands of the picture: three as colours, or one in grey, and their opacity.
  static std::vector<std::int32_t> BandsOf(const Raster& raster, const FileFormat& format, bool hasChosenType);

  // The raster must only have these bands. Values are not stretched if the user has chosen their pixel type. The
  // colormap may be null.
  Picture(const Raster& raster, const FileFormat& format, IRasterColormap* colormap, bool hasChosenType);

  void Render(WrittenPixels& pixels);  // replaces the raster's values by those of the picture
  void Write(WrittenPixels& pixels, const std::filesystem::path& file) const;
  std::vector<Finding> LossesOf(const WrittenPixels& pixels) const;  // LostOpacity, if the file cannot store it

 private:
  PixelRange BlackToWhite(PixelRange shades) const;
  ComPtr<PixelBlock> Stretched(const PixelBlock& block, std::int32_t bands) const;

  FileFormat m_format;
  std::optional<ColourTable> m_colourTable;   // the raster's colours for its codes
  std::optional<PixelRange> m_declaredRange;  // the values for black and white, if the raster declares them
  std::vector<PixelRange> m_blackToWhite;     // for each band
  std::int32_t m_colourBands;                 // their number, without opacity
  bool m_hasOpacity, m_holdsClasses;
  bool m_hasNegativeScale;                   // stored values decrease when measured values increase
  rstPixelType m_type = rstU8;               // of the picture
  bool m_writesColourTable = false;          // a colour table for the raster's own values
  bool m_hasAlpha = false;                   // it is the last band
  std::optional<double> m_transparentValue;  // the value of invalid pixels, if there is no alpha band
};

}  // namespace tovi
