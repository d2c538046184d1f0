// The colours between two others.
#pragma once

#include "platform/host/colour/Colour.h"

namespace tovi {

enum toviRampAlgorithm : std::int32_t {
  toviRGBAlgorithm = 0,     // linear in red, green and blue
  toviCIELabAlgorithm = 1,  // linear in CIELab, where equal steps look about equal
  toviLabLChAlgorithm = 2,  // lightness and chroma linear, the hue the short way round
};

// One stretch of a ramp.
struct RampPart {
  ColourEntry from = MakeEntry(0, 0, 0), to = MakeEntry(0, 0, 0);
  toviRampAlgorithm algorithm = toviRGBAlgorithm;
  double proportion = 1;  // its length, against those of the other parts
};

// Appends so many colours at equal steps. Both ends are among them; a single colour is the first end.
void AppendBlend(const RampPart& part, std::int32_t count, std::vector<ColourEntry>& colours);

}  // namespace tovi
