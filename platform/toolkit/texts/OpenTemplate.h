// Opens a raster, or a template with its values, in one call, for hosts that get them as texts.
#pragma once

#include "platform/toolkit/texts/ValuesOfTexts.h"

namespace tovi {

struct TemplateCall {
  std::string text;                            // JSON or XML, or the path of a file with it, or of any raster
  std::vector<texts::Assignment> values = {};  // of its variables, as users write them
  std::vector<texts::Assignment> slices = {};  // like {"StdTime", "2014-05-15"}; fails if the raster has no such slice
  rstPixelType pixelType = rstUnknown;         // requested from the function
  // For display: a mosaic shows only some of many items, and values that may be codes are averaged.
  bool isForDisplay = false;
  // Without a requested type, functions choose one that holds all results, like `render` does for files.
  bool choosesType = false;
};

// Makes a raster from texts, by the rules of `render`. If a name or a value does not fit, the error tells which ones
// do. Computes no pixels yet. The warnings are also for users. Loads the class library from InstallFolder(), unless the
// host has already called LoadClassLibrary for it.
HRESULT OpenTemplate(const TemplateCall& call, ComPtr<Raster>& out, std::vector<String>& warnings);

}  // namespace tovi
