// The colours of pixel values.
#pragma once

#include <unordered_map>

#include "platform/host/colour/Colour.h"

class GDALRasterBand;

namespace tovi {

class BasicRasterDataset;
struct IJSONArray;

struct IRasterColormap : Interface<> {
  static constexpr GUID iid = "7E7E6105-FA34-11D1-8D22-0000F8780535"_guid;
  // An array of 32-bit numbers; element i is the colour of value i. Red stands in the lowest byte, then green, blue and
  // alpha (255 is opaque). 0 is no colour: the pixel shows nothing.
  virtual HRESULT get_Colors(VARIANT* out) = 0;
  virtual HRESULT put_Colors(const VARIANT& colours) = 0;
};
// A colormap without this interface covers the values from 0 to 255.
struct IColormapRange : Interface<> {
  static constexpr GUID iid = "706F687A-AE96-416F-AEEB-BD234BBB7DC9"_guid;
  // The pixel values that the first and the last colour belong to.
  virtual HRESULT GetRange(std::int32_t* first, std::int32_t* last) = 0;
};
struct IColormapFile : Interface<> {
  static constexpr GUID iid = "0EAD5A24-A135-46EE-ACC2-2CB6181F1C2B"_guid;
  // Lines of "value red green blue [alpha]" with blanks or commas between; "#" starts a comment. Values that are not
  // listed have no colour. A failure is chained and changes nothing.
  virtual HRESULT ReadFile(const char16_t* path) = 0;
};
// By the lower 32 bits of codes that an array from 0 on has no place for, like -9999 or 9162000.
using ColoursOfCodes = std::unordered_map<std::int32_t, ColourEntry>;
struct IColoursOfCodes : Interface<> {
  static constexpr GUID iid = "B1C6E1B4-6A0D-4B52-9E0E-6B0C1F3D7A25"_guid;
  virtual const ColoursOfCodes& OtherColours() const = 0;
};
inline constexpr GUID CLSID_RasterColormap = "92195722-5732-11D2-AAAD-00C04FA375FB"_guid;

ComPtr<IRasterColormap> MakeColormap(std::vector<ColourEntry> colours, ColoursOfCodes others = {});
HRESULT LoadColormap(const String& path, ComPtr<IRasterColormap>& out);  // a new one from a file

// The colours that a dataset's numbers have, wherever it keeps them: in a colormap, else in the columns "Value", "Red",
// "Green" and "Blue" of its attribute table. Null without any.
ComPtr<IRasterColormap> ColormapOf(const BasicRasterDataset& dataset);

// What a colormap holds, for looking pixels up.
struct ColourTable {
  ColourTable() = default;
  explicit ColourTable(IRasterColormap& colormap);

  ColourEntry At(std::int64_t value) const {
    const bool isCovered = value >= first && value <= last && value - first < std::ssize(colours);
    if (isCovered) return colours[static_cast<std::size_t>(value - first)];
    const auto other = others.empty() ? others.end() : others.find(static_cast<std::int32_t>(value));
    return other == others.end() ? noColour : other->second;
  }
  // The colours repeat without end, on both sides of the first value.
  ColourEntry Repeated(std::int64_t offset) const {
    if (colours.empty()) return noColour;
    const std::int64_t count = std::ssize(colours), remainder = offset % count;
    return colours[static_cast<std::size_t>(remainder < 0 ? remainder + count : remainder)];
  }

  std::vector<ColourEntry> colours;
  std::int32_t first = 0, last = 255;
  ColoursOfCodes others;
};

// From elements [value, red, green, blue] or with alpha behind. E_INVALIDARG and null for anything else.
HRESULT ToRasterColormap(IJSONArray* json, ComPtr<IRasterColormap>& out);

// The colour table of a stored band; null when it has none.
ComPtr<IRasterColormap> ReadColormap(GDALRasterBand& band);
// Values without a colour get a transparent one: formats refuse bytes that their table does not reach.
void WriteColormap(IRasterColormap& colormap, GDALRasterBand& band);

}  // namespace tovi
