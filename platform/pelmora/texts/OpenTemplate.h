// A template with its values in one call, for hosts that get both as texts.
#pragma once

#include "platform/pelmora/texts/ValuesOfTexts.h"

namespace tovi {

struct TemplateCall {
  std::string text;                            // JSON or XML, or the path of a file that holds it or a chain
  std::vector<texts::Assignment> values = {};  // of its variables, as people write them
  std::vector<texts::Assignment> slices = {};  // like {"StdTime", "2014-05-15"}; a raster without such ones is refused
  rstPixelType pixelType = rstUnknown;         // asked of the function
  // For a screen: a mosaic shows only some of many items, and means stand for numbers that may be codes.
  bool isQuick = false;
};

// From texts to a raster, by the rules of `render`: who writes a name or a value that does not fit is told what does.
// Nothing is computed yet. The warnings are for people, too.
HRESULT OpenTemplate(const TemplateCall& call, ComPtr<Raster>& out, std::vector<String>& warnings);

}  // namespace tovi
