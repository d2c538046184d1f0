// The pixels of a raster while they are written into a temporary file (PlainPixels). Collects information about them:
// which are invalid, their statistics, and how many have a colour.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/toolkit/writing/PixelCounts.h"
#include "platform/toolkit/writing/Validity.h"

namespace tovi {

// Returns the colours of the codes in the first band; no colour for invalid pixels.
std::vector<ColourEntry> ColoursOf(const PixelBlock& codes, const ColourTable& table);

class WrittenPixels {
 public:
  // `colours` may be null.
  WrittenPixels(PlainPixels file, Validity validity, PixelCounts counts, IRasterColormap* colours);

  // The number of valid pixels, and how many of them have a colour in the colormap.
  struct ColourCount {
    std::int64_t valid = 0, coloured = 0, opaque = 0;
    std::set<double> uncoloured = {};  // values without a colour; not all if there are many
  };
  // A block, with information that is collected before its turn to be written.
  struct Part {
    ComPtr<PixelBlock> pixels;  // of the file's type
    PixelCounts counts;
    ColourCount colours;
    Validity::BlockValidity validity;
    bool fitsFileType = true;  // the file's type can hold the pixels unchanged
  };
  // Thread-safe.
  Part Prepare(PixelBlock& block) const;
  // Write the parts in order, block by block and row by row. Each part must begin at the corner of a tile.
  void Write(std::int32_t column, std::int32_t row, Part part);
  // Whether Finish will certainly fail, regardless of the remaining parts.
  bool IsCertainToFail() const { return !m_allFitFileType || m_validity.IsCertainToFail(m_file); }

  // Replaces all pixels by converted ones, in a file with this number of bands.
  void Replace(std::int32_t bands, rstPixelType type, FunctionRef<ComPtr<PixelBlock>(const PixelBlock&)> convert);
  // Returns false if the file cannot represent the invalid pixels.
  bool Finish();

  PlainPixels& File() { return m_file; }
  const Validity& GetValidity() const { return m_validity; }
  const PixelCounts& Counts() const { return m_counts; }
  bool AreOpaque() const { return m_colours.opaque == m_colours.valid; }
  bool AnyTranslucent() const { return m_colours.opaque < m_colours.coloured; }
  // Whether the colormap has no colour for many pixels or values, which would be missing or black in a picture.
  // If the file keeps the values, it may lack the colours of a few, like 0 in a mask of classes.
  bool LackColours(bool keepsValues) const {
    return (!keepsValues && m_colours.coloured < m_colours.valid - m_colours.valid / 10) ||
           m_colours.uncoloured.size() > m_maxUncoloured;
  }

 private:
  PlainPixels m_file;
  Validity m_validity;
  PixelCounts m_counts;
  std::optional<ColourTable> m_colourTable;
  std::size_t m_maxUncoloured = 8;  // a list of classes may lack this many values
  ColourCount m_colours;
  bool m_allFitFileType = true;  // the file's type can hold all pixels unchanged
};

}  // namespace tovi
