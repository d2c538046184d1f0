// The colours of pixel values.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

class GDALRasterBand;

namespace tovi {

struct IJSONArray;

struct IRasterColormap : Interface<> {
  static constexpr GUID iid = "7E7E6105-FA34-11D1-8D22-0000F8780535"_guid;
  // An array of 32-bit numbers; element i is the colour of value i. Red stands in the lowest byte, then green, blue and
  // alpha (255 is opaque). 0 is no colour: the pixel shows nothing.
  virtual HRESULT get_Colors(VARIANT* out) = 0;
  virtual HRESULT put_Colors(const VARIANT& colours) = 0;
};
inline constexpr GUID CLSID_RasterColormap = "92195722-5732-11D2-AAAD-00C04FA375FB"_guid;

// From elements [value, red, green, blue] or with alpha behind. E_INVALIDARG and null for anything else.
HRESULT ToRasterColormap(IJSONArray* json, ComPtr<IRasterColormap>& out);

// The colour table of a stored band; null when it has none.
ComPtr<IRasterColormap> ReadColormap(GDALRasterBand& band);
void WriteColormap(IRasterColormap& colormap, GDALRasterBand& band);

}  // namespace tovi
