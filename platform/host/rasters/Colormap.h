// Colormaps: the colours of pixel values.
#pragma once

#include <unordered_map>

#include "platform/host/colour/Colour.h"

class GDALRasterBand;

namespace tovi {

class BasicRasterDataset;
struct IJSONArray;

struct IRasterColormap : Interface<> {
  static constexpr GUID iid = "7E7E6105-FA34-11D1-8D22-0000F8780535"_guid;
  // An array of 32-bit numbers; element i is the colour of value i. Red is the lowest byte, then green, blue and alpha
  // (255 is opaque). 0 means no colour: the pixel is transparent.
  virtual HRESULT get_Colors(VARIANT* out) = 0;
  virtual HRESULT put_Colors(const VARIANT& colours) = 0;
};
// A colormap without this interface covers the values from 0 to 255.
struct IColormapRange : Interface<> {
  static constexpr GUID iid = "706F687A-AE96-416F-AEEB-BD234BBB7DC9"_guid;
  // Returns the pixel values of the first and the last colour.
  virtual HRESULT GetRange(std::int32_t* first, std::int32_t* last) = 0;
};
struct IColormapFile : Interface<> {
  static constexpr GUID iid = "0EAD5A24-A135-46EE-ACC2-2CB6181F1C2B"_guid;
  // Reads lines of "value red green blue [alpha]", separated by blanks or commas; "#" starts a comment. Values that are
  // not listed have no colour. A failure is added to the error chain and changes nothing.
  virtual HRESULT ReadFile(const char16_t* path) = 0;
};
// Colours of codes that do not fit into an array that begins at 0, like -9999 or 9162000. The key is the code's lower
// 32 bits.
using ColoursOfCodes = std::unordered_map<std::int32_t, ColourEntry>;
struct IColoursOfCodes : Interface<> {
  static constexpr GUID iid = "B1C6E1B4-6A0D-4B52-9E0E-6B0C1F3D7A25"_guid;
  virtual const ColoursOfCodes& ColoursOfOtherCodes() const = 0;
};
inline constexpr GUID CLSID_RasterColormap = "92195722-5732-11D2-AAAD-00C04FA375FB"_guid;

ComPtr<IRasterColormap> MakeColormap(std::vector<ColourEntry> colours, ColoursOfCodes others = {});
HRESULT LoadColormap(const String& path, ComPtr<IRasterColormap>& out);  // creates one from a file

// Returns the colours of a dataset's values: its colormap, else the columns "Value", "Red", "Green" and "Blue" of its
// attribute table. Null if it has neither.
ComPtr<IRasterColormap> ColormapOf(const BasicRasterDataset& dataset);

// The contents of a colormap, for fast lookup.
struct ColourTable {
  ColourTable() = default;
  explicit ColourTable(IRasterColormap& colormap);

  ColourEntry At(std::int64_t value) const {
    const bool isCovered = value >= first && value <= last && value - first < std::ssize(colours);
    if (isCovered) return colours[static_cast<std::size_t>(value - first)];
    const auto other = coloursOfOtherCodes.empty() ? coloursOfOtherCodes.end()
                                                   : coloursOfOtherCodes.find(static_cast<std::int32_t>(value));
    return other == coloursOfOtherCodes.end() ? noColour : other->second;
  }
  // Returns the colour at an offset from the first value. The colours repeat endlessly in both directions.
  ColourEntry RepeatedColour(std::int64_t offset) const {
    if (colours.empty()) return noColour;
    const std::int64_t count = std::ssize(colours), remainder = offset % count;
    return colours[static_cast<std::size_t>(remainder < 0 ? remainder + count : remainder)];
  }

  std::vector<ColourEntry> colours;
  std::int32_t first = 0, last = 255;
  ColoursOfCodes coloursOfOtherCodes;  // outside `colours`
};

// Creates a colormap from JSON elements [value, red, green, blue] or [value, red, green, blue, alpha]. E_INVALIDARG and
// null for anything else.
HRESULT ToRasterColormap(IJSONArray* json, ComPtr<IRasterColormap>& out);

// Returns the colour table of a stored band; null if it has none.
ComPtr<IRasterColormap> ReadColormap(GDALRasterBand& band);
// Writes values without a colour as transparent, since some formats reject values beyond the end of the colour table.
void WriteColormap(IRasterColormap& colormap, GDALRasterBand& band);

}  // namespace tovi
