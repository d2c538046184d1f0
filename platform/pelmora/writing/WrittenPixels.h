// The pixels of a raster while they are written into a plain file, and what is found out about them on the way: which
// are invalid, their statistics, and how many have a colour.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/pelmora/writing/PixelCounts.h"
#include "platform/pelmora/writing/Validity.h"

namespace tovi {

// Of the codes in the first band; none where they are invalid.
std::vector<ColourEntry> ColoursOf(const PixelBlock& codes, const ColourTable& table);

class WrittenPixels {
 public:
  // The colormap may be null.
  WrittenPixels(PlainPixels file, Validity validity, PixelCounts counts, IRasterColormap* colours);

  // How many valid pixels there are, and how many of them the colormap has a colour for.
  struct ColourCount {
    std::int64_t valid = 0, coloured = 0, opaque = 0;
    std::set<double> others = {};  // numbers without a colour, or the first of them
  };
  // A block, and what is found out about it before its turn has come.
  struct Part {
    ComPtr<PixelBlock> pixels;  // of the file's type
    PixelCounts counts;
    ColourCount colours;
    Validity::Found validity;
    bool fits = true;
  };
  // Serves many threads.
  Part Prepare(PixelBlock& block) const;
  // Parts come in order, row by row of blocks; each one begins at a tile's corner.
  void Write(std::int32_t column, std::int32_t row, Part part);
  // Whether Settle is bound to fail, whatever parts are still to come.
  bool IsHopeless() const { return !m_allFit || m_validity.IsHopeless(m_file); }

  // Makes other pixels of all, in a file with these bands.
  void Replace(std::int32_t bands, rstPixelType type, FunctionRef<ComPtr<PixelBlock>(const PixelBlock&)> convert);
  // False when the file cannot tell what is invalid.
  bool Settle(bool takesNumbers);

  PlainPixels& File() { return m_file; }
  const Validity& Gaps() const { return m_validity; }
  const PixelCounts& Counts() const { return m_counts; }
  bool AreOpaque() const { return m_colours.opaque == m_colours.valid; }
  bool AnyTranslucent() const { return m_colours.opaque < m_colours.coloured; }
  // Whether the colormap does not know many valid pixels, or more numbers than it has colours for. A picture leaves
  // them out, or shows them black.
  bool LackColours() const {
    return m_colours.coloured < m_colours.valid - m_colours.valid / 10 || m_colours.others.size() > m_mostOthers;
  }

 private:
  PlainPixels m_file;
  Validity m_validity;
  PixelCounts m_counts;
  std::optional<ColourTable> m_colourTable;
  std::size_t m_mostOthers = 8;  // numbers that a list of classes may lack
  ColourCount m_colours;
  bool m_allFit = true;  // the file's type holds the pixels as they are
};

}  // namespace tovi
