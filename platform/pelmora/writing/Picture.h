// A raster as a picture. Whole numbers that the format can hold stay as they are, and classes get their colours, or
// greys. All else runs from black to white, in bands of one kind alike. What is missing in all bands is clear.
#pragma once

#include "platform/pelmora/writing/FileFormat.h"
#include "platform/pelmora/writing/WrittenPixels.h"

namespace tovi {

class Picture {
 public:
  // The bands that it shows: three as colours, or one in grey, and their opacity.
  static std::vector<std::int32_t> BandsOf(const Raster& raster, const FileFormat& format, bool hasChosenType);

  // The raster has these bands only, and the numbers that somebody has chosen a type for are not stretched. The
  // colormap may be null.
  Picture(const Raster& raster, const FileFormat& format, IRasterColormap* colormap, bool hasChosenType);

  void Show(WrittenPixels& pixels);  // replaces the raster's numbers by those of the picture
  void Write(WrittenPixels& pixels, const std::filesystem::path& file) const;
  std::vector<Finding> LossesOf(const WrittenPixels& pixels) const;

 private:
  PixelRange ShadesOf(std::int32_t band, const std::vector<Tally>& tallies) const;
  ComPtr<PixelBlock> InShades(const PixelBlock& block, std::int32_t bands) const;

  FileFormat m_format;
  std::optional<ColourTable> m_colourTable;  // that the raster has for its codes
  std::optional<PixelRange> m_stated;        // the values that are black and white, where the raster tells
  std::vector<PixelRange> m_shades;          // the same of each band, for this picture
  std::vector<bool> m_fall;                  // whether a greater number of the band stands for less
  std::int32_t m_colours;                    // bands beside that of opacity
  bool m_hasOpacity, m_holdsClasses, m_isShaded;
  rstPixelType m_type = rstU8;    // of the picture
  bool m_hasTable = false;        // of colours, for the raster's own numbers
  bool m_hasAlpha = false;        // as the last band
  std::optional<double> m_clear;  // the number of invalid pixels, where there is no such band
};

}  // namespace tovi
