// What the functions share that turn values into colours.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/pelmora/inputs/Input.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// The colours of an input's first band, if it has any.
inline std::optional<ColourTable> ColoursOf(const Input& input) {
  const auto colormap = ColormapOf(*input.raster->view.bands.front().dataset);
  return colormap ? std::optional<ColourTable>(*colormap) : std::nullopt;
}

// The answer of a Read that has no formula for pixels of a type. Without an argument, the type is the output's.
inline HRESULT RefusePixels(const char16_t* argument, rstPixelType type) {
  return ChainError(
      E_NOTIMPL, {}, View(argument),
      FormatString(argument ? u"The function takes no pixels of type %s." : u"The function makes no pixels of type %s.",
                   PixelTypeName(type)));
}

}  // namespace tovi
