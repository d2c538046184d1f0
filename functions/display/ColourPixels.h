// Shared by the functions that turn values into colours.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// Returns the colours of an input's first band, if it has any.
inline std::optional<ColourTable> ColoursOf(const Input& input) {
  const auto colormap = ColormapOf(*input.raster->view.bands.front().dataset);
  return colormap ? std::optional<ColourTable>(*colormap) : std::nullopt;
}

// Reports that Read does not support the pixel type of an argument or, if `argument` is null, of the output.
inline HRESULT RefusePixels(const char16_t* argument, rstPixelType type) {
  return ChainError(E_NOTIMPL, {}, View(argument),
                    FormatString(argument ? u"The function does not accept pixels of type %s."
                                          : u"The function cannot return pixels of type %s.",
                                 PixelTypeName(type)));
}

}  // namespace tovi
